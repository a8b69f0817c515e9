import type { NetworkTestStage, NetworkTestStageKey } from '../../../bridge'

const repair = '请关闭此窗口，点击「修复组网服务」，再重新检测。'
const busyServer = '测试服务器暂不可用，与你的网络无关。请稍后重新检测。'
const taken = '网络端口或地址已被占用。请退出其他虚拟网络软件和加速器后重新检测。'
const blockedWay = '连不上中继服务器。请检查防火墙和代理设置，或换用手机热点后重新检测。'

/** Advice by the code with which a stage has ended. */
const byCode: Record<string, string> = {
  network_test_unconfigured: busyServer,
  network_test_no_entry: busyServer,
  network_test_runner_unavailable: busyServer,
  network_test_client_unsupported: '当前版本不支持这项检测。请更新客户端后重新检测。',
  network_test_already_active: '上一次测试的网络尚未回收。请过几分钟再重新检测。',
  client_offline: '账号已在其他客户端登录。请重新登录后再检测。',
  too_many_requests: '检测过于频繁。请过几分钟再重新检测。',

  peer_route_timeout:
    '组网已启动，但一直没有连上测试节点。请检查防火墙和安全软件，或换用手机热点后重新检测。',
  needs_system_approval: '系统尚未允许后台服务。请在系统设置的「登录项与扩展」中允许「沃斯拉」，再重新检测。',
  core_spawn_blocked: '组网程序被安全软件拦截。请把沃斯拉加入信任名单，再重新检测。',
  port_conflict: taken,
  listener_allocation_failed: taken,
  source_bind_addr_unavailable: taken,
  ipv4_addr_conflict: taken,
  dns_failure: '无法解析中继服务器的域名。请检查 DNS 设置后重新检测。',
  unreachable: blockedWay,
  timeout: blockedWay,
  connector_prepare_timeout: blockedWay,
  connector_prepare_failed: blockedWay,
}

/** Other advice by stage: `limited` for a warning, `failed` for a failure whose code isn't listed above. */
const byStage: Record<NetworkTestStageKey, { failed: string; limited?: string }> = {
  environment: { failed: `缺少组网组件，可能已被安全软件删除。${repair}` },
  platform: {
    failed: '无法检查与平台的连接。请检查网络后重新检测。',
    limited: '与平台的直接连接不通畅。请检查网络、DNS 和代理设置。',
  },
  allocation: { failed: '没能准备好测试网络。请检查网络后重新检测。' },
  connection: {
    failed: `组网服务没有建立连接。${repair}`,
    limited: '已连上，但没有用上首选的连接方式，延迟可能偏高。可以换用网线或其他网络再试。',
  },
  packets: {
    failed: '部分数据没有送达，游戏里可能搜不到房间。请检查防火墙，并退出其他虚拟网络软件。',
    limited: '部分数据有延迟或丢失，联机时可能卡顿。可以换用网线或其他网络再试。',
  },
  cleanup: { failed: '', limited: '测试连接没有完全清理。如果随后无法进入房间，请重启客户端。' },
}

/** Returns what a stage's problem means for the user, and what helps. Empty if there is no problem. */
export function stageAdvice({ key, status, code = '' }: NetworkTestStage): string {
  if (status === 'warn') return byStage[key].limited ?? ''
  if (status !== 'fail' && status !== 'unavailable') return ''
  if (Object.hasOwn(byCode, code)) return byCode[code]!
  // An 'unavailable' stage couldn't be tested. This doesn't mean that something is wrong with the machine.
  if (status === 'unavailable' && (key === 'environment' || key === 'packets'))
    return '这一项没有完成，不代表网络有问题。可以重新检测。'
  return byStage[key].failed
}
