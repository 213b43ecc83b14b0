// Trucks that were weighed without the weighbridge's system: what holds them follows their slips, and the system's own record
// of the load once it has come.
import { type Documents, readAll, readOne } from '#backend/eudr/trace/records'
import { correct } from '#backend/jobs/correct'
import { gathered, onChange, onWrite } from '#backend/jobs/index'
import { areaConflict, areaOf } from '#eudr/blending/core/tanks'
import { isSmallPurchase, readTruck, SMALL_PURCHASES, smallPurchasesOf, type Truck } from '#eudr/trucks/core/truck-days'
import { asWeighed, ticketsOf } from '#eudr/trucks/core/typed-slips'
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { COL } from '#records/garden'
import { HANDOVERS } from '#records/handovers'
import { HARVEST } from '#records/harvest'
import { isProductionTeam, type Unit } from '#records/units'
import { isSameName, teamOfUnit } from '#sanluong/core/unit-team'
import { isDay } from '#utils/dates'
import { followTruck } from './reweighed'
import { isPouredElsewhere, tanksHolding } from './truck-holders'

/** Whoever names this id means another truck, and none that was typed in. */
const isTaken = (documents: Documents, id: string) =>
  id.startsWith(SMALL_PURCHASES) || [HARVEST, HANDOVERS].some((name) => !!documents.get(`${name}/${id}`))

/** Of a small purchase that was typed in: it counts by itself, unless tanks have taken it among the others already. */
function staysApart(documents: Documents, slip: string, ticket: Truck) {
  const isHeld = (id: string) => tanksHolding(documents, id, ticket.ngay).length > 0
  return isSmallPurchase(ticket) && ([slip, ticket.id].some(isHeld) || !isHeld(smallPurchasesOf(ticket)))
}

/** Whoever holds a typed slip has the system's record of the same load, of its own area, from now on. */
function passOn(documents: Documents, day: string) {
  const typed = readAll(documents, FACTORY_RECEIPTS, { where: [['date', '==', day]] })
  const slips = typed.filter(({ id }) => !isTaken(documents, id))
  const harvest = slips.length ? readAll(documents, HARVEST, { where: [['importDate', '==', day]] }) : []
  for (const area of new Set(slips.map(({ factory }) => areaOf(factory)))) {
    const here = slips.filter(({ factory }) => areaOf(factory) === area)
    const tickets = ticketsOf(
      harvest.filter(({ wexDvcs }) => !areaConflict(areaOf(wexDvcs), area)),
      here,
    )
    const known = here.flatMap((slip) => {
      const ticket = readOne(documents, HARVEST, tickets.get(slip.id))
      return ticket && !isPouredElsewhere(documents, ticket, slip) ? [{ slip, ticket }] : []
    })
    for (const { slip, ticket } of known) {
      if (slip.ticket !== ticket.id) documents.update(`${FACTORY_RECEIPTS}/${slip.id}`, { ticket: ticket.id })
      if (staysApart(documents, slip.id, readTruck(ticket)))
        documents.update(`${HARVEST}/${ticket.id}`, { apart: true })
    }
    // Afterwards: the day's trucks are read once for all who follow.
    for (const { slip, ticket } of known) followTruck(documents, asWeighed(slip), ticket)
  }
}
const passOnDays = gathered(({ documents }, days) => {
  for (const day of days) if (isDay(day)) passOn(documents, day)
})
onWrite(HARVEST, ({ backend, after }) => after && passOnDays(backend, [after.importDate]))
/** A slip goes with its ticket to another day: left alone it would be a second truck. */
onChange(HARVEST, ['importDate'], ({ backend: { documents }, id, after }) =>
  correct(documents, FACTORY_RECEIPTS, { ticket: id }, { date: after.importDate }),
)

onWrite(FACTORY_RECEIPTS, ({ backend, path, id, before, after }) => {
  const { documents } = backend
  if (before && !isTaken(documents, id))
    followTruck(documents, asWeighed({ ...before, id }), after && asWeighed({ ...after, id }))
  // Of two slips for one truck the other has the ticket now.
  if (!after) return passOnDays(backend, [before?.date])
  const teams = readAll<Unit>(documents, COL.doi).filter(isProductionTeam)
  const found = teamOfUnit(after.plantation, teams, after.date)
  const names = [found?.ten_doi, ...(found?.tenCu ?? [])]
  const isTeam = names.some((name) => isSameName(name, after.plantation))
  const team = (isTeam && (found?.idphongban || found?.id)) || ''
  if (team !== (after.team ?? '')) documents.update(path, { team })
  return passOnDays(backend, [after.date])
})
