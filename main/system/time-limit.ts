/** What the work gives, or `instead` once the time is up. The work itself goes on, and nobody hears of it again. */
export async function withinLimit<Result, Instead>(
  limitMs: number,
  work: Promise<Result>,
  instead: Instead,
): Promise<Result | Instead> {
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<Instead>((resolve) => {
    timer = setTimeout(resolve, limitMs, instead)
  })
  try {
    return await Promise.race([work, timeout])
  } finally {
    clearTimeout(timer)
  }
}

/**
 * Aborts with the other signal, or once the time is up. Not made of `AbortSignal.any` and `AbortSignal.timeout`: Node.js
 * 20 drops a timeout that only such a combination still knows, and then it never comes.
 */
export function limitedSignal(signal: AbortSignal, limitMs: number): AbortSignal {
  const ending = new AbortController()
  const timer = setTimeout(() => ending.abort(new DOMException('操作超时', 'TimeoutError')), limitMs).unref()
  function end() {
    clearTimeout(timer)
    ending.abort(signal.reason)
  }
  if (signal.aborted) end()
  else signal.addEventListener('abort', end, { once: true })
  return ending.signal
}
