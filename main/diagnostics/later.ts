import { refuse } from '../ipc/registry'
import type { DiagnosticToolkit } from './services'

const notYet = (): never => refuse('这个版本还没有这项诊断功能')
const nothing = () => {}
const done = async () => {}
const unavailable = async () => ({ status: 'unavailable' })
const emptyStore = { snapshot: unavailable, prune: done, resume: done }

/**
 * The place that the diagnostics services take. Until then nothing is recorded and nothing runs, so nothing is busy,
 * and whoever asks for a run is told so.
 */
export const diagnosticToolkit: DiagnosticToolkit = {
  createDeepDiagnosticsRunner: () => ({
    busy: () => false,
    start: notYet,
    read: () => refuse('诊断任务不存在'),
    cancel: nothing,
    snapshot: () => [],
  }),
  createNetworkTestRunner: () => ({
    busy: () => false,
    start: notYet,
    currentReport: () => null,
    read: () => refuse('联网测试不存在或账号已切换'),
    cancel: nothing,
    retryUpload: () => refuse('联网测试不存在或账号已切换'),
    resumeUploads: done,
    snapshot: () => null,
  }),
  createStewardRepairClient: () => ({
    start: notYet,
    read: () => null,
    message: () => refuse('修复会话已结束'),
    permission: notYet,
    localResult: notYet,
    close: done,
    output: () => refuse('执行记录不存在'),
  }),
  createIncidentJournal: () => ({ record: nothing, snapshot: unavailable, prune: done }),
  createRepairReceiptStore: () => ({ ...emptyStore, begin: () => ({ progress: nothing, finish: nothing }) }),
  createFeedbackSpool: () => ({ ...emptyStore, enqueueEvidence: nothing }),
  createAutoDiagnosticsReporter: () => ({
    report: nothing,
    rating: nothing,
    discovery: nothing,
    resume: done,
  }),
  createQualityWindowCapture: () => ({ observe: nothing, stateChanged: nothing, dispose: nothing }),
  createGameProcessWatcher: () => ({
    on: nothing,
    setRoom: nothing,
    current: () => [],
    diagnosticState: () => ({}),
    dispose: nothing,
  }),
  createLanDiscoveryObserver: () => ({
    tick: nothing,
    snapshot: () => [],
    diagnosticState: () => ({}),
    dispose: nothing,
  }),
  startRuntimeSampler: () => nothing,
  uploadDiagnosticReport: notYet,
  collectEnvironment: unavailable,
  collectStewardContext: unavailable,
  flushIncidentJournals: done,
  flushRepairReceipts: done,
  flushFeedbackSpools: done,
}
