/*
 * Describes the two kinds of panel window as data and checks requests against them.
 * `readPanelRequest` takes a request and its kind and yields a host, an allowed address and a
 * title that isn't empty; the kind then supplies the frame and the partition for the window.
 * `allows` is the one address check, used for requests as well as for later navigation.
 */
import { site } from '@vostrala/site'
import type { CloudPanelRequest } from '../../bridge'
import { isId, isRecord, isText } from '../ipc/read'
import { refuse } from '../ipc/registry'
import type { ForeignWindowOptions } from './foreign-window'

const LONGEST_TITLE = 60

/** The differences between the partner's panel for a host and the panel of the game that runs on it. */
export interface PanelKind {
  isAllowed: (url: URL) => boolean
  notAllowed: string
  /** What the user reads when the first page doesn't load; without it, the shell's own error. */
  notLoaded?: string
  frame: Omit<ForeignWindowOptions, 'partition'>
  partition: (hostId: number) => string
}

export const cloudPanel: PanelKind = {
  isAllowed: ({ protocol, hostname }) => protocol === 'https:' && hostname === site.cloudPanelHost,
  notAllowed: '不允许打开该面板地址',
  frame: { title: '云主机面板', width: 1280, height: 820, minWidth: 960, minHeight: 600 },
  // All hosts share one partition, and `persist:` keeps its cookies on the disk between starts.
  partition: () => 'persist:nimbrel-panel',
}

export const cloudHostWeb: PanelKind = {
  isAllowed: ({ protocol, hostname, username, password }) =>
    ['http:', 'https:'].includes(protocol) &&
    !username &&
    !password &&
    (hostname === site.cloudGameDomain || hostname.endsWith(`.${site.cloudGameDomain}`)),
  notAllowed: '不允许打开该后台地址',
  notLoaded: '游戏后台打不开，确认这台云主机已经启动',
  frame: { title: '游戏后台', width: 1100, height: 800, minWidth: 820, minHeight: 600 },
  // A partition of its own keeps the cookies and storage of one host apart from those of another.
  partition: (hostId) => `persist:cloud-host-web-${hostId}`,
}

export const allows = (kind: PanelKind, url: string) => URL.canParse(url) && kind.isAllowed(new URL(url))

export function readPanelRequest(kind: PanelKind, value: unknown): CloudPanelRequest {
  if (!isRecord(value) || !isId(value.hostId)) return refuse('云主机不合法')
  const { hostId, url, title } = value
  if (!isText(url) || !allows(kind, url)) return refuse(kind.notAllowed)
  // An empty title counts as none.
  return { hostId, url, title: isText(title) && title ? title.slice(0, LONGEST_TITLE) : kind.frame.title }
}
