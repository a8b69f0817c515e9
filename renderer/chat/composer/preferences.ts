import { storedRef } from '../../core/stored'

type SendShortcut = 'enter' | 'mod-enter'
type MessageSide = 'right' | 'left'

/** A setting with some allowed values. The first one is the default. */
const choice = <T extends string>(name: string, ...allowed: [T, ...T[]]) =>
  storedRef(`vostrala.chat.${name}`, (text) => allowed.find((value) => value === text) ?? allowed[0])

export const sendShortcut = choice<SendShortcut>('sendShortcut', 'enter', 'mod-enter')
export const myMessageSide = choice<MessageSide>('myMessageSide', 'right', 'left')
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
