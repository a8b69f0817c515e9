import { expect, test } from 'vitest'
import { helpArticleBlocks } from './article-blocks'

test.each([
  ['paragraphs keep their lines', '第一段\r\n  还是第一段 \n\n\n第二段', ['第一段\n还是第一段', '第二段']],
  ['a list loses its marks', '1. 先退出\n2、再重启\n- 最后\n*重试', [['先退出', '再重启', '最后', '重试']]],
  ['one line without a mark makes it a paragraph', '- 断网时\n请先重启', ['- 断网时\n请先重启']],
  ['a number is no mark', '1.20 版修复了这个问题', ['1.20 版修复了这个问题']],
  ['nothing but blanks', '\n\n  \n\n', []],
])('%s', (_case, body, blocks) => {
  expect(helpArticleBlocks(body).map((block) => ('items' in block ? block.items : block.text))).toEqual(
    blocks,
  )
})
