import type { Login } from '../world/logins'
import type { User } from '../world/people'
import type { Call } from './call'

type OpenHandler = (call: Call) => unknown
type Handler = (call: Call, user: User, login: Login) => unknown

type Route =
  | { match: PathMatcher; access: 'open'; handler: OpenHandler }
  | { match: PathMatcher; access: 'signed-in'; handler: Handler }

export type PathMatcher = (method: string, path: string) => Record<string, string> | null

/** Reads a route like "POST /rooms/{id}/join". Without a method it matches every method. A star matches any text. */
export function pathMatcher(route: string): PathMatcher {
  const [first = '', second] = route.split(' ')
  const [method, template] = second === undefined ? ['', first] : [first, second]
  const names: string[] = []
  const pattern = template.split(/(\{\w+\})/).map((part) => {
    if (!part.startsWith('{')) return part.replace(/[.+?^$()[\]\\|]/g, '\\$&').replaceAll('*', '.*')
    names.push(part.slice(1, -1))
    return '([^/]+)'
  })
  const expression = new RegExp(`^${pattern.join('')}$`)
  return (calledMethod, path) => {
    if (method && method !== calledMethod) return null
    const found = expression.exec(path)
    if (!found) return null
    return Object.fromEntries(names.map((name, index) => [name, decode(found[index + 1] ?? '')]))
  }
}

function decode(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}

/** The routes that the platform answers, in the form "METHOD /path/{part}". */
export function createRoutes() {
  const fixed: Route[] = []
  const templates: Route[] = []
  const add = (route: string, entry: Route) => (route.includes('{') ? templates : fixed).push(entry)

  return {
    /** Adds a route that needs no login. */
    open(route: string, handler: OpenHandler) {
      add(route, { match: pathMatcher(route), access: 'open', handler })
    },
    signedIn(route: string, handler: Handler) {
      add(route, { match: pathMatcher(route), access: 'signed-in', handler })
    },
    find(method: string, path: string): { route: Route; params: Record<string, string> } | null {
      // "/rooms/recent" also matches "/rooms/{id}", so the fixed paths are tried first.
      for (const route of [...fixed, ...templates]) {
        const params = route.match(method, path)
        if (params) return { route, params }
      }
      return null
    },
  }
}

export type Routes = ReturnType<typeof createRoutes>
