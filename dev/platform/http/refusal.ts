/** A request that the platform turns down; the server writes it in the API's error form. */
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

/** For fields that a form shows beside its inputs. */
export function refuseField(field: string, message: string): never {
  refuse(400, 'invalid_argument', message, { [field]: message })
}
