import { createResources } from '../data'
import { queries } from './queries'

export type { Resource } from '../data'

/** Functions for server data. They find it by the name of its resource and by parameters. */
export const { useResource, cachedRef, changeResource, holdResource, fetchResource } =
  createResources(queries)
