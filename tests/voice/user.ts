import type { Client } from '../client'
import { attachEar } from './ear'

export type User = Awaited<ReturnType<typeof signIn>>

/** Signs the account in, with probes at its speakers and its microphone. */
export async function signIn(client: Client, index: number) {
  const account = client.platform.accounts[index]!
  const page = await client.signIn(account)
  const ear = await attachEar(page)
  await page.reload()
  // The page's first navigation must have ended: it would replace an address that a test sets earlier.
  await page.getByRole('navigation', { name: '主导航' }).waitFor()
  const bar = page.getByRole('region', { name: '房间语音控制' })
  const button = (name: string) => bar.getByRole('button', { name, exact: true })
  const openMicrophone = async () => {
    await bar.getByRole('button', { name: /^打开麦克风/ }).click()
    await button('关闭麦克风').waitFor()
  }
  /** Opens the microphone if it is closed, so that a test can run after the others or alone. */
  const needMicrophone = async () => {
    await button('打开麦克风').or(button('关闭麦克风')).waitFor()
    if (await button('打开麦克风').isVisible()) await openMicrophone()
  }
  return { client, id: account.userId, page, ear, bar, button, openMicrophone, needMicrophone }
}
