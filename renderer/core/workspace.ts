import { defineStore } from 'pinia'
import { reactive, toRefs, watch } from 'vue'
import { onAccountReset, readAccountPref, storeContainer, useAccount, writeAccountPref } from './data'

/** State that a view finds again when the user returns to it. It is reset when the account changes. */
const fresh = () => ({
  supportTab: 'help',
  supportKeyword: '',
  supportArticle: '',
  supportTicket: 0,
  socialSection: 'messages',
  socialConversation: 0,
  socialSearch: '',
  lobbyGame: 'all',
  lobbyKeyword: '',
  lobbySort: 'points',
  lobbyTags: [] as string[],
  lobbyPage: 1,
  leaderboardPeriod: 'month' as 'month' | 'all',
  leaderboardGame: 'all',
  leaderboardClub: 'all' as number | 'all',
  selectedEvent: 0,
  selectedClub: 0,
  /** Scroll offsets by route path. */
  scrollPositions: {} as Record<string, number>,
  /** Drafts by conversation id. */
  chatDrafts: {} as Record<number, string>,
})

const useStore = defineStore('workspace', () => {
  const account = useAccount()
  const state = reactive(fresh())
  /** Stored for each account, so that these choices survive a restart, like the selected club. */
  const kept = reactive({
    socialShowStewardConversations: true,
    lobbyHideLocked: false,
    lobbyHidePassword: false,
  })
  const keys = {
    socialShowStewardConversations: 'social.showStewardConversations',
    lobbyHideLocked: 'lobby.hideLocked',
    lobbyHidePassword: 'lobby.hidePassword',
  }
  const userId = () => account.currentUser?.id

  function load() {
    const read = (key: string) => readAccountPref(userId(), key)
    kept.socialShowStewardConversations = read(keys.socialShowStewardConversations) !== '0'
    kept.lobbyHideLocked = read(keys.lobbyHideLocked) === '1'
    kept.lobbyHidePassword = read(keys.lobbyHidePassword) === '1'
    const club = Number(read('clubs.last'))
    state.selectedClub = club > 0 ? club : 0
  }
  // Synchronous: a view that follows the user id must not see the previous user's choices.
  watch(userId, load, { immediate: true, flush: 'sync' })

  for (const name of Object.keys(keys) as (keyof typeof keys)[])
    watch(
      () => kept[name],
      (on) => writeAccountPref(userId(), keys[name], on ? '1' : '0'),
      { flush: 'sync' },
    )
  watch(
    () => state.selectedClub,
    // 0 isn't stored, so that the next start opens the last club again.
    (club) => club > 0 && writeAccountPref(userId(), 'clubs.last', String(club)),
    { flush: 'sync' },
  )

  const reset = () => Object.assign(state, fresh())
  return { ...toRefs(state), ...toRefs(kept), reset }
})

/** The `workspace` store: the state of views that is kept when they close. */
export const useWorkspace = () => useStore(storeContainer)

onAccountReset(() => useWorkspace().reset())
