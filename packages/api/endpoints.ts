/** One request in concrete form. Whoever carries it out resolves with the reply's body. */
export interface ApiCall {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** Below the API's base, with every parameter in its place. */
  path: string
  query?: object
  body?: unknown
  signal?: AbortSignal
  /** The call counts as done whatever the reply holds. */
  noReply?: boolean
  /** The server has work to do that takes it longer than a user would normally wait. */
  slow?: boolean
}
export type ApiAdapter = (call: ApiCall) => Promise<unknown>

/** `empty-body`: without a body of the caller's an empty record goes out. */
type Trait = 'empty-body' | 'no-reply' | 'slow'

function segment(value: unknown): string {
  const text = encodeURIComponent(String(value))
  // A dot segment would be resolved away and the call would reach another endpoint.
  if (text === '' || text === '.' || text === '..') throw new Error('接口地址超出 API 范围')
  return text
}

/** The query cache calls a query with a context that fits here. */
interface CallOptions {
  signal?: AbortSignal
}

const isOptions = (value: unknown): value is CallOptions =>
  typeof value === 'object' && value !== null && 'signal' in value

/**
 * What the endpoint tables are written with. An operation takes the path's parameters in order, then its query
 * (GET) or body (the others); every GET also takes options at the end.
 */
export function endpoints(send: ApiAdapter) {
  const operation =
    (method: ApiCall['method'], template: string, traits: Trait[]) =>
    async (...args: unknown[]) => {
      const last = args.at(-1)
      const { signal } = method === 'GET' && isOptions(last) ? (args.pop(), last) : {}
      const path = template.replace(/\{\w+\}/g, () => segment(args.shift()))
      const input = args[0] ?? (traits.includes('empty-body') ? {} : undefined)
      const noReply = traits.includes('no-reply')
      const slow = traits.includes('slow')
      return send({ method, path, [method === 'GET' ? 'query' : 'body']: input, signal, noReply, slow })
    }
  const change =
    (method: ApiCall['method']) =>
    <Args extends unknown[], Reply = void>(template: string, ...traits: Trait[]) =>
      operation(method, template, traits) as (...args: Args) => Promise<Reply>
  return {
    get: <Args extends unknown[], Reply>(template: string, ...traits: Trait[]) =>
      operation('GET', template, traits) as (...args: [...Args, options?: CallOptions]) => Promise<Reply>,
    post: change('POST'),
    put: change('PUT'),
    patch: change('PATCH'),
    del: change('DELETE'),
  }
}
