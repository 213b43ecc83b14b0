// What somebody changed in a form, on top of what others have stored since he opened it.
import { merge } from '#utils/together/merge'

/** Members that the form does not send stay. Of lists of words single ones are added and taken out. */
export const merged = (shown: unknown, mine: unknown, stored: unknown): unknown =>
  merge({ shown, mine, stored }, { part: true })
