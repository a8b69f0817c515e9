/*
 * Tests the chat's pictures, from the pure size calculations up to the mounted thumbnail and
 * viewer. The server call is a mock, and object URLs are fakes tracked in `alive`: a URL enters
 * the set when it is made and leaves it when it is revoked. A picture that is dropped without
 * `revokeObjectURL` therefore shows up as a leftover in the set. `beforeEach` empties the set and
 * restarts the numbering, which lets a test expect `blob:1` as its first URL.
 */
import type { ChatMessage } from '@vostrala/api/records/chat'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { api } from '../../core/api'
import { resetAccountData } from '../../core/data'
import { createImageBlobCache } from './image-cache'
import { thumbnailStyle, viewerLayout } from './image-layout'
import ImageMessage from './ImageMessage.vue'
import ImageViewer from './ImageViewer.vue'

vi.mock('../../core/api', () => ({ api: { readMessageImage: vi.fn() } }))
enableAutoUnmount(afterEach)

const read = vi.mocked(api.readMessageImage)
/**
 * The size is enough: `createObjectURL` is mocked and doesn't look at the content.
 */
const blob = (size = 1) => ({ size }) as Blob
const picture = (id: number, part = {}) =>
  ({ id, kind: 'image', revoked_at: null, image: { width: 400, height: 200 }, ...part }) as ChatMessage

/** The object URLs that nobody has revoked. */
const alive = new Set<string>()
beforeEach(() => {
  let made = 0
  alive.clear()
  read.mockReset().mockResolvedValue(blob())
  // `add` returns the set, which keeps the order of insertion, so its last item is the URL just
  // made.
  vi.spyOn(URL, 'createObjectURL').mockImplementation(() => [...alive.add(`blob:${++made}`)].at(-1)!)
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation((url) => void alive.delete(url))
})

// The scale is the smallest of 1, 240 / width and 240 / height: 300 × 1200 gives 0.2 and so 60px,
// while 100 × 50 isn't enlarged. A side of 0 is treated like a missing size.
test.each([
  [{ width: 4000, height: 1000 }, '240px', '4000 / 1000'],
  [{ width: 300, height: 1200 }, '60px', '300 / 1200'],
  [{ width: 100, height: 50 }, '100px', '100 / 50'],
  [{ width: 0, height: 50 }, '240px', '4 / 3'],
  [null, '240px', '4 / 3'],
])('the thumbnail of %j is %s wide', (size, width, aspectRatio) => {
  expect(thumbnailStyle(size)).toEqual({ width, aspectRatio })
})

// The margin leaves 800 × 600 of the viewport. Turned by 90°, the picture is 200 across and 400
// down, so it fits at min(4, 1.5) = 1.5 and is drawn as 600 × 300 before its rotation. At zoom 2
// the scale is 3, and the canvas grows to 400 × 3 + 48 = 1248 in height.
test.each([
  [1, 0, [800, 400], [848, 648]],
  [1, 90, [600, 300], [848, 648]],
  [2, 270, [1200, 600], [848, 1248]],
])('at zoom %i, turned by %i°, the viewer fits the picture', (zoom, rotation, drawn, canvas) => {
  const layout = viewerLayout({ width: 400, height: 200 }, { width: 848, height: 648 }, zoom, rotation)
  expect([Object.values(layout.picture), Object.values(layout.canvas)]).toEqual([drawn, canvas])
})

describe('the cache of large pictures', () => {
  test('drops the least recently viewed, and never the one on screen', async () => {
    let onScreen = 0
    const cache = createImageBlobCache(
      async (id) => blob(id === 4 ? 500 : 40),
      () => onScreen,
      100,
    )
    // The loop assigns `onScreen` itself. Loading 1 again moves it behind 2, so when 3 brings the
    // total to 120 bytes, 2 is removed and 80 remain.
    for (onScreen of [1, 2, 1, 3]) await cache.load(onScreen)
    expect([...cache.entries.keys()]).toEqual([1, 3])
    // Picture 4 is above the limit of 100 on its own, but it is on screen: 1 and 3 go, and 4 stays
    // with its 500 bytes.
    await cache.load((onScreen = 4))
    expect([[...cache.entries.keys()], alive.size]).toEqual([[4], 1])
  })

  test('shares a running load, tries a failed one again, and makes nothing of an answer nobody waits for', async () => {
    const ask = vi.fn(async () => blob())
    // Throws at once instead of rejecting. `fill` calls it inside a `then`, so this ends up in the
    // entry's `error`, too.
    ask.mockImplementationOnce(() => {
      throw new Error()
    })
    const cache = createImageBlobCache(ask, () => null)
    await Promise.all([cache.load(1), cache.load(1)])
    expect(cache.entries.get(1)).toMatchObject({ error: '图片不可用', loading: false })
    const again = cache.load(1)
    // Removes entry 1 while its picture is on the way. When the answer comes, `fill` no longer
    // finds its entry and makes no URL.
    cache.retain(new Set([2]))
    await again
    expect([ask.mock.calls.length, cache.entries.size, alive.size]).toEqual([2, 0, 0])
  })
})

