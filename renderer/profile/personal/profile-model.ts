import { inject, provide, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import { useProfileViewModel } from './live-model'

const bindModel = () => useViewModel('ProfileView', useProfileViewModel)
type ProfileModel = ReturnType<typeof bindModel>

const modelKey: InjectionKey<ProfileModel> = Symbol('profile')

/** The page's one model, live or a tour's, for all its cards and dialogs. */
export function provideProfile(): ProfileModel {
  const model = bindModel()
  provide(modelKey, model)
  return model
}

export const useProfile = (): ProfileModel => inject(modelKey)!
