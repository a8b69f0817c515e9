import { isAbort } from '@vostrala/obs'
import { computed, nextTick, ref, shallowRef, watch } from 'vue'
import { accountEpoch, useLatest } from '../../core/data'
import { socketReady } from '../../core/socket'
import { failureText } from '../../ui'
import { isRetryableError, retryWithBackoff } from '../model'
import { useReadMarking, useWindowFocus, type LoadContext } from './read-marking'
import { distanceToEnd, useReadingPosition } from './reading-position'
import type { PanelSubject } from './subject'

/** The next page is requested when the reader is this close to either end of the stream, in px. */
const PAGING_EDGE = 40

/** `interrupted` means a temporary failure: the page is loaded again when the socket or the user is back. */
type LatestPageState = 'loading' | 'settled' | 'interrupted'

/** Loads the messages of the stream and keeps track of the reader's position in them. */
export function useHistory(subject: PanelSubject) {
  const { props, chat, me, list } = subject
  const stays = useLatest()
  const context = shallowRef<LoadContext>()
  const paging = ref(false)
  const historyError = ref('')
  const latestPage = ref<LatestPageState>('loading')
  /** The `seq` of the last message that existed when the user came. Screen readers read out only newer messages. */
  const historyEnd = ref(Infinity)
  const missesLatest = computed(() => latestPage.value === 'interrupted' && list.value.length > 0)

  const hasNewer = () => chat.hasNewer(props.conversationId)
  const position = useReadingPosition({ hasNewer, paging: () => paging.value })
  const focused = useWindowFocus()
  const markRead = useReadMarking(subject, context, focused)
  const liveContext = () => (context.value?.signal.aborted ? undefined : context.value)

  async function loadLatest({ conversationId, signal }: LoadContext) {
    latestPage.value = 'loading'
    try {
      await retryWithBackoff(() => chat.loadHistory(conversationId), signal)
      if (signal.aborted) return
      latestPage.value = 'settled'
      void position.scrollToBottom()
      void markRead()
    } catch (failure) {
      if (signal.aborted) return
      const passing = isRetryableError(failure)
      latestPage.value = passing ? 'interrupted' : 'settled'
      if (!passing && !isAbort(failure)) historyError.value = failureText(failure, '加载消息失败')
    } finally {
      if (!signal.aborted) historyEnd.value = chat.localMax(conversationId)
    }
  }

  function resumeLatest() {
    const own = liveContext()
    if (own && latestPage.value === 'interrupted') void loadLatest(own)
  }

  /** Loads one page. Returns false if the page failed to load or is no longer wanted. */
  async function loadPage(own: LoadContext, load: (conversationId: number) => Promise<unknown>) {
    paging.value = true
    const came = await retryWithBackoff(() => load(own.conversationId), own.signal).then(
      () => true,
      () => false,
    )
    // `paging` must stay true until the page is drawn. Otherwise the stream would scroll to its end.
    await nextTick()
    if (own === context.value) paging.value = false
    return came && !own.signal.aborted
  }

  function onScroll() {
    const stream = position.scroller.value
    const own = liveContext()
    if (!stream || !own) return
    position.trackScroll(stream)
    if (paging.value) return
    if (stream.scrollTop <= PAGING_EDGE) void loadPage(own, chat.loadOlder)
    else if (hasNewer() && distanceToEnd(stream) < PAGING_EDGE) void loadPage(own, chat.loadNewer)
  }

  async function jumpToLatest() {
    const own = liveContext()
    if (own && (!hasNewer() || (await loadPage(own, chat.loadHistory)))) await position.scrollToBottom()
  }

  watch(
    [() => props.conversationId, () => props.active, me, accountEpoch],
    ([conversationId, active, user, epoch], [, , userBefore, epochBefore = epoch]) => {
      const signal = stays.begin()
      if (!conversationId || !active || epoch !== epochBefore || (userBefore && !user)) stays.end()
      paging.value = false
      historyError.value = ''
      latestPage.value = 'loading'
      historyEnd.value = Infinity
      position.resetTracking()
      context.value = { conversationId, signal }
      if (!signal.aborted) void loadLatest(context.value)
    },
    { immediate: true, flush: 'sync' },
  )

  watch([list, () => props.conversationId], ([, id], [, idBefore]) =>
    // A newly selected conversation opens at its end, even if only its cached messages are there yet.
    id === idBefore ? position.keepPosition() : position.scrollToBottom(),
  )
  watch(
    () => chat.stewardToolSteps(props.conversationId),
    (steps) => steps.length > 0 && position.keepPosition(),
  )
  // If a push or a resync brings the missing messages, the panel stops reporting them as missing.
  watch(
    () => chat.localMax(props.conversationId),
    () => {
      if (latestPage.value === 'interrupted' && !chat.missesMessages(props.conversationId))
        latestPage.value = 'settled'
    },
  )
  watch(focused, (now) => now && resumeLatest())
  watch(socketReady, (ready) => {
    if (!ready) return
    resumeLatest()
    void markRead()
  })

  const { scroller, showJumpToLatest } = position
  return {
    scroller,
    showJumpToLatest,
    paging,
    historyError,
    latestPage,
    historyEnd,
    missesLatest,
    resumeLatest,
    onScroll,
    jumpToLatest,
  }
}
