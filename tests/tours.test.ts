import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { teammates } from '../dev/platform'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 180_000 })

let client: Client
let page: Page
let me: number

const card = () => page.getByRole('region', { name: '新手操作指引' })
const controls = () => client.platform.controls
const openPage = (address: string) => page.evaluate((hash) => void (location.hash = hash), address)

/** What the user has chosen anywhere, without what the tours remember of themselves. */
const settings = () =>
  page.evaluate(async () => {
    const kept = Object.entries(localStorage).filter(([key]) => /voice|network|theme|pref|room\./.test(key))
    return JSON.stringify([await window.vostrala.prefs.get(), kept.sort()])
  })

const isPointerUnderCard = () =>
  page.evaluate(() => {
    const pointer = document.querySelector<HTMLElement>('.tour-pointer')!
    const [x, y] = ['--x', '--y'].map((name) => parseFloat(pointer.style.getPropertyValue(name)))
    return document.elementFromPoint(x!, y!)!.closest('.room-onboarding-coach') !== null
  })

/** Goes from step to step. Each has run to its end when the pointer says its last words. */
async function follow(lastWords: string[]) {
  for (const words of lastWords) {
    await card()
      .getByRole('button', { name: /开始了解|下一步/ })
      .click()
    await page.locator('.tour-pointer').getByText(words).waitFor()
    await expect.poll(isPointerUnderCard).toBe(false)
    expect(await card().getByRole('alert').count()).toBe(0)
  }
  await card().getByRole('button', { name: '下一步' }).click()
  await card().getByRole('button', { name: '完成' }).click()
  await card().waitFor({ state: 'detached' })
}

beforeAll(async () => {
  client = await startClient({ withTours: true, withHelper: true, platform: 'win32' })
  page = await client.page()
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.addInitScript(() => {
    navigator.mediaDevices.getUserMedia = () => {
      document.documentElement.classList.add('microphone-opened')
      return Promise.reject(new Error('not in a tour'))
    }
  })
  await page.setViewportSize({ width: 480, height: 800 })
  const newcomer = client.platform.accounts.find(({ name }) => name === '13800000005')!
  me = newcomer.userId
  await client.signIn(newcomer)
})
afterAll(() => client.stop())

test('somebody new is shown around the client, in a narrow window too', async () => {
  await card().getByText('一起认识沃斯拉').waitFor()
  await follow([
    '也可以创建自己的房间',
    '房间、频道和会员入口',
    '了解报名方式',
    '选择展示已获得的头衔',
    '在这里查看自己的名次',
    '需要帮助时从这里进入',
    '和好友保持联系',
    '在这里添加好友',
  ])
})

test('the first room is explained over the real one, which goes on untouched', async () => {
  await page.setViewportSize({ width: 1400, height: 800 })
  await page.reload()
  const { id } = controls().teammates.createRoom(teammates[0]!.userId)
  controls().rooms.seat(id, me)
  await openPage(`/room/${id}`)
  await card().getByText('房间操作快速上手').waitFor()
  const before = await settings()

  const link = (await page.locator('.main-window .side-nav .link').first().boundingBox())!
  await page.mouse.click(link.x + 5, link.y + 5)
  await follow([
    '进入游戏后加入联机',
    '发送给队友即可邀请上车',
    '在这里和房间成员交流',
    '点击开启麦克风',
    '60% · 仅对自己生效',
    '已加入 A队',
    '已选择按键说话',
    '松开停止',
  ])

  expect(page.url()).toMatch(`/room/${id}`)
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  expect(await settings()).toBe(before)
  expect(await page.locator('.microphone-opened').count()).toBe(0)
  expect(controls().requests.filter(({ path }) => /\/-\d/.test(path))).toEqual([])
})

test('a tour can be seen again from the personal centre, and Escape ends it', async () => {
  await openPage('/profile')
  await page.getByRole('button', { name: '房间操作' }).click()
  await card().getByText('房间操作快速上手').waitFor()
  await page.keyboard.press('Escape')
  await card().waitFor({ state: 'detached' })
  expect(await page.evaluate((id) => localStorage.getItem(`vostrala.room-onboarding.v2.${id}`), me)).toBe(
    'seen',
  )
})
