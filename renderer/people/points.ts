/** The server counts experience, one for each minute online; users see points, one for an hour of it. */
function pointDelta(experience: number): string {
  const points = Math.trunc(experience / 60)
  return (points || 0).toLocaleString('zh-CN')
}

/** A text that the server wrote in its own terms, in the words that users know. */
export const pointText = (text: string): string =>
  text
    .replaceAll(/岚霁(?:旧版)?(?=(?:经验|积分|徽章|头衔)同步)/g, '加速器')
    .replaceAll(
      /([+-]?\d+(?:\.\d+)?)\s*(?:点\s*)?经验值?/g,
      (_, amount) => `${pointDelta(Number(amount))} 积分`,
    )
    .replaceAll(/经验值?/g, '积分')
    .replaceAll('徽章', '头衔')
