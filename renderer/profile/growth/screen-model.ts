import { inject, provide, reactive, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import { useGrowthModel } from './growth-model'

const bindModel = () => reactive(useViewModel('GrowthView', useGrowthModel))
type GrowthScreen = ReturnType<typeof bindModel>

const screenKey: InjectionKey<GrowthScreen> = Symbol('growth-screen')

/** Creates the model that all parts of the growth page share. In a guided tour, it is the tour's model. */
export function provideGrowth(): GrowthScreen {
  const model = bindModel()
  provide(screenKey, model)
  return model
}

export const useGrowth = (): GrowthScreen => inject(screenKey)!
