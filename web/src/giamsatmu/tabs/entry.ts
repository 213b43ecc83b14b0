import { isFindingTyped, openEntries, violations } from '#giamsatmu/entries/violations'
import { askBeforeLeaving } from '#utils/leaving'

export const view = violations
export const open = openEntries

askBeforeLeaving(isFindingTyped)
