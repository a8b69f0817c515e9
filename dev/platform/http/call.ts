import type { IncomingHttpHeaders } from 'node:http'
import { refuse } from './refusal'

/** An answer that isn't plain JSON with status 200. */
export class Reply {
  constructor(
    readonly status: number,
    readonly headers: Record<string, string> = {},
    readonly body: string | Buffer = '',
  ) {}
}

interface Page<T> {
  items: T[]
  total: number
  page: number
  page_size: number
}

function parseBody(bytes: Buffer, type: string): Record<string, unknown> {
  if (!bytes.length || !type.startsWith('application/json')) return {}
  try {
    const value: unknown = JSON.parse(bytes.toString('utf8'))
    return typeof value === 'object' && value !== null && !Array.isArray(value)
      ? (value as Record<string, unknown>)
      : {}
  } catch {
    return refuse(400, 'invalid_json', '请求内容不是合法的 JSON')
  }
}

/** One request, with functions that read its values. */
export class Call {
  params: Record<string, string> = {}
  readonly body: Record<string, unknown>

  constructor(
    readonly method: string,
    /** Below the API base, without the query. */
    readonly path: string,
    readonly query: URLSearchParams,
    readonly headers: IncomingHttpHeaders,
    readonly bytes: Buffer,
    /** The address by which the caller reached this server. */
    readonly origin: string,
  ) {
    this.body = parseBody(bytes, headers['content-type'] ?? '')
  }

  header(name: string): string {
    const value = this.headers[name]
    return typeof value === 'string' ? value : ''
  }

  param(name: string): string {
    return this.params[name] ?? ''
  }

  /** Reads a numeric part of the path. Answers 404 if it can't be an id. */
  id(name = 'id'): number {
    const value = Number(this.param(name))
    return Number.isSafeInteger(value) && value > 0 ? value : refuse(404, 'not_found', '内容不存在')
  }

  /** A text of the body. Empty if the value is missing or isn't a text. */
  text(name: string): string {
    const value = this.body[name]
    return typeof value === 'string' ? value : ''
  }

  number(name: string): number | null {
    const value = this.body[name]
    return typeof value === 'number' && Number.isFinite(value) ? value : null
  }

  flag(name: string): boolean {
    return this.body[name] === true
  }

  texts(name: string): string[] {
    const value = this.body[name]
    return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []
  }

  numbers(name: string): number[] {
    const value = this.body[name]
    return Array.isArray(value) ? value.filter((item) => typeof item === 'number') : []
  }

  page<T>(all: readonly T[], size = 20): Page<T> {
    const pageSize = Math.min(Math.max(Number(this.query.get('page_size')) || size, 1), 100)
    const page = Math.max(Number(this.query.get('page')) || 1, 1)
    return {
      items: all.slice((page - 1) * pageSize, page * pageSize),
      total: all.length,
      page,
      page_size: pageSize,
    }
  }

  /** The parts of an uploaded form. */
  form(): Promise<FormData> {
    const headers = { 'content-type': this.header('content-type') }
    return new Response(new Uint8Array(this.bytes), { headers })
      .formData()
      .catch(() => refuse(400, 'invalid_form', '上传内容不完整'))
  }
}
