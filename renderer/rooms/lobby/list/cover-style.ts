/** Two colours for the background of a card, from and to. They are also visible if its game has no cover. */
const roomCoverColors = [
  ['#1f6feb', '#13223d'],
  ['#7c3aed', '#24183c'],
  ['#d97706', '#342311'],
  ['#0f9f79', '#102d2a'],
  ['#dc3f5d', '#351621'],
] as const

export function roomCoverStyle(game: string, coverUrl: string): Record<string, string> {
  const sum = [...game].reduce((total, character) => total + character.charCodeAt(0), 0)
  const [from, to] = roomCoverColors[sum % roomCoverColors.length]!
  return {
    '--room-from': from,
    '--room-to': to,
    '--room-cover': coverUrl ? `url(${JSON.stringify(coverUrl)})` : 'none',
  }
}
