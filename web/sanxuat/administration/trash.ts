// The factory's bin: production records and warehouses that were deleted, back to their lists or gone for good.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { LINE_RECORDS } from '#records/line-records'
import { PACKAGES } from '#records/packages'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import type { StoredDate } from '#records/values'
import { WAREHOUSES } from '#records/warehouses'
import { logChange } from '#sanxuat/audit'
import { intoChannel } from '#sanxuat/batches/core/batch-params'
import { accumulate } from '#sanxuat/batches/froth'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { renumberedText, unbinLot } from '#sanxuat/lots/lot-restore'
import {
  answered,
  collection,
  db,
  deleteField,
  doc,
  getDocs,
  getDocsFromServer,
  orderBy,
  query,
  runTransaction,
  where,
} from '#utils/db'
import { instantOf, showDayTime } from '#utils/dates'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { QCache } from '#sanxuat/qcache'
import { requireAdmin, tellFailed, numberedList, mayAdminister, type ReadingState, rowActions } from './shared'
import { changed } from '#utils/news'
import { EudrBales } from '#eudr/lots/bales'

/**
 * The few fields that the bin itself reads, common to records of all its collections; the others
 * are reached by name through the index.
 */
interface Deleted {
  deletedAt?: StoredDate
  factory?: string
  [field: string]: unknown
}
/**
 * The id joins collection and document id, since document ids are unique only within one
 * collection; the list uses it as the key of the row.
 */
interface TrashItem {
  id: string
  col: string
  docId: string
  data: Deleted
}

/**
 * The keys are also the collections that loadSxTrash reads, so an entry added here brings its
 * deleted records into the bin.
 */
const kinds: Record<string, { label: string; code: (data: Deleted) => unknown }> = {
  [PRODUCTION_BATCHES]: { label: 'Hồ Tạo Đông', code: (one) => one.batchNo || one.batchCode || one.code },
  [LINE_RECORDS]: { label: 'Phiếu DC', code: (one) => one.recordCode || one.recordNo },
  [WAREHOUSES]: { label: 'Kho', code: ({ code, name }) => [code, name].filter(Boolean).join(' · ') },
  [FINISHED_LOTS]: { label: 'Lô thành phẩm', code: (one) => one.code || one.lotCode },
}
/** These without a factory belong to all. */
const shared = [PRODUCTION_BATCHES, WAREHOUSES]

/**
 * Empty when the record has no code; the list then shows the document id.
 */
const codeOfDeleted = (col: string, data: Deleted) => String(kinds[col]?.code(data) || '')

const here = () => modules.currentFactory ?? ''
/**
 * The factory is the one the items were read for, which may differ from the current one after a
 * switch. Missing holds the labels of collections that could not be read.
 */
const trash = { items: [] as TrashItem[], factory: '', state: 'quiet' as ReadingState, missing: [] as string[] }

/**
 * A date that cannot be read counts as 0, which puts the record at the end of the list, after the
 * newest deletions.
 */
const time = ({ data }: TrashItem) => instantOf(data.deletedAt)?.getTime() ?? 0

/**
 * Reads the collections side by side. One that fails is named in missing and gives no rows, while
 * the others are still listed.
 */
async function loadSxTrash(): Promise<TrashItem[]> {
  const factory = here()
  const missing: string[] = []
  const found = await Promise.all(
    Object.keys(kinds).map(async (col) => {
      try {
        // Only records that have the field come back.
        const { docs } = answered(await getDocs(query(collection(db, col), orderBy('deletedAt'))))
        // Null is a value to the query too, so records with an empty deletedAt come back and are
        // dropped first. Then the factory decides: a warehouse without one appears in every
        // factory's bin, a line record without one in none.
        return docs
          .map((one): TrashItem => ({ id: `${col}/${one.id}`, col, docId: one.id, data: one.data() }))
          .filter(({ data }) => data.deletedAt)
          .filter(({ data }) => data.factory === factory || (!data.factory && shared.includes(col)))
      } catch (error) {
        console.warn('[trash]', col, error)
        missing.push(kinds[col]!.label)
        return []
      }
    }),
  )
  const items = found.flat().sort((a, b) => time(b) - time(a))
  // If the factory was switched during the reading, the answer belongs to the former one and must
  // not replace what is shown.
  if (factory === here()) Object.assign(trash, { items, factory, missing, state: 'ready' })
  return items
}

export async function reloadSxTrash() {
  // Rows of another factory must not stand there while loading, as their buttons would act on
  // them. Rows of the same factory stay until the new ones arrive.
  if (trash.factory !== here()) trash.items = []
  trash.state = 'loading'
  redraw()
  await loadSxTrash()
  redraw()
}

