import { inject, provide, type ComputedRef, type InjectionKey } from 'vue'

/** What `AppField` passes to the control inside it, so that views needn't link label and error to the control. */
interface FieldContext {
  id: string
  describedBy: ComputedRef<string | undefined>
  invalid: ComputedRef<boolean>
}

const fieldKey: InjectionKey<FieldContext | null> = Symbol('field')

export const provideField = (field: FieldContext | null) => provide(fieldKey, field)
export const useField = () => inject(fieldKey, null)
