// Loaded before the shell's installer, to report its download. The installer itself prints nothing for the first half
// minute, and only "fetch failed" or "terminated" if the network is down.
const plainFetch = globalThis.fetch

// If no address of a host can be reached, the error's cause has a code but no message.
const reasonOf = (error) => error.cause?.message || error.cause?.code || error.message

/** Returns a stream that passes the download on and prints a line for each tenth of it. */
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
