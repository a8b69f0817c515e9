import { ref, watch } from 'vue'

/** Returns the address after its picture has loaded. Until then, and if it fails to load, the text is empty. */
export function useLoadedPicture(address: () => string) {
  const loaded = ref('')
  watch(
    address,
    (next, _previous, onCleanup) => {
      loaded.value = ''
      if (!next) return
      const picture = new Image()
      picture.onload = () => (loaded.value = next)
      picture.src = next
      onCleanup(() => (picture.onload = null))
    },
    { immediate: true },
  )
  return loaded
}
