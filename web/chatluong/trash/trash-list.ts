// What lies in the trash: the newest 200 records, of all kinds or of one. They are put back or ended one by one, several
// at a time, or all whose time is over.
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { readerOf } from '#components/tables/reading'
import { TRASH_COLLECTION, type TrashEntry } from '#records/lab-trash'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { inBatches } from '#utils/documents/batches'
import { instantOf, isDay, showDay } from '#utils/dates'
import {
  collection,
  db,
  doc,
  getDocFromServer,
  getDocsFromServer,
  limit,
  orderBy,
  query,
  Timestamp,
  where,
} from '#utils/db'
import { compareText } from '#utils/text'
import { reloadList } from '#chatluong/frame/lists'
import { definitionOf } from '#chatluong/terms/core/indicators'
import { rightNow } from '#utils/server/server-clock'
import { permanentDeleteFromTrash, Replaces, restoreFromTrash } from './trash'
import { updateTrashBadge } from './trash-badge'
import { trashLabel } from './trash-labels'
import { askReasons, byCell } from './trash-reasons'

export const MOST_SHOWN = 200

export const trash = {
  items: [] as TrashEntry[],
  /** Collection that is shown; '' for all. */
  kind: '',
  words: '',
  chosen: new Set<string>(),
  loading: false,
  problem: '',
}

export const isExpired = ({ expiresAt }: TrashEntry, now = rightNow()) =>
  (instantOf(expiresAt)?.getTime() ?? Infinity) < now

const read = readerOf(trash)
export async function loadTrash() {
  const all = collection(db, TRASH_COLLECTION)
  const kind = trash.kind ? [where('originalCollection', '==', trash.kind)] : []
  const isNewest = await read(async () => {
    const { docs } = await getDocsFromServer(query(all, ...kind, orderBy('deletedAt', 'desc'), limit(MOST_SHOWN)))
    return { items: docs.map((one) => ({ ...(one.data() as TrashEntry), id: one.id })), chosen: new Set() }
  })
  if (isNewest) void updateTrashBadge()
}

export const trashKinds = () =>
  [...new Set([...trash.items.map((one) => one.originalCollection), ...(trash.kind ? [trash.kind] : [])])]
    .sort(compareText)
    .map((value) => ({ value, label: trashLabel(value) }))

/** Records that went together have one label: the numbers of the lot tell them apart, and test sheets their indicator and day. */
export function nameInTrash({ label, originalId, originalData }: TrashEntry): string {
  const { batchPKN, batchNM, grade, indicator, testDate } = originalData as Record<string, unknown>
  const tested = definitionOf('SVR', String(indicator)) ?? definitionOf('LATEX', String(indicator))
  const sheet = tested && isDay(testDate) && `${tested.label} ngày ${showDay(testDate)}`
  const marks = [batchPKN && `P.KN ${batchPKN}`, batchNM && `lô ${batchNM}`, grade, sheet].filter(
    (mark) => mark && !label.includes(String(mark)),
  )
  return [label || originalId, ...marks].join(' · ')
}

export function shownTrash() {
  const words = trash.words.toLowerCase()
  return trash.items.filter((entry) =>
    [nameInTrash(entry), entry.originalCollection, trashLabel(entry.originalCollection), entry.deletedByName].some(
      (text) => (text ?? '').toLowerCase().includes(words),
    ),
  )
}

/** The lists that the page shows get their records back, too. */
async function restored(collections: Iterable<string>) {
  for (const name of new Set(collections)) void reloadList(name)
  await loadTrash()
}

/** How many of these records have a newer one in their place; it goes into the trash in its turn. */
async function replaced(ids: readonly string[]) {
  const entries = trash.items.filter(({ id }) => ids.includes(id))
  const there = await Promise.all(
    entries.map(({ originalCollection, originalId }) =>
      getDocFromServer(doc(db, originalCollection, originalId)).then((record) => record.exists()),
    ),
  )
  return there.filter(Boolean).length
}

/** Certificates tell when their device is due: it is reckoned again with the one that is back. */
async function putBack(id: string) {
  const done = await restoreFromTrash(id)
  if (done.collection === EQUIPMENT_RECORDS)
    await (await import('#chatluong/equipment/equipment-records')).changeRecord({ id: done.id, fields: {} })
  return done
}

