import { computed, toValue, type MaybeRefOrGetter } from 'vue'
import { useResource } from '../../core/resources'

/** The tags that rooms of a game may carry. */
export function useGameTags(game: MaybeRefOrGetter<string>) {
  const tags = useResource('game-tags', () => [toValue(game)], { enabled: () => toValue(game) !== '' })
  const options = computed(() => tags.data.value.items)
  return {
    options,
    hasTags: computed(() => options.value.length > 0),
    maxPerRoom: computed(() => tags.data.value.maxPerRoom),
    loading: computed(() => toValue(game) !== '' && tags.loading.value),
    /** True if the list couldn't be loaded. It is then empty although the game may have tags. */
    failed: computed(() => tags.errorText.value !== ''),
  }
}
