import { inject, provide, type InjectionKey } from 'vue'
import { useViewModel } from '../../teaching'
import { useRoomViewModel } from '../model'

const bindModel = () => useViewModel('RoomView', useRoomViewModel)
export type RoomScreenModel = ReturnType<typeof bindModel>

const modelKey: InjectionKey<RoomScreenModel> = Symbol('room-screen')

/** The screen's one model, live or a tour's, for the screen and all its regions. */
export function provideRoomScreen(): RoomScreenModel {
  const model = bindModel()
  provide(modelKey, model)
  return model
}

export const useRoomScreen = (): RoomScreenModel => inject(modelKey)!
