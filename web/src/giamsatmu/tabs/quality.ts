/*
 * Draws the latex quality and loads its figures on opening.
 */
import { loadQuality, quality } from '#giamsatmu/quality/quality'

export const view = quality
export const open = loadQuality
