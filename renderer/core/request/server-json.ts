/** Signs that turn the direction of writing. */
const turns = /[\u202a-\u202e\u2066-\u2069]/g

/** Without those signs in names and titles, which strangers choose: the client's own words after them would turn, too. */
export const parseServerJson = (text: string): unknown =>
  // Few texts have one, raw or escaped, and looking at each value takes time.
  /[\u202a-\u202e\u2066-\u2069]|\\u20[26]/i.test(text)
    ? JSON.parse(text, (key, value) =>
        /(name|title)$/.test(key) && typeof value === 'string' ? value.replace(turns, '') : value,
      )
    : JSON.parse(text)