const itemOf = (col: string, docId: string) => trash.items.find((one) => one.col === col && one.docId === docId)

/** The lists that keep what was read for some minutes. */
function forget(col: string) {
  if (col === WAREHOUSES) QCache.drop('sx:warehouses')
  else changed('compartments')
}

/**
 * What the deletion took back stays so: the froth of a batch is not in the accumulation channel any more. A batch that was made of
 * the channel's takes it again.
 */
const unbin = (col: string, docId: string) =>
  runTransaction(db, async (transaction) => {
    const ref = doc(db, col, docId)
    const stored = (await transaction.get(ref)).data()
    if (!stored) throw new Error('Mục này vừa bị xóa vĩnh viễn.')
    // Leaving here also keeps the froth from being counted a second time.
    if (!stored.deletedAt) return // somebody else was faster
    const batch = col === PRODUCTION_BATCHES ? (stored as ProductionBatch) : undefined
    // A missing or unreadable weight becomes NaN, which is not above 0, so it gives false.
    const frothLeft = Number(batch?.stageData?.taodong?.params?.paramKLBotDayHo) > 0
    // Compares the batch as deleted with the batch as it will be, and the difference goes to the
    // channel. Other collections have no batch and pass 0.
    const kg = batch ? intoChannel(batch, { ...batch, deletedAt: null, frothLeft }) : 0
    // A transaction must do its reads before its writes, so accumulate comes ahead of the update
    // and hands back its own write to be called last.
    const writeFroth = await accumulate(transaction, batch?.factory, batch?.lineGroup, kg, me.record)
    // The fields are removed rather than set to null, so the query of the bin no longer finds the
    // record. The froth mark is written only when it is true.
    transaction.update(ref, { deletedAt: deleteField(), deletedBy: deleteField(), ...(frothLeft && { frothLeft }) })
    writeFroth()
  })

/** People choose a warehouse by its code, which another one may have got meanwhile. */
async function sameStore({ code, factory }: Deleted) {
  const found = answered(await getDocs(query(collection(db, WAREHOUSES), where('code', '==', code ?? ''))))
  // This drops the warehouse being restored as well, since it is still marked as deleted.
  const others = found.docs.map((one) => one.data() as Deleted).filter((one) => !one.deletedAt)
  // A warehouse without a factory collides with all of them. Two with the same code in factories A
  // and B do not.
  const twin = others.find((one) => !one.factory || !factory || one.factory === factory)
  return twin ? `\nĐã có kho khác cùng mã: ${codeOfDeleted(WAREHOUSES, twin)}.` : ''
}

export async function restoreSxItem(col: string, docId: string) {
  if (!requireAdmin('Chỉ admin được khôi phục dữ liệu đã xóa')) return
  const item = itemOf(col, docId)
  // Only adds a warning to the question. If the lookup fails, the question is asked without it and
  // the restoring goes on.
  const twin = col === WAREHOUSES && item ? await sameStore(item.data).catch(() => '') : ''
  if (!(await showConfirm(`Khôi phục mục này về danh sách?${twin}`))) return
  try {
    if (col === FINISHED_LOTS && item) {
      const lot = { ...item.data, id: docId } as FinishedLot
      // Taken lists the lots that now hold packages or bales of this one. If there are any, the
      // error ends the restoring before the bales are touched.
      const { taken, code } = await unbinLot(lot)
      if (taken.length)
        throw new Error(`thùng / bành của lô đã được xếp vào lô ${taken.map(lotCode).join(', ')}. Xóa lô đó trước.`)
      await EudrBales.setDeletedByLot(docId, false)
      // The lot may come back under another code, and people have to be told, since they would
      // look for the old one.
      if (code !== lotCode(lot)) notify(renumberedText(lot, code), 'warning')
    } else {
      await unbin(col, docId)
    }
    // Not waited for, so the log does not hold up the restoring.
    void logChange('update', col, docId, item?.data, { note: 'Khôi phục từ Thùng rác' })
    forget(col)
    notify('Đã khôi phục', 'success')
  } catch (error) {
    // After a failure the list is left as it was, without a new reading.
    return void tellFailed('Lỗi khôi phục: ', error)
  }
  await reloadSxTrash()
}

