import { expect, test, vi } from 'vitest'
import { avatarSource } from './avatar-source'

vi.mock('./avatars', () => ({ avatarPictures: new Map([['penguin', 'own:penguin']]) }))

test.each([
  ['https://cdn.test/avatars/penguin.webp?v=3', true],
  ['https://cdn.test/penguin#x', true],
  ['https://cdn.test/penguin.png', false],
  ['https://cdn.test/Penguin.webp', false],
  ['https://cdn.test/penguin.webp.bak', false],
  ['https://cdn.test/a.webp?from=/penguin', false],
  ['', false],
])('the avatar %j is one of ours: %s', (address, isOurs) => {
  expect(avatarSource(address)).toBe(isOurs ? 'own:penguin' : address)
})
