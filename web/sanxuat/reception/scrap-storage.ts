// Scrap latex in the storage compartments of a factory: read, entered, corrected, taken out again. The totals of a compartment
// follow its entries in the same transaction.
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { BLENDING, type BlendingTank } from '#records/blending'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { SCRAP_COMPARTMENTS, SCRAP_ENTRIES, type ScrapCompartment, type ScrapEntry } from '#records/scrap-storage'
import { storeRecord } from '#sanxuat/own-records'
import { SanxuatFactories } from '#sanxuat/page'
import { SxPerm } from '#sanxuat/perm'
import {
  answered,
  collection,
  db,
  doc,
  getDocs,
  getDocsFromServer,
  increment,
  query,
  runTransaction,
  serverTimestamp,
  where,
  type Transaction,
} from '#utils/db'
import { today } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { withWaiting } from '#utils/lists/live-list'
import { tellOfBoth } from '#utils/together/merged-members'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { holderOf, scrapKindOf, scrapTrucks } from './core/scrap-storage'
import { followDay } from './reception-day'

export type StoredScrapEntry = ScrapEntry & { id: string }
export type StoredCompartment = ScrapCompartment & { id: string }

/** All entries of the factory, by day: compartments fill up over weeks. */
export const miscStorageLogs: StoredScrapEntry[] = []
/** By name. */
export const miscCompartmentStatus: Record<string, StoredCompartment> = {}

/**
 * Partners' rubber by compartment, kg: traceability books it with its trucks and gardens, and this book never does. A
 * compartment that it fills is not empty.
 */
export const partnersRubber = new Map<string, number>()

async function readPartnersRubber(factory: string) {
  const conditions = [
    where('factory', '==', factory),
    where('materialType', '==', 'coagulum'),
    where('tollPartnerId', '>', ''), // of years of compartments the partners' few
  ]
  const { docs } = answered(await getDocs(query(collection(db, BLENDING), ...conditions)))
  const bins = docs.map((one) => one.data() as BlendingTank)
  partnersRubber.clear()
  for (const { binNumber, status, tollPartnerId, totalWeight = 0, deletedAt } of bins)
    if (tollPartnerId && status !== 'done' && !deletedAt && totalWeight > 0)
      partnersRubber.set(String(binNumber), (partnersRubber.get(String(binNumber)) ?? 0) + totalWeight)
}

export const scrapStorage = {
  /** The day whose entries are listed and whose trucks are offered; empty: all days. */
  day: '',
  state: 'quiet' as 'quiet' | 'loading' | 'failed',
  /** Whose entries these are. */
  factory: '',
}

const here = () => modules.currentFactory ?? ''
const stamps = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id })
const ofFactory = (name: string, factory: string) => query(collection(db, name), where('factory', '==', factory))
const compartmentAt = (name: string) => doc(db, SCRAP_COMPARTMENTS, name)

/** What was read before stays when a reading fails. */
export async function loadMiscStorage() {
  const factory = here()
  followDay(scrapStorage)
  if (factory !== scrapStorage.factory) {
    miscStorageLogs.length = 0
    for (const name of Object.keys(miscCompartmentStatus)) delete miscCompartmentStatus[name]
    Object.assign(scrapStorage, { factory, day: scrapStorage.day || today() })
  }
  scrapStorage.state = 'loading'
  redraw()
  try {
    const [entries, compartments] = await Promise.all(
      [SCRAP_ENTRIES, SCRAP_COMPARTMENTS].map(async (name) => answered(await getDocs(ofFactory(name, factory))).docs),
    )
    await readPartnersRubber(factory)
    if (factory !== here()) return
    const read = entries!.map((one) => ({ ...(one.data() as ScrapEntry), id: one.id }))
    miscStorageLogs.splice(0, Infinity, ...read.sort((a, b) => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0)))
    for (const name of Object.keys(miscCompartmentStatus)) delete miscCompartmentStatus[name]
    const stored = compartments!.map((one) => ({ ...(one.data() as ScrapCompartment), id: one.id }))
    const known = stored.map((one) => [`${SCRAP_COMPARTMENTS}/${one.id}`, one] as const)
    for (const one of withWaiting(known, () => false)) miscCompartmentStatus[one.id] = one
    scrapStorage.state = 'quiet'
  } catch (error) {
    console.warn('[scrap storage]', (error as Error).message)
    if (factory !== here()) return
    scrapStorage.state = 'failed'
  }
  redraw()
}

