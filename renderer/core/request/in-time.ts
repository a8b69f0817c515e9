import { NoAnswerError } from './epoch'

/** Rejects after `limitMs` without stopping the work: a stalled connection must not keep the user in a busy dialog. */
export function inTime<T>(work: Promise<T>, limitMs = 20_000): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new NoAnswerError()), limitMs)
    void work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
