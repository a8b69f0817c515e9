import type { DeepDiagnosticsOptions, LowRatingReport, ProblemContext } from '../../bridge'
import { createPageOwner } from '../ipc/page-owner'
import { isId, isRecord, isText } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'
import type { StewardRepairClient } from './steward/repair-client'
import type { Diagnostics } from './wiring'

const readId = (id: unknown): [string] => [String(id)]
const readOptionalId = (id: unknown): [string?] => [isText(id) ? id : undefined]

/** Opens the channels with which a page starts diagnostics. Diagnostics that would disturb each other are refused. */
export function serveDiagnosticsChannels(registry: IpcRegistry, diagnostics: Diagnostics) {
  const { deepDiagnostics, networkTests, repairs, reporter } = diagnostics
  const deepOwner = createPageOwner((owner) => deepDiagnostics.cancel(owner))
  const testOwner = createPageOwner((owner) => networkTests.cancel(owner), 'page-change')

  registry.handle('app:deep-start', {
    from: 'window',
    read: (options) => [options as DeepDiagnosticsOptions],
    run: ([options], { contents }) => {
      if (networkTests.busy()) refuse('请等待联网测试完成')
      return deepDiagnostics.start(deepOwner(contents), options)
    },
  })
  registry.handle('app:deep-read', {
    from: 'window',
    read: readId,
    run: ([id], { contents }) => deepDiagnostics.read(contents.id, id),
  })
  registry.handle('app:deep-cancel', {
    from: 'window',
    otherwise: () => {},
    read: readOptionalId,
    run: ([id], { contents }) => deepDiagnostics.cancel(contents.id, id),
  })

  registry.handle('app:network-test-start', {
    from: 'window',
    run: (_args, { contents }) => {
      if (repairs.isRepairing()) refuse('请等待组网服务修复完成')
      if (deepDiagnostics.busy()) refuse('请先停止深度诊断')
      return networkTests.start(testOwner(contents))
    },
  })
  registry.handle('app:network-test-current', {
    from: 'window',
    run: (_args, { contents }) => networkTests.currentReport(contents.id),
  })
  registry.handle('app:network-test-read', {
    from: 'window',
    read: readId,
    run: ([id], { contents }) => networkTests.read(contents.id, id),
  })
  registry.handle('app:network-test-cancel', {
    from: 'window',
    otherwise: () => {},
    read: readOptionalId,
    run: ([id], { contents }) => networkTests.cancel(contents.id, id),
  })
  registry.handle('app:network-test-upload', {
    from: 'window',
    read: readId,
    run: ([id], { contents }) => networkTests.retryUpload(contents.id, id),
  })

  registry.handle('app:upload-diagnostics', {
    from: 'window',
    otherwise: () => refuse('无效的客户端窗口'),
    // `uploadReport` checks both arguments and says what is wrong with them.
    read: (description, problem) => [description as string, problem as ProblemContext | undefined],
    run: ([description, problem]) => diagnostics.uploadReport(description, problem),
  })
  registry.on('app:report-low-rating', {
    from: 'window',
    read: (report) => [report as LowRatingReport],
    run: ([report]) => reporter.rating(report),
  })
}

/** Opens the channels of the steward's repairs. A repair session belongs to the page that has started it. */
export function serveStewardChannels(registry: IpcRegistry, stewardRepair: StewardRepairClient) {
  const ownerOf = createPageOwner((owner) => stewardRepair.close(owner))
  const recordOf = (value: unknown) => (isRecord(value) ? value : {})

  registry.handle('steward-repair:start', {
    from: 'window-frame',
    read: (result, fullAccess, conversationId) => [
      recordOf(result),
      fullAccess === true,
      isId(conversationId) ? conversationId : undefined,
    ],
    run: ([result, fullAccess, conversationId], { contents }) =>
      stewardRepair.start(ownerOf(contents), result, fullAccess, conversationId),
  })
  registry.handle('steward-repair:read', {
    from: 'window-frame',
    run: (_args, { contents }) => stewardRepair.read(ownerOf(contents)),
  })
  registry.handle('steward-repair:message', {
    from: 'window-frame',
    read: (text) => (isText(text) ? [text] : refuse('无效消息')),
    run: ([text], { contents }) => stewardRepair.message(ownerOf(contents), text),
  })
  registry.handle('steward-repair:permission', {
    from: 'window-frame',
    read: (granted) => [granted === true],
    run: ([granted], { contents }) => stewardRepair.permission(ownerOf(contents), granted),
  })
  registry.handle('steward-repair:local-result', {
    from: 'window-frame',
    read: (result) => [recordOf(result)],
    run: ([result], { contents }) => stewardRepair.localResult(ownerOf(contents), result),
  })
  registry.handle('steward-repair:close', {
    from: 'window-frame',
    run: (_args, { contents }) => stewardRepair.close(ownerOf(contents)),
  })
  registry.handle('steward-repair:output', {
    from: 'window-frame',
    read: (jobId, stream, offset) => {
      const isPosition = Number.isSafeInteger(offset) && (offset as number) >= 0
      if (!isText(jobId) || (stream !== 'stdout' && stream !== 'stderr') || !isPosition)
        return refuse('输出位置无效')
      return [jobId, stream, offset as number]
    },
    run: ([jobId, stream, offset], { contents }) =>
      stewardRepair.output(ownerOf(contents), jobId, stream, offset),
  })
}
