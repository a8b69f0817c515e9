/** One page of a longer list. */
export interface Page<T> {
  items: T[]
  total: number
  page: number
  page_size: number
}

/** A complete list. The server may leave out `items` if the list is empty. */
export interface Items<T> {
  items?: T[]
}

type ListName<T> = { [K in keyof T]-?: NonNullable<T[K]> extends unknown[] ? K : never }[keyof T]

/** A record as the server sends it: a list without entries may be left out or be null. */
export type Sent<T> = Omit<T, ListName<T>> & { [K in ListName<T>]?: T[K] | null }
