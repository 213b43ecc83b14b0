// Storing what was typed into the form of a finished lot: a new one takes a number, a changed one keeps what others wrote.
import { askOnce } from '#components/dialog'
import { drawNow } from '#components/screens'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { logChange } from '#sanxuat/audit'
import { capacityOf, lotBales, lotNumber, makeLotCode, renumberedBy, yearAfter } from '#sanxuat/lots/core/finished-lots'
import { twinText } from '#sanxuat/lots/core/known-by'
import { me } from '#utils/me'
import { sampledEarlier } from './earlier-samples'
import { baleTypeOf, catalogs, doubleOf, farNumber, suffixOf, takeNumbers } from './lot-book'
import { balesAfter } from './bales-of-tanks'
import { balesOfRecords, missingOrigin } from './rubber-source'
import { doubtsOf, problemOf, type TypedLot } from './core/typed-lot'
import { mineStays } from '#utils/together/both-told'
import { SxPerm } from '#sanxuat/perm'
import { collection, db, doc, serverTimestamp } from '#utils/db'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { round } from '#utils/numbers'
import { type Settled, withoutSettled } from '#utils/documents/settled'
import { lotBookState, loadFinishedLots } from './factory-lots'
import { nameOfType } from './finished-lot-fields'
import { EudrBales } from '#eudr/lots/bales'

/** What the form knows beside its fields. */
interface OpenLot {
  stored?: FinishedLot
  /** The lot has left, or was declared. */
  settled?: Settled
  /** Line records that a new lot comes from. */
  pending: readonly string[]
  /** What was asked already. */
  asked: object
}

export function codeOf({ batchNM = '', materialSource = '' }: Partial<TypedLot>, stored?: FinishedLot) {
  const suffix = suffixOf(materialSource)
  if (stored?.isRange) return makeLotCode(stored.fromBatchNM ?? '', stored.toBatchNM, suffix)
  return makeLotCode(batchNM.trim(), undefined, suffix)
}

function fieldsOf(typed: TypedLot, stored?: FinishedLot) {
  const { day, bales, weight, baleTypeId, wrapTypeId, palletTypeId } = typed
  const type = baleTypeOf(baleTypeId)
  // A type that the catalog has lost: the lot still knows how it was packed.
  const same = !type && !!baleTypeId && baleTypeId === stored?.baleTypeId ? stored : undefined
  const lost = (id: string, before?: string, name = '') => (id && id === before ? name : '')
  const { perPackage, packages, baleWeight } = capacityOf(type ?? same)
  const code = codeOf(typed, stored)
  return {
    factory: stored?.factory || modules.currentFactory || '',
    product: typed.product,
    batchNM: typed.batchNM,
    materialSource: typed.materialSource,
    materialSuffix: suffixOf(typed.materialSource),
    code,
    lotCode: code,
    productionDate: day,
    packDate: day,
    year: yearAfter(stored, day),
    totalBales: bales,
    soBanh: bales,
    totalWeight: weight,
    weightKg: weight,
    baleTypeId,
    baleTypeName: type?.name ?? same?.baleTypeName ?? '',
    balesPerPackage: perPackage,
    packagesPerLot: packages,
    baleWeight: baleWeight || (weight && bales ? round(weight / bales, 2) : 0),
    wrapTypeId,
    wrapTypeName:
      nameOfType(catalogs.wrapTypes, wrapTypeId) || lost(wrapTypeId, stored?.wrapTypeId, stored?.wrapTypeName),
    palletTypeId,
    palletTypeName:
      nameOfType(catalogs.palletTypes, palletTypeId) ||
      lost(palletTypeId, stored?.palletTypeId, stored?.palletTypeName),
    grade: typed.grade.trim(),
    viTriKho: typed.viTriKho.trim(),
    notes: typed.notes.trim(),
    // A lot that was shipped or bought in stays so.
    status: stored?.status || 'packed',
    source: stored?.source || 'sanxuat',
  }
}
type LotFields = ReturnType<typeof fieldsOf>

const plain = (value: unknown) => JSON.stringify(value ?? '')
/** Only what was changed is written: somebody else may have filled up the lot meanwhile. */
const changesOf = (now: object, before: object): Partial<LotFields> =>
  Object.fromEntries(
    Object.entries(now).filter(([name, value]) => plain(value) !== plain((before as Record<string, unknown>)[name])),
  )

/** A lot out of line records knows its gardens, and its bales are no longer left in the tanks. */
async function sourceOf({ totalBales, product, grade, materialSource }: LotFields, lineRecords: readonly string[]) {
  if (!lineRecords.length) return {}
  const sourceLineRecordIds = [...lineRecords]
  const [origin, hoBanh] = await Promise.all([
    missingOrigin({ product, grade, materialSource, sourceLineRecordIds }),
    balesOfRecords(sourceLineRecordIds, totalBales ?? 0),
  ])
  return { ...origin, hoBanh, sourceLineRecordIds }
}

