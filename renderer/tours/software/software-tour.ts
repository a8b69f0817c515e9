import { computed, nextTick, ref, watch } from 'vue'
import type { Router } from 'vue-router'
import { useTourPlayback } from '../pointer/playback'
import type { TourScope } from '../scope/world'
import { softwareTourScripts } from './scripts'
import { softwareTourSteps } from './steps'
import { findSceneTargets } from './targets'

/** The tour's steps, each of which starts on its own page with fresh demo state. */
export function useSoftwareTour({ id, software, state, presentation }: TourScope, router: Router) {
  const targets = findSceneTargets(id)
  const playback = useTourPlayback()
  /** The section of the personal centre that the pointer shows. */
  const heading = ref('')
  const scripts = softwareTourScripts(targets, heading)

  const steps = softwareTourSteps.filter((step) => step.id !== 'events' || software.hasEvents.value)
  const index = ref(0)
  const step = computed(() => steps[index.value]!)
  /** The step's page is there, and the coach can speak of it. */
  const ready = ref(false)
  /** Every step draws its page anew; set together with the route, or it would be drawn twice. */
  const pageKey = ref('')
  router.afterEach(({ path }) => void (pageKey.value = `${step.value.id} ${path}`))

  watch(
    step,
    async ({ id: name, path }, _before, onCleanup) => {
      let isLeft = false
      onCleanup(() => (isLeft = true))
      ready.value = false
      playback.cancel(false)
      heading.value = ''
      state.chatOpen.value = ['social', 'people'].includes(name)
      presentation.profileCard.value = name === 'people'
      software.reset()
      // A page that can't be loaded leaves the coach, with the way on and the way out.
      await router.replace(path).catch((error: unknown) => console.error('[tours] 页面未能打开', error))
      await nextTick()
      if (!isLeft) ready.value = true
    },
    { immediate: true },
  )

  function go(by: 1 | -1) {
    playback.cancel(false)
    index.value = Math.max(0, Math.min(index.value + by, steps.length - 1))
  }

  function play() {
    const script = scripts[step.value.id]
    return playback.play(script ?? (async () => {}), !script)
  }

  function highlights(): (HTMLElement | undefined)[] {
    const { id: name, path, targets: selectors } = step.value
    if (name === 'people')
      return [
        targets.first('.player-profile-card') ??
          targets.first('.message-avatar[aria-label="查看小橘的资料"]'),
      ]
    const shown = selectors.flatMap(targets.all)
    const link = name === 'social' ? undefined : targets.first(`[data-guide-nav="${path}"]`)
    if (name !== 'profile') return [link, ...shown]
    return [link, targets.withText('.page-backdrop--profile h2', heading.value) ?? shown[0]]
  }

  return {
    index,
    step,
    total: steps.length - 2,
    ready,
    pageKey,
    playback,
    go,
    play,
    highlights: () => highlights().filter((element) => element !== undefined),
    interactive: targets.opened,
  }
}
