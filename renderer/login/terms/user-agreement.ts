import { brand } from '@vostrala/site/brand'

const { name, contactEmail, contactQQGroup } = brand

const group = contactQQGroup ? `，也可以加入官方 QQ 群 ${contactQQGroup}` : ''

export const userAgreement = {
  title: '用户协议',
  clauses: [
    {
      heading: '一、我们提供什么',
      paragraphs: [
        `${name}是 PC 玩家的联机社区。你可以在这里找队友、进房间、加入俱乐部，也可以报名参加活动。`,
        '使用这些服务时，请遵守法律法规和社区规则，为自己账号下的行为负责。',
      ],
    },
    {
      heading: '二、安心使用',
      paragraphs: [
        '部分功能需要先完成实名认证。我们保护你的个人信息，只在提供服务所需的范围内使用，不会挪作他用。',
      ],
    },
    {
      heading: '三、友好社区',
      paragraphs: [
        '请尊重其他玩家。作弊、辱骂、骚扰、欺诈等伤害他人的行为会受到处理；看到不合适的内容，可以通过下面的联系方式向我们举报。',
      ],
    },
    {
      heading: '四、体验支持',
      paragraphs: ['岚霁（Nimbrel）为本服务提供云主机支持，帮助我们保持联机稳定。'],
    },
    {
      heading: '五、随时联系我们',
      paragraphs: [`有问题或建议，请写信到 ${contactEmail}${group}。`],
    },
  ],
}
