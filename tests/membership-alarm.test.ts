/*
 * Lets a membership run out while its owner sits in a room, and checks the notices, their sounds
 * and the reward that renews it. The test first hooks into the page's playback, then moves the
 * membership through the platform's controls and reads the effects from the page and from
 * `sounds`. The reward arrives while another dialog is open, which shows that its news can wait
 * its turn.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { findFlaws } from '../dev/gallery/flaws'
import { startClient, type Client } from './client'

vi.setConfig({ testTimeout: 120_000 })

const MINUTE = 60_000
const CLUB = 11

let client: Client
afterEach(() => client.stop())

/** Runs in the page. Tells the test about each sound that has really started. */
function watchSounds() {
  const { play } = HTMLMediaElement.prototype
  HTMLMediaElement.prototype.play = function () {
    // The promise is fulfilled only once playback has begun, so a refused start is not reported.
    // Returning the same promise leaves the client's own handling as it was.
    const started = play.call(this)
    void started.then(() => (window as unknown as { heard(file: string): void }).heard(this.src))
    return started
  }
}

test('who plays hears that the membership ends, until a login reward renews it, which shows once in a run', async () => {
  client = await startClient({ withHelper: true })
  const { accounts, controls } = client.platform
  const { userId } = accounts[0]!
  const page = await client.signIn()
  const sounds: string[] = []
  // `heard` must exist before `watchSounds` makes the page call it. A file whose name does not
  // match gives `null` and adds nothing.
  await page.exposeFunction('heard', (file: string) => sounds.push(...(/warning_\w+_vip/.exec(file) ?? [])))
  await page.evaluate(watchSounds)
  const { id } = controls.teammates.createRoom(accounts[1]!.userId)
  controls.rooms.seat(id, userId)
  await page.evaluate((room) => void (location.hash = `/room/${room}`), id)
  await page.getByRole('status').getByText('房间网络已建立').waitFor()

  // With 8 minutes left, the membership is already inside the last 10 minutes, so the warning is
  // due at once.
  controls.commerce.endMemberships(userId, 8 * MINUTE)
  await page.getByText('「萤火联机社」的会员还有 10 分钟到期').waitFor()
  controls.commerce.endMemberships(userId)
  await page.getByText('「萤火联机社」的会员已到期').waitFor()
  expect(await findFlaws(page)).toEqual([])
  // The comparison is exact, so a sound that played twice or in another order would fail here.
  await expect.poll(() => sounds).toEqual(['warning_10_vip', 'warning_end_vip'])

  // The news of the gift waits until the user has closed the open dialog.
  await page.getByRole('button', { name: '邀请', exact: true }).click()
  const invitation = page.getByRole('dialog', { name: '邀请上车' })
  await invitation.waitFor()
  controls.rewards.membership(userId, CLUB, 3)
  await page.getByText('「萤火联机社」的会员已到期').waitFor({ state: 'detached' })
  const gift = page.getByRole('dialog', { name: '登录福利已到账' })
  // The notice of the end has gone, so the client knows about the renewal. A count of 0 therefore
  // means that the gift is held back, not that it is still on its way.
  expect(await gift.count()).toBe(0)
  await page.keyboard.press('Escape')
  await gift.getByText('+3 天会员').waitFor()
  expect(await findFlaws(page)).toEqual([])
  // Even if the platform fails to take the acknowledgement, the dialog must stay closed and the
  // request must not be sent a second time.
  controls.next.fail('POST /me/login-membership-rewards/ack', { status: 500 })
  await gift.getByRole('button', { name: '去俱乐部' }).click()
  await page.waitForURL(`**/clubs?club=${CLUB}`)
  expect(await gift.count()).toBe(0)
  expect(controls.requests.filter(({ path }) => path.endsWith('/ack'))).toHaveLength(1)
})
