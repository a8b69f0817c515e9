/*
 * Plays through the ways into an account against the demo platform: password, phone, sent code,
 * provider and second factor, along with recovery, takeover and proof of identity. Each test
 * starts a new client, acts in its page as a user would, and uses the platform's controls for the
 * other side, such as approving a scan or making a request fail. Most helpers take the page as an
 * argument, because a restart replaces it. Several of them wait for the keyboard focus, so they
 * also check where the page puts it.
 */
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import type { DemoAccount } from '../dev/platform'
import { currentTotpCode } from '../dev/platform/world/totp'
import { startClient, type Client } from './client'

let client: Client
afterEach(() => client.stop())

/**
 * Positions in the platform's list of accounts, so the order of that list matters here. The
 * account at 2, for example, is the one that is asked for a second factor.
 */
const [usual, secondFactor, newcomer, guest] = [0, 2, 4, 5]
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const isInside = (page: Page) => page.getByRole('navigation', { name: '主导航' }).waitFor()
const sees = (page: Page, text: string) => page.getByText(text).waitFor()
/** Waits until the keyboard is at the control of this name. */
const isAt = (page: Page, role: 'textbox' | 'button', name: string) =>
  page.getByRole(role, { name, exact: true }).and(page.locator(':focus')).waitFor()

/**
 * Waits for the focus instead of clicking, so it fails when the page doesn't move the keyboard to
 * the field. Selecting everything first lets the text replace an earlier entry, such as a wrong
 * password.
 */
async function answer(page: Page, field: string, text: string) {
  await isAt(page, 'textbox', field)
  await page.keyboard.press('ControlOrMeta+A')
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

/** The code that an authenticator shows after it has been given the key on the screen. */
const codeOfShownKey = async (page: Page) =>
  currentTotpCode((await page.locator('dialog code').innerText()).trim(), 0, Date.now())

/**
 * Leaves the consent box alone, so Enter brings up the question about the terms, which is then
 * accepted. Use it on a page where consent hasn't been given yet.
 */
async function enterPassword(page: Page, { name, password }: DemoAccount) {
  await page.getByRole('tab', { name: '密码' }).click()
  await page.getByLabel('账号').fill(name)
  await page.getByLabel('密码').fill(password)
  await page.keyboard.press('Enter')
  await press(page, '同意并继续')
}

/** Signs in and takes the account over, as another computer does. Only the requests are sent from this page. */
const takeOver = (page: Page, { name, password }: DemoAccount, code: string) =>
  page.evaluate(
    async ({ name, password, code }) => {
      // Returns the parsed body whatever the status is, because the takeover below needs the
      // contents of a refusal.
      const post = async (path: string, body: object, token = '') => {
        const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` }
        const init = { method: 'POST', headers, body: JSON.stringify(body) }
        return (await fetch(`https://api.vostrala.com/api/v1${path}`, init)).json()
      }
      // Works for accounts with a second factor only, since the token comes from answering the
      // challenge.
      const { mfa_challenge: challenge } = await post('/auth/login/password', { account: name, password })
      const { token } = await post('/auth/mfa/verify', { challenge, code })
      // This first request is meant to be refused. The error names the online session that exists,
      // and sending that back as `expected` in the second request takes its place.
      const { error } = await post('/auth/client-online', { id: 'elsewhere' }, token)
      await post('/auth/client-online', { id: 'elsewhere', expected: error.fields.expected }, token)
    },
    { name, password, code },
  )

test('by keyboard alone, past a wrong password and a server that is gone', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  const { name, password } = accounts[usual]!
  const page = await client.page()
  // The focus starts in the account field. Shift+Tab goes back to the tabs, the arrow switches to
  // the password tab, and Tab returns to the account field for the name.
  await isAt(page, 'textbox', '账号')
  for (const key of ['Shift+Tab', 'ArrowRight', 'Tab']) await page.keyboard.press(key)
  await page.keyboard.type(name)
  await page.keyboard.press('Tab')
  await answer(page, '密码', 'not-the-one')
  await isAt(page, 'button', '同意并继续')
  await page.keyboard.press('Enter')
  await sees(page, '账号或密码不正确')

  controls.down()
  // Consent was given at the first try, so this time Enter leads straight to the request.
  await answer(page, '密码', password)
  await sees(page, '网络连接失败')
  controls.up()
  // Enter alone repeats the attempt: the password is still there and the focus hasn't been lost to
  // the error.
  await page.keyboard.press('Enter')
  await isInside(page)
})

