// Finished lots of the last months, those of the last days made of the tanks and compartments that were used up.
import { EudrCompliance } from '#eudr/compliance'
import { shipmentFields } from '#eudr/containers/core/shipped'
import { union } from '#eudr/blending/core/tanks'
import { BLENDING, type Tank } from '#records/blending'
import { type Container, CONTAINERS } from '#records/containers'
import { products } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import { WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import type { Backend } from '#backend/services'
import { addDays, today } from '#utils/dates'
import { round, sum } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

const DAYS = 120
/**
 * Has to stay the product of `balesPerPackage` and `packagesPerLot` written into the lots below,
 * 36 × 4. A whole lot weighs 144 × 33.33 = 4 799.52 kg.
 */
const BALES_PER_LOT = 144
const BALE_KG = 33.33
/** Of the dry rubber; the rest is lost on the way. */
const KEPT_SHARE = 0.98
/**
 * A tank without a dry weight counts as nothing.
 */
const keptOf = (tanks: readonly Tank[]) => sum(tanks.map((tank) => tank.inputDryKg ?? 0)) * KEPT_SHARE

/** Lots of a day: factory, grade, how many; where tanks tell what there was, as many as it gave. */
const daily = [
  ['A1', 'SVR3L', 2],
  ['A1', 'SVRCV60', 1],
  ['A3', 'SVR3L', 1],
  ['A3', 'SVRCV50', 1],
  ['A4', 'SVR10', 1],
] as const

/**
 * Reads plots and blending tanks from the stored documents, so those must be there first. It then
 * walks the days forward, turning the tanks of each row of `daily` into lots and carrying the rest
 * over.
 */
export function sample({ documents }: Backend): SampleRecords {
  const garden = documents
    .list<Lot>(COL.lo)
    .filter(({ data }) => data.idvc_danhmuc_lo)
    .map(({ data }) => data)
  // Certificate by plot code, from which a lot's `coc` is derived once its plots are known.
  const certificates = new Map(garden.map((lot) => [lot.idvc_danhmuc_lo, lot.chung_chi]))
  const tanks = documents.list<Omit<Tank, 'id'>>(BLENDING).map(({ id, data }) => ({ ...data, id }) as Tank)
  const records: SampleRecords = {}
  // Last number given in a series of factory, product and year, so numbering starts at 1 again
  // with a new year.
  const numbers = new Map<string, number>()
  /** What was not enough for a whole lot waits for the next day's latex. */
  const waiting = new Map<number, { tanks: Tank[]; kg: number }>()

  // Oldest day first: the rubber carried over and the running numbers both depend on it. The last
  // day made is the one before yesterday.
  for (let ago = DAYS; ago > 1; ago--) {
    const day = addDays(today(), -ago)
    for (const [at, [factory, product, count]] of daily.entries()) {
      const coagulum = factory === 'A4'
      const left = waiting.get(at) ?? { tanks: [], kg: 0 }
      // Latex is taken the day after its tank's date and must have the grade of the row. Coagulum
      // goes by the last day on which the compartment was filled, whatever its grade.
      const fresh = tanks.filter(
        (tank) =>
          tank.factory === factory &&
          tank.status === 'done' &&
          (coagulum
            ? tank.lastInputDate === addDays(day, -1)
            : tank.date === addDays(day, -1) && tank.grade === product),
      )
      const used = [...left.tanks, ...fresh]
      const rubber = left.kg + keptOf(fresh)
      // 10 000 kg dry keeps 9 800 kg, which is two whole lots (9 599.04 kg) and 200.96 kg over.
      const whole = Math.floor(rubber / (BALES_PER_LOT * BALE_KG))
      // Without tanks the fixed count of the row applies. With tanks only whole lots are made,
      // except on the last two days, when there is at least one even if the rubber does not fill
      // it.
      const made = !used.length ? count : ago > 3 ? whole : Math.max(whole, 1) // the last lots are still being packed
      // The lower bound catches a tiny negative remainder from floating-point arithmetic.
      const kg = Math.max(0, rubber - whole * BALES_PER_LOT * BALE_KG)
      // The rest is taken to come from the last tanks: one stays if those after it hold less than
      // the rest. Three tanks of 3 000 kg kept make one lot and leave 4 200.48 kg; the first is
      // dropped (6 000 behind it), the second and third stay.
      waiting.set(at, { kg, tanks: used.filter((_, place) => keptOf(used.slice(place + 1)) < kg) })
      for (let nth = 0; nth < made; nth++) {
        const series = `${factory} ${product} ${day.slice(0, 4)}`
        const number = (numbers.get(series) ?? 0) + 1
        numbers.set(series, number)
        // Without a tank of that time: a stretch of the garden, another one each day.
        const from = (ago * 37 + at * 101) % Math.max(1, garden.length - 12)
        // A lot made of tanks inherits the plots of them all, including tanks carried over.
        // Otherwise it gets up to twelve neighbouring plots; a garden of twelve or fewer is taken
        // whole, as `from` is then 0.
        const plotCodes = used.length
          ? union(used.map((tank) => tank.plotCodes))
          : garden.slice(from, from + 12).map((lot) => String(lot.idvc_danhmuc_lo))
        const last = ago === 2 && nth === made - 1
        // The newest lot of a row has 100 bales. One whose tanks do not reach a whole lot has what
        // the rubber gives, so 3 000 kg makes 90 bales; the others are full.
        const bales = last ? 100 : used.length && !whole ? Math.floor(rubber / BALE_KG) : BALES_PER_LOT
        // The bale count and the weight each stand under two names and must be kept equal.
        // `blendingRefs` is empty for a lot without tanks; works.ts finds the lots of a tank
        // through it.
        const lot: Omit<FinishedLot, 'id'> = {
          factory,
          batchNM: String(number),
          code: String(number),
          lotCode: String(number),
          year: Number(day.slice(0, 4)),
          product,
          grade: products[product].name,
          hsCode: '4001.22',
          materialSource: 'congty',
          materialSuffix: '',
          productionDate: day,
          packDate: day,
          receptionDate: addDays(day, -1),
          baleTypeId: 'b3333',
          baleTypeName: 'Bành 33,33 kg',
          baleWeight: BALE_KG,
          balesPerPackage: 36,
          packagesPerLot: 4,
          totalBales: bales,
          soBanh: bales,
          totalWeight: round(bales * BALE_KG, 2),
          weightKg: round(bales * BALE_KG, 2),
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
        // The parts of the series and its number keep the path unique. Entries stay in the order
        // in which they are added, oldest first, and `shipped` relies on that.
        records[`${FINISHED_LOTS}/lo-${factory}-${product}-${day.slice(0, 4)}-${number}`] = lot
      }
    }
  }
  // `shipped` returns some of the same paths with more fields, so it has to be spread after
  // `records`.
  return { ...records, ...shipped(records), ...others(), ...vouchers() }
}

/** The oldest lots have left: two containers, the second still being filled. */
function shipped(records: SampleRecords): SampleRecords {
  const first = Object.entries(records as Record<string, FinishedLot>).filter(
    ([, { factory, product }]) => factory === 'A1' && product === 'SVR3L',
  )
  const containers = (['shipped', 'packing'] as const).map((status, at): Container => {
    // The first container gets lots 0 to 3, the second 4 to 7. The lot id is the path without the
    // collection name and its slash.
    const lotEntries = first.slice(at * 4, at * 4 + 4).map(([path, { totalBales = 0, totalWeight }]) => {
      return { lotId: path.slice(FINISHED_LOTS.length + 1), bales: totalBales, weight: totalWeight ?? 0 }
    })
    // The totals are added up from the entries, so they agree with the lots: four full ones make
    // 576 bales and 19 198.08 kg. Rounding removes what adding decimals leaves behind.
    return {
      id: `cont-${at + 1}`,
      containerCode: `CONT-00${at + 1}`,
      containerNo: `TCLU${4401237 + at * 811}`,
      destination: 'Hamburg',
      status,
      lotEntries,
      lotIds: lotEntries.map(({ lotId }) => lotId),
      totalBales: lotEntries.reduce((sum, { bales }) => sum + bales, 0),
      totalWeight: round(
        lotEntries.reduce((sum, { weight }) => sum + weight, 0),
        2,
      ),
      origin: 'company',
      date: addDays(today(), at - 60),
    }
  })
  // These are the same eight lots that the containers hold. The records have no id of their own,
  // so it is put back for `shipmentFields`.
  const lots = first.slice(0, 8).map(([path, lot]) => {
    const id = path.slice(FINISHED_LOTS.length + 1)
    return [path, { ...lot, ...shipmentFields({ ...lot, id }, containers) }] as const
  })
  return {
    ...Object.fromEntries(lots),
    ...Object.fromEntries(containers.map(({ id, ...container }) => [`${CONTAINERS}/${id}`, container])),
  }
}

/** Bought in as a run, left over from before the system was used, and one in the bin. */
function others(): SampleRecords {
  const day = addDays(today(), -20)
  // `more` comes last, so it can replace any of the defaults, the bale type and the source
  // included.
  const lot = (number: string, bales: number, more: Partial<FinishedLot>): Omit<FinishedLot, 'id'> => ({
    factory: 'A1',
    batchNM: number,
    code: number,
    lotCode: number,
    year: Number(day.slice(0, 4)),
    product: 'SVR5',
    grade: 'SVR 5',
    materialSource: 'congty',
    materialSuffix: '',
    productionDate: day,
    packDate: day,
    baleTypeId: 'b35',
    baleTypeName: 'Bành 35 kg',
    baleWeight: 35,
    balesPerPackage: 36,
    packagesPerLot: 4,
    totalBales: bales,
    soBanh: bales,
    totalWeight: bales * 35,
    weightKg: bales * 35,
    viTriKho: 'Kho thành phẩm 1',
    status: 'packed',
    source: 'sanxuat',
    createdAt: new Date(`${day}T09:00:00Z`),
    updatedAt: new Date(`${day}T09:00:00Z`),
    ...more,
  })
  const from = { materialSource: 'thumua', materialSuffix: 'TM', origin: 'external', source: 'nhap_ngoai' } as const
  // Four numbers, 20 to 23, stand in one record, hence 576 bales = 4 × 144. `batchNM` remains the
  // first number while both codes show the range.
  const run = { fromBatchNM: '20', toBatchNM: '23', isRange: true, code: '20–23TM', lotCode: '20–23TM' }
  return {
    [`${FINISHED_LOTS}/lo-ngoai`]: lot('20', 576, { ...run, ...from, balesPerPackage: 0, packagesPerLot: 0 }),
    [`${FINISHED_LOTS}/lo-dau-ky`]: lot('61', 60, { origin: 'opening', openingSeed: true }),
    [`${FINISHED_LOTS}/lo-da-xoa`]: lot('62', 144, { deletedAt: new Date(`${day}T10:00:00Z`), deletedBy: 'sanxuat' }),
  }
}

/** Goods that came and went outside the lot book. */
function vouchers(): SampleRecords {
  // In order: factory, direction, days ago, product, kilograms and note. The samples of 66.66 and
  // 33.33 kg are two bales and one.
  const moved = [
    ['A1', 'in', 9, 'SVR3L', 1200, 'Hàng trả lại từ cảng'],
    ['A1', 'out', 4, 'SVRCV60', 66.66, 'Mẫu gửi khách hàng'],
    ['A3', 'out', 2, 'SVR3L', 33.33, 'Mẫu gửi khách hàng'],
    ['A4', 'in', 6, 'SVR10', 350, 'Bành ép lại'],
  ] as const
  return Object.fromEntries(
    moved.map(([factory, type, ago, product, quantity, notes], at): [string, WarehouseVoucher] => {
      const day = addDays(today(), -ago)
      // The first row dated 2025-03-07 would get PK250307M001. The position fills the last digit,
      // so three digits hold for up to nine rows.
      const code = `PK${day.slice(2).replaceAll('-', '')}M00${at + 1}`
      const by = { createdAt: new Date(`${day}T03:00:00Z`), createdBy: 'admin' }
      return [
        `${WAREHOUSE_VOUCHERS}/phieu-kho-${at + 1}`,
        { code, type, date: new Date(day), product, quantity, location: 'Kho thành phẩm 1', notes, factory, ...by },
      ]
    }),
  )
}
