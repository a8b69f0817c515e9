import { inject, provide, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import { useProfileViewModel } from './live-model'

const bindModel = () => useViewModel('ProfileView', useProfileViewModel)
type ProfileModel = ReturnType<typeof bindModel>

const modelKey: InjectionKey<ProfileModel> = Symbol('profile')

/** Creates the model that all cards and dialogs of the page share. In a guided tour, it is the tour's model. */
export function provideProfile(): ProfileModel {
  const model = bindModel()
  provide(modelKey, model)
  return model
}

export const useProfile = (): ProfileModel => inject(modelKey)!
