import { useTemplateRef, watch, type ComponentPublicInstance } from 'vue'

/** An editor that closes takes the focus with it; it goes back to the button with the template ref `opener`. */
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
