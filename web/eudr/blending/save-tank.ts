// Stores a latex tank with what it takes of its trucks, so that no kilogram is poured twice: not by two forms of one tank,
// and not by two tanks that are filled from one truck at the same moment.
import {
  BLENDING,
  BLENDING_DAYS,
  type Allocation,
  type BlendingDay,
  type BlendingTank,
  CENTRIFUGE_DAYS,
  type Tank,
} from '#records/blending'
import {
  centrifugeDays,
  feedsOf,
  freeKg,
  heldElsewhere,
  type TankLines,
  linesOf,
  mergeLines,
  nextRun,
  relink,
  TOLERANCE,
  totalsOf,
  vehiclesOf,
} from '#eudr/blending/core/allocations'
import { DAYS_AROUND, union } from '#eudr/blending/core/tanks'
import { tankSettled } from '#eudr/settled'
import type { Truck } from '#eudr/trucks/core/truck-days'
import { EudrSanLuongXe, lotsOfTruck } from '#eudr/trucks/trucks'
import { addDays } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { withoutSettled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import { cocOfLots } from './tank-store'
import { isEqual } from '#utils/together/merge'

const ATTEMPTS = 5

export interface TankToSave {
  id: string
  /** As the form began; missing for a new tank. */
  loaded?: Tank
  /** All fields but those that follow from the trucks. */
  fields: Omit<BlendingTank, 'code'>
  /** The code by the run of the day. */
  codeOf: (run: number) => string
  lines: TankLines
  /** Records of trucks whose own record is gone, found again by plate and day. */
  lost: (id: string) => Truck | undefined
}

/** Says in words why a tank was not saved. */
export class NotSaved extends Error {}

/**
 * Answers the stored tank, the vehicles whose share is as somebody else saved it meanwhile, and those whose share had been
 * saved differently, with that.
 */
export async function saveTank(tank: TankToSave): Promise<{ stored: Tank; theirs: string[]; replaced: string[] }> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const done = await tryToSave(tank)
    if (done) return done
  }
  throw new NotSaved('Nhiều người đang lưu hồ cùng ngày. Hãy thử lại sau ít giây.')
}

const dayRef = (day: string) => doc(db, BLENDING_DAYS, day)
const savesOf = (data: object | null | undefined) => (data as BlendingDay | undefined)?.saves ?? 0

