import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { failureText, useImageCrop } from '../../ui'
import type { PanelSubject } from '../panel/subject'

const MAX_BYTES = 8 * 1024 * 1024
export const pictureTypes = ['image/png', 'image/jpeg', 'image/webp']

/** Lets the user choose or paste a picture and crop it, and keeps it until the user sends or cancels it. */
export function usePictureChoice({ props, me, canWrite }: PanelSubject) {
  const { crop, cancel } = useImageCrop()
  const selectedImage = shallowRef<File | null>(null)
  const imagePreview = ref('')
  const imageError = ref('')

  function clearImage() {
    if (imagePreview.value) URL.revokeObjectURL(imagePreview.value)
    imagePreview.value = ''
    selectedImage.value = null
  }

  async function take(file: File) {
    imageError.value = ''
    try {
      if (file.size > MAX_BYTES) throw new Error('图片不能超过 8 MiB')
      if (!pictureTypes.includes(file.type)) throw new Error('只支持静态 PNG、JPEG、WebP')
      const cropped = await crop(file, { purpose: 'chat-image' })
      if (!cropped) return
      clearImage()
      selectedImage.value = cropped
      imagePreview.value = URL.createObjectURL(cropped)
    } catch (failure) {
      imageError.value = failureText(failure, '图片处理失败')
    }
  }

  function pickImage(event: Event) {
    const chooser = event.target as HTMLInputElement
    if (chooser.files?.length === 1) void take(chooser.files[0]!)
    // Otherwise there would be no `change` event if the user chose the same file again.
    chooser.value = ''
  }

  function pasteImage(event: ClipboardEvent) {
    const files = event.clipboardData?.files
    if (!files?.length) return
    event.preventDefault()
    if (files.length > 1) imageError.value = '每次只能发送一张图片'
    else void take(files[0]!)
  }

  watch([() => props.conversationId, me, canWrite], () => {
    cancel()
    clearImage()
  })
  watch(
    () => props.active,
    (active) => active || cancel(),
  )
  onScopeDispose(clearImage)

  const imageInput = shallowRef<HTMLInputElement | null>(null)
  return { imageInput, selectedImage, imagePreview, imageError, pickImage, pasteImage, clearImage }
}
