import type { BrowserWindow } from 'electron'
import type { VoiceKeyState, VoiceWidgetPrefs, VoiceWidgetState, VoiceWidgetUpdate } from '../../bridge'
import { isVoiceKeyCode } from '../../bridge/records/voice'
import { isRecord } from '../ipc/read'
import { refuse, type IpcRegistry } from '../ipc/registry'

/**
 * The place that the push-to-talk reader takes. Without its module no key can be read, which is what the page is told;
 * it then offers the other ways to talk.
 */
export function registerVoiceKeyHandlers(registry: IpcRegistry) {
  const otherwise = () => refuse('无效的说话按键')
  registry.handle('voice-key:configure', {
    from: 'window',
    otherwise,
    read: (code) => (code === null || isVoiceKeyCode(code) ? [code] : otherwise()),
    run: ([code]): VoiceKeyState => ({ code, pressed: false, availability: 'unavailable' }),
  })
  registry.handle('voice-key:request-access', { from: 'window', run: () => {} })
}

export interface VoiceWidget {
  getWindow(): BrowserWindow | null
  /** For each new main window; the widget goes when that window does. */
  setupVoiceWidget(mainWindow: BrowserWindow): void
  applyVoiceWidgetPrefs(prefs: VoiceWidgetPrefs): void
  /** After a change of the theme. */
  refreshVoiceWidgetState(): void
  /** The record is as the page sent it. */
  applyVoiceWidgetUpdate(update: Partial<VoiceWidgetUpdate>): void
  voiceWidgetSnapshot(): VoiceWidgetState
}

const notTheWidget = () => refuse('仅语音小窗可读取语音状态')

/** The place that the floating voice widget takes. No widget window exists, so nobody may ask for its state. */
export const createVoiceWidget = (): VoiceWidget => ({
  getWindow: () => null,
  setupVoiceWidget: () => {},
  applyVoiceWidgetPrefs: () => {},
  refreshVoiceWidgetState: () => {},
  applyVoiceWidgetUpdate: () => {},
  voiceWidgetSnapshot: notTheWidget,
})

export function serveVoiceWidget(registry: IpcRegistry, widget: VoiceWidget) {
  registry.handle('voice-widget:available', { from: 'main-window', otherwise: () => false, run: () => true })
  registry.on('voice-widget:update', {
    from: 'main-window',
    read: (update) =>
      isRecord(update) ? [update as unknown as VoiceWidgetUpdate] : refuse('语音状态不合法'),
    run: ([update]) => widget.applyVoiceWidgetUpdate(update),
  })
  registry.handle('voice-widget:snapshot', {
    from: 'voice-widget',
    otherwise: notTheWidget,
    run: () => widget.voiceWidgetSnapshot(),
  })
}
