// The tab of minutes: their list, or the one that is open.
import { inAddress } from '#components/page/place'
import { redraw } from '#components/screens'
import { minutesForm } from './form'
import { bbList, bbSub, minutesList, subBar } from './list'
import { bbLoad, bbMo, form, isTyped, minutesId, panes, placeChosen, readDay, takeBack, turnDay } from './minutes'
import { bbNapNhanSu } from './people'
import { readLots } from './production'
import { askBeforeLeaving } from '#utils/page/leaving'

export const view = () => [subBar(), panes.shown === 'ds' ? minutesList() : minutesForm()]
/** With the id of minutes it opens them. */
export async function open(id?: string) {
  turnDay()
  void readLots().then(redraw)
  await takeBack()
  const isHere = placeChosen() && minutesId() === id
  await (id && !isHere ? bbMo(id) : bbLoad())
  await bbList()
}

/** A garden has no network: the minutes of the day and the people who may belong to a group lie on the device before. */
export async function prepare() {
  await readDay()
  await bbNapNhanSu()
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
