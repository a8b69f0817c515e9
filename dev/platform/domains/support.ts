/*
 * Serves help articles, support tickets and announcements, and plays the support staff. Each
 * message on a ticket passes through `write`, which stores it and pushes a notice to the owner.
 * Messages from users also go to `attend`, which schedules a staff answer. The returned functions
 * let code without a client act as the staff through the same `answer` and `end`, so pushes and
 * statuses are the same either way.
 */
import type * as Records from '@vostrala/api/records/support'
import type { Call } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { SECOND } from '../world/clock'
import { articles } from '../world/help-articles'
import type { User } from '../world/people'
import { supportCategories, type SupportTicket } from '../world/support'

/**
 * Keyed by category code. Categories that aren't listed get the general answer in `attend`.
 */
const firstAnswers: Record<string, string> = {
  network:
    '你好，已经看到你的反馈。\n\n请先在「个人中心 · 关于」点一次「修复组网服务」，再进房间试试，然后告诉我停在哪一步。',
  login: '你好，我查了一下你的账号，状态是正常的。请退出后重新登录一次，告诉我现在看到的提示。',
  payment: '你好，已经在和支付平台核对。方便告诉我付款的时间和金额吗？',
}

/** The help centre, tickets with the support staff, and announcements. */
export function createSupport(world: World, api: Routes) {
  // Holds `user/announcement` pairs, such as `7/12` for user 7 and announcement 12. It belongs to
  // this instance and isn't part of `world`.
  const read = new Set<string>()

  api.open('GET /public/support/articles', (call): Records.HelpSearchResult => {
    const words = (call.query.get('q') ?? '').toLowerCase().split(/\s+/)
    const found = articles.filter(({ title, summary, body }) => {
      const text = `${title}${summary}${body}`.toLowerCase()
      // Every word must occur somewhere in the title, summary or body, in any order. An empty
      // query splits into one empty word, which every text includes, so it lists all articles.
      return words.every((word) => text.includes(word))
    })
    return {
      items: found.map(({ slug, title, summary }) => ({ slug, title, summary })),
      contact: { response_days: 1 },
    }
  })

  api.open('GET /public/support/articles/{slug}', (call): Records.HelpArticle => {
    const article = articles.find(({ slug }) => slug === call.param('slug'))
    if (!article) return refuse(404, 'article_not_found', '这篇文章不存在')
    return { title: article.title, body: article.body }
  })

  api.signedIn('GET /support/categories', () => ({ items: supportCategories }))

  const categoryOf = (code: string) => supportCategories.find((entry) => entry.code === code)

  function summary(ticket: SupportTicket): Records.SupportTicketSummary {
    const { id, subject, ticket_no, created_at, status } = ticket
    const category_name = categoryOf(ticket.category)?.name ?? ''
    return { id, subject, ticket_no, category_name, created_at, status }
  }

  function find(call: Call, user: User): SupportTicket {
    // Another user's ticket gets the same 404 as one that doesn't exist, so ids reveal nothing.
    const ticket = world.supportTickets.find((entry) => entry.id === call.id() && entry.user_id === user.id)
    return ticket ?? refuse(404, 'ticket_not_found', '反馈不存在')
  }

  function tell({ id, user_id }: SupportTicket, type: `push.ticket.${'message' | 'status'}`) {
    world.hub.push(user_id, { type, ticket_id: id })
  }

  // The push carries only the ticket id, so a client has to fetch the ticket to see the text. The
  // message is stored first for that reason.
  function write(ticket: SupportTicket, message: Omit<Records.SupportTicketMessage, 'id' | 'created_at'>) {
    ticket.messages.push({ id: world.nextId(), created_at: world.clock.iso(), ...message })
    tell(ticket, 'push.ticket.message')
  }

  function answer(ticket: SupportTicket, body: string) {
    // The status changes before the push in `write`, so a client that reloads on the push sees
    // both.
    ticket.status = 'pending_user'
    write(ticket, { sender_kind: 'agent', body })
  }

  // Leaves a system message with an empty body, where `payload.kind` tells what happened. The
  // owner gets two pushes, one for the message and one for the status.
  function end(ticket: SupportTicket, status: 'solved' | 'closed') {
    ticket.status = status
    const kind = status === 'closed' ? 'auto_closed' : 'solved'
    write(ticket, { sender_kind: 'system', body: '', payload: { kind } })
    tell(ticket, 'push.ticket.status')
  }

  /** On a `lively` platform, the staff answers the first message and marks the ticket as solved after the second. */
  function attend(ticket: SupportTicket) {
    // Read when the user writes, not when the timer fires, so the answer depends on what the staff
    // had said by then.
    const answered = ticket.messages.some(({ sender_kind }) => sender_kind === 'agent')
    world.life.later(7 * SECOND, 11 * SECOND, () => {
      // Prevents double answers. If a user writes twice before the first timer fires, that timer
      // answers, and the second finds an agent message at the end and stops. A ticket that was
      // solved or closed meanwhile ends in a system message, so it is left alone too.
      if (ticket.messages.at(-1)?.sender_kind !== 'user') return
      if (!answered)
        return answer(ticket, firstAnswers[ticket.category] ?? '你好，已经记下了，谢谢你告诉我们。')
      answer(ticket, '已经处理好了，请再试一次。这条先标记为已解决，还有问题的话直接在这里回复。')
      end(ticket, 'solved')
    })
  }

  api.signedIn('GET /support/tickets', (call, user) => {
    const own = world.supportTickets.filter((ticket) => ticket.user_id === user.id)
    // Tickets are appended as they are created, so reversing puts the newest first. It works on a
    // copy and leaves the stored order alone.
    return call.page(own.map(summary).reverse())
  })

  // `waiting_since` is set only while the user's message is the last one. A solved ticket can
  // still take a reply, but a closed one can't.
  api.signedIn('GET /support/tickets/{id}', (call, user): Records.SupportTicket => {
    const ticket = find(call, user)
    const last = ticket.messages.at(-1)
    return {
      ...summary(ticket),
      messages: ticket.messages,
      waiting_since: last?.sender_kind === 'user' ? last.created_at : undefined,
      can_reply: ticket.status !== 'closed',
      score: ticket.score ?? undefined,
    }
  })

  /** Reads a text that can't be empty or longer than `most`. The client's form has the same limit. */
  function textOf(call: Call, field: string, most: number) {
    const text = call.text(field).trim()
    if (!text) refuseField(field, '请填写内容')
    // Counts UTF-16 units, so an emoji outside the basic plane takes two of the allowed
    // characters.
    if (text.length > most) refuseField(field, `最多 ${most} 个字`)
    return text
  }

  api.signedIn('POST /support/tickets', (call, user) => {
    const category = categoryOf(call.text('category')) ?? refuseField('category', '请选择问题分类')
    // One tag from outside the chosen category refuses the whole ticket. Sending no tags is fine.
    if (call.texts('tags').some((tag) => !category.tags.includes(tag)))
      refuseField('tags', '标签不属于这个分类')
    const id = world.nextId()
    const ticket: SupportTicket = {
      id,
      user_id: user.id,
      ticket_no: `VS${id}`,
      subject: textOf(call, 'subject', 80),
      category: category.code,
      status: 'new',
      created_at: world.clock.iso(),
      score: null,
      messages: [],
    }
    // Checked before the ticket is stored. Otherwise a refused body would leave behind a ticket
    // without messages.
    const body = textOf(call, 'body', 2000)
    world.supportTickets.push(ticket)
    write(ticket, { sender_kind: 'user', body })
    attend(ticket)
    return { id }
  })

  api.signedIn('POST /support/tickets/{id}/messages', (call, user) => {
    const ticket = find(call, user)
    if (ticket.status === 'closed') refuse(409, 'ticket_closed', '这条反馈已经结束了')
    const body = textOf(call, 'body', 2000)
    // Also reopens a solved ticket, which then can't be scored until it is solved or closed again.
    ticket.status = 'open'
    write(ticket, { sender_kind: 'user', body })
    attend(ticket)
    return {}
  })

  api.signedIn('POST /support/tickets/{id}/score', (call, user) => {
    const ticket = find(call, user)
    const score = call.number('score')
    // Only whole numbers from 1 to 5 pass. That keeps a stored score truthy, which the check for
    // an earlier score below relies on.
    if (!score || ![1, 2, 3, 4, 5].includes(score)) return refuseField('score', '请选择 1 到 5 分')
    if (!['solved', 'closed'].includes(ticket.status)) refuse(409, 'ticket_open', '处理完成后才能评价')
    // A ticket is scored once, even if it is reopened and solved again later.
    if (ticket.score) refuse(409, 'already_scored', '已经评价过了')
    ticket.score = score
    return { message: '谢谢你的评价，我们会继续改进。' }
  })

  api.signedIn('GET /announcements', (call, user) => {
    const game = call.query.get('game')
    const items = world.announcements
      .filter((entry) => !entry.game || !game || entry.game === game)
      .map((entry): Records.Announcement => ({ ...entry, is_read: read.has(`${user.id}/${entry.id}`) }))
    return { items, unread: items.filter((entry) => !entry.is_read).length }
  })

  api.signedIn('POST /announcements/{id}/read', (call, user) => {
    // Marking the same announcement twice changes nothing, because the set holds each pair once.
    read.add(`${user.id}/${call.id()}`)
    return {}
  })

  const ticketOf = (id: number) => {
    const ticket = world.supportTickets.find((entry) => entry.id === id)
    // Throws a plain error, not a refusal, because a wrong id here is a mistake in the calling
    // code and not in a request.
    if (!ticket) throw new Error(`no support ticket ${id}`)
    return ticket
  }

  return {
    /** Adds an announcement without a push. Clients see it when they next request the list. */
    announce: (notice: World['announcements'][number]) => void world.announcements.push(notice),
    /** Answers a ticket as the support staff. */
    reply: (ticketId: number, body: string) => answer(ticketOf(ticketId), body),
    /** Marks a ticket as solved, as the support staff does. */
    solve: (ticketId: number) => end(ticketOf(ticketId), 'solved'),
    /** Closes a ticket, as happens after some days without a message. */
    close: (ticketId: number) => end(ticketOf(ticketId), 'closed'),
  }
}

export type Support = ReturnType<typeof createSupport>
