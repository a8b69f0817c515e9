/*
 * Serves the voice widget's channels. Updates from the main window are checked and rebuilt field
 * by field before the widget gets them, and the widget's own page can fetch the current snapshot.
 */
import type { VoiceWidgetPerson, VoiceWidgetUpdate } from '../../../bridge'
import { isRecord } from '../../ipc/read'
import { refuse, type IpcRegistry } from '../../ipc/registry'
import type { VoiceWidget } from '.'

/**
 * Returns a list of one or none, so that `flatMap` drops a malformed entry and keeps the rest of
 * the update.
 */
function readPerson(entry: unknown, connected: boolean): VoiceWidgetPerson[] {
  if (!isRecord(entry)) return []
  const { userId, name, avatarUrl, speaking } = entry
  if (typeof userId !== 'number' || !Number.isSafeInteger(userId) || userId <= 0) return []
  if (typeof name !== 'string' || typeof avatarUrl !== 'string' || typeof speaking !== 'boolean') return []
  // Overlong texts are cut, not refused. Nobody speaks without a connection, whatever the entry
  // says.
  return [
    { userId, name: name.slice(0, 60), avatarUrl: avatarUrl.slice(0, 2048), speaking: connected && speaking },
  ]
}

/**
 * Each flag depends on the one before. With `roomJoined` false, a `connected` of true becomes
 * false and the people become an empty list.
 */
function readUpdate(update: unknown): VoiceWidgetUpdate {
  if (!isRecord(update)) return refuse('语音状态不合法')
  const roomJoined = update.roomJoined === true
  const connected = roomJoined && update.connected === true
  const listed: unknown[] = roomJoined && Array.isArray(update.people) ? update.people : []
  return { roomJoined, connected, people: listed.flatMap((entry) => readPerson(entry, connected)) }
}

export function serveVoiceWidget(registry: IpcRegistry, widget: VoiceWidget) {
  registry.handle('voice-widget:available', { from: 'main-window', otherwise: () => false, run: () => true })
  registry.on('voice-widget:update', {
    from: 'main-window',
    read: (update) => [readUpdate(update)],
    run: ([update]) => widget.applyVoiceWidgetUpdate(update),
  })
  registry.handle('voice-widget:snapshot', {
    from: 'voice-widget',
    otherwise: () => refuse('仅语音小窗可读取语音状态'),
    run: () => widget.voiceWidgetSnapshot(),
  })
}
