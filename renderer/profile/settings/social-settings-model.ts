import type { SocialPreferences } from '@vostrala/api/records/social'
import { computed, reactive, ref, shallowRef } from 'vue'
import type { NotificationCorner, NotificationMode, NotificationPrefs } from '../../../bridge'
import { defaultNotificationPrefs, normalizeNotificationPrefs } from '../../../bridge/records/preferences'
import { myMessageSide, sendShortcut, sendShortcutLabel } from '../../chat'
import { bridge } from '../../core/bridge'
import { socialPreferencesQuery } from '../../core/social-preferences'
import { failureText } from '../../ui'

const notificationModes = [
  { value: 'custom', label: '沃斯拉通知' },
  { value: 'system', label: '系统通知' },
  { value: 'off', label: '关闭桌面提醒' },
] as const
const cornerOptions = [
  { value: 'bottom-left', label: '左下角' },
  { value: 'bottom-right', label: '右下角' },
  { value: 'top-left', label: '左上角' },
  { value: 'top-right', label: '右上角' },
] as const
const sideOptions = [
  { value: 'right', label: '右侧' },
  { value: 'left', label: '左侧' },
] as const

export function useSocialSettings() {
  const social = socialPreferencesQuery()
  const loading = ref(false)
  const error = ref('')
  const savingKeys = reactive(new Set<keyof SocialPreferences>())
  const savingNotifications = ref(false)
  const notificationPrefs = shallowRef(defaultNotificationPrefs)
  const machineRead = ref(false)
  /** True once all settings are known. If `load` fails, another part of the client may load the preferences later. */
  const loaded = computed(() => machineRead.value && social.loaded)

  /** If notifications are off for the account, they are also off on this machine. */
  const notificationMode = computed(() =>
    social.preferences.notifications_enabled ? notificationPrefs.value.mode : 'off',
  )

  async function load() {
    loading.value = true
    error.value = ''
    const account = social.load().catch(() => {})
    try {
      notificationPrefs.value = normalizeNotificationPrefs((await bridge().prefs.get()).notifications)
      machineRead.value = true
    } catch (failure) {
      error.value = failureText(failure, '社交设置加载失败')
    }
    // A failure to load the account's preferences needs no text here: `error` below shows `loadError` while it lasts.
    await account
    loading.value = false
  }
  void load()

  async function savePreference<K extends keyof SocialPreferences>(key: K, value: SocialPreferences[K]) {
    if (!loaded.value || savingKeys.has(key)) return
    savingKeys.add(key)
    error.value = ''
    try {
      await social.save({ [key]: value })
    } catch (failure) {
      error.value = failureText(failure, '设置保存失败')
    } finally {
      savingKeys.delete(key)
    }
  }

  async function saveNotifications(change: Partial<NotificationPrefs>) {
    if (!loaded.value || savingNotifications.value) return
    savingNotifications.value = true
    error.value = ''
    const before = notificationPrefs.value
    const wanted = normalizeNotificationPrefs({ ...before, ...change })
    try {
      const { notifications } = await bridge().prefs.set({ notifications: wanted })
      if (wanted.mode !== 'off' && !social.preferences.notifications_enabled)
        await social.save({ notifications_enabled: true })
      notificationPrefs.value = normalizeNotificationPrefs(notifications)
    } catch (failure) {
      await bridge()
        .prefs.set({ notifications: before })
        .catch(() => {})
      error.value = failureText(failure, '通知设置保存失败')
    } finally {
      savingNotifications.value = false
    }
  }

  return {
    loading,
    savingKeys,
    savingNotifications,
    error: computed({
      get: () =>
        error.value ||
        (!social.loaded && social.loadError ? failureText(social.loadError, '社交设置加载失败') : ''),
      set: (text) => (error.value = text),
    }),
    loaded,
    load,
    notificationMode,
    notificationPrefs,
    cornerOptions,
    setNotificationCorner: (corner: NotificationCorner) => saveNotifications({ corner }),
    notificationModes,
    setNotificationMode: (mode: NotificationMode) => saveNotifications({ mode }),
    sendShortcut,
    sendOptions: (['enter', 'mod-enter'] as const).map((value) => ({
      value,
      label: sendShortcutLabel(value),
    })),
    myMessageSide,
    sideOptions,
    preferences: computed(() => social.preferences),
    savePreference,
  }
}
