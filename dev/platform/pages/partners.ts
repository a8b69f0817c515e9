import { site as addresses } from '@vostrala/site'
import type { Orders } from '../domains/orders'
import { Reply } from '../http/call'
import { refuse } from '../http/refusal'
import { createRoutes, type Routes } from '../http/routes'
import { drawPicture } from '../pictures/draw'
import type { World } from '../world'
import { gateway } from './gateway'
import { escapeHtml, page } from './html'

/** The cloud partner: a panel for each host, the page of the game on it, and pictures. */
function cloud(): Record<string, Routes> {
  const [panel, game, assets] = [createRoutes(), createRoutes(), createRoutes()]
  panel.open('GET /hosts/{id}', (call) =>
    page('云主机面板', `<p>主机 ${escapeHtml(call.param('id'))} 运行中。</p>`),
  )
  game.open('GET /hosts/{id}', () => page('游戏后台', '<p>服务器运行中，在线 3 人。</p>'))
  assets.open('GET /assets/{name}.svg', (call) => {
    const fromPanel = call.header('referer').startsWith(`https://${addresses.cloudPanelHost}/`)
    if (!fromPanel) refuse(403, 'foreign_page', '图片只供面板使用')
    return new Reply(200, { 'Content-Type': 'image/svg+xml' }, drawPicture('logo', call.param('name')) ?? '')
  })
  return {
    [addresses.cloudPanelHost]: panel,
    [addresses.cloudGameDomain]: game,
    [addresses.cloudAssetHost]: assets,
  }
}

const gatewayHost = new URL(addresses.paymentGateway).hostname

/** The hosts that a client's resolver has to lead to this server. */
export const platformHosts: string[] = [
  new URL(addresses.apiOrigin).hostname,
  gatewayHost,
  addresses.cloudPanelHost,
  addresses.cloudGameDomain,
  addresses.cloudAssetHost,
]

export function partnerRoutes(world: World, orders: Orders): (hostname: string) => Routes | null {
  const partners = { [gatewayHost]: gateway(world, orders), ...cloud() }
  return (hostname) => partners[hostname] ?? null
}
