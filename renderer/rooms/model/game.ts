import { site } from '@vostrala/site'
import { computed, ref, shallowRef, watch } from 'vue'
import type { GameLaunchState } from '../../../bridge'
import { bridge } from '../../core/bridge'
import { catalogGames, gameName } from '../../core/catalog'
import { failureText } from '../../ui'
import type { RoomPage } from './room-page'

interface PromptAction {
  label: string
  run: () => Promise<void>
}

interface LaunchPrompt {
  title: string
  message: string
  primary?: PromptAction
  secondary?: PromptAction
}

/** Starting the room's game on this machine. */
export function useRoomGame(page: RoomPage) {
  const game = computed(() => page.room.value?.game ?? '')
  const launchable = shallowRef<GameLaunchState>({ state: 'unsupported' })
  const launching = ref(false)
  const launchPrompt = shallowRef<LaunchPrompt | null>(null)

  const report = (failure: unknown) => page.notice.show(failureText(failure, '游戏没能启动，再试一次'))

  /** Asks the main process about the game. Ignores the answer and returns null if the room has another game by now. */
  async function learn(ask: (code: string) => Promise<GameLaunchState>) {
    const code = game.value
    const answer = await ask(code)
    return code === game.value ? (launchable.value = answer) : null
  }

  watch(game, () => {
    launchable.value = { state: 'unsupported' }
    launchPrompt.value = null
  })
  // The answer depends on the game catalog, which a new installation may load only after this page has opened. Without
  // an answer there is no start button, as for a game that can't be started from the client.
  watch([game, catalogGames], ([code]) => code && learn(bridge().games.probe).catch(() => {}), {
    immediate: true,
  })

  async function pickAndLaunch() {
    const picked = await learn(bridge().games.pick).catch(report)
    if (picked?.state === 'ready') await startGame()
  }

  function promptFor({ state }: GameLaunchState): LaunchPrompt {
    const name = `《${gameName(game.value) || '这款游戏'}》`
    if (state === 'no-steam') {
      return {
        title: '这台电脑上没有 Steam',
        message: `${name}通常由 Steam 启动。可以先装上 Steam，也可以直接选这台电脑上的游戏程序——选过一次之后就不用再选了。`,
        primary: { label: '选择游戏程序', run: pickAndLaunch },
        secondary: {
          label: '去装 Steam',
          run: () => bridge().app.openExternal(site.steamDownloadUrl).catch(report),
        },
      }
    }
    if (state === 'needs-pick') {
      return {
        title: `选一下${name}的启动程序`,
        message: '选过一次之后就不用再选了，下次点「启动游戏」直接就开。',
        primary: { label: '现在去选', run: pickAndLaunch },
      }
    }
    return { title: '暂时开不了', message: `这台电脑上还不能从客户端里启动${name}，先自己打开游戏吧。` }
  }

  async function startGame() {
    const code = game.value
    if (!code || launching.value) return
    launching.value = true
    try {
      const reply = await bridge().games.launch(code)
      if (reply.ok || code !== game.value) return
      launchable.value = reply.reason
      launchPrompt.value = promptFor(reply.reason)
    } catch (failure) {
      report(failure)
    } finally {
      launching.value = false
    }
  }

  async function openLaunchOptions() {
    const way = launchable.value
    if (way.state !== 'ready' || way.via !== 'path') return
    const { app, games } = bridge()
    try {
      const choice = await app.popupMenu([
        { id: 'repick', label: '重新选择游戏程序…' },
        ...(way.steamAvailable ? [{ id: 'steam', label: '改用 Steam 启动' }] : []),
      ])
      if (choice) await learn(choice === 'steam' ? games.clearPick : games.pick)
    } catch (failure) {
      report(failure)
    }
  }

  return { launchable, launching, launchPrompt, startGame, openLaunchOptions }
}
