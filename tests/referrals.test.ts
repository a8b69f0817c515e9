import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 240_000 })

const DAY = 86_400_000

const clients: Client[] = []
afterEach(async () => {
  for (const client of clients.splice(0).reverse()) await client.stop()
})

test('a new user enters the code that a friend has sent them, once and in time, and both are rewarded', async () => {
  const client = await startClient()
  clients.push(client)
  const { accounts, controls } = client.platform
  const page = await client.signIn()
  const goToProfile = (on: Page) => on.evaluate(() => void (location.hash = '/profile'))
  await goToProfile(page)
  await page.getByRole('button', { name: '我的邀请码' }).click()
  const invites = page.getByRole('dialog', { name: '我的邀请' })
  await invites.getByRole('button', { name: '复制邀请文案' }).click()
  await invites.getByText('已复制').waitFor()
  expect(await findFlaws(page)).toEqual([])
  const message = await client.evaluate(({ clipboard }) => clipboard.readText())
  const code = /邀请码 (\w+)/.exec(message)![1]!

  const newcomer = accounts[4]!
  const other = await startClient({ beside: client })
  clients.push(other)
  const theirs = await other.signIn(newcomer)
  await theirs.getByRole('button', { name: '填写邀请码' }).click()
  const claim = theirs.getByRole('dialog', { name: '填写好友邀请码' })
  const enter = async (text: string) => {
    await claim.getByLabel('好友邀请码').fill(text)
    await theirs.keyboard.press('Enter')
  }
  await enter('NOBODY')
  await claim.getByText('邀请码不存在').waitFor()
  await enter(controls.referrals.codeOf(newcomer.userId, 11))
  await claim.getByText('不能填写自己的邀请码').waitFor()
  await enter(` ${code.toLowerCase()} `)
  await claim.getByText('邀请者：小满不熬夜').waitFor()
  expect(await findFlaws(theirs)).toEqual([])

  const confirm = claim.getByRole('button', { name: '确认加入并领取 7 天' })
  controls.jumpClock(DAY)
  await confirm.click()
  await claim.getByRole('alert').getByText('邀请码填写期限已结束').waitFor()
  await expect.poll(() => confirm.isDisabled()).toBe(true)
  controls.jumpClock(-DAY)
  // After this push, the client asks again whether a code can be entered. The platform sends it when rights change.
  controls.push(newcomer.userId, { type: 'push.membership' })
  await confirm.click()
  await claim.getByText('会员时长已到账').waitFor()
  expect(await findFlaws(theirs)).toEqual([])
  await claim.getByRole('button', { name: '去俱乐部' }).click()
  await theirs.waitForURL('**/clubs?club=11')
  await goToProfile(theirs)
  await theirs.getByText('已绑定 小满不熬夜 的邀请码').waitFor()

  await invites.getByRole('tab', { name: '邀请记录' }).click()
  await invites.getByText('成功邀请 37 人').waitFor()
  expect(await invites.getByRole('listitem').first().innerText()).toMatch(/刚到货的萌新[^]*\+3 天\s+已到账/)
  expect(await findFlaws(page)).toEqual([])
})
