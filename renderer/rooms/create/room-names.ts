const adjectives = ['快乐', '悠闲', '元气', '热血', '深夜', '周末', '好运', '欢乐']
const nouns = ['开黑小队', '冒险分队', '摸鱼基地', '联机茶馆', '快乐星球', '集合大厅', '游戏搭子', '出发小队']
const names = adjectives.flatMap((adjective) => nouns.map((noun) => adjective + noun))

/** Returns a random name other than `current`, because a click that changes nothing would look like a fault. */
export function randomRoomName(current = ''): string {
  const others = names.filter((name) => name !== current)
  return others[Math.floor(Math.random() * others.length)]!
}
