// Trucks that were weighed without the weighbridge's system: what holds them follows their slips, and the system's own record
// of the load once it has come.
import { readAll } from '#backend/eudr/trace/records'
import { gathered, onWrite } from '#backend/jobs/index'
import type { Backend } from '#backend/services'
import { centrifugeDays } from '#eudr/blending/core/allocations'
import { DAYS_AROUND } from '#eudr/blending/core/tanks'
import { asWeighed, ticketsOf } from '#eudr/trucks/core/typed-slips'
import { BLENDING, type BlendingTank } from '#records/blending'
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { COL } from '#records/garden'
import { HARVEST } from '#records/harvest'
import { WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { isProductionTeam, type Unit } from '#records/units'
import { isSameName, teamOfUnit } from '#sanluong/core/unit-team'
import { addDays, isDay } from '#utils/dates'
import { followTruck } from './reweighed'

/** Whoever holds a typed slip has the system's record of the same load from now on. */
function passOn(documents: Backend['documents'], day: string) {
  const slips = readAll(documents, FACTORY_RECEIPTS, { where: [['date', '==', day]] })
  if (!slips.length) return
  const harvest = readAll(documents, HARVEST, { where: [['importDate', '==', day]] })
  const tickets = ticketsOf(harvest, slips)
  if (!tickets.size) return
  const books = centrifugeDays([day]).map((date) => `${WORKBOOK_DAYS}/A2_${date}`)
  const places = [
    ...documents.list(BLENDING, { where: [['date', '>=', addDays(day, -DAYS_AROUND)]] }),
    ...documents.list(BLENDING, { where: [['lastInputDate', '>=', day]] }),
    ...books.map((path) => ({ path, data: documents.get(path) ?? {} })),
  ]
  for (const [slip, ticket] of tickets) {
    const [old, now] = [slip, ticket].map((id) => JSON.stringify(id)) as [string, string]
    let isHeld = false
    for (const { path, data } of places) {
      const { allocations, vehicleRefs, fills, xe } = data as Partial<BlendingTank & WorkbookDay>
      const trucks = JSON.stringify({ allocations, vehicleRefs, fills, xe })
      if (!trucks.includes(old)) continue
      documents.update(path, JSON.parse(trucks.replaceAll(old, now)) as object)
      isHeld = true
    }
    const typed = slips.find(({ id }) => id === slip)!
    if (isHeld) followTruck(documents, ticket, asWeighed(typed), documents.get(`${HARVEST}/${ticket}`))
  }
}
const passOnDays = gathered(({ documents }, days) => {
  for (const day of days) if (isDay(day)) passOn(documents, day)
})
onWrite(HARVEST, ({ backend, after }) => after && passOnDays(backend, [after.importDate]))

onWrite(FACTORY_RECEIPTS, ({ backend, path, id, before, after }) => {
  const { documents } = backend
  if (before) followTruck(documents, id, asWeighed({ ...before, id }), after && asWeighed({ ...after, id }))
  if (!after) return
  const teams = readAll<Unit>(documents, COL.doi).filter(isProductionTeam)
  const found = teamOfUnit(after.plantation, teams, after.date)
  const names = [found?.ten_doi, ...(found?.tenCu ?? [])]
  const isTeam = names.some((name) => isSameName(name, after.plantation))
  const team = (isTeam && (found?.idphongban || found?.id)) || ''
  if (team !== (after.team ?? '')) documents.update(path, { team })
  return passOnDays(backend, [after.date])
})
