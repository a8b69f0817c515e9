import { computed, nextTick, onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import { bridge } from '../../../core/bridge'
import { useEngagement } from './engagement'
import { useSocialPanelWidth } from './panel-width'

export interface SocialProps {
  /** Whether the window is too narrow for a drawer beside the main content. */
  readonly fullscreenMode: boolean
  /** Grows each time the user turns to the main window, which the page must not cover then. */
  readonly mainInteraction: number
}
export type SocialEmit = (event: 'fullscreenChange', open: boolean) => void

/** Whether the layer is open, as a drawer or as a page over the whole window, and how wide it is. */
export function useLayer(props: SocialProps, emit: SocialEmit, headerMinimum: Ref<number>) {
  const globalEntry = shallowRef<{ focus: () => void } | null>(null)
  const socialPanel = shallowRef<HTMLElement | null>(null)
  const socialHeader = shallowRef<HTMLElement | null>(null)
  const fullscreenBack = shallowRef<HTMLElement | null>(null)
  const engagement = useEngagement(socialPanel)
  const { width: panelWidth, ...resizer } = useSocialPanelWidth(socialPanel, headerMinimum)

  const drawerExpanded = ref(true)
  /** Whether the page is open in a narrow window, or would be if the window were narrowed now. */
  const fullscreenOpen = ref(false)
  const expanded = computed({
    get: () => (props.fullscreenMode ? fullscreenOpen.value : drawerExpanded.value),
    set(open) {
      fullscreenOpen.value = open
      if (!props.fullscreenMode) drawerExpanded.value = open
    },
  })

  watch(
    () => props.mainInteraction,
    () => (fullscreenOpen.value = false),
  )
  function recordSocialInteraction() {
    if (!props.fullscreenMode && expanded.value) fullscreenOpen.value = true
  }

  // A resize switches between the drawer and the page. An unfinished message or an open dialog must stay visible.
  watch(
    () => props.fullscreenMode,
    () => engagement.isEngaged.value && (expanded.value = true),
    { flush: 'sync' },
  )

  // If the window is widened while the page slides out, only `fullscreenMode` tells that the page is gone.
  watch(
    [() => props.fullscreenMode && expanded.value, () => props.fullscreenMode],
    async ([covering, fullscreenMode], [before]) => {
      // While the page slides out, it still covers the window. `finishSocialExit` reports when it is gone.
      if (covering || !fullscreenMode || before === undefined) emit('fullscreenChange', covering)
      if (!covering) return
      await nextTick()
      if (!engagement.isCursorInComposer()) fullscreenBack.value?.focus({ preventScroll: true })
    },
    { immediate: true },
  )
  async function finishSocialExit() {
    if (!props.fullscreenMode || expanded.value) return
    emit('fullscreenChange', false)
    await nextTick()
    globalEntry.value?.focus()
  }

  watch(() => props.fullscreenMode, resizer.stopResize)
  watch(expanded, (open) => open || resizer.stopResize())
  onScopeDispose(() => emit('fullscreenChange', false))

  return {
    ...engagement,
    globalEntry,
    socialPanel,
    socialHeader,
    fullscreenBack,
    panelWidth,
    ...resizer,
    expanded,
    expandSocial: () => void (expanded.value = true),
    recordSocialInteraction,
    finishSocialExit,
    isMac: navigator.userAgent.includes('Macintosh'),
    minimizeWindow: () => bridge().window.minimize(),
    closeWindow: () => bridge().window.close(),
    toggleWindowMaximize: () => bridge().window.toggleMaximize(),
  }
}