/** Trucks of a day that brought scrap to this factory's reception area. */
export async function readScrapTrucks(day: string) {
  const factory = here()
  const { docs } = answered(await getDocs(query(collection(db, HARVEST), where('importDate', '==', day))))
  const records = docs.map((one) => ({ ...(one.data() as HarvestRecord), id: one.id }))
  return scrapTrucks(records, (record) => SanxuatFactories.harvestAreaMatches(record, factory))
}

// ---- entries

/** A person reads why; nothing was written. */
class Refusal extends Error {}

const isClosed = ({ status }: Pick<ScrapCompartment, 'status'>) => status === 'full' || status === 'processing'
export const isFull = (name: string) => !!miscCompartmentStatus[name] && isClosed(miscCompartmentStatus[name])
const fullText = (name: string) => `Ngăn ${name} đã đầy, không thể nhập thêm!`

/** Of one truck the weight of a kind lies in one compartment: somebody else may have entered it since the list was read. */
async function checkTrucks({ sourceReceipts = [], miscType, factory, date }: ScrapEntry) {
  if (!sourceReceipts.length) return
  const sameDay = query(ofFactory(SCRAP_ENTRIES, factory), where('date', '==', date))
  const entries = (await getDocsFromServer(sameDay)).docs.map((one) => one.data() as ScrapEntry)
  const { column } = scrapKindOf(miscType)
  for (const ticket of sourceReceipts) {
    const name = holderOf(entries, ticket, column)
    if (name) throw new Refusal(`Phiếu cân ${ticket} đã nhập vào ngăn ${name}.`)
  }
}

/** Rejects with what stands in the way; the access rules ask the same once more. */
export async function addEntry(values: Omit<ScrapEntry, 'factory'>) {
  const { compartment, date, weight, dryWeight } = values
  const factory = here()
  const entry: ScrapEntry = { ...values, factory }
  const ref = doc(collection(db, SCRAP_ENTRIES))
  const store = async (transaction: Transaction) => {
    const stored = (await transaction.get(compartmentAt(compartment))).data() as ScrapCompartment | undefined
    await checkTrucks(entry)
    if (stored && isClosed(stored)) throw new Refusal(fullText(compartment))
    if (stored && stored.factory !== factory) throw new Refusal(`Ngăn ${compartment} là của nhà máy khác.`)
    transaction.set(ref, { ...entry, createdAt: serverTimestamp(), createdBy: me.id })
    if (stored) transaction.update(compartmentAt(compartment), { ...added(weight, dryWeight), ...stamps() })
    else {
      const opened = { status: 'filling', startDate: date, fullDate: null, totalWeight: weight, totalDry: dryWeight }
      transaction.set(compartmentAt(compartment), { ...opened, factory, ...stamps() })
    }
  }
  try {
    await runTransaction(db, store, { entered: entry })
  } catch (error) {
    if ((error as { code?: string }).code === 'permission-denied') await checkTrucks(entry)
    throw error
  }
}

const added = (weight: number, dry: number) => ({ totalWeight: increment(weight), totalDry: increment(dry) })
/** Totals that were off before end at nothing. */
const corrected = ({ totalWeight = 0, totalDry = 0 }: Partial<ScrapCompartment>, weight: number, dry: number) => ({
  totalWeight: Math.max(0, totalWeight + weight),
  totalDry: Math.max(0, totalDry + dry),
  updatedAt: serverTimestamp(),
})

/** What an entry weighs now leaves its compartment with it. False: somebody else has deleted it before. */
const removeEntry = (id: string) =>
  runTransaction(db, async (transaction) => {
    const ref = doc(db, SCRAP_ENTRIES, id)
    const entry = (await transaction.get(ref)).data() as ScrapEntry | undefined
    if (!entry) return false
    const compartment = await transaction.get(compartmentAt(entry.compartment))
    transaction.delete(ref)
    if (compartment.exists())
      transaction.update(compartment.ref, corrected(compartment.data(), -(entry.weight || 0), -(entry.dryWeight || 0)))
    return true
  })

/** Fields that are corrected in the list of a compartment. */
export type ScrapCorrection = Partial<Pick<ScrapEntry, 'date' | 'miscType' | 'weight' | 'drcPercent' | 'targetProduct'>>

