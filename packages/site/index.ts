/** Where the platform and its partners live. One place for the values that a build may change. */
export const site = {
  /** The platform's HTTP API; requests go to `${apiOrigin}/api/v1`. */
  apiOrigin: 'https://api.vostrala.com',
  /** The platform's realtime service. */
  socketUrl: 'wss://api.vostrala.com/ws',
  /** The public web site, without a slash at the end. */
  siteUrl: 'https://www.vostrala.com',
  /** The payment gateway whose checkout pages may be opened. */
  checkoutHosts: ['openapi.alipay.com', 'mclient.alipay.com'],
} as const

/** Links that users copy or open outside the client. The key goes in as the server gave it. */
export const siteLinks = {
  event: (slug: string) => `${site.siteUrl}/events/${slug}`,
  join: (code: string) => `${site.siteUrl}/join/${code}`,
  download: `${site.siteUrl}/download`,
}
