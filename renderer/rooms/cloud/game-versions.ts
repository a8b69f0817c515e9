import type { CloudHostGroup, CloudHostVersion } from '@vostrala/api/records/cloud-hosts'

const serverKinds = new Map([
  ['forge', 'mc_mod'],
  ['neoforge', 'mc_mod'],
  ['fabric', 'mc_fabric'],
  ['quilt', 'mc_fabric'],
])

/** Many modpacks were made for this version, so it is offered even if the catalogue has no such server. */
const ALWAYS_OFFERED = ['1.7.10']
/** From this major version on, the game counts by years. Some sources write these versions with a leading "1.". */
const FIRST_YEAR = 26

/** Returns the name of the server type in the catalogue that runs the mods of this loader. */
export const serverKindOf = (loader: string): string | undefined => serverKinds.get(loader.toLowerCase())

const moddedTypes = (group: CloudHostGroup | undefined) =>
  group?.types.filter(({ name }) => name === 'mc_mod' || name === 'mc_fabric') ?? []

export const takesModpacks = (group: CloudHostGroup | undefined): boolean => moddedTypes(group).length > 0

export const versionLabel = ({ version, subver }: CloudHostVersion): string =>
  subver ? `${version}.${subver}` : version

export interface GameVersionGroup {
  key: string
  versions: string[]
}

/** Returns the game versions for the filter of modpacks, newest first: 1.20.4 in the group "1.20", 26.1 in "26". */
export function gameVersionGroups(group: CloudHostGroup | undefined): GameVersionGroup[] {
  const served = moddedTypes(group)
    .flatMap(({ servers }) => servers)
    .flatMap(({ versions }) => versions.map(({ version }) => version.trim()))
  const sorted = [...new Set([...served, ...ALWAYS_OFFERED])]
    .filter(Boolean)
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))

  const groups = new Map<string, string[]>()
  for (const version of sorted) {
    const [major = '', minor] = version.split('.')
    const key = major === '1' && minor ? `1.${minor}` : major
    groups.set(key, [...(groups.get(key) ?? []), version])
  }
  return [...groups].map(([key, versions]) => ({ key, versions }))
}

/** Removes the leading "1." from a version that is counted by years. */
function withoutLeadingOne(version: string): string {
  const rest = version.slice(2)
  return version.startsWith('1.') && Number(rest.split('.')[0]) >= FIRST_YEAR ? rest : version
}

const isBuildOf = (build: string, version: string) =>
  build.startsWith(version) && /^[-+_ ]/.test(build.slice(version.length))

/** Treats 1.20.1 and 1.20.1-forge as equal, and also 26.1 and 1.26.1, but not 1.20 and 1.20.1. */
export function sameGameVersion(first: string, second: string): boolean {
  const [a, b] = [first.trim(), second.trim()]
  if (!a || !b) return false
  return withoutLeadingOne(a) === withoutLeadingOne(b) || isBuildOf(a, b) || isBuildOf(b, a)
}
