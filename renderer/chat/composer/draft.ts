import { computed, nextTick, ref, shallowRef, watch } from 'vue'
import { useWorkspace } from '../../core/workspace'
import { displayName } from '../../people'
import { decodeMentions } from '../model'
import type { PanelSubject } from '../panel/subject'
import { applyComposerEdit, findMentionQuery, insertMention, snapCaretOutOfMention } from './draft-text'
import type { MentionCandidate } from './mentions'
import { hasModifier } from './preferences'

const isCollapsed = (box: HTMLTextAreaElement) => box.selectionStart === box.selectionEnd

/** Edits the conversation's draft in a text box. A mention behaves like a single character there. */
export function useDraft({ props, me }: PanelSubject) {
  const workspace = useWorkspace()
  const draft = computed({
    get: () => workspace.chatDrafts[props.conversationId] ?? '',
    set: (wire) => (workspace.chatDrafts[props.conversationId] = wire),
  })
  const draftView = computed(() => decodeMentions(draft.value, displayName))
  const composerInput = shallowRef<HTMLTextAreaElement | null>(null)
  const composing = ref(false)
  const mentionQuery = ref<string | null>(null)
  /** Where the "@" of the query stands. */
  let queryAt = 0

  function findQuery(caret: number) {
    const found = findMentionQuery(draftView.value, caret)
    mentionQuery.value = found?.query ?? null
    queryAt = found?.at ?? 0
  }

  function moveCaret(box: HTMLTextAreaElement, caret: number) {
    if (box.selectionStart !== caret) box.setSelectionRange(caret, caret)
    findQuery(caret)
  }

  function edit(event: Event) {
    const box = event.target as HTMLTextAreaElement
    const { inputType = '', isComposing } = event as Partial<InputEvent>
    const { wire, text, caret } = applyComposerEdit(draftView.value, box.value, box.selectionEnd, {
      nameOf: displayName,
      deleting: inputType.startsWith('delete') && !isComposing,
    })
    draft.value = wire
    // Writing to the text box ends a composition and clears the undo history, so it is only done if the text differs.
    if (text !== box.value) {
      box.value = text
      box.setSelectionRange(caret, caret)
    }
    findQuery(caret)
  }

  /** Returns true if the key was an arrow key that has moved the caret over a whole mention. */
  function jumpOverLabel(event: KeyboardEvent): boolean {
    const box = composerInput.value
    if (!box || hasModifier(event) || !isCollapsed(box)) return false
    const { spans } = draftView.value
    let caret: number | undefined
    if (event.key === 'ArrowLeft') caret = spans.find(({ end }) => end === box.selectionStart)?.start
    if (event.key === 'ArrowRight') caret = spans.find(({ start }) => start === box.selectionStart)?.end
    if (caret === undefined) return false
    event.preventDefault()
    moveCaret(box, caret)
    return true
  }

  function onComposerClick(_event?: Event) {
    const box = composerInput.value
    if (!box || composing.value) return
    if (isCollapsed(box)) moveCaret(box, snapCaretOutOfMention(draftView.value.spans, box.selectionStart))
    else findQuery(box.selectionEnd)
  }

  async function replaceDraft(wire: string, caret?: number) {
    draft.value = wire
    mentionQuery.value = null
    await nextTick()
    caret ??= draftView.value.text.length
    composerInput.value?.focus({ preventScroll: true })
    composerInput.value?.setSelectionRange(caret, caret)
  }

  function pickMention({ user_id }: MentionCandidate) {
    const box = composerInput.value
    if (!box || mentionQuery.value === null) return
    const { wire, caret } = insertMention(draftView.value, queryAt, box.selectionEnd, user_id, displayName)
    void replaceDraft(wire, caret)
  }

  function appendMention(userId: number) {
    const separator = /\S$/.test(draft.value) ? ' ' : ''
    void replaceDraft(`${draft.value}${separator}<@${userId}> `)
  }

  // The caret also moves without an edit. If `queryAt` stayed the same, a picked name would replace other words.
  watch(
    () => mentionQuery.value !== null,
    (asking, _before, onCleanup) => {
      if (!asking) return
      const follow = () => composerInput.value && findQuery(composerInput.value.selectionEnd)
      document.addEventListener('selectionchange', follow)
      onCleanup(() => document.removeEventListener('selectionchange', follow))
    },
    { flush: 'sync' },
  )
  // `compositionend` isn't sent if the text box is removed or gets another draft, so `composing` is reset here.
  watch([() => props.conversationId, me, composerInput], () => {
    mentionQuery.value = null
    composing.value = false
  })

  return {
    draft,
    draftView,
    composerInput,
    composing,
    mentionQuery,
    edit,
    jumpOverLabel,
    onComposerClick,
    pickMention,
    appendMention,
  }
}
