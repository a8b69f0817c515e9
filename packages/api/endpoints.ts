/** One request to the server. An `ApiAdapter` sends it and resolves with the reply's body. */
export interface ApiCall {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** The path below the API's base address, with all parameters filled in. */
  path: string
  query?: object
  body?: unknown
  signal?: AbortSignal
  /** True if the caller needs no data from the reply. Otherwise an empty reply is an error. */
  noReply?: boolean
  /** True if the server may need minutes for the call, which then gets a longer time limit. */
  slow?: boolean
}
export type ApiAdapter = (call: ApiCall) => Promise<unknown>

/** `empty-body` sends `{}` if the caller passes no body. The other traits set the field of this name in `ApiCall`. */
type Trait = 'empty-body' | 'no-reply' | 'slow'

function segment(value: unknown): string {
  const text = encodeURIComponent(String(value))
  // An empty segment, "." or ".." would change the path, and the call would reach another endpoint.
  if (text === '' || text === '.' || text === '..') throw new Error('接口地址超出 API 范围')
  return text
}

/** The options of a GET. An operation recognises them by the key `signal`, which no query has. */
interface CallOptions {
  signal?: AbortSignal
}

const isOptions = (value: unknown): value is CallOptions =>
  typeof value === 'object' && value !== null && 'signal' in value

/**
 * Returns the functions with which the tables of operations are written. An operation takes the parameters of its path
 * in order, then its query (GET) or its body (other methods). Every GET also takes `CallOptions` at the end.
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
