import { expect, test } from 'vitest'
import { activeGuide, canShowGuide, claimGuide, markGuideShown, releaseGuide } from '.'

test('one guide at a time, freed only by its owner, and offered to each user once', () => {
  expect([claimGuide('room'), claimGuide('software'), claimGuide('room')]).toEqual([true, false, false])
  releaseGuide('software')
  expect([activeGuide.value, canShowGuide(1)]).toEqual(['room', false])
  markGuideShown(1)
  releaseGuide('room')
  expect([activeGuide.value, canShowGuide(1), canShowGuide(2)]).toEqual([null, false, true])
})
