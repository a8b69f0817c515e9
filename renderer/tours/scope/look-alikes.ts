import { reactive } from 'vue'
import { refused } from './guards'

/** A place for notices in which none ever appears. */
export const quietNotice = () =>
  reactive({ notices: [], pause() {}, resume() {}, dismiss() {}, runAction: refused })

/** A query that has its answer: the view shows neither a wait nor a failure. */
export const answeredQuery = () =>
  reactive({ loading: false, errorText: '', asyncStatus: 'idle', refetch: refused })
