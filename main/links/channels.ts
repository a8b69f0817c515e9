import { isText } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import type { ClipboardCodes } from './clipboard-codes'
import type { DeepLinks } from './deep-links'

export function serveLinks(registry: IpcRegistry, links: DeepLinks, codes: ClipboardCodes) {
  registry.handle('deeplink:take', {
    from: 'anyone',
    run: (_args, { contents }) => links.takeDeepLink(contents),
  })
  registry.handle('app:copy-text', {
    from: 'anyone',
    read: (text, isInvite) => (isText(text) ? [text, isInvite === true] : refuse('不是文本')),
    run: ([text, isInvite]) => codes.copyText(text, isInvite),
  })
  registry.handle('app:take-join-code', { from: 'anyone', run: codes.takeJoinCode })
}
