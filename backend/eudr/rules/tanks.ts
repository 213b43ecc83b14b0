// Why a tank or a compartment is refused: it stays as its lots left it, runs on in number, and takes only what came.
import { intakesStay, tankSettled } from '#eudr/settled'
import { BLENDING, type Fill, TANK_HELD } from '#records/blending'
import { isOwnStamp, mayWriteTank } from '#backend/sanxuat/rules/factory-goods'
import { keepsUsedTank } from '#backend/sanxuat/rules/factory-uses'
import { cameBeforeItsLots, feedsStorage } from '#backend/sanxuat/rules/lot-stock'
import type { Ask, Rules } from '#backend/rules/index'
import { insist, noted } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { isUnmarked, keepsSettled } from '#backend/rules/settled'
import { shared } from './partner-records'
import { takesFromItsPartner } from './partner-vehicles'
import { takesWhatCame, withTicketsNow } from './tank-trucks'

function keepsTank(ask: Ask) {
  const { id, doc, next, earlier, find } = ask
  const [was, is] = [doc, next].map((tank) => tank?.fills as Fill[] | undefined)
  // What its lots declare follows behind the commit: those that leave in it have left.
  const heldBy = (fills = was) => intakesStay(id, fills, is, earlier) || intakesStay(id, fills, is, find)
  const held = doc?.materialType === 'coagulum' && heldBy() && heldBy(withTicketsNow(ask, was, is))
  // Each kind keeps other fields of what has left.
  const [before, now] = [doc, next].map((tank) => tank && tank.materialType === 'coagulum')
  if (!noted(!doc || !next || before === now, 'a tank became a compartment, or the reverse')) return false
  return (
    isUnmarked(ask) &&
    isOwnStamp(ask) &&
    noted(!doc?.factory || !next || next.factory, 'a tank of no factory') &&
    keepsSettled(ask, tankSettled) &&
    insist(!held, `Mủ đã vào ${held || ''} đã xuất: đợt nhập này phải giữ lại.`)
  )
}
/** A compartment is filled again and again; each filling of a year has the number after the highest one. */
const fillings: NumberBook = {
  name: BLENDING,
  ofSeries: (series) => ['binNumber', '==', Number(series.split('/')[0])],
  placeOf({ materialType, deletedAt, binNumber, binYear, binCycle }) {
    if (materialType !== 'coagulum' || deletedAt) return undefined
    return [`${Number(binNumber)}/${Number(binYear) || ''}`, Number(binCycle) || 1]
  },
  skips: 20,
  begins: 200,
}

export const rules: Rules = {
  // Partners read what the factory took in from them. A truck that their tank names would be used up for the company.
  [BLENDING]: {
    holds: TANK_HELD,
    ...shared(
      (ask) =>
        mayWriteTank(ask) &&
        keepsUsedTank(ask) &&
        keepsTank(ask) &&
        runsOn(ask, fillings) &&
        takesWhatCame(ask) &&
        cameBeforeItsLots(ask) &&
        feedsStorage(ask) &&
        takesFromItsPartner(ask),
      () => false,
    ),
  },
}
