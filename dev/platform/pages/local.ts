import type { OAuth } from '../domains/oauth'
import type { Qr } from '../domains/qr'
import type { Realname } from '../domains/realname'
import type { Call } from '../http/call'
import type { Routes } from '../http/routes'
import type { World } from '../world'
import { button, page } from './html'

/**
 * Pages that stand in for what happens outside the client: the phone app, a provider's consent, the
 * face check. Developers open them in their own browser.
 */
export function localPages(
  world: World,
  api: Routes,
  site: Routes,
  { qr, oauth, realname }: { qr: Qr; oauth: OAuth; realname: Realname },
) {
  const accounts = (action: string) =>
    world.accounts
      .map(({ nickname, userId }) => button(`以「${nickname}」确认`, `${action}/approve?user=${userId}`))
      .join('')
  const done = (text: string) => page(text, '<p>可以回到客户端了。</p>')
  const userOf = (call: Call) => Number(call.query.get('user')) || undefined

  site.open('GET /phone/{id}', (call) => {
    const id = call.param('id')
    qr.scan(id)
    if (qr.isForPhone(id)) return done('手机已扫码')
    return page(
      '在这台电脑上登录？',
      `${accounts(`/phone/${id}`)}${button('取消', `/phone/${id}/deny`, true)}`,
    )
  })
  site.open('POST /phone/{id}/approve', (call) => {
    qr.approve(call.param('id'), userOf(call) ?? 0)
    return done('已确认登录')
  })
  site.open('POST /phone/{id}/deny', (call) => {
    qr.deny(call.param('id'))
    return done('已取消')
  })

  site.open('GET /authorize/{id}', (call) => {
    const action = `/authorize/${call.param('id')}`
    const consent = oauth.isLogin(call.param('id'))
      ? accounts(action)
      : button('同意授权', `${action}/approve`)
    return page('授权给沃斯拉', `${consent}${button('拒绝', `${action}/deny`, true)}`)
  })
  site.open('POST /authorize/{id}/approve', (call) => {
    oauth.approve(call.param('id'), userOf(call))
    return done('授权完成')
  })
  site.open('POST /authorize/{id}/deny', (call) => {
    oauth.deny(call.param('id'))
    return done('已拒绝')
  })

  site.open('GET /face/{id}', (call) => {
    const action = `/face/${call.id()}`
    return page('人脸核验', `${button('通过', `${action}/pass`)}${button('不通过', `${action}/fail`, true)}`)
  })
  site.open('POST /face/{id}/{outcome}', (call) => {
    realname.settle(call.id(), call.param('outcome') === 'pass')
    return done('核验完成')
  })

  // Only an ordinary browser shows this page. The client intercepts the address before it loads.
  api.open('GET /pay/return/alipay/{account}', () => done('支付完成'))
}
