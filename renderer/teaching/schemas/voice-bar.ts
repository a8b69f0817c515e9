import { defineSchema } from './schema'

export const voiceBar = defineSchema({
  fields: {
    activeRoom: null,
    audioControl: null,
    audioPopoverId: '',
    controlVolume: 0,
    deafDisabled: false,
    deafPending: false,
    deafTooltip: '',
    inputControl: false,
    joined: false,
    micDisabled: false,
    micPendingLabel: '',
    micTooltip: '',
    notices: [],
    speakingLabel: '',
    statusLabel: '',
    voice: null,
  },
  actions: [
    'act',
    'closeAudioControl',
    'keepAudioControlOpen',
    'openAudioControl',
    'scheduleCloseAudioControl',
    'setAudioPopoverDragging',
    'toggleDeaf',
    'toggleMic',
  ],
})
