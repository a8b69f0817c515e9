import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { currentTotpCode } from '../dev/platform/world/totp'
import { startClient, type Client } from './client'

let client: Client
afterEach(() => client.stop())

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()
const row = (page: Page, title: string) => page.getByRole('listitem').filter({ hasText: title })

test('an account gets a new phone number and an authenticator, and is signed in to with both', async () => {
  client = await startClient()
  const { controls, accounts } = client.platform
  const { name, userId } = accounts[0]!
  const page = await client.signIn()
  await page.getByRole('link', { name: '个人中心' }).click()

  const phone = '13900001234'
  await row(page, '手机号').getByRole('button', { name: '换绑' }).click()
  await page.getByLabel('新手机号').fill(phone)
  await press(page, '获取')
  await page.getByText('测试环境验证码').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(controls.sentCode(phone)!)
  await page.keyboard.press('Enter')
  const question = page.getByRole('dialog', { name: '验证身份' })
  await press(page, '获取验证码')
  await question.getByText('验证码已发送，请查收').waitFor()
  await question.getByLabel('验证码').fill(controls.sentCode(name)!)
  await press(page, '验证并继续')
  await row(page, phone).waitFor()

  await page.getByRole('heading', { name: '关于' }).dblclick()
  await row(page, '身份验证').getByRole('button', { name: '去开启' }).click()
  await press(page, '开启')
  const key = await page.locator('dialog code').innerText()
  await page.getByLabel('验证器上的验证码').fill(currentTotpCode(key.replaceAll(' ', ''), 0, Date.now()))
  await page.keyboard.press('Enter')
  await page.getByText('恢复码只显示这一次').waitFor()
  expect(await findFlaws(page)).toEqual([])
  await press(page, '我记好了')
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: '退出登录' }).click()
  await press(page, '切换账号')
  await page.getByRole('tab', { name: '验证器' }).click()
  await page.getByLabel('账号').fill(phone)
  await page.getByLabel('验证器动态码').fill(controls.totpCode(userId))
  await page.getByRole('checkbox').check()
  await page.keyboard.press('Enter')
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
})
