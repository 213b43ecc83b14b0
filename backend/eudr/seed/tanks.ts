// Where the latex went: blending tanks of the latex factories since the beginning of last month, compartments of the
// coagulum factory in the last days.
// They are filled from the season's trucks, which are stored before this file is read.
import { EudrCompliance } from '#eudr/compliance'
import { type TankLines, lineOf, tankCode, totalsOf, vehiclesOf } from '#eudr/blending/core/allocations'
import { compartmentTotals, drcOf, union } from '#eudr/blending/core/tanks'
import { fitsFactory, type Truck } from '#eudr/trucks/core/truck-days'
import type { Backend } from '#backend/services'
import { teamsOf, trucksOfDay } from '#backend/eudr/trace/trucks'
import { type Allocation, BLENDING, type BlendingTank, type Fill, type TankStatus } from '#records/blending'
import { factories, type FactoryCode } from '#records/factories'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { addDays, today } from '#utils/dates'
import { round, sum } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Days back for which the coagulum compartments get fills. Half of it parts the two compartments
 * for 'chen': 14 to 8 days ago go into number 1, 7 to 1 days ago into number 2.
 */
const DAYS = 14
/**
 * Must not be smaller than DAYS, because the compartments are filled inside the same loop over the
 * days.
 */
const TANK_DAYS = 45
/** Kg; for less than the rest nobody opens another tank. */
const TANK_KG = 15_000
const REST_KG = 3_000

/** For so many days the centrifuge has kept its workbook, and none of these tanks. */
export const WORKBOOK_DAYS = 14

/**
 * Without a day the whole collection is read. The id is spread last, so the document's own id wins
 * over a field of that name in its data.
 */
const list = <Data extends object>({ documents }: Backend, name: string, day?: [field: string, day: string]) =>
  documents.list<Data>(name, day && { where: [[day[0], '==', day[1]]] }).map(({ id, data }) => ({ ...data, id }))

/** The trucks of each day by the factory that received them, and the garden lots of each. */
export function receivedTrucks({ documents }: Backend) {
  // Read once here and shared by every day that the returned function is asked for.
  const teams = teamsOf(documents)
  return (day: string) => {
    const { rows, gardensOf } = trucksOfDay(documents, day, teams)
    const lots = new Map(rows.map((truck) => [truck.id, gardensOf(truck)]))
    const trucksFor = (factory: FactoryCode) => {
      const { line, area } = factories[factory]
      // Both filters make new arrays, so a caller may change the result without touching the day's
      // rows. The second filter counts positions among the trucks that the first let through: of
      // six such trucks in area A01, those at 2 and 5 go to the centrifuge line and 0, 1, 3 and 4
      // to the other, so none is poured twice.
      return rows
        .filter((truck) => !truck._isThuMua && fitsFactory(truck, { coagulum: line === 'coagulum', area }))
        .filter((_, at) => area !== 'A01' || (at % 3 === 2) === (line === 'centrifuge')) // every third one
    }
    return { lots, trucksFor }
  }
}

