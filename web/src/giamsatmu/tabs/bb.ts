import { minutesForm } from '#giamsatmu/minutes/form'
import { bbLoad, bbMo } from '#giamsatmu/minutes/minutes'

export const view = minutesForm
/** With the id of minutes it opens them. */
export const open = (id?: string) => (id ? bbMo(id) : bbLoad())
