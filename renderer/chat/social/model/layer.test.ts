/*
 * Checks how the layer moves between a drawer and a page over a narrow window, and which widths
 * the drawer accepts. The first group drives the props that the parent would set and reads the
 * reports collected in `told`. The second calls the width composable without a panel element, so
 * the stubbed window width stands in for the parent's.
 */
import { describe, expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { clearActiveRoom, setActiveRoom } from '../../../seat'
import { openSocial, signIn, use } from '../social.fixture'
import { useSocialPanelWidth } from './panel-width'

describe('the page of a narrow window', () => {
  test.each([
    ['the drawer', true],
    ['the main window', false],
  ])('after work in %s it covers the window: %s; the drawer stays as it was', async (_last, covers) => {
    // Both kinds of work happen while the window is wide. They decide only whether the page is
    // open once the window is narrowed.
    await signIn()
    const { model, props, told } = await openSocial()
    model.recordSocialInteraction()
    if (!covers) props.mainInteraction += 1
    await nextTick()
    props.fullscreenMode = true
    await nextTick()
    expect([model.expanded, told.at(-1)]).toEqual([covers, covers])
    // Collapsing in a narrow window closes the page alone, so the drawer is open again after
    // widening.
    model.collapseSocial()
    props.fullscreenMode = false
    await nextTick()
    expect([model.expanded, told.at(-1)]).toEqual([true, false])
  })

  test('leaves the layer as it is when a room opens', async () => {
    await signIn()
    const { model } = await openSocial(true)
    setActiveRoom({ id: 9, title: '房' })
    await nextTick()
    expect([model.expanded, model.channel]).toEqual([false, 'chat'])
    clearActiveRoom()
  })

  test.each(['has slid out', 'is widened on the way'])(
    'frees the main window only when it %s',
    async (end) => {
      await signIn()
      const { model, props, told } = await openSocial(true)
      model.expandSocial()
      await nextTick()
      model.collapseSocial()
      await nextTick()
      // Collapsing has reported nothing yet, because the page still covers the window while it
      // slides out.
      expect(told).toEqual([false, true])
      if (end === 'has slid out') void model.finishSocialExit()
      else props.fullscreenMode = false
      await nextTick()
      expect(told).toEqual([false, true, false])
    },
  )
})

describe('the width of the drawer', () => {
  const KEY = 'vostrala.social.width'
  async function drawer(parentWidth: number, stored: string) {
    localStorage.setItem(KEY, stored)
    vi.stubGlobal('innerWidth', parentWidth)
    return (await use(() => useSocialPanelWidth(ref(null)))).model
  }

  // The upper limit is 30% of the width, 300 of 1000 and 576 of 1920, but 3000 stops at 760
  // instead of 900. A stored value that is no usable width gives the upper limit here, and one
  // that is too small is raised to 280. A window of 200 px squeezes all three values to 200.
  test.each([
    [1000, '290', [280, 290, 300]],
    [3000, 'wide', [280, 760, 760]],
    [1920, '-5', [280, 576, 576]],
    [1920, '100', [280, 280, 576]],
    [200, '760', [200, 200, 200]],
  ])('in %i px with "%s" stored', async (parentWidth, stored, expected) => {
    const { minWidth, width, maxWidth } = await drawer(parentWidth, stored)
    expect([minWidth, width, maxWidth]).toEqual(expected)
  })

  // An arrow key moves the width by 16 px, from 400 to 416 or 384. Tab must keep its default
  // action, or the focus could not leave the handle.
  test.each([
    ['ArrowLeft', '416'],
    ['ArrowRight', '384'],
    ['Home', '280'],
    ['End', '576'],
    ['Tab', '400'],
  ])('%s stores %s', async (key, stored) => {
    const event = new KeyboardEvent('keydown', { key, cancelable: true })
    ;(await drawer(1920, '400')).resizeWithKeyboard(event)
    expect([localStorage.getItem(KEY), event.defaultPrevented]).toEqual([stored, key !== 'Tab'])
  })
})
