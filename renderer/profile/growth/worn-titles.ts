import type { Medal } from '@vostrala/api/records/growth'
import { ref } from 'vue'
import { api } from '../../core/api'
import { useAccount } from '../../core/data'
import { lookupPeople } from '../../core/directories'
import { cachedRef, changeResource } from '../../core/resources'
import { failureText } from '../../ui'

const MAX_HONORS = 3

/** The titles that stand beside the user's name, game by game, and how the user changes them. */
export function useWornTitles() {
  const growth = cachedRef('growth', [])
  const busyMedal = ref(0)
  const actionError = ref('')

  const gameDisplays = (game: string) =>
    (growth.value?.medal_displays ?? []).filter((worn) => worn.game === game)
  const isDisplayed = (game: string, id: number) => gameDisplays(game).some(({ medal_id }) => medal_id === id)

  /** Returns the titles that are worn in this game after the given title has been put on or taken off. */
  function toggled(game: string, { id, kind }: Medal) {
    const worn = gameDisplays(game)
    const main = worn.find(({ slot }) => slot === 0)?.medal_id ?? null
    const honors = worn.filter(({ slot }) => slot > 0).map(({ medal_id }) => medal_id)
    if (kind === 'exp') return { main: main === id ? null : id, honors }
    if (honors.includes(id)) return { main, honors: honors.filter((honor) => honor !== id) }
    if (honors.length >= MAX_HONORS) throw new Error(`每款游戏最多展示 ${MAX_HONORS} 个荣誉头衔`)
    return { main, honors: [...honors, id] }
  }

  async function wear(game: string, { main, honors }: ReturnType<typeof toggled>) {
    await api.setMedalDisplay(game, main, honors)
    // Each change sends all of the game's titles from the cache. If this change weren't stored there, the next one
    // would undo it after a failed reload.
    const own = [main ?? [], honors].flat().map((medal_id) => ({
      game,
      medal_id,
      slot: medal_id === main ? 0 : honors.indexOf(medal_id) + 1,
    }))
    changeResource('growth', [], (shown) => {
      const others = shown.medal_displays.filter((worn) => worn.game !== game)
      return { ...shown, medal_displays: [...others, ...own] }
    })
    // Updates the user's titles in chats, on the leaderboard and on the player card.
    lookupPeople([useAccount().currentUser!.id], true)
  }

  async function toggleDisplay(game: string, medal: Medal) {
    if (!medal.owned || busyMedal.value) return
    busyMedal.value = medal.id
    actionError.value = ''
    try {
      await wear(game, toggled(game, medal))
    } catch (failure) {
      actionError.value = failureText(failure, '操作失败')
    } finally {
      busyMedal.value = 0
    }
  }

  return { busyMedal, actionError, gameDisplays, isDisplayed, toggleDisplay }
}
