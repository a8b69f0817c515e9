import type * as Records from '@vostrala/api/records/support'
import type { Call } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import type { User } from '../world/people'
import { articles, supportCategories, type SupportTicket } from '../world/support'

/** The help centre, tickets with the support staff, and announcements. */
export function createSupport(world: World, api: Routes) {
  const read = new Set<string>()

  api.open('GET /public/support/articles', (call): Records.HelpSearchResult => {
    const words = (call.query.get('q') ?? '').trim()
    const found = articles.filter(({ title, summary, body }) => `${title}${summary}${body}`.includes(words))
    return {
      items: found.map(({ slug, title, summary }) => ({ slug, title, summary })),
      contact: { response_days: 1 },
    }
  })

  api.open(
    'GET /public/support/articles/{slug}',
    (call) =>
      articles.find((article) => article.slug === call.param('slug')) ??
      refuse(404, 'article_not_found', '这篇文章不存在'),
  )

  api.signedIn('GET /support/categories', () => ({ items: supportCategories }))

  const category = (ticket: SupportTicket) =>
    supportCategories.find((entry) => entry.code === ticket.category)?.name ?? ''

  function summary(ticket: SupportTicket): Records.SupportTicketSummary {
    const { id, subject, ticket_no, created_at, status } = ticket
    return { id, subject, ticket_no, category_name: category(ticket), created_at, status }
  }

  function find(call: Call, user: User): SupportTicket {
    const ticket = world.supportTickets.find((entry) => entry.id === call.id() && entry.user_id === user.id)
    return ticket ?? refuse(404, 'ticket_not_found', '反馈不存在')
  }

  function say(ticket: SupportTicket, sender_kind: 'user' | 'agent', body: string) {
    const message = { id: world.nextId(), sender_kind, created_at: world.clock.iso(), body, payload: {} }
    ticket.messages.push(message)
    ticket.status = sender_kind === 'agent' ? 'pending_user' : 'open'
    world.hub.push(ticket.user_id, { type: 'push.ticket.message', ticket_id: ticket.id, message })
    return message
  }

  api.signedIn('GET /support/tickets', (call, user) => {
    const own = world.supportTickets.filter((ticket) => ticket.user_id === user.id)
    return call.page(own.map(summary).reverse())
  })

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

  api.signedIn('POST /support/tickets', (call, user) => {
    const [subject, body] = [call.text('subject').trim(), call.text('body').trim()]
    if (!subject) refuseField('subject', '请填写标题')
    if (!body) refuseField('body', '请填写说明')
    const id = world.nextId()
    const ticket: SupportTicket = {
      id,
      user_id: user.id,
      ticket_no: `VS${id}`,
      subject,
      category: call.text('category'),
      status: 'new',
      created_at: world.clock.iso(),
      score: null,
      messages: [],
    }
    world.supportTickets.push(ticket)
    say(ticket, 'user', body)
    return { id }
  })

  api.signedIn('POST /support/tickets/{id}/messages', (call, user) => {
    const body = call.text('body').trim()
    return body ? say(find(call, user), 'user', body) : refuseField('body', '请填写内容')
  })

  api.signedIn('POST /support/tickets/{id}/score', (call, user) => {
    const ticket = find(call, user)
    ticket.score = call.number('score')
    if (call.flag('is_solved')) ticket.status = 'closed'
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
    read.add(`${user.id}/${call.id()}`)
    return {}
  })

  return {
    /** Clients find it when they next ask. */
    announce: (notice: World['announcements'][number]) => void world.announcements.push(notice),
    /** The support staff writes. */
    reply(ticketId: number, body: string) {
      const ticket = world.supportTickets.find((entry) => entry.id === ticketId)
      if (!ticket) throw new Error(`no support ticket ${ticketId}`)
      say(ticket, 'agent', body)
    },
  }
}

export type Support = ReturnType<typeof createSupport>
