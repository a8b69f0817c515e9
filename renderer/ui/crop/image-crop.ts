import { getCurrentInstance, h, inject, onBeforeUnmount, readonly, ref, render, useId } from 'vue'
import { dialogsHeldKey } from '../dialog-layer'
import DialogLayer from '../DialogLayer.vue'
import ImageCropDialog from './ImageCropDialog.vue'
import { checkCropFile, type ImageCropOptions } from './purposes'

/** The step between choosing a picture and uploading it. Its dialog goes with the calling component. */
export function useImageCrop() {
  const id = `image-crop-${useId()}`
  const owner = getCurrentInstance()!
  const layer = inject(dialogsHeldKey, ref(false))
  const cropping = ref(false)
  let settleOpen: ((result: File | null) => void) | undefined

  const cancel = () => settleOpen?.(null)

  /** The cropped file, or null when cancelled. Throws at once for a file that the purpose doesn't take. */
  function crop(file: File, options: ImageCropOptions): Promise<File | null> {
    checkCropFile(file, options)
    cancel()
    // A caller that was waiting for something may be gone by now, and nothing would close its dialog.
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

      // The dialog stands outside the caller's tree, yet must step back together with the caller's other dialogs.
      const root = h(() =>
        h(DialogLayer, { held: layer.value }, () =>
          h(ImageCropDialog, { id, file, options, onConfirm: settle, onCancel: () => settle(null) }),
        ),
      )
      // A new root counts its element ids from 0 again: without a prefix of its own they would repeat the page's.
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