const shared = { totalWeight: 'Khối lượng', grade: 'Cấp hạng', viTriKho: 'Vị trí kho', notes: 'Ghi chú' }
/** Where somebody else has written something else since the form was opened. */
function enteredByBoth(current: object, shown: object, mine: object): string[] {
  const text = (one: object, name: string) => String((one as Record<string, unknown>)[name] ?? '')
  return Object.entries(shared).flatMap(([name, label]) => {
    const theirs = text(current, name)
    const isNews = name in mine && ![shown, mine].some((one) => text(one, name) === theirs)
    return isNews ? `${label} “${theirs}”` : []
  })
}

/** A number that is far from the others, or that the day takes into another year. */
function numberDoubt({ batchNM, product, materialSource, day }: TypedLot, stored?: FinishedLot) {
  const number = Number(batchNM)
  return stored && lotNumber(stored) === number
    ? renumberedBy(day, stored)
    : farNumber(number, product, materialSource, yearAfter(stored, day))
}

/** "055" is lot 55. */
const numberOf = (typed: unknown) =>
  String(typed)
    .trim()
    .replace(/^0+(?=\d)/, '')

/** What is stored speaks against it: thrown within the write, so that a refused lot takes no number. */
class Refused extends Error {}

async function refuseTwin(lot: LotFields, id: string) {
  const twin = await doubleOf({ ...lot, id })
  if (twin)
    throw new Refused(twin.deletedAt ? twinText(twin, lot) : `Lô "${lot.code}" đã tồn tại trong năm ${lot.year}`)
}
const stamps = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id })

/** Answers the new lot's id. */
async function create(lot: LotFields, pending: readonly string[]) {
  const place = doc(collection(db, FINISHED_LOTS))
  const source = await sourceOf(lot, pending)
  const numbers = { count: 1, start: lotNumber(lot), entered: { ...lot, pending } }
  return takeNumbers(lot, numbers, async (transaction) => {
    await refuseTwin(lot, place.id)
    transaction.set(place, { ...lot, ...source, createdAt: serverTimestamp(), createdBy: me.id, ...stamps() })
    return place.id
  })
}

/** Answers what somebody else had written otherwise since the form was opened. */
function change(shown: FinishedLot, lot: LotFields, changes: Partial<LotFields>) {
  const place = doc(db, FINISHED_LOTS, shown.id)
  const isRenamed = ['code', 'product', 'year'].some((name) => name in changes)
  return takeNumbers(lot, { count: 0, start: lotNumber(lot) }, async (transaction) => {
    if (isRenamed) await refuseTwin(lot, shown.id)
    const current = (await transaction.get(place)).data() as FinishedLot | undefined
    if (!current || current.deletedAt) throw new Refused('Lô này vừa bị xóa.')
    const isCounted = 'totalBales' in changes
    if (isCounted && lotBales(current) !== lotBales(shown))
      throw new Refused(`Lô vừa được máy khác sửa: nay có ${lotBales(current) ?? 0} bành. Đóng rồi mở lại để sửa tiếp.`)
    const hoBanh = isCounted && current.hoBanh && (await balesAfter(transaction, current, lot.totalBales ?? 0))
    transaction.update(place, { ...changes, ...(hoBanh && { hoBanh }), ...stamps() })
    return enteredByBoth(current, shown, changes)
  })
}

/** Answers false where the form stays open. */
export async function saveTypedLot(data: TypedLot, { stored, settled, pending, asked }: OpenLot) {
  const typed = { ...data, batchNM: stored?.isRange ? String(stored.batchNM) : numberOf(data.batchNM) }
  const refuse = (why: string) => {
    notify(why, 'error')
    return false
  }
  if (!SxPerm.guard('donggoi', stored ? 'edit' : 'create')) return false
  const problem = problemOf(typed, stored)
  if (problem) return refuse(problem)

  const lot = fieldsOf(typed, stored)
  const early = stored ? '' : await sampledEarlier(lot as unknown as FinishedLot)
  const doubts = [numberDoubt(typed, stored), ...doubtsOf(typed, baleTypeOf(typed.baleTypeId), stored), early]
  if (!(await askOnce(doubts.filter(Boolean), asked))) return false

  const changes = stored ? changesOf(withoutSettled(lot, stored, settled), stored) : lot
  let id = stored?.id ?? ''
  let both: string[] = []
  try {
    if (stored) both = await change(stored, lot, changes)
    else id = await create(lot, pending)
  } catch (error) {
    if (!(error instanceof Refused)) throw error
    await loadFinishedLots() // opened again, the form shows what is stored
    return refuse(error.message)
  }
  void logChange(stored ? 'update' : 'create', FINISHED_LOTS, id, stored ?? null, changes)
  // Lots that were packed have packages already; those of others are made with their labels.
  if (stored?.packedTrolleys?.length && 'totalBales' in changes)
    await EudrBales.generateForLot({ ...stored, ...changes } as FinishedLot, { added: [] }).catch((error: unknown) =>
      console.error('[packages]', error),
    )

  if (both.length) notify(mineStays(both), 'warning')
  else notify(stored ? 'Cập nhật lô thành phẩm thành công!' : `Tạo lô thành phẩm "${lot.code}" thành công!`, 'success')
  lotBookState.made = stored ? '' : id
  void loadFinishedLots().then(() => {
    drawNow()
    document.querySelector('#finishedLotsBody .table-active')?.scrollIntoView({ block: 'center' })
  })
}
