import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import type { MainWindowBridge, Preferences } from '../bridge'
import { startClient, type Client } from './client'

type Bridged = { vostrala: MainWindowBridge }

let client: Client
afterEach(() => client.stop())

const dataFile = (name: string) => path.join(client.folder, 'data', name)
const isInside = (page: Page) => page.getByRole('navigation', { name: '主导航' }).waitFor()
const preferencesOf = (page: Page) => page.evaluate(() => (window as unknown as Bridged).vostrala.prefs.get())
const save = (page: Page, patch: Partial<Preferences>) =>
  page.evaluate((patch) => (window as unknown as Bridged).vostrala.prefs.set(patch), patch)

test('a day with a refusing keychain, on which somebody else signs in, loses no saved account', async () => {
  client = await startClient()
  const { accounts } = await preferencesOf(await client.signIn())

  await writeFile(dataFile('Keychain.locked'), '')
  await client.restart()
  const { token } = await preferencesOf(await client.signIn(client.platform.accounts[1]))
  expect(await readFile(dataFile('preferences.json'), 'utf8')).not.toContain(token)

  await client.quit()
  await rm(dataFile('Keychain.locked'))
  await client.restart()
  const page = await client.page()
  await page.getByRole('button', { name: accounts[0]!.nickname, exact: true }).click()
  await isInside(page)
  expect((await preferencesOf(page)).accounts).toEqual(accounts)
})

test('a sign-out that could not be written is written later, and holds at the next start', async () => {
  client = await startClient()
  const page = await client.signIn()
  // A folder in the file's place makes every write fail, on any system.
  await rm(dataFile('preferences.json'))
  await mkdir(dataFile('preferences.json'))
  await save(page, { token: null })
  await expect.poll(client.output).toContain('保存设置失败')
  await rm(dataFile('preferences.json'), { recursive: true })
  const stored = async () => JSON.parse(await readFile(dataFile('preferences.json'), 'utf8')) as unknown
  // Each failed write doubles the pause before the next try, so this may take as long as the folder was there.
  await expect.poll(stored, { timeout: 30_000 }).toMatchObject({ tokenEnc: null })

  await client.restart()
  await (await client.page()).getByRole('region', { name: '选择登录账号' }).waitFor()
})
