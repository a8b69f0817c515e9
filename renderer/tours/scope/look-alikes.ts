import { reactive } from 'vue'
import { refused } from './guards'

/** A place for notices in which none ever appears. */
export const quietNotice = () =>
  reactive({ current: null, pause() {}, resume() {}, dismiss() {}, runAction: refused })

/** Answered long ago, and never asked again. */
export const answeredQuery = () =>
  reactive({ loading: false, errorText: '', asyncStatus: 'idle', refetch: refused })
