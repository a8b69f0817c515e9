import { defineStore, storeToRefs } from 'pinia'
import { onMounted, ref } from 'vue'
import type { Theme } from '../../bridge'
import { bridge } from '../core/bridge'

const order: readonly Theme[] = ['auto', 'light', 'dark']

/** Sets the page's theme. Without the attribute the page follows the system. */
export function applyTheme(theme: Theme) {
  const root = document.documentElement
  if ((root.dataset.theme ?? 'auto') === theme) return
  root.dataset.themeSwitching = ''
  if (theme === 'auto') delete root.dataset.theme
  else root.dataset.theme = theme
  // Reading a size makes the browser apply the new colours before transitions are allowed again.
  void root.offsetWidth
  delete root.dataset.themeSwitching
}

const useThemeStore = defineStore('theme', () => {
  const pref = ref<Theme>('dark')
  const ready = ref(false)
  applyTheme(pref.value)

  function settle(theme: Theme) {
    pref.value = theme
    ready.value = true
    applyTheme(theme)
  }
  return { pref, ready, settle }
})

export const themePref = () => useThemeStore().pref

/** Reads the stored theme, once. */
async function loadThemePreference() {
  const store = useThemeStore()
  if (store.ready) return
  const { theme } = await bridge().prefs.get()
  // If the user has chosen a theme in the meantime, that choice is newer.
  if (!store.ready) store.settle(theme)
}

export function useThemePreference() {
  const store = useThemeStore()
  const { pref, ready } = storeToRefs(store)

  async function set(theme: Theme) {
    store.settle(theme)
    await bridge().prefs.set({ theme })
  }

  const cycle = () => set(order[(order.indexOf(pref.value) + 1) % order.length]!)

  onMounted(loadThemePreference)

  return { pref, ready, set, cycle }
}
