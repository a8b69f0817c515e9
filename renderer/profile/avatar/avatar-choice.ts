import { builtinAvatars } from '@vostrala/api/avatars/builtin'
import type { AvatarPreset } from '@vostrala/api/records/account'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { api } from '../../core/api'
import { accountSignal, useAccount } from '../../core/data'
import { failureText, frameNotice, useImageCrop } from '../../ui'

const MAX_BYTES = 8 * 1024 * 1024

const builtins: AvatarPreset[] = builtinAvatars.map(({ localUrl, ...entry }) => ({ ...entry, url: localUrl }))
const localPictures = new Map(builtins.map(({ slug, url }) => [slug, url]))

/** Groups the presets by category. The categories keep the order in which they first occur. */
function byCategory(presets: AvatarPreset[]): AvatarPreset[] {
  const order = [...new Set(presets.map(({ category }) => category))]
  return presets.toSorted((one, other) => order.indexOf(one.category) - order.indexOf(other.category))
}

/** Lets the user choose a new avatar: a preset, or their own picture. */
export function useAvatarChoice(onSaved: () => void) {
  const account = useAccount()
  const { crop, cancel } = useImageCrop()
  const presets = shallowRef<AvatarPreset[]>([])
  /** The slug of the preset that is being saved, `upload` for the user's own picture, or an empty text. */
  const pending = ref('')
  const error = ref('')

  const tiles = computed(() =>
    byCategory(presets.value.length ? presets.value : builtins).map(({ slug, name, url }) => ({
      slug,
      name,
      picture: localPictures.get(slug) ?? url,
    })),
  )
  const mayUpload = computed(() => account.currentUser?.realname_verified === true)

  api
    .listAvatarPresets()
    .then((listed) => (presets.value = listed))
    // Without the server's list, the client's own presets are offered.
    .catch(() => {})

  let hasLeft = false
  onScopeDispose(() => (hasLeft = true))

  async function run(what: string, otherwise: string, save: () => Promise<boolean>) {
    if (pending.value) return
    const owner = accountSignal()
    pending.value = what
    error.value = ''
    frameNotice.withdraw('头像')
    try {
      if (await save()) onSaved()
    } catch (failure) {
      error.value = failureText(failure, otherwise)
      if (hasLeft && !owner.aborted) frameNotice.show(`头像：${error.value}`, { about: '头像' })
    } finally {
      pending.value = ''
    }
  }

  const choose = (slug: string) =>
    run(slug, '设置头像失败', async () => {
      await api.selectAvatarPreset(slug)
      return true
    })

  const upload = (file: File) =>
    run('upload', '上传失败', async () => {
      if (!mayUpload.value) return false
      if (file.size > MAX_BYTES) throw new Error('图片不能超过 8 MB')
      const owner = account.currentUser?.id
      const picture = await crop(file, { purpose: 'user-avatar' })
      if (!picture || !mayUpload.value || account.currentUser?.id !== owner) return false
      await api.uploadAvatar(picture)
      return true
    })
  watch(() => account.currentUser?.id, cancel)

  return { tiles, pending, error, mayUpload, choose, upload }
}
