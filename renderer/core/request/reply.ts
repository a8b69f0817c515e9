import { invalidResponse, type ApiErrorEnvelope } from '@vostrala/api/error'
import { checkEpoch } from './epoch'
import { parseServerJson } from './server-json'

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function readEnvelope(value: unknown): ApiErrorEnvelope {
  if (!isRecord(value) || !isRecord(value.error)) return {}
  const { code, message, fields } = value.error
  return {
    error: {
      code: typeof code === 'string' ? code : undefined,
      message: typeof message === 'string' ? message : undefined,
      fields:
        isRecord(fields) && Object.values(fields).every((text) => typeof text === 'string')
          ? (fields as Record<string, string>)
          : undefined,
    },
  }
}

/** Returns the body of a reply. For a refusal, `failure` holds the server's reason, if there is one. */
export async function parseApiResponse(
  reply: Response,
  epoch: number,
): Promise<{ body: unknown; failure: ApiErrorEnvelope }> {
  const text = await reply.text()
  checkEpoch(epoch)
  let body: unknown = {}
  try {
    if (text) body = parseServerJson(text)
  } catch {
    if (reply.ok) throw invalidResponse(reply.status)
  }
  return { body, failure: reply.ok ? {} : readEnvelope(body) }
}
