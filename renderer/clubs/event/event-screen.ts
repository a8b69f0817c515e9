import { inject, provide, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import { useEventDetailViewModel } from './model'

const bindModel = (slug: string) => useViewModel('EventDetailView', () => useEventDetailViewModel(slug))
type EventScreenModel = ReturnType<typeof bindModel>

const modelKey: InjectionKey<EventScreenModel> = Symbol('event-screen')

/** Creates the page's model, live or a tour's, for all components of the page. */
export function provideEventScreen(slug: string): EventScreenModel {
  const model = bindModel(slug)
  provide(modelKey, model)
  return model
}

export const useEventScreen = (): EventScreenModel => inject(modelKey)!
