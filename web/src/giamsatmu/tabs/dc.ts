/*
 * Draws the reconciliation and starts it through `dcInit` on opening.
 */
import { dcInit, reconciliation } from '#giamsatmu/reconciliation/reconciliation'

export const view = reconciliation
export const open = dcInit
