/*
 * Draws the yield by lot and opens it through `openYield`.
 */
import { openYield, yieldView } from '#giamsatmu/yield/lots'

export const view = yieldView
export const open = openYield
