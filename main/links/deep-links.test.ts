import { EventEmitter } from 'node:events'
import { beforeEach, expect, test } from 'vitest'
import { createPush } from '../ipc/push'
import { createDeepLinks } from './deep-links'

type Window = ReturnType<typeof createWindow>

const createWindow = () => {
  const received: unknown[] = []
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    send: (_channel: string, link: unknown) => received.push(link),
  })
  const startsNavigation = (url: string, isSameDocument = false) =>
    page.emit('did-start-navigation', { url, isMainFrame: true, isSameDocument })
  const crashes = () => page.emit('render-process-gone')
  return { webContents: page as never, received, startsNavigation, crashes }
}

const summer = { kind: 'event', slug: 'summer' }
const winter = { kind: 'event', slug: 'winter' }

let main: Window | null
let isStarted: boolean
let shown: number
let links: ReturnType<typeof createDeepLinks>

beforeEach(() => {
  main = createWindow()
  isStarted = true
  shown = 0
  links = createDeepLinks({
    mainWindow: () => main as never,
    openMainWindow: () => {
      main ??= createWindow()
      shown++
    },
    isStarted: () => isStarted,
    isAppPage: (url) => url.startsWith('file:'),
    push: createPush(() => true),
  })
})

test('the newest link waits for the page; once the page has asked, links are pushed to it', () => {
  links.handleDeepLink('vostrala://event/summer')
  links.handleDeepLink('vostrala://event/winter')
  links.handleDeepLink('vostrala://nowhere')
  expect(links.takeDeepLink(main!.webContents)).toEqual(winter)
  expect(links.takeDeepLink(main!.webContents)).toBeNull()
  links.handleDeepLink('vostrala://event/summer')
  expect(main!.received).toEqual([summer])
  expect(shown).toBe(3)
})

test.each([
  ['is being loaded anew', () => void main!.startsNavigation('file:///index.html')],
  ['has crashed', () => void main!.crashes()],
  ['was closed, whatever other windows live', () => void (main = null)],
])('a link is kept while the page %s', (_case, leave) => {
  links.takeDeepLink(main!.webContents)
  leave()
  links.handleDeepLink('vostrala://event/summer')
  expect(main!.received).toEqual([])
  expect(links.takeDeepLink(main!.webContents)).toEqual(summer)
})

test('a page that only changes its route or opens a link outside still listens, whoever else asks', () => {
  links.takeDeepLink(main!.webContents)
  links.takeDeepLink(createWindow().webContents)
  main!.startsNavigation('file:///index.html#/rooms', true)
  main!.startsNavigation('https://www.vostrala.com/')
  links.handleDeepLink('vostrala://event/summer')
  expect(main!.received).toEqual([summer])
})

test('a link that comes before the first window opens none', () => {
  main = null
  isStarted = false
  links.handleDeepLink('vostrala://event/summer')
  expect(shown).toBe(0)
  main = createWindow()
  expect(links.takeDeepLink(main.webContents)).toEqual(summer)
})
