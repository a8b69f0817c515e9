import { createReplaySender, type ReplayEvent } from './replay-sender'
import { scrubEvent } from './scrub'
import { secretPlaceClass } from './secret'

const fullSnapshot = 2
const flushInterval = 2_000
const snapshotInterval = 30_000
/** The longest delay that timers support. With a longer one, they would fire immediately. */
const longestDelay = 2 ** 31 - 1

interface ReplayOptions {
  websiteId: string
  /** Masks all text, not only the text in inputs. */
  masksText: boolean
  maxDuration: number
  blockSelector: string
  getUrl: () => string
  post: (body: string, final: boolean) => void
}

export type Replay = Awaited<ReturnType<typeof startReplay>>

/** Records what the page shows until `end` is called or `maxDuration` has passed. Loads the recording library. */
export async function startReplay(options: ReplayOptions) {
  const { record } = await import('rrweb')
  const sender = createReplaySender(options.websiteId, options.post)
  const startedAt = Date.now()
  let ended = false
  let stopRecording: (() => void) | undefined

  function end() {
    if (ended) return
    ended = true
    clearInterval(flushing)
    clearTimeout(ending)
    sender.flush()
    stopRecording?.()
  }

  const flushing = setInterval(() => sender.flush(), flushInterval)
  const ending = setTimeout(end, Math.min(options.maxDuration, longestDelay))
  stopRecording = record<ReplayEvent>({
    emit(event) {
      if (ended) return
      // Timers don't run while the machine sleeps, so the time is also checked here.
      if (Date.now() - startedAt > options.maxDuration) return end()
      const scrubbed = scrubEvent(event, options.getUrl()) as unknown as ReplayEvent
      sender.add(scrubbed, event.type === fullSnapshot)
    },
    maskAllInputs: true,
    // `maskAllInputs` doesn't hide the names of selected files.
    ignoreSelector: '[type="file"]',
    maskTextSelector: options.masksText ? '*' : undefined,
    blockClass: secretPlaceClass,
    blockSelector: options.blockSelector || undefined,
    inlineStylesheet: true,
    recordCanvas: false,
    recordCrossOriginIframes: false,
    checkoutEveryNms: snapshotInterval,
    slimDOMOptions: {
      script: true,
      comment: true,
      headMetaDescKeywords: true,
      headMetaSocial: true,
      headMetaRobots: true,
      headMetaHttpEquiv: true,
      headMetaAuthorship: true,
      headMetaVerification: true,
    },
    // `true` means that the error is handled. Errors of the recorder must not appear as errors of the page.
    errorHandler: () => true,
  })
  // If the first snapshot took longer than `maxDuration`, `end` ran before `stopRecording` was set, without effect.
  if (ended) stopRecording?.()

  return {
    end,
    flush: sender.flush,
    pageChanged(url: string) {
      if (!ended) record.addCustomEvent('url-change', { url })
    },
  }
}
