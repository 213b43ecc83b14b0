// Readings are typed without a comma: the last digit is the decimal. 12 reads 1,2 and 08 reads 0,8.

export interface Reading {
  text: string
  /** More digits than the gauge has. */
  wrong: boolean
}

/** `before` is what the field showed: of "0,0" nothing is left when its last digit is taken back. */
export function readingOf(typed: string, most: number, before = ''): Reading {
  const digits = typed.replace(/\D/g, '').replace(/^0+(?=\d)/, '')
  if (!digits || (digits === '0' && before === '0,0' && typed.length < before.length)) return { text: '', wrong: false }
  if (digits.length > most) return { text: digits, wrong: true }
  return { text: `${digits.slice(0, -1) || '0'},${digits.slice(-1)}`, wrong: false }
}

/** Null for an empty field and for 0,0. */
export const numberOf = (text: string) => Number(text.replace(',', '.')) || null
