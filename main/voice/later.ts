import type { VoiceKeyState, VoiceWidgetState } from '../../bridge'
import { isText } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'

/**
 * The place that the push-to-talk reader takes. Without its module no key can be read, which is what the page is told;
 * it then offers the other ways to talk.
 */
export function serveVoiceKeys(registry: IpcRegistry) {
  const otherwise = () => refuse('无效的说话按键')
  registry.handle('voice-key:configure', {
    from: 'window',
    otherwise,
    read: (code) => (code === null || isText(code) ? [code] : otherwise()),
    run: ([code]): VoiceKeyState => ({ code, pressed: false, availability: 'unavailable' }),
  })
  registry.handle('voice-key:request-access', { from: 'window', run: () => {} })
}

/** The place that the floating voice widget takes. No widget window exists, so nobody may ask for its state. */
export function serveVoiceWidget(registry: IpcRegistry) {
  registry.on('voice-widget:update', {
    from: 'main-window',
    read: (update) => [update as never],
    run: () => {},
  })
  registry.handle('voice-widget:snapshot', {
    from: 'voice-widget',
    otherwise: () => refuse('仅语音小窗可读取语音状态'),
    run: (): VoiceWidgetState => refuse('仅语音小窗可读取语音状态'),
  })
}
