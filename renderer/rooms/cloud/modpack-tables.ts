/** The options of a filter, each with the value that is sent to the server. */
export type Chips = readonly { value: string; label: string }[]

const chips = (labels: Record<string, string>): Chips =>
  Object.entries(labels).map(([value, label]) => ({ value, label }))

export const packSources = chips({ cn: '国内社区', modrinth: 'Modrinth', curseforge: 'CurseForge' })

export const packLoaders = chips({
  '': '全部',
  forge: 'Forge',
  neoforge: 'NeoForge',
  fabric: 'Fabric',
  quilt: 'Quilt',
})

/** The names of the sites from which packs come. The source "国内社区" contains the packs of several sites. */
const origins = new Map([
  ['nimbrel', '岚霁社区'],
  ['bbsmc', 'BBSMC'],
  ['modrinth', 'Modrinth'],
  ['curseforge', 'CurseForge'],
])

export const originLabel = (source: string): string => origins.get(source) ?? source

const domesticCategories = [
  '冒险',
  '挑战',
  '战斗',
  '厨房水槽',
  '轻量',
  '魔法',
  '多人游戏',
  '优化',
  '任务',
  '科技',
].map((label) => ({ value: label, label }))

const categories: Record<string, Chips> = {
  modrinth: chips({
    adventure: '冒险',
    challenging: '高难度',
    combat: '战斗',
    'kitchen-sink': '大杂烩',
    lightweight: '轻量级',
    magic: '魔法',
    multiplayer: '多人',
    optimization: '优化',
    quests: '任务',
    technology: '科技',
  }),
  curseforge: chips({
    'extra-large': '超大型',
    'small-light': '小型/轻量',
    'combat-pvp': '战斗/PVP',
    'sci-fi': '科幻',
    'adventure-and-rpg': '冒险与角色扮演',
    'ftb-official-pack': 'FTB官方整合包',
    quests: '任务',
    tech: '科技',
    skyblock: '空岛',
    'map-based': '地图向',
    horror: '恐怖',
    multiplayer: '多人',
    'mini-game': '小游戏',
    magic: '魔法',
    vanilla: '类原版',
    hardcore: '硬核',
    exploration: '探索',
    expert: '专家',
    rlcraft: 'RLCraft',
  }),
}

export const packCategories = (source: string): Chips => [
  { value: '', label: '全部分类' },
  ...(categories[source] ?? domesticCategories),
]
