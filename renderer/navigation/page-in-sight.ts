import { readonly, ref } from 'vue'

const turns = ref(0)

/** Grows each time the user turns to the page: the chat then steps back from it. */
export const turnsToPage = readonly(turns)
export const turnToPage = (): void => void (turns.value += 1)

/** In a narrow window the chat may lie over the page and its dialogs. */
export const isPageCovered = (): boolean => document.querySelector('main')?.closest('[inert]') != null
