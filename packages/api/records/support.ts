export interface Announcement {
  id: number
  kind: string
  level: 'info' | 'warning' | 'critical'
  title: string
  body: string
  link: string
  club_name?: string
  is_read: boolean
}

export interface HelpArticleSummary {
  slug: string
  title: string
  summary?: string
}

export interface HelpSearchResult {
  items: HelpArticleSummary[]
  /** Working days within which support answers. */
  contact?: { response_days?: number }
}

export interface HelpArticle {
  title: string
  /** Plain text. */
  body: string
}

export interface SupportCategory {
  code: string
  name: string
  tags: string[]
}

export type SupportTicketStatus = 'new' | 'open' | 'pending_user' | 'solved' | 'closed'

export interface SupportTicketSummary {
  id: number
  subject: string
  ticket_no: string
  category_name: string
  created_at: string
  status: SupportTicketStatus
}

export interface SupportTicketMessage {
  id: number
  /** `agent`, `system`, or anything else for the user. */
  sender_kind: string
  created_at: string
  body: string
  payload?: { kind?: string; days?: number }
}

export interface SupportTicket extends SupportTicketSummary {
  messages: SupportTicketMessage[]
  /** Set while the ticket waits for support. */
  waiting_since?: string | null
  can_reply: boolean
  score?: number | null
}

/** Describes the client in which the user writes the ticket. */
export interface TicketDiagnostics {
  app_version: string
  platform: string
  arch: string
  overlay_backends: string[]
}

export interface TicketCreateRequest {
  category: string
  subject: string
  body: string
  urgent: boolean
  tags: string[]
  diagnostics?: TicketDiagnostics
}

export interface TicketScoreRequest {
  score: number
  is_solved: boolean
  reason: string
}
