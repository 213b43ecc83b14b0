// The list of watched software as people type it.

/** One keyword a line; empty lines and notes are left out. */
export const keywordLines = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('#'))
