/*
 * Holds the card text of the room tour's steps, and the names of the elements that each step
 * lights up or lets the user focus. It is plain data without logic. The names are of the same kind
 * as those that the pointer scripts look up, so renaming an element in a view means changing it
 * here and in the scripts. Some names, such as that of the invite dialog, belong to elements that
 * appear only during their step.
 */
import type { RoomOnboardingStep } from '../../teaching'

interface StepText {
  title: string
  description: string
  /** Names of the elements to light up. */
  highlights: string[]
  /** Names of the elements that may have the focus during the step. */
  interactive?: string[]
}

/**
 * The `Record` type makes the compiler demand an entry for every step. The two lists may differ:
 * the team step lights up the user's whole member row, but names only the team picker as
 * interactive.
 */
export const roomTourSteps: Record<RoomOnboardingStep, StepText> = {
  welcome: {
    title: '房间操作快速上手',
    description: '从启动游戏、邀请队友，到房间交流、语音和分队，一起熟悉房间里的常用操作。',
    highlights: ['room-actions'],
  },
  launch: {
    title: '启动游戏，准备一起玩',
    description:
      '支持客户端启动的游戏会显示「启动游戏」。首次使用时，可能需要选择本机游戏程序。进入游戏后，再按房间公告中的方式加入联机。',
    highlights: ['launch-game'],
  },
  invite: {
    title: '邀请队友加入房间',
    description:
      '在「邀请」中选择好友或俱乐部频道，也可以复制邀请文本，发到微信、QQ 等聊天中，让队友加入房间。',
    highlights: ['invite-button', 'invite-dialog'],
    interactive: ['invite-dialog', 'invite-copy'],
  },
  chat: {
    title: '在房间交流中联系队友',
    description: '「房间交流」集中显示当前房间的聊天消息，可以发送文字、图片，也能在这里查看语音状态。',
    highlights: ['room-chat', 'room-chat-panel'],
    interactive: ['room-chat-panel'],
  },
  microphone: {
    title: '从语音栏打开麦克风',
    description:
      '点击语音栏中的麦克风按钮即可开关麦克风，悬停可调节音量。语音栏和自己的成员行会同步显示开麦状态。',
    highlights: ['microphone-controls', 'mic-button', 'voice-bar'],
    interactive: ['microphone-controls', 'mic-button'],
  },
  volume: {
    title: '单独调节每位队友的音量',
    description:
      '在其他成员行中打开音量面板，可以单独调低或放大对方的声音。0% 为静音，只影响自己听到的音量。',
    highlights: ['member-volume', 'member-volume-panel'],
    interactive: ['member-volume', 'member-volume-panel'],
  },
  teams: {
    title: '选择队伍',
    description: '选择自己所在队伍，同队成员可以互相听见。分队不会改变组网连接。',
    highlights: ['self-member'],
    interactive: ['team-picker'],
  },
  activation: {
    title: '在语音设置中选择「按键说话」',
    description: '在个人中心的「语音激活」中选择「按键说话」，就能通过指定按键控制发言。',
    highlights: ['voice-mode'],
    interactive: ['voice-mode'],
  },
  key: {
    title: '设置按键，按住发言、松开停止',
    description:
      '说话按键可以按自己的习惯设置。以 T 为例：按住时发言，松开即停止，语音栏会同步显示说话状态。',
    highlights: ['voice-key', 'voice-bar'],
    interactive: ['voice-key'],
  },
  done: {
    title: '准备好了，和队友一起玩吧',
    description: '现在你已了解房间里的常用操作。需要时，可以从房间成员旁的「新手引导」再次查看。',
    highlights: ['room-actions'],
  },
}
