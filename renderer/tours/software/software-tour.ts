import { computed, ref, watch } from 'vue'
import type { Router } from 'vue-router'
import { useTourPlayback } from '../pointer/playback'
import type { TourScope } from '../scope/world'
import { softwareTourScripts } from './scripts'
import { softwareTourSteps } from './steps'
import { findSceneTargets } from './targets'

/** The tour's steps, each of which starts on its own page with fresh demo state. */
export function useSoftwareTour({ id, active, software, state, presentation }: TourScope, router: Router) {
  const targets = findSceneTargets(id)
  const playback = useTourPlayback()
  /** The section of the personal centre that the pointer shows. */
  const heading = ref('')
  const scripts = softwareTourScripts(targets, heading)

  const steps = softwareTourSteps.filter((step) => step.id !== 'events' || software.hasEvents.value)
  const index = ref(0)
  const step = computed(() => steps[index.value]!)
  /** The page's `key`: each step creates the page again. Changes with the route, or the page would be created twice. */
  const pageKey = ref('')
  router.afterEach(({ path }) => void (pageKey.value = `${step.value.id} ${path}`))

  let opening: Promise<unknown> = Promise.resolve()

  watch(
    step,
    ({ id: name, path }) => {
      heading.value = ''
      state.chatOpen.value = ['social', 'people'].includes(name)
      presentation.profileCard.value = name === 'people'
      software.reset()
      // If a page can't be loaded, the coach stays, so that the user can go on or leave.
      opening = router.replace(path).catch((error: unknown) => console.error('[tours] 页面未能打开', error))
    },
    { immediate: true },
  )

  function go(by: 1 | -1) {
    playback.cancel(false)
    index.value = Math.max(0, Math.min(index.value + by, steps.length - 1))
  }

  /** Plays the step as soon as its page is open. The coach is there before, so that presses don't reach the page. */
  async function play() {
    const own = opening
    await own
    if (own !== opening || !active.value) return
    const script = scripts[step.value.id]
    await playback.play(script ?? (async () => {}), !script)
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
    pageKey,
    playback,
    go,
    play,
    highlights: () => highlights().filter((element) => element !== undefined),
    interactive: targets.opened,
  }
}
