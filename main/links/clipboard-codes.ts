import type { Clipboard } from 'electron'
import type { JoinCode } from '../../bridge'
import { parseJoinCode } from './join-code'

export type ClipboardCodes = ReturnType<typeof createClipboardCodes>

// Windows may return a copied text with other line ends.
const withPlainLineEnds = (text: string) => text.replaceAll('\r\n', '\n')

/** Copies texts for the page, and finds codes to join a room or a gathering in texts from other users. */
export function createClipboardCodes(clipboard: Pick<Clipboard, 'readText' | 'writeText'>) {
  /** The user's own invite if that is the last text copied in this client, else empty. */
  let invite = ''

  return {
    /** `isInvite` marks an invite that the user wants to send. Any other text may contain an invite from others. */
    async copyText(text: string, isInvite = false) {
      invite = isInvite ? withPlainLineEnds(text) : ''
      await clipboard.writeText(text)
    },

    async takeJoinCode(): Promise<JoinCode | null> {
      const text = await clipboard.readText().catch(() => '')
      // The user's own invite is for others: it must stay, and nobody joins their own room.
      if (withPlainLineEnds(text) === invite) return null
      const code = parseJoinCode(text)
      // The clipboard is emptied, so that the same code isn't offered again.
      if (code) await clipboard.writeText('').catch(() => {})
      return code
    },
  }
}
