/*
 * Joins the draft, mentions, typing signal, picture and dice into one object of state and handlers
 * for the panel. The parts share `subject`, and the draft's `mentionQuery` and `composing` also
 * steer the mention candidates. A key goes first to the input method or the picker, then to the
 * caret jump, and last to `send`. Text, stickers and pictures are queued in the chat store, and
 * then `showLatest` is called.
 */
import { computed, ref, shallowRef, useId, watch } from 'vue'
import { decodeMentions } from '../model'
import type { PanelSubject } from '../panel/subject'
import { useDiceRoller } from './dice-roller'
import { useDraft } from './draft'
import { useMentionCandidates } from './mentions'
import { usePictureChoice } from './picture'
import { isInputMethodKey, isSendShortcut, sendShortcutLabel } from './preferences'
import { useTyping } from './typing'

interface MentionPickerHandle {
  activeId: string | undefined
  handleKeydown(event: KeyboardEvent): boolean
}

function mentionedIn(wire: string): number[] {
  const ids = decodeMentions(wire, () => '').spans.map(({ uid }) => uid)
  return [...new Set(ids)].sort((a, b) => a - b)
}

/** The composer's part of the panel's model. `showLatest` scrolls to the message that was just sent. */
export function useComposer(subject: PanelSubject, showLatest: () => unknown) {
  const { props, chat, canWrite } = subject
  // `edit` and `jumpOverLabel` are kept out of `text`, because the panel gets them wrapped in
  // `onInput` and `onComposerKeydown`.
  const { edit, jumpOverLabel, ...text } = useDraft(subject)
  const { draft, mentionQuery, composing, composerInput } = text
  const { signalTyping, ...typing } = useTyping(subject)
  const picture = usePictureChoice(subject)
  const dice = useDiceRoller(
    () => props.diceRoomId,
    () => chat.expectMessage(props.conversationId, 'dice'),
  )
  const mentionPicker = shallowRef<MentionPickerHandle | null>(null)
  const showStickers = ref(false)
  const sending = ref(false)

  watch(
    () => props.conversationId,
    () => {
      showStickers.value = false
      // The user may still be typing a message for the previous conversation, so the text box loses the focus.
      composerInput.value?.blur()
    },
  )

  function send() {
    const body = draft.value.trim()
    if (!body || sending.value || !canWrite.value) return
    sending.value = true
    try {
      chat.enqueue(props.conversationId, { kind: 'text', body, mentions: mentionedIn(body) })
    } finally {
      // If `enqueue` throws, this unlocks sending again, and the lines below don't run, so the
      // user keeps the draft.
      sending.value = false
    }
    draft.value = ''
    mentionQuery.value = null
    showLatest()
  }

  function sendSticker(pack: string, id: number) {
    showStickers.value = false
    chat.enqueue(props.conversationId, { kind: 'sticker', payload: { pack, id } })
    showLatest()
    // The pressed sticker has the focus and disappears with its panel. Without this, the next keys would go nowhere.
    composerInput.value?.focus({ preventScroll: true })
  }

  function sendImage() {
    // The chosen picture is handed to the queue before `clearImage` drops it. Without the right to
    // write, it stays selected.
    if (!picture.selectedImage.value || !canWrite.value) return
    chat.enqueueImage(props.conversationId, picture.selectedImage.value)
    picture.clearImage()
    showLatest()
  }

  function onInput(event: Event) {
    edit(event)
    signalTyping()
  }

  function onComposerKeydown(event: KeyboardEvent) {
    // The input method or the picker uses this key. The social layer must not get it, because it would close at Escape.
    if (composing.value || isInputMethodKey(event) || mentionPicker.value?.handleKeydown(event))
      return event.stopPropagation()
    // `jumpOverLabel` prevents the default action itself when it has moved the caret. Other keys
    // that don't send keep their default action.
    if (jumpOverLabel(event) || !isSendShortcut(event)) return
    event.preventDefault()
    send()
  }

  let highlight: Animation | undefined
  function focusComposer() {
    const box = composerInput.value
    if (!box) return
    box.focus({ preventScroll: true })
    // A second call during the animation starts the highlight afresh instead of running two at
    // once.
    highlight?.cancel()
    highlight = box.animate(
      [
        { boxShadow: 'inset 0 0 0 3px var(--accent)', backgroundColor: 'var(--raised)' },
        { boxShadow: 'inset 0 0 0 3px transparent', backgroundColor: 'transparent' },
      ],
      { duration: matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : 900, easing: 'ease-out' },
    )
  }

  return {
    ...text,
    ...useMentionCandidates(subject, mentionQuery, composing),
    ...typing,
    ...picture,
    composerPlaceholder: computed(
      () =>
        `${props.targetLabel ? `发送给${props.targetLabel}` : '说点什么…'}（${sendShortcutLabel()} 发送）`,
    ),
    mentionListId: useId(),
    mentionPicker,
    diceDisabled: dice.disabled,
    diceError: dice.error,
    roll: dice.roll,
    showStickers,
    stickerTrigger: shallowRef<HTMLElement | null>(null),
    sending,
    send,
    sendSticker,
    sendImage,
    onInput,
    onComposerKeydown,
    focusComposer,
  }
}
