import { inject, provide, type ComputedRef, type InjectionKey } from 'vue'

/** What a field tells the control inside it, so that a view writes the label once and nothing else. */
interface FieldContext {
  id: string
  describedBy: ComputedRef<string | undefined>
  invalid: ComputedRef<boolean>
}

const fieldKey: InjectionKey<FieldContext | null> = Symbol('field')

export const provideField = (field: FieldContext | null) => provide(fieldKey, field)
export const useField = () => inject(fieldKey, null)
