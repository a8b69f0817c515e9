import type {
  CloudHostGroup,
  CloudHostServer,
  ModpackDetail,
  ModpackPage,
} from '@vostrala/api/records/cloud-hosts'
import { site } from '@vostrala/site'
import { refuse } from '../../http/refusal'
import { partnerPicture } from '../../world/cloud'

function server(name: string, desc: string, firstId: number, versions: string[]): CloudHostServer {
  return {
    name,
    desc,
    icon_url: partnerPicture(`server-${firstId}`),
    versions: versions.map((version, index) => ({
      id: firstId + index,
      version,
      subver: '',
      prerelease: version.startsWith('26.'),
    })),
  }
}

const groups: Record<string, CloudHostGroup[]> = {
  方块纪元: [
    {
      key: 'blocks',
      title: '方块纪元',
      icon_url: partnerPicture('blocks'),
      types: [
        {
          name: 'mc_vanilla',
          desc: '原版服务端',
          servers: [server('原版', '不装模组', 1, ['1.21.1', '1.20.1', '26.1'])],
        },
        {
          name: 'mc_mod',
          desc: 'Forge 系模组',
          servers: [
            server('Forge', '模组最多', 11, ['1.20.1', '1.19.2', '1.12.2']),
            server('NeoForge', '适合新版本', 21, ['1.21.1', '1.20.4']),
          ],
        },
        {
          name: 'mc_fabric',
          desc: 'Fabric 系模组',
          servers: [server('Fabric', '启动快', 31, ['1.21.1', '1.20.1', '1.19.2'])],
        },
      ],
    },
    {
      key: 'blocks-pocket',
      title: '方块纪元掌上版',
      icon_url: '',
      types: [
        { name: 'mc_bedrock', desc: '手机也能进', servers: [server('官方服务端', '', 41, ['1.21.50'])] },
      ],
    },
  ],
}

/** The game servers that the partner rents out for a room of this game. */
export const cloudCatalog = (game: string): CloudHostGroup[] => groups[game] ?? []

/** The group that has a server version of this id. */
export const groupOfVersion = (game: string, versionId: number | null) =>
  cloudCatalog(game).find(({ types }) =>
    types.some(({ servers }) => servers.some(({ versions }) => versions.some(({ id }) => id === versionId))),
  )

/** The sites that belong to each source of modpacks, and some of their categories. */
const sources: Record<string, { sites: string[]; categories: string[]; names: string }> = {
  cn: {
    sites: ['nimbrel', 'bbsmc'],
    categories: ['冒险', '科技', '魔法'],
    names:
      '空岛余晖 工业黄昏 魔法学院 废土重启 蒸汽群岛 星辉秘典 深林探险 红石工坊 月下炼金 极地远征 齿轮之城',
  },
  modrinth: {
    sites: ['modrinth'],
    categories: ['lightweight', 'quests'],
    names: '轻量生存 四季农庄 流畅原味',
  },
  curseforge: { sites: ['curseforge'], categories: ['skyblock', 'tech'], names: '一格方块 深空产线' },
}

const packs = Object.entries(sources).flatMap(([asked, { sites, categories, names }]) =>
  names.split(' ').map((name, index) => ({
    asked,
    category: categories[index % categories.length],
    summary: {
      source: sites[index % sites.length]!,
      pack_id: `${asked}-${index + 1}`,
      chinese_name: name,
      desc: index % 4 === 3 ? '' : '开箱即用，进服就能玩。',
      icon_url: partnerPicture(`pack-${asked}-${index}`),
      loaders: [['forge'], ['fabric'], ['neoforge']][index % 3]!,
      game_versions: index % 3 === 2 ? ['1.21.1', '1.20.4'] : ['1.20.1', '1.19.2'],
      publish_url: `https://${site.cloudPanelHost}/packs/${asked}-${index + 1}`,
    },
  })),
)

export function listModpacks(query: URLSearchParams): ModpackPage {
  const [source, loader, category] = ['source', 'loader', 'category'].map((name) => query.get(name))
  if (!source || !Object.hasOwn(sources, source)) refuse(400, 'invalid_source', '整合包来源不正确')
  const versions = query.get('versions')?.split(',')
  const found = packs
    .filter((pack) => pack.asked === source && (!category || pack.category === category))
    .map(({ summary }) => summary)
    .filter((pack) => !loader || pack.loaders.includes(loader))
    .filter((pack) => !versions || pack.game_versions.some((version) => versions.includes(version)))
    .filter((pack) => pack.chinese_name.includes(query.get('name') ?? ''))
  const size = Number(query.get('per_page')) || 9
  const from = ((Number(query.get('page')) || 1) - 1) * size
  return { total_records: found.length, records: found.slice(from, from + size) }
}

export function modpackDetail(source: unknown, packId: unknown, loader?: string | null): ModpackDetail {
  const pack = packs.find(({ summary }) => summary.source === source && summary.pack_id === packId)?.summary
  if (!pack) refuse(404, 'pack_not_found', '整合包不存在')
  return {
    versions: pack.game_versions
      .map((game_version, index) => ({
        version_id: `${pack.pack_id}-${index}`,
        version: `${3 - index}.0`,
        loader: pack.loaders[0]!,
        game_version,
      }))
      .filter((version) => !loader || version.loader === loader),
    source_url: `${pack.publish_url}/author`,
    donation_url: '',
  }
}
