import { oneOf, storedRef } from '../../core/stored'

type SendShortcut = 'enter' | 'mod-enter'
type MessageSide = 'right' | 'left'

export const sendShortcut = storedRef('vostrala.chat.sendShortcut', oneOf<SendShortcut>('enter', 'mod-enter'))
export const myMessageSide = storedRef('vostrala.chat.myMessageSide', oneOf<MessageSide>('right', 'left'))
export const lastStickerPack = storedRef('vostrala.chat.lastStickerPack', (text) => text ?? '')

const isMac = () => /Macintosh|Mac OS X/.test(navigator.userAgent)

export const sendShortcutLabel = (preference = sendShortcut.value): string =>
  preference === 'enter' ? 'Enter' : `${isMac() ? 'Cmd' : 'Ctrl'}+Enter`

/** Whether an input method uses the key. Some end the composition before its last key arrives, with the code 229. */
export const isInputMethodKey = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === 229

export const hasModifier = (event: KeyboardEvent): boolean =>
  event.shiftKey || event.altKey || event.ctrlKey || event.metaKey

export function isSendShortcut(event: KeyboardEvent, preference = sendShortcut.value): boolean {
  if (event.key !== 'Enter' || isInputMethodKey(event)) return false
  if (preference === 'enter') return !hasModifier(event)
  const [modifier, other] = isMac() ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey]
  return modifier && !other && !event.shiftKey && !event.altKey
}
