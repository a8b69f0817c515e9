export interface Barrier {
  /** Counts the caller as arrived and waits for the others. */
  arrive(): Promise<void>
}

export function createBarrier(parties: number): Barrier {
  let open: () => void
  const opened = new Promise<void>((resolve) => {
    open = resolve
  })
  let missing = parties
  return {
    arrive() {
      missing -= 1
      if (missing <= 0) open()
      return opened
    },
  }
}
