type Change<T> = (data: T) => T

/**
 * For what is read from the server and can change meanwhile. A read that is under way may answer with what was true
 * before a change: the change is laid over that answer too, and the rest of the answer stays as new as it is.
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
