/** Hands a push to a feature. If the feature fails, at once or later, the others still get the push. */
export function deliver<Args extends unknown[]>(receiver: (...args: Args) => unknown, ...args: Args): void {
  new Promise((resolve) => resolve(receiver(...args))).catch((error) =>
    console.error('[push] 推送处理失败', error),
  )
}
