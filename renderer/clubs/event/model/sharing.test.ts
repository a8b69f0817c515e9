import { expect, test } from 'vitest'
import { eventOf } from '../event.fixture'
import { buildEventShareText } from './sharing'

const LINK = 'https://www.vostrala.com/events/cup'

test.each([
  [
    'without a template or a group',
    {},
    `【沃斯拉】冬季杯\nblocks · 沃斯拉\n点链接查看活动，也可打开沃斯拉客户端完成报名：\n${LINK}`,
  ],
  [
    'the group',
    { club_event_share_template: '{链接}\n{QQ群信息}', qq_group: ' 7001 ' },
    `${LINK}\n活动 QQ 群：7001`,
  ],
  ['no link', { club_event_share_template: '来玩{活动}\n\n' }, `来玩冬季杯\n${LINK}`],
  ['text that touches the link', { club_event_share_template: 'go{链接}！{链接}' }, `go ${LINK} ！${LINK}`],
  ['other braces', { club_event_share_template: '{时间} { 活动 } {链接}' }, `{时间} { 活动 } ${LINK}`],
  [
    'a title with signs',
    { title: '$1 $& 杯', club_event_share_template: '{活动} {链接}' },
    `$1 $& 杯 ${LINK}`,
  ],
])('%s', (_case, fields, text) => {
  expect(buildEventShareText(eventOf(fields))).toBe(text)
})
