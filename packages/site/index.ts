import { brand } from './brand'

const apiHost = 'api.vostrala.com'

/** Addresses of the platform and its partners, and other values that a build may change. */
export const site = {
  /** The platform's HTTP API; requests go to `${apiOrigin}/api/v1`. */
  apiOrigin: `https://${apiHost}`,
  /** The platform's realtime service. */
  socketUrl: `wss://${apiHost}/ws`,
  /** The public web site, without a slash at the end. */
  siteUrl: brand.siteUrl,
  /** The address at which checkout pages start, and the domain to which their further pages belong. */
  paymentGateway: 'https://openapi.alipay.com',
  paymentDomain: 'alipay.com',
  /** The cloud hosting partner: its panel, the domain of the games' own panels, its public pictures. */
  cloudPanelHost: 'panel.nimbrel.com',
  cloudGameDomain: 'games.nimbrel.com',
  cloudAssetHost: 'assets.nimbrel.com',
  /** The page from which a user can download Steam. */
  steamDownloadUrl: 'https://store.steampowered.com/about/',
  /** Where error reports go: the service's client key URL. Empty turns them off. */
  errorDsn: 'https://6f0c2b9d47e84a51b3d8a1c5e9f27460@api.vostrala.com/1',
  /** The environment under which the error service lists this build's errors. */
  errorEnvironment: 'production',
  /** This client's id at the usage collector. Empty turns analytics off. */
  statsWebsiteId: '0b7d5c1e-3f52-4c86-9a4d-8e21f6b7a390',
} as const

/** Links that users copy or open outside the client. `slug` and `code` are inserted exactly as the server sent them. */
export const siteLinks = {
  event: (slug: string) => `${site.siteUrl}/events/${slug}`,
  join: (code: string) => `${site.siteUrl}/join/${code}`,
  download: `${site.siteUrl}/download`,
}
