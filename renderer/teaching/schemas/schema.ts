/** The members that a view reads from its model, in alphabetical order, so that two branches rarely conflict. */
export interface TeachingModelSchema<Field extends string = string, Action extends string = string> {
  /** Each field with the value from which a tour starts. Every model gets deep copies. */
  fields: Readonly<Record<Field, unknown>>
  /**
   * Inside a tour, these throw an error when they are called, unless the tour supplies them. Some are refs, such as
   * `sendShortcut`: a tour that shows their view must supply them.
   */
  actions: readonly Action[]
}

/** Returns the schema unchanged. The type keeps every name, so that `useViewModel` can check models and views. */
export const defineSchema = <Field extends string, Action extends string>(
  schema: TeachingModelSchema<Field, Action>,
) => schema
