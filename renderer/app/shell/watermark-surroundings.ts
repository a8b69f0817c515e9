import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { themePref } from '../../ui'
import { msUntilMidnight } from './watermark'

/** The theme that is on screen, also while the page follows the system. */
export function useResolvedTheme() {
  const query = matchMedia('(prefers-color-scheme: dark)')
  const systemIsDark = ref(query.matches)
  const update = () => (systemIsDark.value = query.matches)
  query.addEventListener('change', update)
  onScopeDispose(() => query.removeEventListener('change', update))
  return computed(() => {
    const theme = themePref()
    if (theme !== 'auto') return theme
    return systemIsDark.value ? 'dark' : 'light'
  })
}

/** Returns the pixel ratio, which changes when the window moves to another screen or the user zooms. */
export function usePixelRatio() {
  const ratio = ref(devicePixelRatio)
  let query: MediaQueryList
  function arm() {
    // The query only tells when the ratio stops being this one, so each new ratio needs a new query.
    query = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    query.addEventListener('change', update, { once: true })
  }
  function update() {
    ratio.value = devicePixelRatio
    arm()
  }
  arm()
  onScopeDispose(() => query.removeEventListener('change', update))
  return ratio
}

export function useToday() {
  const today = shallowRef(new Date())
  let timer: ReturnType<typeof setTimeout>
  function waitForTomorrow() {
    timer = setTimeout(() => {
      today.value = new Date()
      waitForTomorrow()
    }, msUntilMidnight(new Date()))
  }
  waitForTomorrow()
  onScopeDispose(() => clearTimeout(timer))
  return today
}
