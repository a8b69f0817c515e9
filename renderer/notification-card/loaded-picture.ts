import { ref, watch } from 'vue'

/** An address once its picture is there to be shown; empty until then, and for good when it fails. */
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
