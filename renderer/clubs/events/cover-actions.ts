import { onScopeDispose, ref, shallowRef, watch } from 'vue'
import { bridge } from '../../core/bridge'
import { useLatest } from '../../core/data'
import { failureText } from '../../ui'
import { coverToPng } from './cover-png'

const MESSAGE_MS = 4000

const words = {
  copy: { name: '复制', done: '海报已复制，可直接粘贴' },
  export: { name: '导出', done: '海报已导出' },
}
type CoverAction = keyof typeof words

/** Copies an event's poster or saves it as a file. */
export function useCoverActions(cover: { coverUrl?: string; title: string }) {
  const running = ref<CoverAction | null>(null)
  const message = shallowRef<{ text: string; failed: boolean } | null>(null)
  /** The last converted poster, so that copying and saving it convert it only once. */
  let converted: { url: string; png: Promise<string> } | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  const latest = useLatest()

  function clearMessage() {
    clearTimeout(timer)
    message.value = null
  }

  async function run(action: CoverAction) {
    const { coverUrl, title } = cover
    if (running.value || !coverUrl) return
    running.value = action
    const press = latest.begin()
    clearMessage()
    const say = (text: string, failed = false) => {
      if (press.aborted) return
      message.value = { text, failed }
      if (!failed) timer = setTimeout(clearMessage, MESSAGE_MS)
    }
    try {
      const { href: url } = new URL(coverUrl, location.href)
      if (converted?.url !== url) converted = { url, png: coverToPng(url) }
      const dataUrl = await converted.png
      if (action === 'copy') await bridge().app.copyImage({ dataUrl })
      else if (!(await bridge().app.saveImage({ dataUrl, suggestedName: `${title || '活动'}-头图` }))) return
      say(words[action].done)
    } catch (failure) {
      converted = null
      const reason = failureText(failure, '')
      say(`${words[action].name}海报失败${reason ? `：${reason}` : '，请重试'}`, true)
    } finally {
      running.value = null
    }
  }

  watch(
    () => cover.coverUrl,
    () => {
      latest.end()
      converted = null
      clearMessage()
    },
    { flush: 'sync' },
  )
  onScopeDispose(clearMessage)

  return { running, message, run }
}
