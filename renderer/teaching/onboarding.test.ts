/*
 * Runs one software tour on fake timers against a small real document, so that each test decides
 * when the page changes and how much time passes. The guide lock and its list of users outlive a
 * test, hence the new user before each and the cleanup after.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { claimGuide, releaseGuide } from './guide'
import { createOnboarding, offerWhenQuiet } from './onboarding'

const tour = createOnboarding('software', 'tour.')
const mayStart = ref(true)
/** Each test has its own user, because a user is offered only one tour until the page is loaded again. */
let userId = 0
let scope = effectScope()

beforeEach(() => {
  vi.useFakeTimers()
  userId += 1
  mayStart.value = true
  document.body.innerHTML = '<p>1</p><dialog></dialog>'
  scope = effectScope()
})
afterEach(() => {
  scope.stop()
  // Frees the module-wide lock for the next test; a tour that never started stores nothing here.
  tour.finish()
  vi.useRealTimers()
})

function offer() {
  const options = { userId: () => userId, mayStart: () => mayStart.value, quietMs: 1000, start: tour.start }
  scope.run(() => offerWhenQuiet(tour, options))
}
async function isOpenAfter(ms: number) {
  await vi.advanceTimersByTimeAsync(ms)
  return tour.open.value
}

test('a tour opens by itself when the page stands still, however its numbers tick', async () => {
  offer()
  expect(await isOpenAfter(900)).toBe(false)
  document.body.append(document.createElement('div'))
  expect(await isOpenAfter(900)).toBe(false)
  // Swaps a text node only, so the countdown restarted at 900 still ends at 1900, before the 2000
  // reached here.
  document.querySelector('p')!.textContent = '2'
  expect(await isOpenAfter(200)).toBe(true)
})

test('it waits for an open dialog and for whatever else its caller knows', async () => {
  const dialog = document.querySelector('dialog')!
  dialog.setAttribute('open', '')
  offer()
  expect(await isOpenAfter(2000)).toBe(false)
  dialog.removeAttribute('open')
  await isOpenAfter(900)
  mayStart.value = false
  expect(await isOpenAfter(2000)).toBe(false)
  mayStart.value = true
  // The full 1000 ms run again, not the 100 that were left.
  expect(await isOpenAfter(1100)).toBe(true)
})

test('who has met it is not offered it again, also after a new start, but can ask for it', async () => {
  expect(tour.start(userId)).toBe(true)
  expect(claimGuide('room')).toBe(false)
  tour.finish(true)
  expect(localStorage.getItem(`tour.${userId}`)).toBe('completed')

  userId += 1
  // A user unknown to this page load, so only the stored record can hold the offer back.
  localStorage.setItem(`tour.${userId}`, 'seen')
  offer()
  expect(await isOpenAfter(2000)).toBe(false)
  expect(tour.start(userId)).toBe(true)
})

test.each([undefined, 0, -1, 1.5])('there is no tour for user %s', (nobody) => {
  expect([tour.start(nobody), tour.open.value, claimGuide('room')]).toEqual([false, false, true])
  // `tour.finish` frees only a lock held by 'software'.
  releaseGuide('room')
})
