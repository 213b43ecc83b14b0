/*
 * Draws the field diary and loads its entries on opening.
 */
import { diary, loadNhatKy } from '#giamsatmu/diary/diary'

export const view = diary
export const open = loadNhatKy
