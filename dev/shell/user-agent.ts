const systems: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'Windows NT 10.0; Win64; x64',
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
}

/**
 * Returns the default user agent. The application's name keeps its own letters, even Chinese ones. The browser can't
 * report its version yet, so the oldest one that the pages are built for is used.
 */
export const defaultUserAgent = (name: string, version: string) =>
  `Mozilla/5.0 (${systems[process.platform] ?? 'X11; Linux x86_64'}) AppleWebKit/537.36 (KHTML, like Gecko) ` +
  `${name.replaceAll(' ', '')}/${version} Chrome/140.0.0.0 Safari/537.36`
