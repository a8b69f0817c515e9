import { ref } from 'vue'
import type { DemoMembers } from '../scope/world'

export function socialPreferencesSettings(): DemoMembers<'SocialPreferencesSettings'> {
  return {
    loaded: ref(true),
    savingKeys: ref(new Set()),

    notificationMode: ref('off'),
    notificationModes: ref([{ value: 'off', label: '关闭桌面提醒' }]),
    notificationPrefs: ref({ mode: 'off', corner: 'bottom-right' }),
    sendShortcut: ref('enter'),
    sendOptions: ref([{ value: 'enter', label: 'Enter' }]),
    myMessageSide: ref('right'),
    sideOptions: ref([{ value: 'right', label: '右侧' }]),
    preferences: ref({ friend_request_policy: 'anyone' }),
  }
}
