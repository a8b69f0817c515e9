import { ref, shallowRef, type Ref } from 'vue'
import { bridge } from '../../core/bridge'
import { clubName } from '../../core/directories'
import { failureText } from '../../ui'

interface Filters {
  period: Ref<string>
  game: Ref<string>
  clubId: Ref<number | 'all'>
}

/** Saves the board as a picture that looks as the board does on the page. */
export function useBoardExport({ period, game, clubId }: Filters) {
  const boardRef = shallowRef<HTMLElement | null>(null)
  const exporting = ref(false)
  const exportError = ref('')

  const fileName = () =>
    [
      '沃斯拉排行榜',
      period.value === 'month' ? '本月' : '总榜',
      game.value === 'all' ? [] : game.value,
      clubId.value === 'all' ? [] : clubName(clubId.value),
      new Date().toISOString().slice(0, 10),
    ]
      .flat()
      .join('-')

  async function exportImage() {
    const board = boardRef.value
    if (!board || exporting.value) return
    exporting.value = true
    exportError.value = ''
    // The name is chosen first, because the user may change the filters while the picture is drawn.
    const suggestedName = fileName()
    try {
      const { drawBoard } = await import('./board-picture')
      await bridge().app.saveImage({ dataUrl: await drawBoard(board), suggestedName })
    } catch (failure) {
      exportError.value = failureText(failure, '导出失败')
    } finally {
      exporting.value = false
    }
  }

  return { boardRef, exporting, exportError, exportImage }
}
