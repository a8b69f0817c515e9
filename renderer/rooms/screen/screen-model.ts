import { inject, provide, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import { useRoomViewModel } from '../model'

const bindModel = () => useViewModel('RoomView', useRoomViewModel)
export type RoomScreenModel = ReturnType<typeof bindModel>

const modelKey: InjectionKey<RoomScreenModel> = Symbol('room-screen')

/** Creates the model that the screen and all its parts share. In a guided tour it is the tour's model. */
export function provideRoomScreen(): RoomScreenModel {
  const model = bindModel()
  provide(modelKey, model)
  return model
}

export const useRoomScreen = (): RoomScreenModel => inject(modelKey)!
