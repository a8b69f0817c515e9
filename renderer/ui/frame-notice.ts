import { onAccountReset } from '../core/data'
import { useTransientNotice } from './transient-notice'

/**
 * What concerns the user wherever they are. It can be read and answered from within a dialog and over the chat, too.
 * It has room for an evening's news: a gathering's start, links and a lost room must not push one another out.
 */
export const frameNotice = useTransientNotice(5)
onAccountReset(() => frameNotice.dismiss())
