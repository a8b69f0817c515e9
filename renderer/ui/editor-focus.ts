import { useTemplateRef, watch, type ComponentPublicInstance } from 'vue'

/** Moves the focus to the button with the template ref `opener` when a closing editor takes the focus with it. */
export function returnFocusAfter(editing: () => boolean): void {
  const opener = useTemplateRef<ComponentPublicInstance>('opener')
  watch(
    editing,
    (open) => {
      if (!open && document.activeElement === document.body) opener.value?.$el.focus()
    },
    { flush: 'post' },
  )
}
