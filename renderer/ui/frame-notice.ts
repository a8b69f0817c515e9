import { onAccountReset } from '../core/data'
import { useTransientNotice } from './transient-notice'

/** What concerns the user wherever they are. It can be read and answered from within a dialog and over the chat, too. */
export const frameNotice = useTransientNotice()
onAccountReset(() => frameNotice.dismiss())