describe('a thumbnail', () => {
  test('shows the local picture while it is sent, and until the stored one is there', async () => {
    const view = mount(ImageMessage, { props: { message: picture(0, { local_image_url: 'blob:local' }) } })
    await view.get('img').trigger('load')
    await view.get('button').trigger('click')
    expect([read.mock.calls, view.emitted('view')]).toEqual([[], undefined])

    // The answer is held back, so that the state between sending and the arrival of the stored
    // picture can be checked.
    let arrive!: (blob: Blob) => void
    read.mockReturnValue(new Promise((resolve) => (arrive = resolve)))
    await view.setProps({ message: picture(9) })
    expect(view.get('img').attributes('src')).toBe('blob:local')
    arrive(blob())
    await flushPromises()
    await view.get('button').trigger('click')
    expect([view.get('img').attributes('src'), view.emitted('view')]).toEqual(['blob:1', [[9]]])
  })

  test('can be retried, and is taken back with its message', async () => {
    read.mockRejectedValueOnce(new Error())
    const view = mount(ImageMessage, { props: { message: picture(9) } })
    await flushPromises()
    expect(view.text()).toContain('图片不可用')
    await view.get('.app-button').trigger('click')
    await flushPromises()
    await view.setProps({ message: picture(9, { revoked_at: 'now' }) })
    // The second event, with an empty URL, withdraws the thumbnail that the first one announced.
    expect(view.emitted('thumbnail')).toEqual([
      [9, 'blob:1'],
      [9, ''],
    ])
    expect([view.emitted('view'), alive.size, read.mock.calls.length]).toEqual([undefined, 0, 2])
  })

  test('that is gone before its picture arrives leaves no address behind', async () => {
    // Unmounting comes before the mocked answer is handled; the flush then lets it arrive.
    mount(ImageMessage, { props: { message: picture(9) } }).unmount()
    await flushPromises()
    expect(alive.size).toBe(0)
  })
})

describe('the viewer', () => {
  const dialog = () => document.querySelector('dialog')
  async function openAt(id: number) {
    // Only picture 2 has a preview, which is what the viewer falls back to when the large picture
    // fails.
    const props = { images: [picture(1), picture(2)], previews: new Map([[2, 'blob:small']]) }
    const view = mount(ImageViewer, { props })
    await view.vm.open(id)
    await flushPromises()
    return view
  }

  test('steps by key, starts each picture unzoomed, and keeps the thumbnail when the large one fails', async () => {
    await openAt(1)
    dialog()!.querySelector<HTMLElement>('[aria-label="放大"]')!.click()
    await flushPromises()
    expect(dialog()!.textContent).toMatch(/1 \/ 2.*125%/)
    expect(dialog()!.querySelector('a')!.download).toBe('chat-image-1.png')

    // Picture 1 has been loaded by now, so this failure only meets the picture stepped to.
    read.mockRejectedValue(new Error())
    dialog()!.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight' }))
    await flushPromises()
    expect(dialog()!.textContent).toMatch(/图片不可用.*2 \/ 2.*100%/)
    expect([dialog()!.querySelector('img')!.src, dialog()!.querySelector('a')]).toEqual(['blob:small', null])
  })

  test.each([
    [
      'its picture is revoked',
      (view: Awaited<ReturnType<typeof openAt>>) => view.setProps({ images: [picture(2)] }),
    ],
    ['the account goes', resetAccountData],
  ])('closes and lets go when %s', async (_case, happen) => {
    // Both cases take away the picture that is open, and its object URL has to go with the dialog.
    await happen(await openAt(1))
    await flushPromises()
    expect([dialog(), alive.size]).toEqual([null, 0])
  })
})
