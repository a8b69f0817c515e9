import { computed, onBeforeUnmount, ref, type Ref } from 'vue'
import { readStored, writeStored } from '../../../core/stored'
import { useElementRect } from '../../../ui'

const STORAGE_KEY = 'vostrala.social.width'
const WIDEST = 760
/** The largest share of the parent's width that the drawer may take. */
const LARGEST_SHARE = 0.3
const KEY_STEP = 16

interface Drag {
  handle: HTMLElement
  pointerId: number
  startX: number
  startWidth: number
  /** The document's own `cursor` and `userSelect`, which are restored after the drag. */
  cursor: string
  userSelect: string
}

function readWidth(): number {
  const width = Number(readStored(STORAGE_KEY))
  return Number.isFinite(width) && width > 0 ? width : WIDEST
}

/** The width of the drawer: the width that the user has chosen, limited to the space in the window. */
export function useSocialPanelWidth(
  panel: Readonly<Ref<HTMLElement | null>>,
  minimum: Ref<number> = ref(280),
) {
  const parent = useElementRect(() => panel.value?.parentElement, window.innerWidth)
  const stored = ref(readWidth())
  const resizing = ref(false)
  let drag: Drag | null = null

  const minWidth = computed(() => Math.min(minimum.value, parent.value.width))
  const maxWidth = computed(() =>
    Math.max(minWidth.value, Math.min(WIDEST, Math.floor(LARGEST_SHARE * parent.value.width))),
  )
  const clamp = (wanted: number) => Math.max(minWidth.value, Math.min(wanted, maxWidth.value))
  const width = computed(() => clamp(stored.value))
  const setWidth = (wanted: number) => (stored.value = clamp(Math.round(wanted)))

  const save = () => writeStored(STORAGE_KEY, String(stored.value))

  function startResize(event: PointerEvent) {
    if (event.button !== 0 || drag) return
    event.preventDefault()
    const handle = event.currentTarget as HTMLElement
    handle.focus()
    handle.setPointerCapture(event.pointerId)
    const { style } = document.documentElement
    const { cursor, userSelect } = style
    drag = {
      handle,
      pointerId: event.pointerId,
      startX: event.clientX,
      startWidth: width.value,
      cursor,
      userSelect,
    }
    Object.assign(style, { cursor: 'col-resize', userSelect: 'none' })
    resizing.value = true
  }

  function resize(event: PointerEvent) {
    if (event.pointerId === drag?.pointerId) setWidth(drag.startWidth + drag.startX - event.clientX)
  }

  function stopResize() {
    if (!drag) return
    const { handle, pointerId, cursor, userSelect } = drag
    drag = null
    resizing.value = false
    Object.assign(document.documentElement.style, { cursor, userSelect })
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId)
    save()
  }

  function resizeWithKeyboard(event: KeyboardEvent) {
    const wanted = {
      ArrowLeft: width.value + KEY_STEP,
      ArrowRight: width.value - KEY_STEP,
      Home: minWidth.value,
      End: maxWidth.value,
    }[event.key]
    if (wanted === undefined) return
    event.preventDefault()
    setWidth(wanted)
    save()
  }

  onBeforeUnmount(stopResize)
  return { width, minWidth, maxWidth, resizing, startResize, resize, stopResize, resizeWithKeyboard }
}
