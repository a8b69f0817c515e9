import type { Clipboard } from 'electron'
import type { JoinCode } from '../../bridge'
import { parseJoinCode } from './join-code'

export type ClipboardCodes = ReturnType<typeof createClipboardCodes>

// Windows may hand a text back with line ends of its own.
const withPlainLineEnds = (text: string) => text.replaceAll('\r\n', '\n')

/** What the page puts on the clipboard, and the codes that others' texts bring in on it. */
export function createClipboardCodes(clipboard: Pick<Clipboard, 'readText' | 'writeText'>) {
  /** The user's own, as long as it is the last text copied in this client. */
  let invite = ''

  return {
    /** An invite is the user's own, made to be sent to others; any other text may hold somebody else's. */
    async copyText(text: string, isInvite = false) {
      invite = isInvite ? withPlainLineEnds(text) : ''
      await clipboard.writeText(text)
    },

    async takeJoinCode(): Promise<JoinCode | null> {
      const text = await clipboard.readText().catch(() => '')
      // The user's own invite is for others: it must stay, and nobody joins their own room.
      if (withPlainLineEnds(text) === invite) return null
      const code = parseJoinCode(text)
      // Emptied, so that the same code isn't offered again.
      if (code) await clipboard.writeText('').catch(() => {})
      return code
    },
  }
}
