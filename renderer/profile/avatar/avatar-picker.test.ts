/*
 * Runs the avatar picker on a served page whose answers each test sets, and drives it by clicking
 * tiles and picking files. It covers the built-in fallback, the order of the server's list and the
 * checks before a user's own picture is sent. The helpers wait with `pass` after each action, so
 * that expectations see its result.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { pass, refusal, useServedPage } from '../../core/api/served-page.fixture'
import { useAccount } from '../../core/data'
import { control, text } from '../../login/as-user.fixture'
import AvatarPicker from './AvatarPicker.vue'

const page = useServedPage([])
const saved = vi.fn()
const closed = vi.fn()
const upload = vi.fn(() => ({ id: 7 }))

beforeEach(() => {
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:picture')
  // Uploads have an answer, so the last test can prove by this mock that none was sent.
  page.answers['POST /me/avatar'] = upload
})

const show = () =>
  page.show(AvatarPicker, { onSaved: saved, onClose: closed }, [
    { install: (app) => app.directive('tooltip', {}) },
  ])
const tiles = () => [...document.querySelectorAll<HTMLImageElement>('.tile img')]

async function choose(name: string) {
  tiles()
    .find(({ alt }) => alt === name)!
    .click()
  await pass()
}

async function pickFile(bytes = 1) {
  const input = document.querySelector<HTMLInputElement>('input[type=file]')!
  const file = new File([new Uint8Array(bytes)], 'a.png', { type: 'image/png' })
  // A file input's `files` takes no plain array, so the property is redefined. `configurable`
  // allows this again for a second pick.
  Object.defineProperty(input, 'files', { value: [file], configurable: true })
  input.dispatchEvent(new Event('change'))
  await pass()
}

test('without a list from the server the built-in pictures can be chosen', async () => {
  await show()
  expect(tiles()).toHaveLength(40)
  expect(tiles()[0]!.alt).toBe('Turkish Van Cat')
  expect(control('上传自定义头像').disabled).toBe(true)
  expect(text()).toContain('实名认证后才可上传自定义头像')

  page.answers['POST /me/avatar/preset'] = refusal('今天换得太勤了')
  await choose('Octopus')
  expect(text()).toContain('今天换得太勤了')
  // A refused choice shows its message and mustn't count as saved.
  expect(saved).not.toHaveBeenCalled()

  page.answers['POST /me/avatar/preset'] = () => ({ id: 7, avatar_url: '/octopus' })
  await choose('Octopus')
  expect(page.sent('POST /me/avatar/preset').at(-1)).toEqual({ preset: 'octopus' })
  expect([saved, closed].map((event) => event.mock.calls.length)).toEqual([1, 1])
  expect(useAccount().currentUser?.avatar_url).toBe('/octopus')
})

test("the server's list stands category by category, with our own pictures where we have them", async () => {
  const preset = (slug: string, category: string) => ({
    slug,
    name: slug,
    category,
    url: `https://p/${slug}`,
  })
  page.answers['GET /me/avatar/presets'] = () => ({
    items: [preset('new', 'b'), preset('octopus', 'a'), preset('newer', 'b')],
  })
  await show()
  // Category b occurs first, so both its entries come before octopus, which the server put between
  // them. Octopus shows the built-in picture instead of the server's address.
  expect(tiles().map(({ src }) => src)).toEqual([
    'https://p/new',
    'https://p/newer',
    expect.stringMatching(/octopus.*webp/),
  ])
})

test('a picture that is too large is refused, and one of another account is never uploaded', async () => {
  useAccount().currentUser!.realname_verified = true
  await show()
  // One byte over the limit is the smallest size that is refused.
  await pickFile(8 * 1024 * 1024 + 1)
  expect(text()).toContain('图片不能超过 8 MB')

  await pickFile()
  expect(text()).toContain('裁剪头像')
  // Only the id changes. The copy keeps the user verified, so it is the change of account that
  // closes the crop.
  useAccount().currentUser = { ...useAccount().currentUser!, id: 8 }
  await pass()
  expect(text()).not.toContain('裁剪头像')
  // The second pick cleared the message of the first.
  expect(text()).not.toContain('图片不能超过')
  expect(control('上传自定义头像').disabled).toBe(false)
  expect(upload).not.toHaveBeenCalled()
})
