import { setImmediate } from 'node:timers/promises'
import type { OnlineSession, OverlayTarget, RepairResult } from '../../bridge'
import type { Diagnostics } from '../diagnostics'
import { isRecord, isText } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import type { RoomNetwork } from '../overlay'

interface Deps {
  roomOverlay: RoomNetwork
  diagnostics: Pick<Diagnostics, 'repairs' | 'networkTests' | 'setOverlayRequester'>
  isQuitting: () => boolean
  onlineSession: () => OnlineSession | null
  /** Returns the installer's address if only a new installation helps after this repair, else null. */
  reinstallUrl: (result: RepairResult) => string | null
  openExternal: (url: string) => Promise<void>
}

const isRoomId = (value: unknown): value is string => isText(value) && /^[1-9]\d*$/.test(value)
const isDottedAddress = (value: unknown): value is string =>
  isText(value) && /^\d{1,3}(\.\d{1,3}){3}$/.test(value)

const hasLease = (target: unknown): target is OverlayTarget =>
  isRecord(target) && Boolean(target.roomId) && isRecord(target.lease) && Boolean(target.lease.provider)

/** Serves the page's requests about the room network and about the repair of the helper service. */
export function serveOverlayChannels(registry: IpcRegistry, deps: Deps) {
  const { roomOverlay } = deps
  const { repairs, networkTests, setOverlayRequester } = deps.diagnostics

  registry.handle('overlay:want', {
    from: 'anyone',
    read: (target, force) => {
      if (target === null) return [null, false]
      // The quit has already stopped the room network. A new one would keep running after the client has ended.
      if (deps.isQuitting()) refuse('客户端正在退出')
      if (repairs.isRepairing()) refuse('请等待组网服务修复完成')
      if (networkTests.holdsNetwork()) refuse('请先结束联网测试，再进入房间')
      return hasLease(target) ? [target, force === true] : refuse('缺少房间号或租约')
    },
    run: async ([target, force]) => {
      if (target) {
        setOverlayRequester(deps.onlineSession())
        roomOverlay.want(target, force)
        // If the network fails at once, pages hear it before this reply. An older state here would hide the failure.
        await setImmediate()
        return roomOverlay.current()
      }
      setOverlayRequester(null)
      return (await roomOverlay.leave()) ?? refuse('房间连接目标已变化')
    },
  })
  registry.handle('overlay:leave', {
    from: 'anyone',
    read: (roomId) => (roomId === undefined || isRoomId(roomId) ? [roomId] : refuse('房间号无效')),
    run: async ([roomId]) => {
      const state = await roomOverlay.leave(roomId)
      if (state && state === roomOverlay.current()) setOverlayRequester(null)
      return state
    },
  })
  registry.handle('overlay:state', { from: 'anyone', run: () => roomOverlay.current() })
  registry.handle('overlay:quality-anchor', {
    from: 'anyone',
    read: (key, ip) => [String(key), isDottedAddress(ip) ? ip : null],
    run: ([key, ip]) => roomOverlay.setQualityAnchor(key, ip),
  })
  registry.handle('overlay:diagnose', {
    from: 'anyone',
    read: (requirements) => [isRecord(requirements) ? requirements : {}],
    run: ([requirements]) => roomOverlay.diagnose(requirements),
  })
  registry.handle('overlay:test-peer', {
    from: 'anyone',
    read: (roomId, ip) => (isText(roomId) && isText(ip) ? [roomId, ip] : refuse('无效的测试目标')),
    run: ([roomId, ip]) => roomOverlay.testPeer(roomId, ip),
  })
  registry.handle('overlay:repair-helper', {
    from: 'window',
    read: (origin) => [
      origin === 'profile' || origin === 'room' || origin === 'steward' ? origin : 'unknown',
    ],
    run: async ([origin], { contents }) => {
      const result = await repairs.repairHelperOnce(origin, (event) =>
        registry.push(contents, 'overlay:repair-progress', event),
      )
      const url = contents.isDestroyed() ? null : deps.reinstallUrl(result)
      // If no browser opens, the user can still read in the result what to do.
      if (url) deps.openExternal(url).catch(() => {})
      return result
    },
  })

  roomOverlay.on('state', (state) => registry.broadcastToWindows('overlay:state-changed', state))
  roomOverlay.on('report', (report) => registry.broadcastToWindows('overlay:report', report))
  roomOverlay.on('trace', (trace) => registry.broadcastToWindows('overlay:trace', trace))
}
