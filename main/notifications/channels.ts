import type { MessageNotification, NotificationTarget } from '../../bridge'
import { isId, isRecord } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import type { Notifications } from './center'
import { readNotification } from './read-notification'

const LOWEST_CARD = 71
const HIGHEST_CARD = 160

const readFlag = (value: unknown) => (typeof value === 'boolean' ? value : refuse('不是开关值'))

const readConversation = (value: unknown) => (isId(value) ? value : refuse('会话不合法'))

const readSeq = (value: unknown) =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : refuse('消息序号不合法')

const readHeight = (value: unknown) =>
  typeof value === 'number' && value >= LOWEST_CARD && value <= HIGHEST_CARD
    ? Math.ceil(value)
    : refuse('高度不合法')

function readTarget(value: unknown): NotificationTarget {
  if (!isRecord(value) || (value.userId !== null && !isId(value.userId))) return refuse('账号不合法')
  return { userId: value.userId, enabled: readFlag(value.enabled) }
}

export function serveNotifications(registry: IpcRegistry, notifications: Notifications) {
  registry.handle('notifications:show', {
    from: 'main-frame',
    otherwise: () => false,
    // The payload is checked in `run`. A refusal here would reject the page's call, which expects false instead.
    read: (payload) => [payload as MessageNotification],
    run: ([payload]) => {
      const notification = readNotification(payload)
      return notification !== null && notifications.show(notification)
    },
  })
  registry.on('notifications:configure', {
    from: 'main-frame',
    read: (target) => [readTarget(target)],
    run: ([target]) => notifications.configure(target),
  })
  registry.on('notifications:view', {
    from: 'main-frame',
    read: (conversationId) => [conversationId === null ? null : readConversation(conversationId)],
    run: ([conversationId]) => notifications.view(conversationId),
  })
  registry.on('notifications:read', {
    from: 'main-frame',
    read: (conversationId, seq) => [readConversation(conversationId), readSeq(seq)],
    run: ([conversationId, seq]) => notifications.markRead(conversationId, seq),
  })
}

export function serveNotificationCards(registry: IpcRegistry, notifications: Notifications) {
  const notACard = () => refuse('没有通知窗口权限')
  registry.handle('notification-card:snapshot', {
    from: 'window-frame',
    otherwise: notACard,
    run: (_args, { window }) => notifications.cardOf(window)?.snapshot() ?? notACard(),
  })
  registry.on('notification-card:ready', {
    from: 'window-frame',
    read: (height, reducedMotion) => [readHeight(height), readFlag(reducedMotion)],
    run: ([height, reducedMotion], { window }) => notifications.cardOf(window)?.ready(height, reducedMotion),
  })
  registry.on('notification-card:resize', {
    from: 'window-frame',
    read: (height) => [readHeight(height)],
    run: ([height], { window }) => notifications.cardOf(window)?.resize(height),
  })
  registry.on('notification-card:hover', {
    from: 'window-frame',
    read: (isInside) => [readFlag(isInside)],
    run: ([isInside], { window }) => notifications.cardOf(window)?.hover(isInside),
  })
  registry.on('notification-card:dismiss', {
    from: 'window-frame',
    run: (_args, { window }) => notifications.cardOf(window)?.dismiss(),
  })
  registry.on('notification-card:open', {
    from: 'window-frame',
    run: (_args, { window }) => notifications.cardOf(window)?.open(),
  })
}
