/** What a view takes from its model, in alphabetical order so that two branches rarely add at the same place. */
export interface TeachingModelSchema<Field extends string = string, Action extends string = string> {
  /** Each with what a tour starts it from; every model takes deep copies. */
  fields: Readonly<Record<Field, unknown>>
  /** These throw inside a tour unless the tour supplies them. */
  actions: readonly Action[]
}

/** Changes nothing: it lets the compiler keep every name, which `useViewModel` holds models and views to. */
export const defineSchema = <Field extends string, Action extends string>(
  schema: TeachingModelSchema<Field, Action>,
) => schema
