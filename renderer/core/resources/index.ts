import { createResources } from '../data'
import { queries } from './queries'

export type { Resource } from '../data'

/** Server data by its resource's name and parameters. */
export const { useResource, cachedRef, changeResource, holdResource, fetchResource } =
  createResources(queries)
