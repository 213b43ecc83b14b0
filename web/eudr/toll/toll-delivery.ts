// The way of a processing partner's rubber to the factory: reception points, receipts, shipments, transshipments. One set
// of lists for all screens, the factory's compartments and the trace.
import type { Declaration } from '#records/declaration'
import type { FollowedName } from '#records/followed-names'
import {
  type CompanyVehicle,
  RECEIPT_FIELDS,
  SHIPMENT_FIELDS,
  SUBTYPE,
  TOLL_POINTS,
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_STOCK,
  TOLL_TRANSSHIPMENTS,
  TRANSSHIPMENT_FIELDS,
  type TollPoint,
  type TollReceipt,
  type TollShipment,
  type TollStock,
  type TollTransshipment,
} from '#records/toll'
import { completeRecord } from '#utils/documents/complete'
import { instantOf, type StoredDate } from '#utils/dates'
import { type BatchOperation, type StoredDocument, FirestoreService } from '#utils/documents/firestore-service'
import { keptCollection } from '#utils/lists/kept-collection'
import { modules, publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { isRefused } from '#utils/lists/whole-collection'
import { companyVehicles } from './core/toll-flow'

/** Newest day first. Refilled, never replaced. */
export const receipts: TollReceipt[] = []
export const shipments: TollShipment[] = []
export const receptionPoints: TollPoint[] = []
const transships: TollTransshipment[] = []

const lists: [list: StoredDocument[], collection: FollowedName, name: string, held?: Declaration][] = [
  [receipts, TOLL_RECEIPTS, 'tollDelivery', RECEIPT_FIELDS],
  [shipments, TOLL_SHIPMENTS, 'tollShipment', SHIPMENT_FIELDS],
  [receptionPoints, TOLL_POINTS, 'receptionPoints'],
  [transships, TOLL_TRANSSHIPMENTS, 'transship', TRANSSHIPMENT_FIELDS],
]

/** Within a day in the order in which they were written: trucks take the oldest first. */
function byDay(a: StoredDocument, b: StoredDocument) {
  const [one = '', other = ''] = [a.ngay, b.ngay] as string[]
  const time = ({ createdAt }: StoredDocument) =>
    instantOf(createdAt as StoredDate)?.getTime() ?? Number.MAX_SAFE_INTEGER
  return one === other ? time(a) - time(b) : one < other ? 1 : -1
}

/** Of ten years, for the company's own people: past the SDK, which stores each record by itself. */
async function whole(collection: FollowedName): Promise<StoredDocument[]> {
  const { kept, stored } = keptCollection<StoredDocument>(collection)
  const read = await stored().catch(async (error: unknown) => {
    const copy = isRefused(error) ? [] : await kept()
    if (copy.length) return copy
    throw error
  })
  return (read ?? (await kept())).map((one) => ({ ...one })) // screens change their rows
}

/** Reads the lists anew, or one partner's part of them. What cannot be read stays as it was, and the call fails. */
async function read(partner: string, source?: 'server') {
  const options = partner ? { where: [['tollPartnerId', '==', partner] as const], source } : { source }
  const results = await Promise.allSettled(
    lists.map(async ([list, collection, , held]) => {
      const read = await (partner || source ? FirestoreService.getDocs(collection, options) : whole(collection))
      const found = held ? read.map((one) => completeRecord<StoredDocument>(held, one)) : read // one without its lists stops no screen
      const others = partner ? list.filter(({ tollPartnerId }) => tollPartnerId !== partner) : []
      const all = [...others, ...found].sort(byDay)
      list.length = 0
      for (const one of all) list.push(one)
    }),
  )
  let failed: PromiseRejectedResult | undefined
  for (const [at, result] of results.entries()) {
    if (result.status === 'fulfilled') continue
    console.warn(`[EUDR] ${lists[at]![2]} load:`, (result.reason as Error).message)
    failed = result
  }
  if (failed) throw failed.reason
  readFor.add(partner)
}

/** Partners whose lists have been read; '' stands for all. Before that, no rows does not mean none. */
const readFor = new Set<string>()
export const isRead = (partner: string) => readFor.has(partner) || readFor.has('')

let loading: Promise<void> | undefined

/** A partner's account reads its own records only. */
const own = () => (modules.eudrIsPartner ? modules.eudrPartnerId || '' : '')

async function load() {
  const mine = read(own())
  loading = mine
  mine.catch(() => loading === mine && (loading = undefined))
  await mine
  return receipts
}

/** After a save: a failure here does not make the save one. */
export const refreshPartner = (partner: string) => read(partner).catch(console.warn)

/** When a screen of this partner opens. */
export const loadPartner = (partner: string) => read(partner)

/**
 * Saves what rests on the lists (stock, trucks that were reloaded, vehicles that were accepted). `plan` sees them as the
 * server has them and answers the writes, or nothing to leave all as it is; when somebody else saved meanwhile, it is
 * asked again with the new lists. True once it is saved.
 */
export async function saveBy(
  partner: string,
  plan: () => readonly BatchOperation[] | undefined | Promise<readonly BatchOperation[] | undefined>,
): Promise<boolean> {
  const savesOf = (stock: object | null) => (stock as TollStock | null)?.saves ?? 0
  for (let tries = 0; tries < 8; tries++) {
    const saves = savesOf(await FirestoreService.getDoc(TOLL_STOCK, partner))
    await read(partner, 'server')
    const planned = await plan()
    if (!planned) return false
    let saved = false
    await FirestoreService.transaction(async (stored) => {
      saved = savesOf(await stored(TOLL_STOCK, partner)) === saves
      const stock: TollStock = { tollPartnerId: partner, saves: saves + 1 }
      return saved ? [...planned, { type: 'create', collection: TOLL_STOCK, docId: partner, data: stock }] : []
    })
    if (!saved) continue
    await refreshPartner(partner)
    return true
  }
  throw new Error('Nhiều người đang lưu cùng lúc, hãy thử lại')
}

const vehiclesOf = (transship: TollTransshipment) => companyVehicles(transship, shipments)
const ofPartner = <Row extends { tollPartnerId: string }>(list: readonly Row[], partner: string) =>
  list.filter(({ tollPartnerId }) => tollPartnerId === partner)

/** The rights of a partner's account may name the reception points within its reach, as those of others name teams. */
function maySeePoint(id: string) {
  const allowed = (modules.eudrIsPartner && Permissions.getAppScopes('eudr')?.teams) || []
  return !allowed.length || allowed.includes('*') || allowed.includes(id)
}

export const EudrTollDelivery = {
  SUBTYPE: SUBTYPE as Readonly<Record<string, string>>,
  load,
  /** Once the lists are there; a failure rejects, and the next call tries again. */
  async ensureLoaded(): Promise<void> {
    await (loading ?? load())
  },

  pointName: (id: string): string => receptionPoints.find((point) => point.id === id)?.name ?? '',
  pointsForPartner: (partner: string) => ofPartner(receptionPoints, partner),
  /** With those that were deleted while receipts and trucks still name them: what lies there has to leave. */
  pointsInUse(partner: string): TollPoint[] {
    const known = ofPartner(receptionPoints, partner)
    const ids = new Set(['', ...known.map(({ id }) => id)])
    const gone = [...ofPartner(receipts, partner), ...ofPartner(shipments, partner)].flatMap(
      ({ receptionPointId: id, receptionPointName: name }) => {
        if (!id || ids.has(id)) return []
        ids.add(id)
        return { id, tollPartnerId: partner, name: name || id, active: false } as TollPoint
      },
    )
    return [...known, ...gone]
  },

  getById: (id: string): TollReceipt | undefined => receipts.find((one) => one.id === id),
  forPartner: (partner: string, kind?: string, day?: string) =>
    ofPartner(receipts, partner).filter(
      ({ subtype, ngay, receptionPointId }) =>
        (!kind || subtype === kind) && (!day || ngay === day) && maySeePoint(receptionPointId),
    ),

  /** Also a vehicle to the company, by its own id. */
  getShipmentById(id: string): TollShipment | CompanyVehicle | undefined {
    const [transship, at] = String(id).split('#')
    if (at === undefined) return shipments.find((one) => one.id === id)
    const found = EudrTollDelivery.getTransshipById(transship!)
    return found && vehiclesOf(found)[Number(at)]
  },
  forShipments: (partner: string, category?: string) =>
    ofPartner(shipments, partner).filter((one) => !category || one.category === category),

  getTransshipById: (id: string): TollTransshipment | undefined => transships.find((one) => one.id === id),
  forTransships: (partner: string) => ofPartner(transships, partner),
  /** Those that the factory has accepted and those that it still waits for, newest first. */
  getCompanyVehicles: (partner: string, category?: string): CompanyVehicle[] =>
    EudrTollDelivery.forTransships(partner)
      .filter((one) => !category || one.category === category)
      .flatMap(vehiclesOf),
}

publish({ EudrTollDelivery })
declare module '#utils/modules' {
  interface Modules {
    EudrTollDelivery: typeof EudrTollDelivery
  }
}
