import { onAccountReset } from '../core/data'
import { useTransientNotice } from './transient-notice'

/**
 * Notices that concern the user on every page. They can be read and answered in a dialog and over the chat, too. Five
 * are kept, so that a gathering's start, links and a lost room don't push one another out.
 */
export const frameNotice = useTransientNotice(5)
onAccountReset(() => frameNotice.dismiss())
