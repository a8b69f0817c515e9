const MIB = 1024 * 1024

interface CropRules {
  /** The picture's name in the title of the dialog. */
  label: string
  /** Width divided by height. Without it, the user may choose any ratio. */
  aspect?: number
  /** A ratio that the user can choose by a button. */
  previewAspect?: number
  /** Whether the user may lock and unlock the ratio. */
  adjustableAspect?: boolean
  /** The limit for the chosen file, and also for the cropped one. */
  maxBytes: number
}

const purposes = {
  'user-avatar': { label: '头像', aspect: 1, maxBytes: 8 * MIB },
  'club-avatar': { label: '俱乐部头像', aspect: 1, maxBytes: 8 * MIB },
  'club-banner': { label: '俱乐部横幅', aspect: 3, maxBytes: 8 * MIB },
  'club-background': { label: '俱乐部背景', aspect: 8 / 5, maxBytes: 8 * MIB },
  'event-cover': { label: '赛事封面', previewAspect: 1.9, adjustableAspect: true, maxBytes: 8 * MIB },
  'game-cover': { label: '游戏封面', aspect: 16 / 9, maxBytes: 8 * MIB },
  'game-logo': { label: '游戏标志', aspect: 1, maxBytes: 8 * MIB },
  sticker: { label: '表情', aspect: 1, maxBytes: 8 * MIB },
  'sticker-cover': { label: '表情包封面', aspect: 1, maxBytes: 8 * MIB },
  'medal-icon': { label: '勋章图标', aspect: 1, maxBytes: 8 * MIB },
  'chat-image': { label: '聊天图片', maxBytes: 8 * MIB },
  'rich-text': { label: '正文图片', maxBytes: 8 * MIB },
  'match-evidence': { label: '比赛截图', maxBytes: 2 * MIB },
}

export type ImageCropPurpose = keyof typeof purposes
const imageCropPurposes: Record<ImageCropPurpose, CropRules> = purposes

export interface ImageCropOptions {
  purpose: ImageCropPurpose
  /** Replaces the ratio of the purpose. 0 allows any ratio. */
  aspect?: number | null
}

export function resolveCropOptions(options: ImageCropOptions): CropRules {
  const rules = imageCropPurposes[options.purpose]
  const wanted = options.aspect ?? rules.aspect ?? 0
  const aspect = Number.isFinite(wanted) && wanted > 0 ? wanted : undefined
  return { ...rules, aspect, previewAspect: aspect ?? rules.previewAspect }
}

function acceptedTypes(purpose: ImageCropPurpose): string[] {
  if (purpose === 'match-evidence') return ['image/png', 'image/jpeg']
  if (purpose === 'chat-image') return ['image/png', 'image/jpeg', 'image/webp']
  return ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif']
}

/** Throws an error with a message for the user if the purpose doesn't allow the file. */
export function checkCropFile(file: File, { purpose }: ImageCropOptions): void {
  const { maxBytes } = imageCropPurposes[purpose]
  if (!acceptedTypes(purpose).includes(file.type)) throw new Error('请选择支持的图片格式')
  if (file.size <= 0 || file.size > maxBytes) {
    throw new Error(`图片需要大于 0 且不能超过 ${maxBytes / MIB} MB`)
  }
}
