/** The `code` of a keyboard event, such as `KeyV`, or the name of a mouse button, such as `MouseLeft`. */
export type VoiceKeyCode = string

interface VoiceKey {
  label: string
  /** The key's virtual key code on each system. */
  darwin: number
  win32: number
}

type Row = [code: string, label: string, darwin: number, win32: number]

const MAC_LETTERS = [
  0, 11, 8, 2, 14, 3, 5, 4, 34, 38, 40, 37, 46, 45, 31, 35, 12, 15, 1, 17, 32, 9, 13, 7, 16, 6,
]
const MAC_DIGITS = [29, 18, 19, 20, 21, 23, 22, 26, 28, 25]
const MAC_FUNCTION_KEYS = [122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111]

const rows: Row[] = [
  ...MAC_LETTERS.map((darwin, index): Row => {
    const letter = String.fromCharCode(65 + index)
    return [`Key${letter}`, letter, darwin, 65 + index]
  }),
  ...MAC_DIGITS.map((darwin, digit): Row => [`Digit${digit}`, `${digit}`, darwin, 48 + digit]),
  ...MAC_FUNCTION_KEYS.map((darwin, index): Row => [`F${index + 1}`, `F${index + 1}`, darwin, 112 + index]),
  ['Space', '空格', 49, 32],
  ['ShiftLeft', '左 Shift', 56, 160],
  ['ShiftRight', '右 Shift', 60, 161],
  ['ControlLeft', '左 Ctrl', 59, 162],
  ['ControlRight', '右 Ctrl', 62, 163],
  ['AltLeft', '左 Alt / Option', 58, 164],
  ['AltRight', '右 Alt / Option', 61, 165],
  ['Backquote', '`', 50, 192],
  ['Minus', '-', 27, 189],
  ['Equal', '=', 24, 187],
  ['BracketLeft', '[', 33, 219],
  ['BracketRight', ']', 30, 221],
  ['Backslash', '\\', 42, 220],
  ['Semicolon', ';', 41, 186],
  ['Quote', "'", 39, 222],
  ['Comma', ',', 43, 188],
  ['Period', '.', 47, 190],
  ['Slash', '/', 44, 191],
]

/** The keys that push-to-talk can listen to; the page and the main process read this one table. */
export const voiceKeys: ReadonlyMap<VoiceKeyCode, VoiceKey> = new Map(
  rows.map(([code, label, darwin, win32]) => [code, { label, darwin, win32 }]),
)

/** The index of each entry is the `button` number in mouse events. */
const mouseButtons = [
  { code: 'MouseLeft', label: '鼠标左键' },
  { code: 'MouseMiddle', label: '鼠标中键' },
  { code: 'MouseRight', label: '鼠标右键' },
  { code: 'MouseBack', label: '鼠标侧键 1' },
  { code: 'MouseForward', label: '鼠标侧键 2' },
]

export const mouseButtonCode = (index: number): VoiceKeyCode | null => mouseButtons[index]?.code ?? null

export function mouseButtonIndex(code: VoiceKeyCode): number | null {
  const index = mouseButtons.findIndex((button) => button.code === code)
  return index < 0 ? null : index
}

export const isVoiceKeyCode = (value: unknown): value is VoiceKeyCode =>
  typeof value === 'string' && (voiceKeys.has(value) || mouseButtonIndex(value) !== null)

export const voiceKeyLabel = (code: VoiceKeyCode): string =>
  (voiceKeys.get(code) ?? mouseButtons.find((button) => button.code === code))?.label ?? 'V'
