/** Shown before the host turns on the relay for everybody. */
export const relayAllAdvice =
  '只有当你（房主）的网络不稳定，才建议启用全员增强连接功能。如果只是有部分玩家出现不稳定的情况，建议让该玩家自行启用增强连接功能。'
