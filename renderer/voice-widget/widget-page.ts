import '@vostrala/tokens/fonts.css'
import '@vostrala/tokens/tokens.css'
import '@vostrala/tokens/base.css'
import './page.css'
import { createApp } from 'vue'
import type { VoiceWidgetBridge } from '../../bridge/voice-widget'
import VoiceWidget from './VoiceWidget.vue'

/** The bridge script defines this before the page starts. */
declare const voiceWidget: VoiceWidgetBridge

createApp(VoiceWidget, { bridge: voiceWidget }).mount('#app')
