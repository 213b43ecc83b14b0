import { isFindingTyped, loadEntries, violations } from '#giamsatmu/entries/violations'
import { askBeforeLeaving } from '#utils/leaving'

export const view = violations
export const open = loadEntries

askBeforeLeaving(isFindingTyped)
