import type { ChatMessage, Conversation } from '@vostrala/api/records/chat'
import { enableAutoUnmount, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { api } from '../../core/api'
import { installDataLayer, resetAccountData, useAccount } from '../../core/data'
import { registerPeopleLookup, usePeople } from '../../core/directories'
import { useChat } from '../store'
import ChatPanel from './ChatPanel.vue'
import type { ChatPanelProps } from './subject'

// For tests: the chat panel with the real store, while the server's API and the bridge are mocked.

export const ME = 1
export const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
export const text = () => document.body.textContent
export const button = (name: string) =>
  [...document.querySelectorAll('button')].findLast(
    (one) => (one.getAttribute('aria-label') ?? one.textContent.trim()) === name,
  )

export async function press(name: string) {
  button(name)!.click()
  await pass()
}

export const message = (seq: number, part: Partial<ChatMessage> = {}): ChatMessage => ({
  id: 100 + seq,
  conversation_id: 5,
  seq,
  sender_user_id: 2,
  kind: 'text',
  body: `第${seq}句`,
  payload: {},
  image_id: null,
  image: null,
  moderation: 'pass',
  mentions: [],
  client_msg_id: '',
  revoked_at: null,
  created_at: new Date().toISOString(),
  ...part,
})

export const machine = {
  app: { popupMenu: vi.fn(), copyText: vi.fn() },
  stewardRepair: { read: vi.fn(), permission: vi.fn() },
  chatCache: { set: async () => {} },
}

export function focusWindow(focused: boolean) {
  vi.spyOn(document, 'hasFocus').mockReturnValue(focused)
  window.dispatchEvent(new Event(focused ? 'focus' : 'blur'))
}

registerPeopleLookup(async () => {})
enableAutoUnmount(afterEach)
beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
  vi.stubGlobal('vostrala', machine)
  machine.stewardRepair.read.mockResolvedValue(null)
  resetAccountData()
  useAccount().currentUser = { id: ME } as never
  usePeople().upsertMany(['我', '阿橘', 'Bo', '老陈'].map((nickname, place) => ({ id: place + 1, nickname })))
  focusWindow(true)
  vi.spyOn(api, 'listMessages').mockResolvedValue({ items: [], last_seq: 0 })
  vi.spyOn(api, 'listConversations').mockRejectedValue(new Error())
  vi.spyOn(api, 'readConversation').mockResolvedValue()
  vi.spyOn(api, 'sendMessage').mockReturnValue(new Promise(() => {}))
  vi.spyOn(api, 'isAgentOfConversationClub').mockResolvedValue(false)
  vi.spyOn(api, 'listConversationParticipants').mockResolvedValue({ items: [] })
  vi.spyOn(api, 'listMentionMembers').mockResolvedValue({ items: [], can_mention_all: false })
})
afterEach(() => void vi.useRealTimers())

export interface Scene {
  items?: ChatMessage[]
  row?: Partial<Conversation>
  props?: Partial<ChatPanelProps>
  global?: object
}

/** Shows conversation 5. Conversation 6 exists too, for tests that switch to another one. */
export async function showPanel({ items, row, props, global }: Scene = {}): Promise<VueWrapper> {
  const last_seq = items?.length ?? 0
  const blank = { kind: 'direct', peer_user_id: 2, last_seq, last_read_seq: last_seq, unread: 0 }
  useChat().addConversationIfMissing({ ...blank, id: 5, ...row } as Conversation)
  useChat().addConversationIfMissing({ ...blank, id: 6 } as Conversation)
  if (items) vi.mocked(api.listMessages).mockResolvedValueOnce({ items, last_seq })
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: {} }] })
  const panel = mount(ChatPanel, {
    props: { conversationId: 5, active: true, ...props },
    attachTo: document.body,
    global: { plugins: [installDataLayer, router], stubs: { NetworkRepairCard: true }, ...global },
  })
  await pass()
  return panel
}

/** Adds a message to conversation 5 as a push does. */
export async function receive(pushed: ChatMessage) {
  void useChat().applyPush(5, pushed)
  useChat().bumpConversation(5, pushed)
  await pass()
}
