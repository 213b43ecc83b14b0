// The text of a file, as citations and passages are looked up in it.
import { typedText } from '#utils/text'

/** 24/2024/NĐ- at the end of a PDF's line, CP at the beginning of the next. */
const CODE = String.raw`\p{Lu}[\p{Lu}\d]{0,9}-`
const PARTED = new RegExp(String.raw`(?<=\d/(?:\d{4}/(?:${CODE}){0,3}|(?:${CODE}){1,3})) ?\n(?=\p{Lu}(?!\p{Ll}))`, 'gu')

/** A number that a line cuts stands whole. */
export const plainText = (text: string) => typedText(text).replace(PARTED, '')
