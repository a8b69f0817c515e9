/** Thrown when the platform refuses a request. The server sends it in the API's format for errors. */
export class Refusal extends Error {
  override name = 'Refusal'

  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly fields?: Record<string, string>,
    readonly headers: Record<string, string> = {},
  ) {
    super(message)
  }
}

export function refuse(
  status: number,
  code: string,
  message: string,
  fields?: Record<string, string>,
): never {
  throw new Refusal(status, code, message, fields)
}

/** Refuses with a message for one field. A form shows it beside the field's input. */
export function refuseField(field: string, message: string): never {
  refuse(400, 'invalid_argument', message, { [field]: message })
}
