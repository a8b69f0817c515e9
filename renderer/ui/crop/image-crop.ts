import { getCurrentInstance, h, inject, onBeforeUnmount, readonly, ref, render, useId } from 'vue'
import { dialogsHeldKey } from '../dialog-layer'
import DialogLayer from '../DialogLayer.vue'
import ImageCropDialog from './ImageCropDialog.vue'
import { checkCropFile, type ImageCropOptions } from './purposes'

/** Lets the user crop a picture before it is uploaded. The dialog is closed when the calling component is unmounted. */
export function useImageCrop() {
  const id = `image-crop-${useId()}`
  const owner = getCurrentInstance()!
  const layer = inject(dialogsHeldKey, ref(false))
  const cropping = ref(false)
  let settleOpen: ((result: File | null) => void) | undefined

  const cancel = () => settleOpen?.(null)

  /** Resolves with the cropped file, or null if cancelled. Throws at once if the purpose doesn't allow the file. */
  function crop(file: File, options: ImageCropOptions): Promise<File | null> {
    checkCropFile(file, options)
    cancel()
    // A caller that has waited before this call may be unmounted by now, and nothing would close its dialog.
    if (owner.isUnmounted) return Promise.resolve(null)

    return new Promise((resolve) => {
      const host = document.body.appendChild(document.createElement('div'))
      function settle(result: File | null) {
        if (settleOpen !== settle) return
        settleOpen = undefined
        render(null, host)
        host.remove()
        cropping.value = false
        resolve(result)
      }
      settleOpen = settle
      cropping.value = true

      // The dialog is outside the caller's component tree, but must be hidden together with the caller's other dialogs.
      const root = h(() =>
        h(DialogLayer, { held: layer.value }, () =>
          h(ImageCropDialog, { id, file, options, onConfirm: settle, onCancel: () => settle(null) }),
        ),
      )
      // `useId` counts from 0 again in a new root. Without its own prefix, its ids would repeat those of the page.
      root.appContext = {
        ...owner.appContext,
        config: { ...owner.appContext.config, idPrefix: `${id}-part` },
      }
      render(root, host)
    })
  }

  onBeforeUnmount(cancel)
  return { crop, cancel, cropping: readonly(cropping) }
}
