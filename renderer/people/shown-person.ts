import { computed } from 'vue'
import { usePeople, watchPerson } from '../core/directories'
import { useTeachingScope } from '../teaching'
import { knownName } from './display-name'

/** Returns the name and picture of a player, who is looked up if necessary. In a tour, these are a demo person's. */
export function useShownPerson(id: () => number | null | undefined) {
  const scope = useTeachingScope()
  if (!scope) watchPerson(id)

  const read = (fact: (userId: number) => string | undefined) =>
    computed(() => {
      const userId = id()
      return (userId && fact(userId)) || ''
    })
  return {
    name: read((userId) => (scope ? scope.person(userId)?.nickname : knownName(userId))),
    avatarUrl: read((userId) => (scope ? scope.person(userId) : usePeople().get(userId))?.avatar_url),
  }
}
