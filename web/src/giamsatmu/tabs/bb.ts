// The tab of minutes: their list, or the one that is open.
import { inAddress } from '#components/place'
import { redraw } from '#components/screens'
import { minutesForm } from '#giamsatmu/minutes/form'
import { bbList, bbSub, minutesList, subBar } from '#giamsatmu/minutes/list'
import { bbLoad, bbMo, form, isTyped, panes, turnDay } from '#giamsatmu/minutes/minutes'
import { readLots } from '#giamsatmu/minutes/production'
import { askBeforeLeaving } from '#utils/leaving'

export const view = () => [subBar(), panes.shown === 'ds' ? minutesList() : minutesForm()]
/** With the id of minutes it opens them. */
export async function open(id?: string) {
  turnDay()
  void readLots().then(redraw)
  await (id ? bbMo(id) : bbLoad())
  await bbList()
}

askBeforeLeaving(isTyped)
inAddress('bb', {
  of: 'bb',
  step: 'record',
  read: () => (panes.shown === 'lap' && form.data ? form.id : ''),
  take: (id) => (id ? bbMo(id) : bbSub('ds')),
})

const look = () => turnDay() && void bbLoad()
setInterval(look, 60_000)
document.addEventListener('visibilitychange', look)
