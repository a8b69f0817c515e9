import { keyQuestionPath, type FromPage, type KeyPress } from './messages'

/** Sends each key to the main process, which may keep it from the page. Unused shortcuts go to the application menu. */
export function watchKeys(post: (message: FromPage) => void) {
  const before = (event: KeyboardEvent) => {
    if (!event.isTrusted) return
    const press = describe(event)
    // `isKept` blocks the page until the main process has answered. Only keys with a modifier are worth that.
    if (!event.ctrlKey && !event.altKey && !event.metaKey) return post({ type: 'key', press })
    if (!isKept(press)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('keydown', before, true)
  addEventListener('keyup', before, true)
  addEventListener('keydown', (event) => {
    const isShortcut = event.ctrlKey || event.altKey || event.metaKey || /^F\d+$/.test(event.key)
    if (event.isTrusted && isShortcut && !event.defaultPrevented)
      post({ type: 'shortcut', press: describe(event) })
  })
}

function isKept(press: KeyPress) {
  const request = new XMLHttpRequest()
  const address = new URL(keyQuestionPath, location.href)
  address.search = encodeURIComponent(JSON.stringify(press))
  try {
    request.open('GET', address, false)
    request.send()
    return request.responseText === 'keep'
  } catch {
    // The request fails if the page's policy forbids requests to its own origin. The page then gets the key.
    return false
  }
}

function describe(event: KeyboardEvent): KeyPress {
  const held = { shift: event.shiftKey, control: event.ctrlKey, alt: event.altKey, meta: event.metaKey }
  return {
    type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
    key: event.key,
    code: event.code,
    isAutoRepeat: event.repeat,
    isComposing: event.isComposing,
    location: event.location,
    ...held,
    modifiers: Object.entries(held).flatMap(([name, down]) => (down ? [name] : [])),
  }
}

export function watchContextMenu(post: (message: FromPage) => void) {
  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented || !(event.target instanceof Element)) return
    const field = event.target.closest('input, textarea, [contenteditable]:not([contenteditable=false])')
    const isEditable = field !== null && !field.matches(':disabled, :read-only')
    const selection =
      field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
        ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
        : String(getSelection() ?? '')
    const hasSelection = selection !== ''
    const link = event.target.closest('a')
    post({
      type: 'context-menu',
      params: {
        x: event.x,
        y: event.y,
        linkURL: link?.href ?? '',
        linkText: link?.textContent ?? '',
        pageURL: location.href,
        srcURL: event.target instanceof HTMLImageElement ? event.target.src : '',
        mediaType: event.target instanceof HTMLImageElement ? 'image' : 'none',
        isEditable,
        selectionText: selection,
        editFlags: {
          canUndo: isEditable && document.queryCommandEnabled('undo'),
          canRedo: isEditable && document.queryCommandEnabled('redo'),
          canCut: isEditable && hasSelection,
          canCopy: hasSelection,
          canPaste: isEditable,
          canDelete: isEditable && hasSelection,
          canSelectAll: true,
        },
      },
    })
  })
}