/**
 * Only what this person changed since the entry was `shown`; the dry weight follows, and the compartment's totals by the
 * difference.
 */
export const correctEntry = (id: string, changes: ScrapCorrection, shown?: ScrapEntry) =>
  runTransaction(db, async (transaction) => {
    const ref = doc(db, SCRAP_ENTRIES, id)
    const stored = (await transaction.get(ref)).data() as ScrapEntry | undefined
    if (!stored) throw new Refusal('Bản ghi này vừa được người khác xóa.')
    if (shown) tellOfBoth({ shown, mine: changes, stored })
    const compartment = await transaction.get(compartmentAt(stored.compartment))
    const next = { ...stored, ...changes }
    if ('weight' in changes || 'drcPercent' in changes) next.dryWeight = dryRubber(next.weight, next.drcPercent)
    transaction.update(ref, { ...changes, dryWeight: next.dryWeight, ...stamps() })
    const [weight, dry] = [next.weight - (stored.weight || 0), next.dryWeight - (stored.dryWeight || 0)]
    if (compartment.exists() && (weight || dry))
      transaction.update(compartment.ref, corrected(compartment.data(), weight, dry))
  })

/** Says what went wrong, then shows the compartments as they are now. */
async function run(work: () => Promise<string>, what = 'Lỗi: ') {
  try {
    notify(await work(), 'success')
  } catch (error) {
    console.error('[scrap storage]', error)
    notify(`${what}${reasonOf(error)}`, 'error')
  }
  await loadMiscStorage()
}

export async function deleteMiscLog(id: string) {
  if (!SxPerm.guard('tiepnhan', 'delete')) return
  if (!(await showConfirm('Xóa bản ghi này?'))) return
  await run(async () => ((await removeEntry(id)) ? 'Đã xóa!' : 'Bản ghi này đã được xóa trước đó.'), 'Lỗi xóa: ')
}

// ---- compartments

export const stateWords: Record<ScrapCompartment['status'], string> = {
  filling: 'Đang nhập',
  full: 'Đã đầy',
  processing: 'Đang chế biến',
}
const turn = (name: string, status: ScrapCompartment['status'], said: string) =>
  run(async () => {
    const change = { status, fullDate: status === 'full' ? today() : null }
    const title = `Ngăn ${name}: ${stateWords[status]}`
    const held = { title, seen: miscCompartmentStatus[name], words: stateWords }
    return (await storeRecord(SCRAP_COMPARTMENTS, change, name, held)) ? said : 'Đã lưu offline!'
  })
// A state that waited has arrived, or was refused: then the stored one holds.
onChanged('outbox', ({ arrived, refused }) => {
  if (scrapStorage.factory && (arrived || refused)) void loadMiscStorage()
})

export async function markCompartmentFull(name: string) {
  if (!SxPerm.guard('tiepnhan', 'edit')) return
  if (await showConfirm(`Đánh dấu ngăn ${name} đã đầy?`)) await turn(name, 'full', `Ngăn ${name} đã đánh dấu đầy!`)
}

export async function reopenCompartment(name: string) {
  if (!SxPerm.guard('tiepnhan', 'edit')) return
  if (await showConfirm(`Mở lại ngăn ${name} để nhập thêm?`)) await turn(name, 'filling', `Ngăn ${name} đã mở lại!`)
}

/** The compartment with all its entries; one that comes in meanwhile changes the totals, and the work begins again. */
export async function clearCompartment(name: string) {
  if (!SxPerm.guard('tiepnhan', 'delete')) return
  const question = `Xóa toàn bộ dữ liệu ngăn ${name}? Hành động này không thể hoàn tác.`
  if (!(await showConfirm(question))) return
  const factory = here()
  await run(async () => {
    await runTransaction(db, async (transaction) => {
      const { ref } = await transaction.get(compartmentAt(name))
      const entries = await getDocsFromServer(
        query(ofFactory(SCRAP_ENTRIES, factory), where('compartment', '==', name)),
      )
      for (const entry of entries.docs) transaction.delete(entry.ref)
      transaction.delete(ref)
    })
    return `Đã xóa ngăn ${name}!`
  })
}

publish({
  miscStorageLogs,
  miscCompartmentStatus,
  deleteMiscLog,
  markCompartmentFull,
  reopenCompartment,
  clearCompartment,
})
