// The text of a file, as citations and passages are looked up in it.

/** 24/2024/NĐ- at the end of a PDF's line, CP at the beginning of the next. */
const CODE = String.raw`\p{Lu}[\p{Lu}\d]{0,9}-`
const PARTED = new RegExp(String.raw`(?<=\d/(?:\d{4}/(?:${CODE}){0,3}|(?:${CODE}){1,3})) ?\n(?=\p{Lu}(?!\p{Ll}))`, 'gu')

/**
 * Some keyboards write each accent as a sign of its own, and many programs a hyphen that does not break: the number
 * 24/2024/NĐ‑CP would end at its "NĐ".
 */
export const plainText = (text: string) =>
  text
    .normalize('NFC')
    .replace(/[\u2010\u2011]/g, '-')
    .replace(PARTED, '')
