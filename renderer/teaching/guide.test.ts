/*
 * Walks the page-wide guide lock through one ordered sequence of claims and releases.
 */
import { expect, test } from 'vitest'
import { canShowGuide, claimGuide, markGuideShown, releaseGuide } from './guide'

test('one guide at a time, freed only by its owner, and offered to each user once', () => {
  expect([claimGuide('room'), claimGuide('software'), claimGuide('room')]).toEqual([true, false, false])
  releaseGuide('software')
  // Still false, because the release by a non-owner changed nothing.
  expect(canShowGuide(1)).toBe(false)
  markGuideShown(1)
  releaseGuide('room')
  expect([canShowGuide(1), canShowGuide(2)]).toEqual([false, true])
})
