import { unescape } from 'node:querystring'
import { domainToUnicode } from 'node:url'

/** Names that stay one step down, whatever the system makes of them: Windows reads ".. " as "..". */
const isPlainName = (name: string) => !/^[.\s]*$|[/\\\0]/.test(name)

/** As in a path: "/C:/a", or "//host/share/a" for a file on another machine. */
function namesOfUrl({ hostname, pathname }: URL): string[] {
  const path = hostname ? `//${domainToUnicode(hostname)}${pathname}` : pathname.replace(/^\/{3,}/, '//')
  // Not fileURLToPath: it throws at a bare "%", which the shell leaves in the address of a folder named "100%".
  return path.split('/').map((name) => unescape(name))
}

const namesOfWindowsPath = (path: string) => path.replace(/^[a-z]:/i, '\\$&').split('\\')

/**
 * Where below a folder a `file:` address leads, as "assets/a.js"; null when it leads anywhere else. An address with
 * a host passes only when the folder itself lies on that host's share.
 */
export function pathWithin(folder: string, address: string): string | null {
  // The parser below drops this host, the browser keeps it.
  if (!URL.canParse(address) || /^file:\/\/localhost\//i.test(address)) return null
  const url = new URL(address)
  if (url.protocol !== 'file:') return null

  const isWindows = !folder.startsWith('/')
  // The browser writes the drive letter in upper case and the host in lower case, however the client was started.
  const comparable = (name = '') => (isWindows ? name.toLowerCase() : name).normalize()
  const own = isWindows ? namesOfWindowsPath(folder) : folder.split('/')
  const names = namesOfUrl(url)
  const below = names.slice(own.length)
  const isInside = own.every((name, at) => comparable(name) === comparable(names[at]))
  return isInside && below.length > 0 && below.every(isPlainName) ? below.join('/') : null
}
