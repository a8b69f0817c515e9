import { expect, test } from 'vitest'
import { avatarSource } from './avatar-source'

test.each([
  ['https://cdn.test/avatars/penguin.webp?v=3', 'penguin'],
  ['https://cdn.test/gecko#x', 'gecko'],
  ['axolotl-pink', 'axolotl-pink'],
])('%s is shown from our own file', (address, slug) => {
  expect(avatarSource(address)).toMatch(new RegExp(`^/.*/${slug}\\.webp`))
})

test.each([
  'https://cdn.test/penguin.png?v=3#x',
  'https://cdn.test/Penguin.webp',
  'https://cdn.test/penguin.webp.bak',
  'https://cdn.test/penguin.webp.webp',
  'https://cdn.test/a.webp?from=/penguin',
  'https://cdn.test/constructor',
])('%s is shown from the server', (address) => {
  expect(avatarSource(address)).toBe(address)
})

test.each(['', null, undefined])('%j leaves the caller its placeholder', (address) => {
  expect(avatarSource(address)).toBe('')
})
