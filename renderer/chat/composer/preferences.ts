import { customRef, type Ref } from 'vue'

type SendShortcut = 'enter' | 'mod-enter'
type MessageSide = 'right' | 'left'

/** A setting that is kept in `localStorage`. If this isn't available, the setting lasts until the page is closed. */
function storedChoice<T extends string>(name: string, fallback: T, allowed?: readonly T[]): Ref<T> {
  const key = `vostrala.chat.${name}`
  let value = fallback
  try {
    const stored = localStorage.getItem(key) as T | null
    if (stored && (!allowed || allowed.includes(stored))) value = stored
  } catch {
    // The default is used.
  }
  return customRef((track, trigger) => ({
    get() {
      track()
      return value
    },
    set(next) {
      value = next
      trigger()
      try {
        localStorage.setItem(key, next)
      } catch {
        // The setting is lost when the page is closed.
      }
    },
  }))
}

export const sendShortcut = storedChoice<SendShortcut>('sendShortcut', 'enter', ['enter', 'mod-enter'])
export const myMessageSide = storedChoice<MessageSide>('myMessageSide', 'right', ['right', 'left'])
export const lastStickerPack = storedChoice<string>('lastStickerPack', '')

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
