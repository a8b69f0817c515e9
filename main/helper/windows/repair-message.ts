import type { RepairResult } from '../../../bridge/records/repair'

const NO_ELEVATION = '没有获得管理员授权，组网服务未修复'
export const DECLINED = 1223

type Failure = Partial<RepairResult>
type Rule = [(failure: Failure) => boolean, string]

const reason =
  (...reasons: string[]) =>
  ({ errorReason }: Failure) =>
    errorReason !== undefined && reasons.includes(errorReason)
const code =
  (...codes: (string | number)[]) =>
  ({ errorCode }: Failure) =>
    errorCode !== undefined && codes.includes(errorCode)
const either =
  (...tests: ((failure: Failure) => boolean)[]) =>
  (failure: Failure) =>
    tests.some((test) => test(failure))
const unverified =
  (...reasons: string[]) =>
  (failure: Failure) =>
    failure.stage === 'verify_service' && reason(...reasons)(failure)

/** The first rule that applies gives the message. */
const RULES: Rule[] = [
  [({ timedOut }) => timedOut === true, '修复组网服务超时，请重启电脑后再试，或重新安装客户端'],
  [code(DECLINED), NO_ELEVATION],
  [
    reason('shutdown_reported_transient'),
    '系统服务管理器暂时繁忙（可能刚结束关机流程），请稍后重试「修复组网服务」',
  ],
  [
    either(reason('shutdown_in_progress'), code(1115)),
    '系统正在关机或注销，请开机稳定后再执行「修复组网服务」',
  ],
  [
    either(reason('spawn_blocked'), code('EPERM', 5)),
    '没有足够权限修复组网服务。请关闭杀毒/SmartScreen 拦截后，以管理员身份重新安装或修复',
  ],
  [
    either(reason('component_missing'), code('ENOENT', 3)),
    '找不到组网服务组件。请以管理员身份重新安装客户端后再修复',
  ],
  [
    either(reason('rpc_stub_data'), code(1783)),
    '系统服务配置暂时不可用。请稍后重试「修复组网服务」；不要反复强制删除服务',
  ],
  [
    unverified('pipe_pid_mismatch', 'hello_build_mismatch', 'pipe_unavailable', 'image_mismatch'),
    '组网服务进程在运行但通信异常。请再点一次「修复组网服务」；仍失败请重启电脑后重试',
  ],
  [unverified('not_running'), '组网服务未能保持运行。请再试一次修复；若反复失败请重启电脑后重装客户端'],
  [unverified('config_mismatch'), '组网服务注册信息与当前客户端不一致。请重新安装客户端以修复服务'],
  [({ stage }) => stage === 'spawn', '无法启动修复程序。请检查杀毒/SmartScreen 是否拦截，并以管理员身份重试'],
]

export function repairFailureMessage(failure: Failure): string {
  const known = RULES.find(([applies]) => applies(failure))
  if (known) return known[1]
  const shown = failure.exitCode ?? failure.errorCode
  return `修复组网服务失败${shown === undefined ? '' : `（${shown}）`}，请重新安装客户端或联系客服`
}