async function tryToSave({ id, loaded, fields, codeOf, lines, lost }: TankToSave) {
  const trucks = EudrSanLuongXe.getItems()
  const factory = fields.factory ?? ''
  const truckOf = (truck: string) => EudrSanLuongXe.getById(truck) ?? lost(truck)
  const ref = doc(db, BLENDING, id)

  // What others took is read between two looks at the day's count: had one of them saved meanwhile, it would differ.
  const now = (await getDocFromServer(ref)).data() as BlendingTank | undefined
  if (loaded && !now) throw new NotSaved('Hồ này vừa bị xóa ở máy khác.')
  const current = (allocations?: Allocation[]) => relink(linesOf(allocations), trucks, factory)
  const { merged, theirs, replaced } = mergeLines({
    shown: current(loaded?.allocations),
    mine: lines,
    stored: current(now?.allocations),
  })
  const days = [...new Set([fields.date, ...[...merged.values()].map(({ ngay }) => ngay)])].filter(Boolean).sort()
  const counts = await Promise.all(days.map(async (day) => savesOf((await getDocFromServer(dayRef(day))).data())))
  const near = (await FirestoreService.getDocs(BLENDING, {
    source: 'server',
    where: [
      ['date', '>=', addDays(days[0]!, -DAYS_AROUND)],
      ['date', '<=', addDays(days.at(-1)!, DAYS_AROUND)],
    ],
  })) as unknown as Tank[]

  const before = new Map(
    [...(loaded?.allocations ?? []), ...(now?.allocations ?? [])].map((one) => [one.deliveryId, one]),
  )
  const allocations = await Promise.all(
    [...merged].map(async ([truckId, line]): Promise<Allocation> => {
      const here = EudrSanLuongXe.getById(truckId)
      const found = here ?? lost(truckId)
      const old = before.get(truckId)
      return {
        deliveryId: found?.id ?? truckId,
        soXe: line.soXe || old?.soXe || '',
        tripNo: line.tripNo || old?.tripNo || 1,
        doi: found?.donVi || old?.doi || '',
        ngay: line.ngay || old?.ngay || '',
        allocatedKg: line.kg,
        wexDvcs: found?.wexDvcs || old?.wexDvcs || '',
        drc: found?.drc || Number(old?.drc) || 0,
        plotCodes: here ? await lotsOfTruck(here) : (old?.plotCodes ?? []),
      }
    }),
  )
  const plotCodes = union(allocations.map((one) => one.plotCodes))
  const totals = totalsOf(merged, truckOf)
  const run =
    loaded?.dailySeq && loaded.date === fields.date && String(loaded.tankNo) === String(fields.tankNo)
      ? loaded.dailySeq
      : nextRun(near, { ...fields, id })
  const record: BlendingTank = {
    ...fields,
    dailySeq: run,
    code: codeOf(run),
    allocations,
    vehicleRefs: vehiclesOf(allocations),
    plotCodes,
    coc: modules.getEudrMode?.() === 'toll' ? (now?.coc ?? null) : await cocOfLots(plotCodes), // the plots at hand are a partner's
    totalWeight: totals.fresh,
    inputDryKg: totals.dry,
    drc: totals.drc,
  }

  const settled = now && (await settledNow(tankSettled, { id }))
  const amounts = (all: TankLines) =>
    [...all]
      .map(([truck, { kg }]) => `${truck} ${kg}`)
      .sort()
      .join()
  if (settled && amounts(merged) !== amounts(current(now.allocations)))
    throw new NotSaved(`Xe của hồ này giữ nguyên: ${settled.by}.`)
  const isMoved =
    !!loaded && (['date', 'tankNo'] as const).some((name) => String(loaded[name]) !== String(fields[name]))
  if (settled && isMoved) throw new NotSaved(`Ngày và số hồ giữ nguyên: ${settled.by}.`)

  // What the form left as it was may have been changed elsewhere: the status above all.
  const changes: Partial<BlendingTank> = now ? withoutSettled(record, now, settled) : { ...record }
  if (loaded) {
    const unchanged = (field: string) =>
      String(loaded[field as keyof Tank]) === String(record[field as keyof BlendingTank])
    for (const field of Object.keys(fields)) if (unchanged(field)) delete changes[field as keyof BlendingTank]
    if (['date', 'tankNo', 'factory'].every(unchanged)) {
      delete changes.code
      delete changes.dailySeq
    }
  }

  let committed = false
  await FirestoreService.transaction(async (read) => {
    committed = false
    const stored = (await read(BLENDING, id)) as unknown as Tank | null
    const saves = await Promise.all(days.map(async (day) => savesOf(await read(BLENDING_DAYS, day))))
    const books = centrifugeDays(days)
    const fed = await Promise.all(books.map(async (day) => feedsOf(await read(CENTRIFUGE_DAYS, `A2_${day}`), day)))
    const changed = saves.some((count, at) => count !== counts[at])
    if (changed || !isEqual(stored?.allocations, now?.allocations)) return []

    const taken = [...merged.keys()].flatMap((truckId) => truckOf(truckId) ?? [])
    const held = heldElsewhere(taken, { tanks: near, except: id, trucks, centrifuge: fed.flat() })
    for (const [truckId, { kg, soXe }] of merged) {
      const truck = truckOf(truckId)
      if (!truck) continue
      const free = freeKg(truck, held.get(truck.id))
      if (kg <= free + TOLERANCE) continue
      const holders = [...new Set(held.get(truck.id)?.map((holder) => holder.code))].join(', ')
      const where = holders && ` (phần kia đã vào ${holders})`
      throw new NotSaved(
        `Xe ${soXe}: lấy ${showNumber(kg)} kg, chỉ còn ${showNumber(free)} kg${where}. Sửa lại số kg rồi lưu.`,
      )
    }
    committed = true
    return [
      { type: stored ? 'update' : 'create', collection: BLENDING, docId: id, data: stored ? changes : record },
      ...days.map((day, at) => ({
        type: 'create' as const, // anew each time
        collection: BLENDING_DAYS,
        docId: day,
        data: { saves: counts[at]! + 1 } satisfies BlendingDay,
      })),
    ]
  })
  if (!committed) return undefined
  return {
    stored: { ...now, ...(now ? changes : record), id } as Tank,
    theirs: theirs.map((truck) => truckOf(truck)?.soXe ?? truck),
    replaced: replaced.map((truck) => {
      const kg = now?.allocations?.find(({ deliveryId }) => deliveryId === truck)?.allocatedKg ?? 0
      return `${truckOf(truck)?.soXe ?? truck} (${showNumber(kg)} kg)`
    }),
  }
}
