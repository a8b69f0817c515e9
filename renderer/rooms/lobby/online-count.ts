export const onlineCountLabel = (count: number): string =>
  count >= 100 ? `${Math.floor(count / 100) * 100}+人在线` : `${count} 人在线`
