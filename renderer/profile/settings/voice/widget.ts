/*
 * Loads the widget's options and the screen permission from the shell, and saves each switch back
 * through it. Loading starts at once, and `widgetAvailable` stays false until the options have
 * arrived, which blocks `setWidget`. The permission is read again after each save and whenever the
 * window regains the focus. Failures end up as text in `widgetError` and are not thrown.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import type { ScreenPermission, VoiceWidgetPrefs } from '../../../../bridge'
import { bridge } from '../../../core/bridge'

/** The settings of the floating window that shows who is speaking. They are stored on this machine. */
export function useWidgetSettings() {
  // Placeholders until `load` has finished. The object is replaced as a whole, because a shallow
  // ref doesn't notice a change inside it.
  const widget = shallowRef<VoiceWidgetPrefs>({
    enabled: false,
    hideWhenSilent: false,
    clickThrough: false,
    transparent: false,
  })
  const widgetError = ref('')
  const widgetAvailable = ref(false)
  const widgetSaving = ref(false)
  const widgetPermissionBusy = ref(false)
  const widgetScreenPermission = ref<ScreenPermission>('granted')

  // Catches its own failure, so that `setWidget` doesn't report a completed save as failed.
  async function readPermission() {
    try {
      widgetScreenPermission.value = await bridge().voiceWidget.screenPermission()
    } catch {
      widgetError.value = '屏幕录制权限读取失败，请重启客户端'
    }
  }

  async function load() {
    const isOffered = await bridge()
      .voiceWidget.available()
      .catch(() => false)
    if (isOffered !== true) {
      widgetError.value = '语音小窗需要重启客户端后生效'
      return
    }
    try {
      widget.value = (await bridge().prefs.get()).voiceWidget
      // Each switch saves all options. Before they are loaded, it would overwrite them with the defaults.
      widgetAvailable.value = true
      // A failure here shows the error, but leaves the switches usable, because the options are
      // already loaded.
      widgetScreenPermission.value = await bridge().voiceWidget.screenPermission()
    } catch {
      widgetError.value = '语音小窗设置加载失败'
    }
  }
  void load()

  // The user may have granted the permission in the system's settings before coming back to this window.
  const onFocus = () => void (widgetAvailable.value && readPermission())
  window.addEventListener('focus', onFocus)
  onScopeDispose(() => window.removeEventListener('focus', onFocus))

  async function setWidget(option: keyof VoiceWidgetPrefs, on: boolean) {
    // Each save starts from `widget.value`. Two overlapping saves would start from the same
    // options, and the later one would undo the earlier one.
    if (!widgetAvailable.value || widgetSaving.value) return
    widgetSaving.value = true
    widgetError.value = ''
    try {
      const saved = await bridge().prefs.set({ voiceWidget: { ...widget.value, [option]: on } })
      // Shows what the shell returned, not what was requested.
      widget.value = saved.voiceWidget
      await readPermission()
    } catch {
      widgetError.value = '语音小窗设置保存失败'
    } finally {
      widgetSaving.value = false
    }
  }

  async function authorizeWidgetScreen() {
    if (widgetPermissionBusy.value) return
    widgetPermissionBusy.value = true
    widgetError.value = ''
    try {
      const { requestScreenPermission, openScreenSettings } = bridge().voiceWidget
      widgetScreenPermission.value = await requestScreenPermission()
      // If the request alone didn't grant the permission, the user is sent to the system's
      // settings. The focus listener reads the result when they return.
      if (widgetScreenPermission.value === 'required') await openScreenSettings()
    } catch {
      widgetError.value = '屏幕录制授权失败，请重启客户端后重试'
    } finally {
      widgetPermissionBusy.value = false
    }
  }

  return {
    widget,
    widgetError,
    widgetAvailable,
    widgetSaving,
    setWidget,
    widgetScreenPermission,
    widgetPermissionBusy,
    authorizeWidgetScreen,
  }
}
