/*
 * Plays the demo pointer's part in the room tour. A script finds its elements by name through the
 * targets and drives them with the playback helpers it receives. Targets are passed as functions,
 * so the search runs when a helper needs the element, and can find one that an earlier tap has
 * opened. The order of calls within a script therefore matters.
 */
import type { RoomOnboardingStep } from '../../teaching'
import { dispatchTourEvent } from '../events'
import type { TourScript } from '../pointer/playback'
import type { TourScope } from '../scope/world'
import type { RoomTargets } from './targets'

/** What the pointer does in each step between the first and the last. */
export function roomTourScripts(
  { state, pressKey }: TourScope,
  { all, button, option }: RoomTargets,
): Partial<Record<RoomOnboardingStep, (tour: TourScript) => Promise<void>>> {
  return {
    async launch({ tap, move, wait, cursor }) {
      // Without a launch button there is nothing to tap, so the pointer only moves to the first
      // group of room actions.
      if (!button('launch-game')) {
        await move(() => all('room-actions')[0], '从电脑打开游戏后加入联机')
        return
      }
      await tap(() => button('launch-game'), '启动游戏')
      await wait(900)
      state.gameLaunching.value = false
      cursor.label = '进入游戏后加入联机'
    },

    async invite({ tap, cursor }) {
      await tap(() => button('invite-button'), '邀请队友加入房间')
      await tap(() => button('invite-copy'), '复制邀请文本')
      cursor.label = '发送给队友即可邀请上车'
    },

    async chat({ tap, move }) {
      await tap(() => button('room-chat'), '打开房间交流')
      const panel = () => all('room-chat-panel')[0]
      await move(() => panel()?.querySelector('textarea') ?? panel(), '在这里和房间成员交流')
    },

    async microphone({ tap }) {
      await tap(() => button('mic-button'), '点击开启麦克风')
    },

    async volume({ tap, move, wait, find, cursor }) {
      if (!button('member-volume')) {
        await move(() => all('room-members')[0], '队友加入后，可在成员行中调节音量')
        return
      }
      await tap(() => button('member-volume'), '调节这位队友的音量')
      const slider = () =>
        all('member-volume-panel')[0]?.querySelector<HTMLInputElement>('input[type="range"]')
      // The pointer is on the slider's thumb, and moves with it.
      await move(slider, '只调节自己听到的音量', () => Number(slider()?.value || 100) / 200)
      cursor.pressed = true
      // Setting `value` from a script fires no event, so each pass sends an `input` event itself.
      // From 98 down to 60 there are 20 passes, with 600 ms of waiting in all.
      for (let volume = 98; volume >= 60; volume -= 2) {
        const input = await find(slider)
        input.value = String(volume)
        dispatchTourEvent(input, new Event('input', { bubbles: true }))
        await wait(30)
      }
      await wait(350)
      cursor.pressed = false
      cursor.label = '60% · 仅对自己生效'
    },

    async teams({ tap, move }) {
      await tap(() => button('team-picker'), '打开自己的队伍菜单')
      await tap(() => option('team-picker', 'A队'), '加入 A队')
      await move(() => button('team-picker'), '已加入 A队')
    },

    async activation({ tap, move }) {
      await tap(() => button('voice-mode'), '打开语音激活设置')
      await tap(() => option('voice-mode', '按键说话'), '选择按键说话')
      await move(() => button('voice-mode'), '已选择按键说话')
    },

    async key({ tap, move, wait, cursor }) {
      const keyButton = await tap(() => button('voice-key'), '点击按键，开始录入')
      Object.assign(cursor, { key: 'T', label: '设置说话按键' })
      await wait(650)
      for (const type of ['keydown', 'keyup'])
        dispatchTourEvent(
          keyButton,
          new KeyboardEvent(type, { key: 't', code: 'KeyT', bubbles: true, cancelable: true }),
        )
      await wait(650)

      await move(() => all('voice-bar').at(-1) ?? button('voice-key'), '观察按住发言、松开停止')
      Object.assign(cursor, { key: 'T', held: true, label: '按住发言' })
      // `pressKey` does nothing while a key is being recorded or outside push-to-talk mode, so
      // this must come after the recording has ended.
      pressKey(true)
      await wait(1600)
      pressKey(false)
      Object.assign(cursor, { held: false, label: '松开停止' })
    },
  }
}
