import { readonly, ref } from 'vue'

const turns = ref(0)

/** Increases each time the user turns to the page. The chat then moves out of its way. */
export const turnsToPage = readonly(turns)
export const turnToPage = (): void => void (turns.value += 1)

/** Whether the chat covers the page and its dialogs. This can happen in a narrow window. */
export const isPageCovered = (): boolean => document.querySelector('main')?.closest('[inert]') != null
