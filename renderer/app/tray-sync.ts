/*
 * Links the app's state and the tray in both directions until the returned function is called: a
 * watcher sends the room, microphone and unread count out, and a subscription brings commands in.
 */
import { watch } from 'vue'
import type { Router } from 'vue-router'
import { unreadCount } from '../chat'
import { bridge } from '../core/bridge'
import { useActiveRoom } from '../seat'
import { useVoice } from '../voice'
import { visitUnasked } from './unasked'

/** Keeps the tray's menu up to date and runs its commands. Returns a function that ends this. */
export function syncTray(router: Router): () => void {
  const { activeRoom } = useActiveRoom()
  const voice = useVoice()

  // Also sent once at the start, so the tray needn't wait for a first change. Without a room,
  // `room` stays null.
  const stopWatching = watch(
    [activeRoom, () => voice.micEnabled, unreadCount],
    ([room, micOn, unread]) =>
      bridge().tray.setState({ room: room && { id: String(room.id), name: room.title }, micOn, unread }),
    { immediate: true },
  )
  // Every command except `toggle-mic` leads back to the room, and does nothing without one.
  const unsubscribe = bridge().tray.onCommand((command) => {
    if (command === 'toggle-mic') voice.toggleMic(!voice.micEnabled).catch(voice.notify)
    else if (activeRoom.value)
      visitUnasked(
        router,
        { name: 'room', params: { id: activeRoom.value.id } },
        `你在「${activeRoom.value.title}」`,
        '返回房间',
      )
  })
  return () => {
    stopWatching()
    unsubscribe()
  }
}
