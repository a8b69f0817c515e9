import type { World } from '../../world'
import { SECOND } from '../../world/clock'
import { teammateOf } from '../../world/teammates'
import type { Message, Thread } from '../../world/threads'
import type { ChatControls } from './controls'
import type { Chat } from './service'
import { participants } from './threads'

const replies: [asked: RegExp, answers: string[]][] = [
  [/在吗|在不|你好|嗨|哈喽/, ['在呢', '来了来了，刚上线']],
  [/开黑|来一局|一起|上车|开不开/, ['走，开好房喊我', '等我五分钟，倒杯水就来']],
  [/谢/, ['客气啥', '小事，下次你带我']],
  [/[?？吗]$/, ['我觉得行', '这个我也没试过，晚上一起看看？', '应该可以吧']],
  [/(?:)/, ['哈哈哈哈', '收到', '有道理', '好，听你的']],
]

const topics = [
  {
    asked: /连不上|修复|掉线|很卡|延迟/,
    step: { label: '正在查看房间网络', done_label: '查看了房间网络' },
    answer: '我可以检查并修复这台电脑的联机环境，需要你先授权。',
    payload: { network_repair: 'auth' },
  },
  {
    asked: /会员|到期|续费/,
    step: { label: '正在查询会员状态', done_label: '查询了会员状态' },
    answer: '会员的到期时间写在俱乐部页面上，到期前续费会**接着原来的时间**往后算。',
  },
  {
    asked: /(?:)/,
    step: { label: '正在查阅帮助中心', done_label: '查阅了帮助中心' },
    answer: '收到，我已经记下了，人工管家上线后会来回复你。联机、会员、活动的问题也可以直接问我。',
  },
]

const anyOf = <T>(list: readonly T[]): T | undefined => list[Math.floor(Math.random() * list.length)]

/** On a `lively` platform, teammates and the AI steward answer messages, one at a time in each conversation. */
export function answerByThemselves(world: World, chat: Chat, controls: ChatControls) {
  if (!world.settings.lively) return
  const { later } = world.life
  const answering = new Set<Thread>()

  function teammateAnswers(thread: Thread, message: Message, userId: number) {
    const [, answers] = replies.find(([asked]) => asked.test(message.body))!
    const sticker = { kind: 'sticker', payload: { pack: 'team', id: 1 + (message.seq % 3) } }
    const called = message.mentions.includes(userId) ? `<@${message.sender_user_id}> ` : ''
    later(SECOND, 2 * SECOND, () => controls.type(userId, thread.id))
    later(3 * SECOND, 5 * SECOND, () => {
      answering.delete(thread)
      controls.say(userId, thread.id, message.kind === 'text' ? called + anyOf(answers) : sticker)
    })
  }

  function stewardAnswers({ id }: Thread, message: Message, done: () => void) {
    const { step, answer, payload } = topics.find(({ asked }) => asked.test(message.body))!
    const at = (seconds: number, act: () => void) => later(seconds * SECOND, (seconds + 0.5) * SECOND, act)
    at(0.5, () => controls.steward.type(id))
    at(1.5, () => controls.steward.type(id, { id: 'look', ...step, state: 'running' }))
    at(3, () => controls.steward.type(id, { id: 'look', ...step, state: 'done' }))
    at(4, () => {
      done()
      controls.steward.say(id, answer, { ...payload, tool_steps: [{ label: step.done_label, ok: true }] })
    })
  }

  chat.onSent((thread, message) => {
    const sender = message.sender_user_id!
    if (teammateOf(sender) || message.kind === 'checkin' || answering.has(thread)) return
    if (thread.member_user_id) {
      const paused = Date.parse(thread.ai_paused_until ?? '') > world.clock.now()
      if (sender !== thread.member_user_id || paused || !world.settings.features.club_service_ai) return
      answering.add(thread)
      return stewardAnswers(thread, message, () => answering.delete(thread))
    }
    const present = participants(world, thread).filter(teammateOf)
    const teammate = present.find((id) => message.mentions.includes(id)) ?? anyOf(present)
    if (!teammate) return
    answering.add(thread)
    teammateAnswers(thread, message, teammate)
  })
}
