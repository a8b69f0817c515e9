// Loaded before the shell's installer, which by itself is silent for the first half minute of its download and says
// no more than "fetch failed" or "terminated" of a network that is down.
const plainFetch = globalThis.fetch

// When every address of a host fails, the cause has a code and no message.
const reasonOf = (error) => error.cause?.message || error.cause?.code || error.message

/** Lets a body pass, with a line for each tenth of it. */
function progress(total) {
  let received = 0
  let shown = -1
  return new TransformStream({
    transform(chunk, stream) {
      received += chunk.length
      const percent = Math.floor((received / total) * 10) * 10
      if (percent > shown) console.log(`[start] ${percent}% of ${Math.ceil(total / 2 ** 20)} MB`)
      shown = percent
      stream.enqueue(chunk)
    },
  })
}

globalThis.fetch = async (url, options) => {
  const response = await plainFetch(url, options).catch((error) => {
    console.error(`[start] ${new URL(url).host} can't be reached: ${reasonOf(error)}`)
    throw error
  })
  const total = Number(response.headers.get('content-length'))
  if (!response.ok || !response.body || !total) return response
  const { readable, writable } = progress(total)
  response.body.pipeTo(writable, { preventAbort: true }).catch((error) => {
    console.error(`[start] The download broke off: ${reasonOf(error)}`)
    return writable.abort(error)
  })
  return new Response(readable, response)
}
