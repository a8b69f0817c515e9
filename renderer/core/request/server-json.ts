/** Characters that change the direction of writing. */
const turns = /[\u202a-\u202e\u2066-\u2069]/g
/** A text without any visible character. */
const blank = /^[\s\u2800\p{Default_Ignorable_Code_Point}]+$/u
const hasTurnOrBlank =
  /[\u202a-\u202e\u2066-\u2069]|\\u20[26]|"(?:[\s\u2800\p{Default_Ignorable_Code_Point}]|\\u[\da-fA-F]{4})+"/u

/**
 * Parses what the server sends. Strangers choose names and titles: a character that changes the direction of writing
 * would also turn the client's own words after the name, and a blank name could be neither read nor clicked. Such
 * characters are removed, and a blank name becomes an empty one, for which views show "玩家".
 */
export const parseServerJson = (text: string): unknown =>
  // Checks each value only if the text may contain such characters: this takes time, and few replies need it.
  hasTurnOrBlank.test(text)
    ? JSON.parse(text, (key, value) =>
        /(name|title)$/.test(key) && typeof value === 'string'
          ? value.replace(turns, '').replace(blank, '')
          : value,
      )
    : JSON.parse(text)