/** With the packages of a lot. What was restored meanwhile stays. */
async function deleteForGood(col: string, docId: string) {
  // Transactions here read single documents, not queries, so the packages are looked up
  // beforehand, and from the server, because a cached answer could leave some out.
  const packages =
    col === FINISHED_LOTS
      ? (await getDocsFromServer(query(collection(db, PACKAGES), where('lotId', '==', docId)))).docs
      : []
  await runTransaction(db, async (transaction) => {
    const stored = await transaction.get(doc(db, col, docId))
    // Checked inside the transaction, since a restoring may have come after the list was read. A
    // record that is already gone passes, and its remaining packages are still deleted.
    if (stored.exists() && !stored.get('deletedAt')) throw new Error('Mục này vừa được khôi phục.')
    for (const { ref } of packages) transaction.delete(ref)
    transaction.delete(stored.ref)
  })
}

const forGood = '\n⚠️ KHÔNG thể khôi phục lại!'

export async function purgeSxItem(col: string, docId: string) {
  if (!requireAdmin('Chỉ admin được xóa vĩnh viễn')) return
  if (!(await showConfirm(`XÓA VĨNH VIỄN mục này?${forGood}`))) return
  // Looked up before the deletion and the reload, because the log needs the data and the list will
  // not have it afterwards.
  const item = itemOf(col, docId)
  try {
    await deleteForGood(col, docId)
    void logChange('delete', col, docId, item?.data, { note: 'XÓA VĨNH VIỄN (purge từ Thùng rác)' })
    notify('Đã xóa vĩnh viễn', 'success')
  } catch (error) {
    tellFailed('Lỗi xóa vĩnh viễn: ', error)
  }
  // Also after a failure: a record that somebody restored should leave the list.
  await reloadSxTrash()
}

export async function purgeAllSxTrash() {
  if (!requireAdmin('Chỉ admin được xóa vĩnh viễn')) return
  // A copy, so that the number in the question and the items deleted agree even if the list is
  // read anew while the dialog is open.
  const items = [...trash.items]
  if (!items.length) return notify('Thùng rác trống', 'info')
  if (!(await showConfirm(`XÓA VĨNH VIỄN toàn bộ ${items.length} mục trong thùng rác?${forGood}`))) return
  let [gone, errors] = [0, 0]
  // One after another, each in its own transaction, so a failure does not undo or stop the others.
  // Five items with one failure report 4 deleted and 1 error, as a warning.
  for (const { col, docId, data } of items)
    try {
      await deleteForGood(col, docId)
      void logChange('delete', col, docId, data, { note: 'XÓA VĨNH VIỄN (dọn sạch thùng rác)' })
      gone++
    } catch (error) {
      console.error('[trash]', col, docId, error)
      errors++
    }
  notify(`Đã xóa vĩnh viễn ${gone} mục${errors ? ` (${errors} lỗi)` : ''}`, errors ? 'warning' : 'success')
  await reloadSxTrash()
}

/**
 * The buttons for final deletion are built only for those who may write. The restore button is
 * built for each row, and restoreSxItem does the refusing.
 */
export const trashView = () =>
  html`<div class="k-bar align-items-center mb-2">
      ${busyButton('🔄 Tải lại', reloadSxTrash, { look: 'btn btn-outline-secondary', busy: 'Đang tải…' })}
      ${
        mayAdminister() && trash.items.length
          ? html`<span data-write
              >${busyButton('🧹 Dọn sạch (xóa vĩnh viễn tất cả)', purgeAllSxTrash, {
                look: 'btn btn-outline-danger',
                busy: 'Đang xóa…',
              })}</span
            >`
          : nothing
      }
      <span>Khôi phục dữ liệu đã xóa (hồ Tạo Đông · phiếu DC · lô thành phẩm · kho)</span>
    </div>
    ${
      trash.missing.length
        ? html`<p class="alert alert-warning py-2">Chưa đọc được: ${trash.missing.join(', ')}. Bấm 🔄 Tải lại.</p>`
        : nothing
    }
    ${numberedList({
      heads: ['Loại', 'Mã / Tên', 'Ngày xóa', 'Thao tác'],
      rows: trash.items,
      state: trash.state,
      again: reloadSxTrash,
      empty: 'Thùng rác trống 🎉',
      cells: ({ col, docId, data }) =>
        html`<td>${kinds[col]?.label ?? col}</td>
          <td class="k-called"><b>${codeOfDeleted(col, data) || docId}</b></td>
          <td>${showDayTime(data.deletedAt)}</td>
          ${rowActions(
            { icon: '♻️ Khôi phục', title: 'Khôi phục', run: () => restoreSxItem(col, docId) },
            mayAdminister() && {
              icon: '🗙 Xóa hẳn',
              title: 'Xóa vĩnh viễn (không khôi phục được)',
              run: () => purgeSxItem(col, docId),
              danger: true,
            },
          )}`,
    })}`
