/*
 * Draws the month's report and loads it on opening.
 */
import { loadBaoCao, month } from '#giamsatmu/month/month'

export const view = month
export const open = loadBaoCao
