/*
 * Builds the introductions and rules of events as rich text: trees of plain objects, each with a
 * type and usually content or attributes. Small builders nest into each other, from `text` through
 * `paragraph`, `list` and `table` up to `doc`. The documents are built once, when the module
 * loads, and `eventTexts` then picks them by the event's slug. `seedEvents` spreads the result
 * into its events, which copies only the top level, so events with the common text share the same
 * document objects.
 */
import type { Event } from '@vostrala/api/records/events'

type Node = Record<string, unknown>
/**
 * A plain string is short for text without marks. `inline` turns it into a node.
 */
type Inline = string | Node

/**
 * `text('a', 'bold')` gets the marks `[{ type: 'bold' }]`. Without marks the list is empty, but
 * still there.
 */
const text = (value: string, ...marks: string[]): Node => ({
  type: 'text',
  text: value,
  marks: marks.map((type) => ({ type })),
})
const inline = (parts: Inline[]) => parts.map((part) => (typeof part === 'string' ? text(part) : part))
const paragraph = (...parts: Inline[]): Node => ({ type: 'paragraph', content: inline(parts) })
const heading = (value: string): Node => ({
  type: 'heading',
  attrs: { level: 3 },
  content: [text(value)],
})
/**
 * An item is either one string or a list of parts, and `[item].flat()` makes both a list: `'a'`
 * becomes `['a']`, and `['a', node]` stays as it is. All parts of an item land in one paragraph.
 */
const list = (type: 'bulletList' | 'orderedList', ...items: (string | Inline[])[]): Node => ({
  type,
  content: items.map((item) => ({ type: 'listItem', content: [paragraph(...[item].flat())] })),
})
/**
 * The first row becomes the header. The default for `head` lets an empty table through, which then
 * has one header row without cells.
 */
const table = ([head = [], ...rows]: string[][]): Node => {
  const row = (cells: string[], type: string) => ({
    type: 'tableRow',
    content: cells.map((cell) => ({ type, content: [paragraph(cell)] })),
  })
  return {
    type: 'table',
    content: [row(head, 'tableHeader'), ...rows.map((cells) => row(cells, 'tableCell'))],
  }
}
const doc = (...content: Node[]): Node => ({ type: 'doc', content })

/** The pictures and downloads in the events' introductions, by the id in the text. */
export const eventAssets: Record<string, { slug: string; name: string; picture?: string; text?: string }> = {
  '6f0c1d52-93b1-4c1e-a6f7-1a2b3c4d5e01': {
    slug: 'winter-blocks-cup',
    name: '赛场全景.webp',
    picture: 'winter-blocks-cup-site',
  },
  '6f0c1d52-93b1-4c1e-a6f7-1a2b3c4d5e02': {
    slug: 'winter-blocks-cup',
    name: '方块冬季杯参赛手册.txt',
    text: `方块冬季杯参赛手册

一、地块
每队一块 96×96 的雪原，边界是发光的栅栏。地块之间的路归大家，不要拆。

二、时间
周五 20:00 开工，周日 20:00 停工。停工后还能进来参观，不能再放方块。

三、评分
设计 40 分，完成度 30 分，夜景 20 分，路过的人想不想住进去 10 分。
`,
  },
}

/**
 * The id must be a key of `eventAssets`, or the destructuring throws while the module loads. An
 * entry with a picture becomes an image, whose alternative text is the name without its extension.
 * Any other becomes an attachment, with its size in UTF-8 bytes: a Chinese character counts as
 * three, so the length of the string would be too small.
 */
function asset(id: string): Node {
  const { name, picture, text: content = '' } = eventAssets[id]!
  return picture
    ? { type: 'image', attrs: { assetId: id, alt: name.replace(/\.\w+$/, '') } }
    : { type: 'attachment', attrs: { assetId: id, name, sizeBytes: Buffer.byteLength(content) } }
}

const texts: Record<string, Pick<Event, 'introduction_doc' | 'rules' | 'rules_doc'>> = {
  'winter-blocks-cup': {
    introduction_doc: doc(
      paragraph(
        '开工的那一刻，所有人脚下只有雪。',
        text('三天之后，这里会有六十四座房子、一条街和一座塔。', 'bold'),
      ),
      asset('6f0c1d52-93b1-4c1e-a6f7-1a2b3c4d5e01'),
      heading('日程'),
      table([
        ['时间', '做什么', '在哪里'],
        ['周五 20:00', '抽地块，开工', '赛事房间'],
        ['周六 15:00', '评委第一次巡场', '全图'],
        ['周日 20:00', '停工，夜景参观', '中央大街'],
      ]),
      heading('能拿到什么'),
      list('bulletList', '前三名：城市入选官方地图', '完赛的每一位：头衔「冬季工匠」', [
        '最佳夜景：',
        text('一整箱萤石', 'bold'),
      ]),
      asset('6f0c1d52-93b1-4c1e-a6f7-1a2b3c4d5e02'),
    ),
    rules: '',
    rules_doc: doc(
      list(
        'orderedList',
        '每队 1 到 4 人，可以带一名替补。',
        '只用原版方块，不装任何模组。',
        ['别人的地块', text('只看不动', 'bold'), '，拆一块扣十分。'],
        '迟到不扣分，雪会一直下。',
      ),
    ),
  },
  'isles-night-league': {
    introduction_doc: doc(
      paragraph('八支舰队抽签对阵，单败淘汰，三局两胜。输掉半决赛的两队再打一场季军赛。'),
      paragraph('比赛房由任意一方的队员开，裁判会在开赛前五分钟进房。'),
    ),
    rules: '三局两胜，每局九十分钟封顶。截图留证，比分由队员提交，裁判确认后生效。',
    rules_doc: null,
  },
  'starport-autumn': {
    introduction_doc: null,
    rules: '按收获总重量计分，铁路运来的也算。',
    rules_doc: null,
  },
}

/**
 * Serves each event whose slug has no entry in `texts`, such as `convoy-relay`.
 */
const common = {
  introduction_doc: doc(
    paragraph('报名后按分组进入比赛房，房间、语音和联机网络都由平台准备好。'),
    paragraph('迟到十五分钟按弃权处理，请提前试一次联机。'),
  ),
  rules: '尊重对手，截图留证，听裁判的。',
  rules_doc: null,
}

export const eventTexts = (slug: string) => texts[slug] ?? common
