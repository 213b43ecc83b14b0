import { loadEntries, violations } from '#giamsatmu/entries/violations'

export const view = violations
export const open = loadEntries
