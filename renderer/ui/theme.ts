import { defineStore, storeToRefs } from 'pinia'
import { onMounted, ref } from 'vue'
import type { Theme } from '../../bridge'
import { bridge } from '../app/bridge'

const order: readonly Theme[] = ['auto', 'light', 'dark']

/** Without the attribute the page follows the system. */
export function applyTheme(theme: Theme) {
  const root = document.documentElement
  root.dataset.themeSwitching = ''
  if (theme === 'auto') delete root.dataset.theme
  else root.dataset.theme = theme
  // Asking for a size makes the new colours count before transitions are allowed again.
  void root.offsetWidth
  delete root.dataset.themeSwitching
}

export const useThemeStore = defineStore('theme', () => {
  const pref = ref<Theme>('dark')
  const ready = ref(false)
  applyTheme(pref.value)
  return { pref, ready }
})

export const themePref = () => useThemeStore().pref

export function useThemePreference() {
  const store = useThemeStore()
  const { pref, ready } = storeToRefs(store)

  function settle(theme: Theme) {
    pref.value = theme
    ready.value = true
    applyTheme(theme)
  }

  async function set(theme: Theme) {
    settle(theme)
    await bridge().prefs.set({ theme })
  }

  const cycle = () => set(order[(order.indexOf(pref.value) + 1) % order.length]!)

  onMounted(async () => {
    if (ready.value) return
    const { theme } = await bridge().prefs.get()
    // What the user chose while this was being read is newer.
    if (!ready.value) settle(theme)
  })

  return { pref, ready, set, cycle }
}
