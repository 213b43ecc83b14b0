import { minutesForm } from '#giamsatmu/minutes/form'
import { bbList, minutesList, subBar } from '#giamsatmu/minutes/list'
import { bbLoad, bbMo, panes } from '#giamsatmu/minutes/minutes'

export const view = () => [subBar(), panes.shown === 'ds' ? minutesList() : minutesForm()]
/** With the id of minutes it opens them. */
export async function open(id?: string) {
  await (id ? bbMo(id) : bbLoad())
  await bbList()
}
