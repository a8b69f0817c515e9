import { inject, provide, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import { useEventDetailViewModel } from './model'

const bindModel = (slug: string) => useViewModel('EventDetailView', () => useEventDetailViewModel(slug))
type EventScreenModel = ReturnType<typeof bindModel>

const modelKey: InjectionKey<EventScreenModel> = Symbol('event-screen')

/** The page's one model, live or a tour's, for the page and all its regions. */
export function provideEventScreen(slug: string): EventScreenModel {
  const model = bindModel(slug)
  provide(modelKey, model)
  return model
}

export const useEventScreen = (): EventScreenModel => inject(modelKey)!
