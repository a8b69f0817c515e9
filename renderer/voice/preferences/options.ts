export const gateModeOptions = [
  { value: 'off', label: '自由说话', hint: '打开麦克风后一直发送声音' },
  { value: 'auto', label: '人声触发', hint: '识别到人声才发送声音' },
  { value: 'manual', label: '音量触发', hint: '声音够大才发送' },
  { value: 'push-to-talk', label: '按键说话', hint: '按住指定按键说话' },
] as const

export const noiseSuppressionOptions = [
  { value: 'standard', label: '标准', hint: '减少普通环境声，适合大多数情况' },
  { value: 'enhanced', label: 'AI 增强', hint: '减少更多噪声，比如键盘和鼠标声' },
  { value: 'off', label: '关闭', hint: '不做降噪，保留原始声音' },
] as const

export const micOnJoinOptions = [
  { value: 'remember', label: '记忆', hint: '记住你最后一次手动开麦或闭麦' },
  { value: 'always', label: '总是', hint: '加入语音后自动打开麦克风' },
  { value: 'never', label: '总不', hint: '加入语音后先听，需要手动开麦' },
] as const

export type GateMode = (typeof gateModeOptions)[number]['value']
export type NoiseSuppression = (typeof noiseSuppressionOptions)[number]['value']
export type MicOnJoin = (typeof micOnJoinOptions)[number]['value']
