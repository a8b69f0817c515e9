import type { Identities } from '@vostrala/api/records/account'
import { computed, ref, shallowRef, type Ref } from 'vue'
import { useResource } from '../../core/resources'

/** The games of the bound Steam account, read when their dialog opens. */
export function useSteamLibrary(identities: Readonly<Ref<Identities | null>>) {
  const steamDialog = shallowRef<Pick<HTMLDialogElement, 'showModal'> | null>(null)
  const steamOpen = ref(false)
  const steamBound = computed(
    () => identities.value?.items.some(({ provider, bound }) => provider === 'steam' && bound) ?? false,
  )
  const library = useResource('steam-library', [], { enabled: () => steamOpen.value && steamBound.value })

  function openSteam() {
    if (!steamBound.value) return
    steamDialog.value?.showModal()
    steamOpen.value = true
  }

  return {
    steamDialog,
    steamOpen,
    steamBound,
    openSteam,
    steam: library.data,
    steamLoading: library.loading,
    steamError: library.errorText,
    hours: (minutes: number) => `${Math.round(minutes / 60).toLocaleString('zh-CN')} 小时`,
  }
}
