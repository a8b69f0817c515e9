/** Hands a push to a feature. One that fails, at once or later, must not keep the push from the others. */
export function deliver<Args extends unknown[]>(receiver: (...args: Args) => unknown, ...args: Args): void {
  new Promise((resolve) => resolve(receiver(...args))).catch((error) =>
    console.error('[push] 推送处理失败', error),
  )
}
