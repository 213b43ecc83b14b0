// Ten years of records say "SVR 10" a hundred thousand times. Browsers keep each text of a long list as a copy of its own,
// which fills the memory and keeps a phone busy with clearing it; here equal short texts become one.

/** The places of the last texts; a power of two. */
const PLACE_COUNT = 4096
/** Longer ones hardly come twice. */
const MAX_LENGTH = 40
const known: string[] = Array.from({ length: PLACE_COUNT }, () => '')

/** The same text, if possible that which others hold already. Quick rather than thorough: what was there last counts. */
export function oneText(text: string) {
  const { length } = text
  if (!length || length > MAX_LENGTH) return text
  const mixed =
    length * 131 + text.charCodeAt(0) * 31 + text.charCodeAt(length - 1) * 7 + text.charCodeAt(length >> 1) * 17
  const place = mixed & (PLACE_COUNT - 1)
  const there = known[place]!
  return there === text ? there : (known[place] = text)
}