test('the page can be read at every width in both themes', { timeout: 180_000 }, async () => {
  client = await startClient()
  const page = await client.page()
  await page.getByRole('checkbox').check()
  // The `auto` theme follows the colour scheme that is emulated below; a fixed theme would show
  // the same colours in both rounds.
  await page.evaluate(() => (document.documentElement.dataset.theme = 'auto'))
  const flaws: string[] = []
  for (const [tab, colorScheme] of [
    ['验证码', 'dark'],
    ['验证码', 'light'],
    ['扫码', 'dark'],
    ['扫码', 'light'],
  ] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
    await page.getByRole('tab', { name: tab }).click()
    if (tab === '扫码') await sees(page, '用手机扫码登录')
    for (const width of [380, 600, 960, 1400]) {
      await page.setViewportSize({ width, height: 760 })
      // Collects the flaws of all 16 combinations before comparing, so one run reports everything.
      // The prefix tells where each was found, as in `扫码 dark 380: …`.
      flaws.push(...(await findFlaws(page)).map((flaw) => `${tab} ${colorScheme} ${width}: ${flaw}`))
    }
  }
  expect(flaws).toEqual([])
})

test('a new installation signs in by phone and stays signed in over a restart', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  const page = await client.page()
  await page.getByRole('tab', { name: '扫码' }).click()
  await press(page, '同意并继续')
  await page.getByRole('img', { name: '用沃斯拉手机端扫描此二维码登录' }).waitFor()
  // The platform lists the codes that are waiting for a scan. The image must be visible first, or
  // there may be no code to take yet.
  const [code] = controls.qr.open()
  controls.qr.scan(code!)
  await page.getByText('请在安卓手机上点「确认登录」').waitFor()
  controls.qr.approve(code!, accounts[usual]!.userId)
  await isInside(page)

  await client.restart()
  await isInside(await client.page())
})

test('a code is sent for a real proof of work; a link that is opened meanwhile leads on', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  controls.requireCaptcha(true)
  const page = await client.page()
  await page.getByLabel('账号').fill(accounts[usual]!.name)
  await press(page, '获取验证码')
  await page.getByText('测试环境验证码').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(accounts[usual]!.code)
  await page.getByRole('checkbox').check()
  // The link arrives through a second start while nobody is signed in. The page keeps it as
  // `redirect` in its address and goes there once the login succeeds.
  await client.startAgain(['vostrala://event/spring-cup'])
  await page.waitForURL('**redirect=/events/spring-cup')
  await press(page, '登录 / 注册')
  await page.waitForURL('**#/events/spring-cup')
  // The captcha was solved once for the code and once for the login.
  expect(controls.requests.filter(({ path }) => path === '/captcha/redeem')).toHaveLength(2)
})

test('a provider signs the user in from the browser, at the second try', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  const page = await client.page()
  await page.getByText('沃斯拉', { exact: true }).dblclick()
  await page.getByRole('checkbox').check()
  // Starts a new authorisation and returns its identifier, the last part of the address that was
  // opened last. For an address that ends in `/authorise/abc` that is `abc`. The hint must be
  // visible before the list of opened addresses is read.
  const authorise = async () => {
    await press(page, 'QQ登录')
    await sees(page, '已在浏览器中打开授权页')
    return (await client.desktop.opened()).at(-1)!.split('/').at(-1)!
  }
  // The refusal belongs to the first authorisation. It is dismissed before the second attempt,
  // which gets an identifier of its own.
  controls.oauth.deny(await authorise())
  await sees(page, '你取消了授权')
  await press(page, '取消')
  controls.oauth.approve(await authorise(), accounts[usual]!.userId)
  await isInside(page)
})