export function sample(backend: Backend): SampleRecords {
  const records: SampleRecords = {}
  // A lot that is not in the list gives undefined, which is handed on to deriveCoc along with the
  // other certificates.
  const certificates = new Map(list<Lot>(backend, COL.lo).map((lot) => [lot.idvc_danhmuc_lo, lot.chung_chi]))
  const cocOf = (lots: string[]) => EudrCompliance.deriveCoc(lots.map((lot) => certificates.get(lot)))
  // One compartment collects fills over many days, so its record can be made only after the loop
  // over the days has ended.
  const bins = new Map<string, Fill[]>()
  const received = receivedTrucks(backend)

  // Counts down from the oldest day to yesterday; today gets nothing. The order matters for the
  // compartments, whose fills are appended as the days go by.
  for (let ago = TANK_DAYS; ago > 0; ago--) {
    const day = addDays(today(), -ago)
    const { lots, trucksFor } = received(day)

    for (const factory of ['A1', 'A2', 'A3'] as const) {
      const centrifuged = factories[factory].line === 'centrifuge'
      // Leaves out this factory only; the others and the compartments of the same day still
      // follow. A centrifuge line therefore has tanks from 45 to 15 days ago.
      if (centrifuged && ago <= WORKBOOK_DAYS) continue
      const trucks = trucksFor(factory)
      if (ago === 1) trucks.pop() // it has just arrived
      for (const [at, lines] of pour(trucks).entries()) {
        // Only the age of the day and the tank's position count: older than two days is done, two
        // days ago is processing, and of yesterday's tanks the first is full and the later ones
        // are filling.
        const status: TankStatus = ago > 2 ? 'done' : ago === 2 ? 'processing' : at ? 'filling' : 'full'
        const truckOf = (id: string) => trucks.find((truck) => truck.id === id)!
        // A truck whose load was split stands in two tanks, each time with the kilos poured there
        // but with all of its garden lots.
        const allocations = [...lines].map(([id, { kg, soXe, ngay, tripNo }]): Allocation => {
          const { donVi: doi, wexDvcs, drc } = truckOf(id)
          return { deliveryId: id, soXe, ngay, tripNo, doi, wexDvcs, drc, allocatedKg: kg, plotCodes: lots.get(id) }
        })
        const plotCodes = union(allocations.map((one) => one.plotCodes))
        const { fresh, dry, drc } = totalsOf(lines, truckOf)
        // Factory, day and number make the key unique within one run, as the numbers begin again
        // at 1 each day.
        records[`${BLENDING}/ho-${factory}-${day}-${at + 1}`] = {
          ...stamps(day),
          materialType: 'latex',
          code: tankCode(centrifuged ? 'BN' : 'H', at + 1, 1, day),
          date: day,
          factory,
          status,
          tankNo: at + 1,
          dailySeq: 1,
          grade: centrifuged ? 'LatexHA' : at ? 'SVRCV60' : 'SVR3L',
          sourceType: 'congty',
          origin: 'company',
          tollPartnerId: '',
          allocations,
          vehicleRefs: vehiclesOf(allocations),
          plotCodes,
          coc: cocOf(plotCodes),
          totalWeight: fresh,
          inputDryKg: dry,
          drc,
        } satisfies BlendingTank
      }
    }

    // Has to stand after the latex factories, whose tanks reach further back than the
    // compartments.
    if (ago > DAYS) continue
    for (const [subtype, wet, dry] of [
      ['chen', 'muChen', 'qkMuChen'],
      ['day', 'muDay', 'qkMuDay'],
    ] as const) {
      // A truck that brought both kinds is counted under both, each time with the weights of that
      // kind.
      const trucks = trucksFor('A4').filter((truck) => truck[wet] > 0)
      if (!trucks.length) continue
      const sumOf = (field: typeof wet | typeof dry) => round(sum(trucks.map((truck) => truck[field])), 2)
      const [freshKg, dryKg] = [sumOf(wet), sumOf(dry)]
      // 'day' has number 9 to itself for the whole time, while 'chen' moves from 1 to 2 after the
      // first seven of the 14 days.
      const number = subtype === 'day' ? 9 : ago > DAYS / 2 ? 1 : 2
      const fill: Fill = {
        date: day,
        subtype,
        freshKg,
        dryKg,
        drc: drcOf(freshKg, dryKg),
        plotCodes: union(trucks.map(({ id }) => lots.get(id))),
        vehicleRefs: trucks.map(({ id, soXe, donVi, _tripNo }) => ({
          deliveryId: id,
          vehicleNo: soXe,
          tripNo: _tripNo ?? 1,
          doi: donVi,
          ngay: day,
        })),
      }
      // The kind travels in the key because the compartment's record needs it as its category once
      // the loop is over.
      const key = `${number}|${subtype}`
      bins.set(key, [...(bins.get(key) ?? []), fill])
    }
  }

  for (const [key, fills] of bins) {
    const [number, category] = key.split('|') as [string, 'chen' | 'day']
    // The subtypes are taken out so that they are not stored; the other totals are spread into the
    // record below.
    const { subtypes: _kinds, ...held } = compartmentTotals(fills)
    const day = held.lastInputDate
    records[`${BLENDING}/ngan-A4-${number}`] = {
      ...stamps(day),
      materialType: 'coagulum',
      code: `${number}/1`,
      date: day,
      factory: 'A4',
      status: number === '1' ? 'full' : 'filling',
      binNumber: Number(number),
      binCycle: 1,
      binYear: Number(day.slice(0, 4)),
      binCategory: category,
      sourceType: 'congty',
      origin: 'company',
      tollPartnerId: '',
      fills,
      ...held,
      coc: cocOf(held.plotCodes),
    } satisfies BlendingTank
  }
  return records
}

/**
 * The offset is written out, so the moment is the same whatever time zone the server runs in.
 */
const stamps = (day: string) => {
  const at = new Date(`${day}T11:00:00+07:00`)
  return { createdAt: at, updatedAt: at, createdBy: 'sanxuat@dorvan.example' }
}

/** One tank after the other; what does not fit of a truck begins the next. */
function pour(trucks: Truck[]): TankLines[] {
  const tanks: TankLines[] = []
  // What is still to be poured from all trucks, not only the present one; it decides how large the
  // next tank may be.
  let waiting = sum(trucks.map(({ muNuoc }) => muNuoc))
  // No room at the start makes the first truck with latex open the first tank; without such a
  // truck the result is empty.
  let room = 0
  for (const truck of trucks)
    for (let left = truck.muNuoc; left > 0.01;) {
      if (room < 0.01) {
        tanks.push(new Map())
        // 40,000 kg give tanks of 15,000, 15,000 and 10,000. 17,500 kg stay in one tank, since
        // that is less than 18,000 and only 2,500 would be left for a second.
        room = waiting < TANK_KG + REST_KG ? waiting : TANK_KG
      }
      const kg = round(Math.min(left, room), 2)
      // Each pass either empties the truck or fills the tank, so a truck is set once per tank and
      // no line is overwritten.
      tanks.at(-1)!.set(truck.id, lineOf(truck, kg))
      // All three counters are rounded after each step; otherwise tiny remainders of
      // floating-point sums could open another tank.
      left = round(left - kg, 2)
      room = round(room - kg, 2)
      waiting = round(waiting - kg, 2)
    }
  return tanks
}
