export const brand = {
  name: '沃斯拉',
  latinName: 'VOSTRALA',
  slogan: '叫上朋友，一起开黑',
  description: '找队友、进房间、开语音，把只能局域网联机的游戏搬到线上一起玩。',
  domain: 'vostrala.com',
  siteUrl: 'https://www.vostrala.com',
  company: '沃斯拉',
  copyrightSince: 2026,
  contactQQGroup: '',
  contactEmail: 'support@vostrala.com',
} as const

/** Returns for example "© 2026 …". From the second year on, both years are named: "© 2026–2028 …". */
export function copyrightNotice(year = new Date().getFullYear()): string {
  const since = brand.copyrightSince
  return `© ${year > since ? `${since}–${year}` : since} ${brand.company}`
}
