// The list of watched software as people type it.
import { merge } from '#utils/together/merge'

/** One keyword a line; empty lines and notes are left out. */
export const keywordLines = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('#'))

/** What somebody made of the list that he saw, on top of what others have stored meanwhile. */
export const mergedList = (shown: readonly string[], mine: readonly string[], stored: readonly string[]) =>
  merge({ shown, mine, stored }) as string[]
