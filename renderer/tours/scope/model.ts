import { reactive, ref } from 'vue'
import { featureFlags } from '../../core/data'
import { teachingModelSchemas, type TeachingModelSchema, type TeachingView } from '../../teaching/schemas'
import { GAME_NAME } from '../demo/game'
import { demoName } from '../demo/people'
import type { TourWorld } from './world'

/** Returns a model with a copy of each field's default. Its actions throw an error that says they aren't offered. */
export function blankModel(view: TeachingView): Record<string, unknown> {
  const schema: TeachingModelSchema | undefined = teachingModelSchemas[view]
  if (!schema) throw new Error(`教学未提供界面模型 ${view}`)
  const model: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(schema.fields)) model[name] = ref(structuredClone(value))
  for (const name of schema.actions)
    model[name] = () => {
      throw new Error(`教学场景未开放 ${view}.${name}`)
    }
  return model
}

/** The members that every model has. */
export const sharedMembers = (world: TourWorld): Record<string, unknown> => ({
  // A ref, as in the live models: scripts of views read its `value`.
  session: ref(world.session),
  activeRoom: world.activeRoom,
  room: world.room,
  // Templates also read refs inside these objects. Vue only unwraps them if the object is `reactive`.
  voice: reactive(world.voice),
  roomTeams: reactive(world.roomTeams),
  displayName: demoName,
  gameName: () => GAME_NAME,
  diagnosticsVisible: ref(false),
  features: Object.fromEntries(Object.keys(featureFlags).map((name) => [name, false])),
  date: () => '2026/1/1',
  points: (value?: number | null) => String(value ?? 0),
})

/** Throws as soon as a view reads a name that the tour doesn't know. An `undefined` would only cause an error later. */
export const guardReads = (view: TeachingView, model: Record<string, unknown>): Record<string, unknown> =>
  new Proxy(model, {
    get(members, name, receiver) {
      // Vue itself reads symbols and names that begin with `__`.
      const isAsked = typeof name === 'string' && !name.startsWith('__')
      if (isAsked && !(name in members)) throw new Error(`教学模型缺少字段 ${view}.${name}`)
      return Reflect.get(members, name, receiver)
    },
  })