test('who has lost the authenticator binds a new one and signs in with it', async () => {
  client = await startClient()
  const account = client.platform.accounts[secondFactor]!
  const page = await client.page()
  await enterPassword(page, account)
  await press(page, '验证器丢失？使用恢复码')
  await page.getByLabel('账号', { exact: true }).fill(account.name)
  await page.keyboard.press('Tab')
  await answer(page, '恢复码', 'K7QD-29XM')
  await page.getByRole('link', { name: '在验证器中打开' }).click()
  await expect.poll(() => client.desktop.opened()).toEqual([expect.stringMatching(/^otpauth:/)])
  // Computed from the key on the screen, as an authenticator would do it. This fails if the page
  // shows another key than the one that the platform expects.
  await page.getByLabel('验证器动态码').fill(await codeOfShownKey(page))
  await press(page, '确认恢复')
  await sees(page, '验证器已重新绑定')
  await page.keyboard.press('Escape')
  // Escape has led back to the interrupted login, which now has to accept a code for the newly
  // bound authenticator.
  await page.getByLabel('验证码').fill(client.platform.controls.totpCode(account.userId))
  await press(page, '验证并登录')
  await isInside(page)
})

test('with a second factor; taken over elsewhere, and back', async () => {
  client = await startClient()
  const { platform } = client
  const account = platform.accounts[secondFactor]!
  const page = await client.page()
  await enterPassword(page, account)
  await page.getByLabel('验证码').fill(platform.controls.totpCode(account.userId))
  await page.keyboard.press('Enter')
  await isInside(page)

  // TOTP codes usually change every 30 seconds, so the jump gives the takeover a different code
  // from the one that the page has just used.
  platform.controls.jumpClock(30_000)
  await takeOver(page, account, platform.controls.totpCode(account.userId))
  await page.getByText('账号已在其他客户端登录或在线状态已过期，请重新选择账号进入。').waitFor()
  // The second time, the dialog opens at once, and Enter must still not sign the other client out.
  for (const choice of ['取消', '继续登录']) {
    await press(page, account.nickname)
    await isAt(page, 'button', '取消')
    await press(page, choice)
  }
  await isInside(page)
})

test('a protected action asks for a proof of identity once, and then happens', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  const account = accounts[newcomer]!
  const page = await client.page()
  await enterPassword(page, account)
  await isInside(page)

  await client.startAgain(['vostrala://realname/return'])
  await page.getByLabel('真实姓名').fill('林小满')
  await page.getByLabel('身份证号').fill('110101199003077635')
  await page.getByRole('checkbox').check()
  // The platform demands a proof of identity for the next submission only. After the proof the
  // page must repeat the submission by itself, since the test doesn't press 提交核验 again.
  controls.next.fail('POST /me/realname', { status: 403, code: 'sudo_required' })
  await press(page, '提交核验')
  await press(page, '获取验证码')
  await sees(page, '验证码已发送，请查收')
  await page.getByLabel('验证码').fill(controls.sentCode(account.name)!)
  await press(page, '验证并继续')
  await sees(page, '认证成功')
})

test('an account without a channel binds an authenticator to prove itself; a refusal on the way is told', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  const account = accounts[guest]!
  const page = await client.signIn(account)
  const refusal = { status: 403, code: 'verification_channel_required' }
  // Two refusals are lined up. The first, on opening the form, leads to binding an authenticator.
  // The second meets the start of that binding and carries the message that the page must show.
  controls.next.fail('GET /me/realname', refusal)
  controls.next.fail('POST /me/mfa/totp/start', { ...refusal, message: '请先验证身份' })
  await client.startAgain(['vostrala://realname/return'])

  await answer(page, '当前密码', account.password)
  await sees(page, '请先验证身份')
  // The same password again: the prepared refusal is used up, so the binding now starts and shows
  // its key.
  await answer(page, '当前密码', account.password)
  await answer(page, '验证器动态码', await codeOfShownKey(page))
  await sees(page, '绑定成功')
  // Binding isn't the proof yet. A code from the new authenticator is still asked for, and after
  // it the form that was refused at first opens with the focus in its name field.
  await answer(page, '验证码', controls.totpCode(account.userId))
  await isAt(page, 'textbox', '真实姓名')
})
