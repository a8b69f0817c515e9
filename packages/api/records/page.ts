/** One page of a longer list. */
export interface Page<T> {
  items: T[]
  total: number
  page: number
  page_size: number
}

/** A whole list; the server may leave an empty one out. */
export interface Items<T> {
  items?: T[]
}
