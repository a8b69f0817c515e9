/*
 * Checks that a tour closes, and reports one error to the app's handler, when the module of its
 * scene fails to load.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { roomOnboardingOpen, startRoomOnboarding } from '../teaching'
import { RoomOnboardingScene } from '.'

// The factory throws, so importing the scene fails as it would with a missing file.
vi.mock('./room/RoomOnboardingScene.vue', () => {
  throw new Error('the file is gone')
})

test('a tour whose scene can’t be loaded ends, and leaves the page to its user', async () => {
  startRoomOnboarding(1)
  const errorHandler = vi.fn()
  mount(RoomOnboardingScene, { global: { config: { errorHandler } } })
  await flushPromises()
  await expect.poll(() => roomOnboardingOpen.value).toBe(false)
  expect(errorHandler).toHaveBeenCalledOnce()
})
