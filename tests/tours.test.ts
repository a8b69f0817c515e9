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

/** All settings that the user has chosen, without the data that the tours store for themselves. */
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

const next = () => card().getByRole('button', { name: /开始了解|下一步/ })

/** Goes through the steps of a tour. Each step has ended when the pointer shows the step's last words. */
async function follow(lastWords: string[], goOn: () => Promise<void>, end: string) {
  for (const words of lastWords) {
    await goOn()
    await page.locator('.tour-pointer').getByText(words).waitFor()
    await expect.poll(isPointerUnderCard).toBe(false)
    // The controls that the pointer has pressed must give the focus back.
    await expect.poll(() => next().evaluate((button) => button === document.activeElement)).toBe(true)
    expect(await card().getByRole('alert').count()).toBe(0)
  }
  await goOn()
  await card().getByRole('button', { name: end }).click()
  await card().waitFor({ state: 'detached' })
}

beforeAll(async () => {
  client = await startClient({ withTours: true, withHelper: true, platform: 'win32' })
  page = await client.page()
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.addInitScript(() => {
    // Shortens the pointer's pauses, 30 s in all. Those of 80 ms stay: a tour waits 40 of them for a page to load.
    const { setTimeout } = window
    window.setTimeout = ((run: TimerHandler, ms = 0, ...rest: unknown[]) =>
      setTimeout(run, ms === 80 || ms > 2000 ? ms : ms / 10, ...rest)) as typeof window.setTimeout
    navigator.mediaDevices.getUserMedia = () => {
      document.documentElement.classList.add('microphone-opened')
      return Promise.reject(new Error('not in a tour'))
    }
  })
  await page.reload()
  await page.setViewportSize({ width: 480, height: 800 })
  const newcomer = client.platform.accounts.find(({ name }) => name === '13800000005')!
  me = newcomer.userId
  await client.signIn(newcomer)
})
afterAll(() => client.stop())

test('somebody new is shown around the client, in a narrow window and by keyboard too', async () => {
  await card().getByText('一起认识沃斯拉').waitFor()
  await next().focus()
  await follow(
    [
      '也可以创建自己的房间',
      '房间、频道和会员入口',
      '了解报名方式',
      '选择展示已获得的头衔',
      '在这里查看自己的名次',
      '需要帮助时从这里进入',
      '和好友保持联系',
      '在这里添加好友',
    ],
    () => page.keyboard.press('Enter'),
    '去野球场',
  )
  await page.waitForURL(/\/lobby$/)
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
  await follow(
    [
      '进入游戏后加入联机',
      '发送给队友即可邀请上车',
      '在这里和房间成员交流',
      '点击开启麦克风',
      '60% · 仅对自己生效',
      '已加入 A队',
      '已选择按键说话',
      '松开停止',
    ],
    () => next().click(),
    '完成',
  )

  expect(page.url()).toMatch(`/room/${id}`)
  await page.getByRole('status').getByText('房间网络已建立').waitFor()
  expect(await settings()).toBe(before)
  expect(await page.locator('.microphone-opened').count()).toBe(0)
  expect(controls().requests.filter(({ path }) => /\/-\d/.test(path))).toEqual([])
})

test('both tours can be seen again from the personal centre, and Escape ends them', async () => {
  await openPage('/profile')
  const replay = page.getByRole('group', { name: '使用引导' }).getByRole('button')
  await replay.first().click()
  await card().getByText('一起认识沃斯拉').waitFor()
  await page.keyboard.press('Escape')
  await card().waitFor({ state: 'detached' })
  // The focus returns to the button that has opened the tour.
  expect(await replay.first().evaluate((button) => button === document.activeElement)).toBe(true)

  await replay.last().click()
  await card().getByText('房间操作快速上手').waitFor()
  await page.keyboard.press('Escape')
  await card().waitFor({ state: 'detached' })
  expect(page.url()).toMatch(/\/room\//)
  expect(await page.evaluate((id) => localStorage.getItem(`vostrala.room-onboarding.v2.${id}`), me)).toBe(
    'seen',
  )
})
