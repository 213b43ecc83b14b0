// Stores a latex tank with what it takes of its trucks, so that no kilogram is poured twice: not by two forms of one tank,
// and not by two tanks that are filled from one truck at the same moment.
import { BLENDING, BLENDING_DAYS, type BlendingDay, type BlendingTank, type Tank } from '#records/blending'
import { WORKBOOK_DAYS } from '#records/latex-workbook'
import {
  centrifugeDays,
  feedsOf,
  heldElsewhere,
  type TankLines,
  linesOf,
  mergeLines,
  nextRun,
  relink,
  totalsOf,
  vehiclesOf,
} from '#eudr/blending/core/allocations'
import { allocationsOf, changesOf, overdrawn, problemOf, type TankFields } from '#eudr/blending/core/tank-record'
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

const MAX_TRIES = 5

export interface TankToSave {
  id: string
  /** As the form began; missing for a new tank. */
  loaded?: Tank
  fields: TankFields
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
  for (let attempt = 0; attempt < MAX_TRIES; attempt++) {
    const done = await tryToSave(tank)
    if (done) return done
  }
  throw new NotSaved('Nhiều người đang lưu hồ cùng ngày. Hãy thử lại sau ít giây.')
}

type TruckOf = (id: string) => Truck | undefined
const dayRef = (day: string) => doc(db, BLENDING_DAYS, day)
const savesOf = (data: object | null | undefined) => (data as BlendingDay | undefined)?.saves ?? 0

/**
 * The tank and those around it as the server has them, with the trucks that it holds once others' changes are in it. What others
 * took is read between two looks at the day's count: had one of them saved meanwhile, it would differ.
 */
async function readStored({ id, loaded, fields, lines }: TankToSave) {
  const now = (await getDocFromServer(doc(db, BLENDING, id))).data() as BlendingTank | undefined
  if (loaded && !now) throw new NotSaved('Hồ này vừa bị xóa ở máy khác.')
  const linesNow = (tank?: BlendingTank) =>
    relink(linesOf(tank?.allocations), EudrSanLuongXe.getItems(), fields.factory ?? '')
  const stored = linesNow(now)
  const { merged, theirs, replaced } = mergeLines({ shown: linesNow(loaded), mine: lines, stored })
  const days = [...new Set([fields.date, ...[...merged.values()].map(({ ngay }) => ngay)])].filter(Boolean).sort()
  const counts = await Promise.all(days.map(async (day) => savesOf((await getDocFromServer(dayRef(day))).data())))
  const near = (await FirestoreService.getDocs(BLENDING, {
    source: 'server',
    where: [
      ['date', '>=', addDays(days[0]!, -DAYS_AROUND)],
      ['date', '<=', addDays(days.at(-1)!, DAYS_AROUND)],
    ],
  })) as unknown as Tank[]
  const settled = now && (await settledNow(tankSettled, { id }))
  return { now, trucks: { stored, next: merged }, theirs, replaced, days, counts, near, settled }
}
type Stored = Awaited<ReturnType<typeof readStored>>

/** The tank as it will be stored. */
async function recordOf({ id, loaded, fields, codeOf }: TankToSave, truckOf: TruckOf, { now, near, trucks }: Stored) {
  const here = [...trucks.next.keys()].flatMap((truck) => EudrSanLuongXe.getById(truck) ?? [])
  const gardens = new Map(await Promise.all(here.map(async (truck) => [truck.id, await lotsOfTruck(truck)] as const)))
  const before = [...(loaded?.allocations ?? []), ...(now?.allocations ?? [])]
  const allocations = allocationsOf(trucks.next, truckOf, gardens, before)
  const plotCodes = union(allocations.map((one) => one.plotCodes))
  const totals = totalsOf(trucks.next, truckOf)
  const isSameRun = loaded?.date === fields.date && String(loaded.tankNo) === String(fields.tankNo)
  const run = (isSameRun && loaded.dailySeq) || nextRun(near, { ...fields, id })
  return {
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
  } satisfies BlendingTank
}

/** False: somebody else has saved since `read`. */
async function store(id: string, truckOf: TruckOf, read: Stored, data: Partial<BlendingTank>) {
  const { now, trucks, days, counts, near } = read
  let isStored = false
  await FirestoreService.transaction(async (get) => {
    isStored = false
    const tank = (await get(BLENDING, id)) as unknown as Tank | null
    const saves = await Promise.all(days.map(async (day) => savesOf(await get(BLENDING_DAYS, day))))
    const books = centrifugeDays(days)
    const fed = await Promise.all(books.map(async (day) => feedsOf(await get(WORKBOOK_DAYS, `A2_${day}`), day)))
    if (!isEqual(saves, counts) || !tank !== !now || !isEqual(tank?.allocations, now?.allocations)) return []

    const taken = [...trucks.next.keys()].flatMap((truck) => truckOf(truck) ?? [])
    const others = { tanks: near, except: id, trucks: EudrSanLuongXe.getItems(), centrifuge: fed.flat() }
    const problem = overdrawn(trucks.next, truckOf, heldElsewhere(taken, others))
    if (problem) throw new NotSaved(problem)
    isStored = true
    return [
      { type: tank ? 'update' : 'create', collection: BLENDING, docId: id, data },
      ...days.map((day, at) => ({
        type: 'create' as const, // anew each time
        collection: BLENDING_DAYS,
        docId: day,
        data: { saves: counts[at]! + 1 } satisfies BlendingDay,
      })),
    ]
  })
  return isStored
}

async function tryToSave(tank: TankToSave) {
  const { id, loaded, fields, lost } = tank
  const truckOf = (truck: string) => EudrSanLuongXe.getById(truck) ?? lost(truck)
  const read = await readStored(tank)
  const { now, trucks, settled } = read
  const problem = problemOf(fields, loaded, trucks, settled)
  if (problem) throw new NotSaved(problem)

  const record = await recordOf(tank, truckOf, read)
  const data = now ? withoutSettled(changesOf(record, fields, loaded), now, settled) : record
  if (!(await store(id, truckOf, read, data))) return undefined

  const nameOf = (truck: string) => truckOf(truck)?.soXe ?? truck
  return {
    stored: { ...now, ...data, id } as Tank,
    theirs: read.theirs.map(nameOf),
    replaced: read.replaced.map((truck) => {
      const kg = now?.allocations?.find(({ deliveryId }) => deliveryId === truck)?.allocatedKg ?? 0
      return `${nameOf(truck)} (${showNumber(kg)} kg)`
    }),
  }
}
