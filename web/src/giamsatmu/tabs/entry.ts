/*
 * Draws the violations and registers the question asked before typed findings are left.
 */
import { isFindingTyped, openEntries, violations } from '#giamsatmu/entries/violations'
import { askBeforeLeaving } from '#utils/page/leaving'

export const view = violations
export const open = openEntries

askBeforeLeaving(isFindingTyped)
