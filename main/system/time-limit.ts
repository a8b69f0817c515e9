/** Returns the result of `work`, or `instead` once the time is up. The work goes on, but its result is ignored. */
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
 * Returns a signal that aborts with the given one, or once the time is up. `AbortSignal.any` with `AbortSignal.timeout`
 * can't be used: Node.js 20 may collect the timeout as garbage, and then it never fires.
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
