import type { Locator, Page } from 'playwright-core'
import { afterAll, afterEach, describe, expect, test, vi } from 'vitest'
import { teammates } from '../../dev/platform'
import { startClient, type Client } from '../client'
import { holdClock } from '../clock'

/** What happens to a step's requests. The platform never handles the first kind, but does handle the others. */
const troubles = {
  'get no answer': 'drop',
  'are served late': 'hang',
  'lose their answers': 'loseReply',
} as const

/** No request of these steps may keep its user waiting for longer. */
const LONGEST_S = 30
/** A client without an answer asks the server again within this time, because the work may have been done late. */
const SECOND_LOOK_S = 10

const host = teammates[0]!.userId

type User = ReturnType<typeof createUser>

/** The same steps for each kind of trouble, each time with a client of its own. */
export function walk(takeSteps: (user: User) => void) {
  vi.setConfig({ testTimeout: 90_000, hookTimeout: 90_000 })
  describe.each(Object.entries(troubles))('requests %s', (fate, trouble) =>
    takeSteps(createUser(fate, trouble)),
  )
}

function createUser(fate: string, trouble: (typeof troubles)[keyof typeof troubles]) {
  let client: Client | undefined
  let page: Page
  let clock: Awaited<ReturnType<typeof holdClock>>

  const controls = () => client!.platform.controls
  const account = () => client!.platform.accounts[0]!
  const seat = () => controls().teammates.roomOf(account().userId)
  const network = () => page.getByRole('region', { name: '房间网络' }).getByText('房间网络已建立')

  /** Ends all trouble and clears the platform's list of requests. */
  function calm() {
    controls().requests.length = 0
    controls().next.clear()
    // Without this, the dialog that asks for a rating of the last room would cover the lobby.
    controls().next.garble('GET /rooms/pending-ratings', { body: '{"items":[]}' }, Infinity)
  }

  async function start() {
    client = await startClient({ withHelper: true })
    calm()
    clock = await holdClock(client)
    page = await client.page()
    page.setDefaultTimeout(30_000)
  }

  afterEach(async ({ task }) => {
    if (task.result?.state !== 'fail') return
    await client?.stop()
    client = undefined
  })
  afterAll(() => client?.stop())

  return {
    /**
     * Defines a test that continues where the previous step has ended. After a failed step, the next one gets a new
     * client. The first step may begin `outside`, at the sign-in page.
     */
    step: (name: string, take: () => Promise<void>, { outside = false } = {}) =>
      test(`${name}: requests ${fate}`, async () => {
        if (!client) {
          await start()
          if (!outside) await client!.signIn()
        }
        await take()
      }),

    get page() {
      return page
    },
    get client() {
      return client!
    },
    get controls() {
      return controls()
    },
    get account() {
      return account()
    },
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    link: (name: string) => page.getByRole('link', { name, exact: true }),
    dialog: (name: string) => page.getByRole('dialog', { name, exact: true }),
    room: (title: string) => page.getByRole('article', { name: title }),
    voice: (text: string) => page.getByRole('region', { name: '房间语音控制' }).getByText(text),
    network,

    /** The room in which the platform has the user, or null. */
    seat,
    /** Enters another player's room, unless the previous step has already led into one. Returns the room's id. */
    async sit() {
      const id = seat() ?? controls().teammates.createRoom(host).id
      await page.evaluate((to) => void (location.hash = to), `/room/${id}`)
      await network().waitFor()
      return id
    },
    openRoom: (title: string) => controls().teammates.createRoom(host, { title }).id,

    disturb: (route: string, times?: number) => controls().next[trouble](route, times),
    /** Waits until the client gives up its request, or for `seconds` if nothing shows that. Then ends the trouble. */
    async endure(seconds?: number) {
      const { struck, abandoned } = controls().next
      await expect.poll(struck).toBeGreaterThan(0)
      if (seconds) await clock.skip(seconds)
      else if (trouble !== 'loseReply') {
        await clock.skip(LONGEST_S)
        await expect.poll(abandoned).toBeGreaterThan(0)
      }
      calm()
      if (trouble === 'hang') await clock.skip(SECOND_LOOK_S)
    },
    /** Whether the user has to repeat the request, because it never reached the platform. */
    mustRepeat: trouble === 'drop',
    /** The POST requests to `path` that the client has sent since the trouble ended. */
    posted: (path: string) =>
      controls().requests.filter((call) => call.method === 'POST' && call.path === path),
    skip: (seconds: number) => clock.skip(seconds),
    /** Waits for `goal`. If the client doesn't get there by itself, clicks `way`, which it offers to the user. */
    async reach(goal: Locator, way: Locator) {
      const offered = way.and(page.locator(':enabled'))
      await goal.or(offered).first().waitFor()
      // The click may fail, because the client may just have reached `goal` by itself.
      if (!(await goal.isVisible())) await offered.click().catch(() => {})
      await goal.waitFor()
    },
  }
}
