// Finished lots of the last months, those of the last days made of the tanks and compartments that were used up.
import { EudrCompliance } from '#eudr/compliance'
import { union } from '#eudr/core/tanks'
import { BLENDING, type Tank } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import type { Backend } from '#backend/services'
import { addDays, today } from '#utils/dates'
import { round } from '#utils/numbers'
import type { SampleRecords } from './index'

/**
 * Counted from 120 days ago to the day before yesterday, 119 days of six lots each.
 */
const DAYS = 120
/**
 * Bales of a full lot: 36 to a package and 4 packages, as written into the lot below. Change them
 * together.
 */
const CAPACITY = 144
const BALE = 33.33

/** Lots of a day: factory, grade, how many. */
const daily = [
  ['A1', 'SVR3L', 2],
  ['A1', 'SVRCV60', 1],
  ['A3', 'SVR3L', 1],
  ['A3', 'SVRCV50', 1],
  ['A4', 'SVR10', 1],
] as const

/**
 * Reads the garden's lots and the tanks from the documents, so both have to be stored before this
 * runs.
 */
export function sample({ documents }: Backend): SampleRecords {
  const garden = documents
    .list<Lot>(COL.lo)
    .filter(({ data }) => data.idvc_danhmuc_lo)
    .map(({ data }) => data)
  const certificates = new Map(garden.map((lot) => [lot.idvc_danhmuc_lo, lot.chung_chi]))
  const tanks = documents.list<Omit<Tank, 'id'>>(BLENDING).map(({ id, data }) => ({ ...data, id }) as Tank)
  const records: SampleRecords = {}
  // The last number given in each series of factory, grade and year. It lives outside the loop
  // over days, so numbers run on from day to day and begin at 1 again in a new year.
  const numbers = new Map<string, number>()

  // Oldest day first, so that a higher number in a series never has an earlier date.
  for (let ago = DAYS; ago > 1; ago--) {
    const day = addDays(today(), -ago)
    for (const [at, [factory, product, count]] of daily.entries()) {
      const coagulum = factory === 'A4'
      // Tanks finished for this factory and dated the day before: scrap goes by the last input and
      // takes any grade, latex by the tank's date and its own grade. Lots of the same line and day
      // share them all.
      const used = tanks.filter(
        (tank) =>
          tank.factory === factory &&
          tank.status === 'done' &&
          (coagulum
            ? tank.lastInputDate === addDays(day, -1)
            : tank.date === addDays(day, -1) && tank.grade === product),
      )
      for (let nth = 0; nth < count; nth++) {
        const series = `${factory} ${product} ${day.slice(0, 4)}`
        const number = (numbers.get(series) ?? 0) + 1
        numbers.set(series, number)
        // Without a tank of that time: a stretch of the garden, another one each day.
        const from = (ago * 37 + at * 101) % Math.max(1, garden.length - 12)
        // With 100 garden lots, `ago` 120 and `at` 2 give 4642 % 88 = 66, so lots 66 to 77. A
        // garden of 13 or fewer starts at 0 and gives at most 12.
        const plotCodes = used.length
          ? union(used.map((tank) => tank.plotCodes))
          : garden.slice(from, from + 12).map((lot) => String(lot.idvc_danhmuc_lo))
        // On the newest day the last lot of each line stays short: 100 bales, 3333 kg, against
        // 4799.52 kg for a full one.
        const last = ago === 2 && nth === count - 1
        const bales = last ? 100 : CAPACITY
        const lot: Omit<FinishedLot, 'id'> = {
          factory,
          batchNM: String(number),
          code: String(number),
          lotCode: String(number),
          year: Number(day.slice(0, 4)),
          product,
          hsCode: '4001.22',
          materialSource: 'congty',
          materialSuffix: '',
          productionDate: day,
          packDate: day,
          receptionDate: addDays(day, -1),
          baleTypeId: 'b3333',
          baleTypeName: 'Bành 33,33 kg',
          baleWeight: BALE,
          balesPerPackage: 36,
          packagesPerLot: 4,
          totalBales: bales,
          soBanh: bales,
          totalWeight: round(bales * BALE, 2),
          weightKg: round(bales * BALE, 2),
          blendingRefs: used.map(({ id }) => id),
          declaredSource: { plotCodes },
          coc: EudrCompliance.deriveCoc(plotCodes.map((code) => certificates.get(code))),
          materialType: coagulum ? 'coagulum' : 'latex',
          origin: 'company',
          status: 'packed',
          source: 'sanxuat',
          createdAt: new Date(`${day}T09:00:00Z`),
          updatedAt: new Date(`${day}T09:00:00Z`),
        }
        // Repeats the parts of `series` with the number, so two lots cannot share a key.
        records[`${FINISHED_LOTS}/lo-${factory}-${product}-${day.slice(0, 4)}-${number}`] = lot
      }
    }
  }
  return records
}
