/** The steps of a helper repair, with the names that the user sees. */
export const repairStages = {
  download_components: '下载并校验组网组件',
  elevation: '管理员授权',
  lifecycle_lock: '等待其他服务操作完成',
  connect_scm: '连接系统服务管理器',
  stop_existing_service: '停止现有组网服务',
  create_service: '注册组网服务',
  change_service_config: '更新组网服务配置',
  remove_damaged_service: '清理损坏的服务注册',
  wait_service_removed: '等待旧服务清理完成',
  set_service_sid: '配置服务隔离',
  set_delayed_auto_start: '配置开机启动',
  set_service_description: '更新服务信息',
  rollback_created_service: '回退未完成的服务注册',
  set_recovery_actions: '配置故障恢复',
  set_noncrash_recovery: '配置异常恢复',
  start_service: '启动组网服务',
  wait_running: '等待服务启动完成',
  verify_service: '验证服务状态与通信',
  installation_evidence: '保存修复记录',
  handshake: '重新连接并核对服务版本',
} as const

export type RepairStage = keyof typeof repairStages

export const isRepairStage = (value: unknown): value is RepairStage =>
  typeof value === 'string' && Object.hasOwn(repairStages, value)

export type RepairOrigin = 'profile' | 'room' | 'steward' | 'unknown'

export interface RepairProgressEvent {
  operationId: string
  stage: RepairStage
  state: 'running' | 'succeeded' | 'failed'
  /** The time that the installer's log gives for this event. Only on Windows. */
  at?: string
  elapsedMs?: number
  errorCode?: number
}

export interface RepairResult {
  ok: boolean
  operationId?: string
  stage: RepairStage | 'install_path' | 'spawn' | 'component_restore' | 'version' | 'client'
  errorCode?: number | string
  errorReason?: string
  exitCode?: number
  timedOut?: boolean
  /** The user declined the administrator prompt. */
  cancelled?: boolean
  /** The text for the user. Present on failures. */
  message?: string
}
