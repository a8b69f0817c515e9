type Change<T> = (data: T) => T

/**
 * For server data that can change while it is being read. The answer to a running read may be older than the change.
 * The change is then applied to that answer too, and the rest of the answer is used as it is.
 */
export function createReads<T>() {
  const running = new Set<Change<T>[]>()
  return {
    async read(ask: () => Promise<T>): Promise<T> {
      const changes: Change<T>[] = []
      running.add(changes)
      try {
        const answer = await ask()
        return changes.reduce<T>((data, change) => change(data), answer)
      } finally {
        running.delete(changes)
      }
    },
    changed(change: Change<T>): void {
      for (const changes of running) changes.push(change)
    },
  }
}
