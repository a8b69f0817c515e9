/*
 * Checks how reward text is split, by joining the segments into one string in which each link
 * stands between ‹ and ›. The first table needs no claim address; the second passes one with its
 * offsets.
 */
import { expect, test } from 'vitest'
import { splitRewardContent } from './reward-links'

const marked = (...args: Parameters<typeof splitRewardContent>) =>
  splitRewardContent(...args)
    .map(({ text, href }) => (href ? `‹${href}›` : text))
    .join('')

test.each([
  ['见 https://a.cn/x)。', '见 ‹https://a.cn/x›)。'],
  ['(HTTP://a.cn/b_(c))', '(‹HTTP://a.cn/b_(c)›)'],
  ['"https://a.cn"，http://b.cn」！', '"‹https://a.cn›"，‹http://b.cn›」！'],
  ['https://。 javascript:alert(1) ftp://a.cn', 'https://。 javascript:alert(1) ftp://a.cn'],
])('links in %s', (text, links) => {
  expect(marked(text)).toBe(links)
})

/**
 * The emoji takes two UTF-16 units and this address 14, so it stands at offsets 2 and 19 below.
 */
const url = 'https://a.cn/1'
test.each([
  ['at its offset only', url, [2], `🎁‹${url}›领取 ‹${url}再领›`],
  ['never before the last one', url, [19, 2], `🎁‹${url}领取› ‹${url}›再领`],
  ['not where it does not stand', url, [3, 2.5], `🎁‹${url}领取› ‹${url}再领›`],
  ['not when it is no web address', '🎁', [0], `🎁‹${url}领取› ‹${url}再领›`],
])('the claim link is placed %s', (_case, claimUrl, offsets, links) => {
  expect(marked(`🎁${url}领取 ${url}再领`, claimUrl, offsets)).toBe(links)
})
