// What somebody changed in a form, on top of what others have stored since he opened it.
import { merge } from '#utils/merge'
type Tree = Readonly<Record<string, unknown>>

const isTree = (value: unknown): value is Tree => !!value && typeof value === 'object' && !Array.isArray(value)
const isWords = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((one) => typeof one === 'string')
const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** Members that the form does not send stay. Of lists of words single ones are added and taken out. */
export const merged = (shown: unknown, mine: unknown, stored: unknown): unknown =>
  merge({ shown, mine, stored }, { part: true })
