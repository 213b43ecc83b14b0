// The text of a file, as citations and passages are looked up in it.

/**
 * Some keyboards write each accent as a sign of its own, and many programs a hyphen that does not break: the number
 * 24/2024/NĐ‑CP would end at its "NĐ". Every hyphen keeps its place.
 */
export const plainText = (text: string) => text.normalize('NFC').replace(/[\u2010\u2011]/g, '-')
