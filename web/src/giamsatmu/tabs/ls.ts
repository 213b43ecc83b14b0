/*
 * Draws the history of the minutes and loads it on opening.
 */
import { history, lsLoad } from '#giamsatmu/minutes/history'

export const view = history
export const open = lsLoad
