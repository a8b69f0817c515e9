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