/** Values of a test sheet that would change are shown one by one, and need their reasons. */
async function restore(id: string) {
  try {
    return await putBack(id)
  } catch (error) {
    if (!(error instanceof Replaces)) throw error
    const answer = await askReasons(error.edits, error.indicator, error.testDate)
    return answer && restoreFromTrash(id, byCell(error.edits, answer.reasons))
  }
}

export async function restoreOne(id: string) {
  try {
    const text = (await replaced([id])) ? 'Ở đó đang có một bản mới hơn. Bản đó sẽ vào thùng rác.' : undefined
    if (!(await ask({ title: 'Khôi phục dữ liệu này về vị trí ban đầu?', text, yes: 'Khôi phục' }))) return
    const done = await restore(id)
    if (!done) return
    const { collection: name } = done
    showToast(`Khôi phục thành công! (${trashLabel(name)})`, 'success')
    await restored([name])
  } catch (error) {
    showToast(`Lỗi khôi phục: ${reasonOf(error)}`, 'error')
  }
}

const forGood = { text: 'Không thể hoàn tác!', yes: 'Xóa vĩnh viễn', no: 'Giữ lại', danger: true }

export async function deleteForGood(id: string) {
  if (!(await ask({ title: 'Xóa VĨNH VIỄN dữ liệu này?', ...forGood }))) return
  try {
    await permanentDeleteFromTrash(id)
    showToast('Đã xóa vĩnh viễn!', 'success')
    await loadTrash()
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

/** One after the other; a failure does not stop the rest. */
async function each<Result>(ids: readonly string[], work: (id: string) => Promise<Result>) {
  const done: Result[] = []
  const reasons: string[] = []
  for (const id of ids)
    await work(id).then(
      (result) => done.push(result),
      (error: unknown) => {
        console.error(`[thùng rác] ${id}:`, error)
        if (error instanceof Replaces) showToast(error.message, 'warning')
        reasons.push(error instanceof Replaces ? '' : reasonOf(error))
      },
    )
  return { done, reasons }
}

const chosenIds = () => {
  const ids = shownTrash().flatMap(({ id }) => (trash.chosen.has(id) ? id : []))
  if (!ids.length) showToast('Chưa chọn mục nào', 'warning')
  return ids
}
/** What else must be done first stands in the reasons: a number that another sample has got meanwhile. */
function told(what: string, count: number, reasons: readonly string[]) {
  const failed = reasons.length ? `, ${reasons.length} lỗi` : ''
  const why = [...new Set(reasons.filter(Boolean))]
  const more = why.length > MOST_REASONS ? ' …' : ''
  const said = why.length ? `: ${why.slice(0, MOST_REASONS).join(' ')}${more}` : ''
  showToast(`${what} ${count} mục${failed}${said}`, failed ? 'warning' : 'success')
}
/** So many fit into a message. */
const MOST_REASONS = 3

export async function restoreChosen() {
  const ids = chosenIds()
  if (!ids.length) return
  const newer = await replaced(ids)
  const text = newer ? `${newer} mục đang có bản mới hơn ở vị trí cũ. Các bản đó sẽ vào thùng rác.` : undefined
  if (!(await ask({ title: `Khôi phục ${ids.length} mục đã chọn?`, text, yes: 'Khôi phục' }))) return
  const { done, reasons } = await each(ids, putBack)
  told('Khôi phục', done.length, reasons)
  await restored(done.map((one) => one.collection))
}

export async function deleteChosenForGood() {
  const ids = chosenIds()
  if (!ids.length || !(await ask({ title: `Xóa VĨNH VIỄN ${ids.length} mục?`, ...forGood }))) return
  const { done, reasons } = await each(ids, permanentDeleteFromTrash)
  told('Đã xóa vĩnh viễn', done.length, reasons)
  await loadTrash()
}

/** All kinds, also beyond those that are listed. */
export async function purgeExpiredTrash() {
  if (!(await ask({ title: 'Xóa vĩnh viễn tất cả mục đã hết hạn 30 ngày?', ...forGood }))) return
  try {
    const over = where('expiresAt', '<', Timestamp.fromMillis(rightNow()))
    const { docs } = await getDocsFromServer(query(collection(db, TRASH_COLLECTION), over))
    if (!docs.length) return showToast('Không có mục hết hạn', 'info')
    await inBatches(db, docs, (batch, one) => batch.delete(one.ref), 500)
    showToast(`Đã xóa vĩnh viễn ${docs.length} mục hết hạn`, 'success')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  await loadTrash()
}
