import { ref } from 'vue'
import { api } from '../../../core/api'
import { accountSignal, featureFlags, useLatest } from '../../../core/data'
import { fieldFailureText } from '../../../core/reason-text'
import { useSession } from '../../../core/session'
import { frameNotice, useCopied } from '../../../ui'

/** Avatar, nickname, passport id and real-name verification of the signed-in user. */
export function useBasicInfo() {
  const { currentUser } = useSession()
  const { copied, copy } = useCopied()

  return {
    pickingAvatar: ref(false),
    realnameOpen: ref(false),
    passportCopied: copied,
    copyPassportId() {
      const id = currentUser.value?.passport_id
      // If copying fails, the button doesn't say "已复制".
      if (id) copy(String(id)).catch(() => {})
    },
    ...useNickname(),
  }
}

function useNickname() {
  const { currentUser } = useSession()
  const nicknameOpen = ref(false)
  const nickname = ref('')
  const savingName = ref(false)
  const nicknameError = ref('')
  /** Aborted when the dialog opens again. An earlier request must then neither close it nor show an error in it. */
  const openings = useLatest()
  let opening: AbortSignal

  function openNickname() {
    if (!featureFlags.account_changes) return
    nickname.value = currentUser.value?.nickname ?? ''
    nicknameError.value = ''
    nicknameOpen.value = true
    opening = openings.begin()
  }

  async function saveName() {
    const wanted = nickname.value.trim()
    if (savingName.value) return
    const own = opening
    const account = accountSignal()
    if (wanted && wanted !== currentUser.value?.nickname) {
      savingName.value = true
      nicknameError.value = ''
      frameNotice.withdraw('昵称')
      try {
        await api.saveProfile({ nickname: wanted })
      } catch (failure) {
        const reason = fieldFailureText(failure, '保存失败，请稍后再试', 'nickname')
        if (nicknameOpen.value && !own.aborted) nicknameError.value = reason
        else if (!account.aborted) frameNotice.show(`昵称：${reason}`, { about: '昵称' })
        return
      } finally {
        savingName.value = false
      }
    }
    if (!own.aborted) nicknameOpen.value = false
  }

  return { nicknameOpen, nickname, savingName, nicknameError, openNickname, saveName }
}
