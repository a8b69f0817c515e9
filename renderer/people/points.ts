/** The server counts experience, 1 for each minute online. Users see points, 1 for each hour. */
const EXPERIENCE_PER_POINT = 60

export const points = (experience: number): number => Math.floor(experience / EXPERIENCE_PER_POINT)

/** Returns a gain or a loss in points, as text. Less than a whole point becomes 0. */
export const pointDelta = (experience: number): string =>
  (Math.trunc(experience / EXPERIENCE_PER_POINT) || 0).toLocaleString('zh-CN')

/** Replaces the server's terms in a text by the words that users know. */
export const pointText = (text: string): string =>
  text
    .replaceAll(/岚霁(?:旧版)?(?=(?:经验|积分|徽章|头衔)同步)/g, '加速器')
    .replaceAll(
      /([+-]?(?:(?<!\d)\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?)\s*(?:点\s*)?经验值?/g,
      (_, amount: string) => `${pointDelta(Number(amount.replaceAll(',', '')))} 积分`,
    )
    .replaceAll(/经验值?/g, '积分')
    .replaceAll('徽章', '头衔')
