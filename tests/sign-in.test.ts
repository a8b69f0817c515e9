import type { Page } from 'playwright-core'
import { afterEach, test } from 'vitest'
import type { DemoAccount } from '../dev/platform'
import { startClient, type Client } from './client'

let client: Client
afterEach(() => client.stop())

const [usual, secondFactor, newcomer] = [0, 2, 4]
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const isInside = (page: Page) => page.getByRole('navigation', { name: '主导航' }).waitFor()

async function enterPassword(page: Page, { name, password }: DemoAccount) {
  await page.getByRole('tab', { name: '密码' }).click()
  await page.getByLabel('账号').fill(name)
  await page.getByLabel('密码').fill(password)
  await page.keyboard.press('Enter')
  await press(page, '同意并继续')
}

/** Another computer signs the account in and takes it over. Its calls only start from this page. */
const takeOver = (page: Page, { name, password }: DemoAccount, code: string) =>
  page.evaluate(
    async ({ name, password, code }) => {
      const post = async (path: string, body: object, token = '') => {
        const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` }
        const init = { method: 'POST', headers, body: JSON.stringify(body) }
        return (await fetch(`https://api.vostrala.com/api/v1${path}`, init)).json()
      }
      const { mfa_challenge: challenge } = await post('/auth/login/password', { account: name, password })
      const { token } = await post('/auth/mfa/verify', { challenge, code })
      const { error } = await post('/auth/client-online', { id: 'elsewhere' }, token)
      await post('/auth/client-online', { id: 'elsewhere', expected: error.fields.expected }, token)
    },
    { name, password, code },
  )

test('a new installation signs in by phone and stays signed in over a restart', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  const page = await client.page()
  await page.getByRole('tab', { name: '扫码' }).click()
  await press(page, '同意并继续')
  await page.getByRole('img', { name: '用沃斯拉手机端扫描此二维码登录' }).waitFor()
  const [code] = controls.qr.open()
  controls.qr.scan(code!)
  await page.getByText('请在安卓手机上点「确认登录」').waitFor()
  controls.qr.approve(code!, accounts[usual]!.userId)
  await isInside(page)

  await client.restart()
  await isInside(await client.page())
})

test('a code is sent for a real proof of work', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  controls.requireCaptcha(true)
  const page = await client.page()
  await page.getByLabel('账号').fill(accounts[usual]!.name)
  await press(page, '获取验证码')
  await page.getByText('测试环境验证码').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(accounts[usual]!.code)
  await page.getByRole('checkbox').check()
  await press(page, '登录 / 注册')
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

  platform.controls.jumpClock(30_000)
  await takeOver(page, account, platform.controls.totpCode(account.userId))
  await page.getByText('账号已在其他客户端登录或在线状态已过期，请重新选择账号进入。').waitFor()
  await press(page, account.nickname)
  await press(page, '继续登录')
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
  controls.next.fail('POST /me/realname', { status: 403, code: 'sudo_required' })
  await press(page, '提交核验')
  await press(page, '获取验证码')
  await page.getByLabel('验证码').fill(controls.sentCode(account.name)!)
  await press(page, '验证并继续')
  await page.getByText('认证成功').waitFor()
})
