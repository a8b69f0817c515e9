import { unescape } from 'node:querystring'
import { domainToUnicode } from 'node:url'

/** Whether a name can only mean an entry of its folder. Names of dots and blanks can't: Windows reads ".. " as "..". */
const isPlainName = (name: string) => !/^[.\s]*$|[/\\\0]/.test(name)

/** Splits an address into names as if it were the path "/C:/a", or "//host/share/a" for a file on another machine. */
function namesOfUrl({ hostname, pathname }: URL): string[] {
  const path = hostname ? `//${domainToUnicode(hostname)}${pathname}` : pathname.replace(/^\/{3,}/, '//')
  // `fileURLToPath` would throw at a bare "%", which the shell leaves in the address of a folder named "100%".
  return path.split('/').map((name) => unescape(name))
}

const namesOfWindowsPath = (path: string) => path.replace(/^[a-z]:/i, '\\$&').split('\\')

/**
 * Returns the path of a `file:` address below a folder, such as "assets/a.js", or null if it leads anywhere else. An
 * address with a host is only accepted if the folder itself is on a share of that host.
 */
export function pathWithin(folder: string, address: string): string | null {
  // `new URL` drops the host "localhost", but the browser keeps it, so the address isn't in the folder.
  if (!URL.canParse(address) || /^file:\/\/localhost\//i.test(address)) return null
  const url = new URL(address)
  if (url.protocol !== 'file:') return null

  const isWindows = !folder.startsWith('/')
  // The browser changes the letter case of the drive and the host, so the case is ignored on Windows.
  const comparable = (name = '') => (isWindows ? name.toLowerCase() : name).normalize()
  const own = isWindows ? namesOfWindowsPath(folder) : folder.split('/')
  const names = namesOfUrl(url)
  const below = names.slice(own.length)
  const isInside = own.every((name, at) => comparable(name) === comparable(names[at]))
  return isInside && below.length > 0 && below.every(isPlainName) ? below.join('/') : null
}
