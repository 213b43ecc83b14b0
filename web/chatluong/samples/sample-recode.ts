// New laboratory numbers for the samples that the list shows; their results and their history follow.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { capped } from '#components/tables/unroll'
import { SAMPLES, SAMPLING_TRACKING, SYNC_EPOCH } from '#records/laboratory'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { typedNumber } from '#chatluong/samples/core/batch'
import {
  changesOf,
  samplesInOrder,
  type NewNumber,
  renumberLots,
  type Renumbering,
  renumberSheet,
} from '#chatluong/samples/core/renumbering'
import { trackingId, lotOfTracking, trackedLot } from '#chatluong/sampling/core/sampling-chain'
import { factoryFullName } from '#chatluong/frame/organisation'
import { me } from '#utils/me'
import { loadSamples, labLots, sampleList, samples } from './samples'
import { loadSampTracking, sampTrackingData, trackingList } from '#chatluong/sampling/sampling-plan'
import { changeIn } from '#chatluong/sheets/sheet-changes'
import { loadTestsSVR, sheetLists, testsSVR } from '#chatluong/sheets/sheets'
import type { TestSheet } from '#records/laboratory-sheets'
import { db, doc, increment, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { settledAmong } from '#utils/documents/settled-now'
import { sampleSettled } from '#chatluong/samples/core/settled'
import { thisMoment } from '#utils/dates'
import { filteredSamples } from './sample-list'

/**
 * Joins a plan into one text so that two plans can be compared by value. A different sample, old
 * number, new number or order gives a different text; lot a going from 12 to 15 reads "a 12 15".
 */
const said = (changes: readonly NewNumber[]) =>
  changes.map(({ sample, from, to }) => `${sample.id} ${from} ${to}`).join()

/** The record of a lot in the history of its combination gets the new number in its name as well. */
function moveTracking(transaction: Transaction, year: string, changes: readonly NewNumber[]) {
  // Keyed by the lot under its old number, since the history records still carry that one.
  // `lotPKN: from` stands after the spread so that it wins over a field of the same name in the
  // sample.
  const next = new Map(changes.map(({ sample, from, to }) => [trackedLot({ ...sample, lotPKN: from, year }), to]))
  const moved = sampTrackingData.flatMap((record) => {
    const lotPKN = next.get(lotOfTracking(record))
    if (!lotPKN) return []
    const { factory = '', grade = '', materialSource } = record
    // Only an id that starts with `auto_` is built anew with the new number. A record with another
    // id keeps it, and just its fields change.
    const isNamed = record.id.startsWith('auto_')
    return [
      {
        record,
        to: lotPKN,
        id: isNamed ? trackingId({ factory, grade, materialSource, lotPKN, year }) : record.id,
      },
    ]
  })
  // Numbers shift in chains. With 12 → 13 and 13 → 14, the record of 12 may be written under the
  // id that the record of 13 has just left. An old id that is also a new one is therefore not
  // deleted, or the moved record would be lost.
  const ids = new Set(moved.map(({ id }) => id))
  for (const { record, id, to } of moved) {
    // The id is the name of the document and stays out of its fields. The write has no merge, so
    // nothing of a record that stood under this id before is left in it.
    const { id: old, ...fields } = record
    transaction.set(doc(db, SAMPLING_TRACKING, id), { ...fields, lotPKN: to, updatedAt: thisMoment().toISOString() })
    if (!ids.has(old)) transaction.delete(doc(db, SAMPLING_TRACKING, old))
  }
}

/** All or nothing. `shown` is what the person has agreed to: when the book is another one by now, nothing is done. */
async function store(shown: Renumbering, again: () => Renumbering) {
  const entry = doc(db, SYNC_EPOCH.split('/')[0]!, `pkn-${shown.year}`)
  // Firestore may run this function again when a document it has read changes before the commit.
  // So the lists are loaded and the plan is worked out inside it, and page state is touched only
  // after it has ended.
  await runTransaction(db, async (transaction) => {
    await transaction.get(entry) // whoever enters samples of the year meanwhile waits, or we do
    // The plan, the search for touched sheets and `moveTracking` all work on these lists in
    // memory. If one of them could not be loaded, old rows would decide what is written, so the
    // whole run stops.
    const lists = [sampleList, sheetLists.SVR, trackingList]
    if (!(await Promise.all(lists.map((list) => list.load()))).every(Boolean))
      throw new Error('Chưa đọc được số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.')
    const changes = changesOf(shown)
    // `again` works the plan out from the lists just loaded. If somebody has added, removed or
    // renumbered a sample since the dialog was drawn, the texts differ and nothing is written.
    if (said(changesOf(again())) !== said(changes))
      throw new Error('Sổ soạn mẫu vừa thay đổi. Hãy xem lại các số mới rồi bấm lần nữa.')
    // One settled lot stops the whole renumbering, not just its own change; the message names the
    // first one found.
    const [settled] = await settledAmong(
      sampleSettled,
      changes.map(({ sample }) => sample),
    )
    if (settled) throw new Error(`Lô P.KN ${settled.record.batchPKN} không đổi số được: ${settled.by}.`)

    const next = new Map(changes.map(({ sample, to }) => [sample.id, to]))
    // A row is led to its sample by test date and lot, then to the new number by the sample's id.
    // This needs the old numbers in the book, which holds them until the lists are loaded again
    // after the commit. A row whose sample does not change gets undefined.
    const change = (sheet: TestSheet) =>
      renumberSheet(sheet, (lot) => next.get(labLots().ofRow(sheet.testDate, lot)?.id ?? ''))
    const touched = testsSVR.filter((sheet) => change(sheet))
    // The sheets in memory only tell which documents are concerned; the change itself is made on
    // what the server holds now. All are read before the first write, because a Firestore
    // transaction refuses reads after writes.
    const stored = await Promise.all(touched.map(({ id }) => transaction.get(doc(db, sheetLists.SVR.name, id))))
    for (const sheet of stored)
      if (sheet.exists()) changeIn(transaction, 'SVR', { ...sheet.data(), id: sheet.id } as TestSheet, change)
    for (const { sample, to } of changes)
      transaction.update(doc(db, SAMPLES, sample.id), { batchPKN: to, updatedAt: serverTimestamp() })
    moveTracking(transaction, shown.year, changes)
    // The write that makes the read of `entry` above count: another transaction that has read the
    // same document meanwhile must start over. With merge the document is also created when the
    // year has none yet.
    transaction.set(entry, { n: increment(1) }, { merge: true })
  })
  // Numbers in memory are still the old ones here. The lists are loaded first, so that whoever
  // hears of the changed sheets finds rows and samples under the same numbers.
  await Promise.all([loadSamples(), loadTestsSVR(), loadSampTracking()])
  const moved = [...shown.lots, ...shown.later]
  changed('sheets', { kind: 'SVR', days: moved.flatMap(({ sample }) => [sample.prepDate, sample.sampleDate]) })
  redraw()
}

const line = ({ sample, from, to }: NewNumber, nth: number, isLater = false) => {
  const { factory, batchNM, materialSuffix, grade, deletedAt } = sample
  return html`<tr class=${isLater || deletedAt ? 'text-secondary' : ''}>
    <td class="k-num">${nth}</td>
    <td>${factoryFullName(factory)}</td>
    <td>${batchNM}${materialSuffix}${deletedAt ? html` <span class="k-st">Đã xóa</span>` : nothing}</td>
    <td>${grade}</td>
    <td class="k-num">${from}</td>
    <td class="k-num">${from === to ? to : html`<b class="text-primary">${to} ←</b>`}</td>
  </tr>`
}

/**
 * Needs at least one lot in `lots`; the dialog asks for that before it calls. Twelve lots from 101
 * to 112 and three later ones ending at 115, all changed, give 12 + 3 lots, 15 changes, "101 →
 * 112" and 115 as the last lot.
 */
const summary = ({ lots: own, later }: Renumbering, changes: number) =>
  [
    `${own.length} lô đánh lại${later.length ? ` + ${later.length} lô dồn` : ''}`,
    `Thay đổi: ${changes}`,
    `P.KN: ${own[0]!.to} → ${own.at(-1)!.to}${later.length ? ` (lô cuối: ${later.at(-1)!.to})` : ''}`,
  ].join(' | ')

export function openRecodePKN() {
  if (!me.may('laboratory.canDelete')) return showToast('Bạn không có quyền đánh lại số P.KN.', 'error')
  // The choice is fixed by id when the dialog opens; a filter changed later does not alter it.
  const ids = samplesInOrder(filteredSamples()).map(({ id }) => id)
  if (!ids.length) return showToast('Không có dữ liệu để mã hóa lại. Hãy chọn ngày hoặc bộ lọc trước.', 'warning')
  // Looks the records up anew at each call, so a plan made after a reload sees their present
  // numbers. A sample that has left the list drops out, which changes the plan and stops `store`.
  const chosen = () => ids.flatMap((id) => sampleList.byId(id) ?? [])
  const numbers = chosen().map(({ batchPKN }) => productionNumber(batchPKN))
  // Proposes the lowest number in use: 0, 57 and 60 give 57. With no number above 0, `Math.min` of
  // nothing is Infinity, and the next line falls back to 1.
  let start = String(Math.min(...numbers.filter((number) => number > 0)))
  if (!productionNumber(start)) start = '1'
  const plan = (): Renumbering => {
    // An empty field counts as 1. If `typedNumber` yields 0 or nothing, the plan is still worked
    // out from 1 so that the table has rows to show, but it carries a problem, which locks the
    // save button.
    const first = start.trim() ? typedNumber(start) : 1
    const next = renumberLots(chosen(), samples, first || 1)
    return first ? next : { ...next, problem: `"${start.trim()}" không phải là số P.KN.` }
  }
  openDialog({
    id: 'recodeModal',
    title: 'Mã hóa lại số P.KN',
    size: 'lg',
    body() {
      const now = plan()
      const { lots: own, later, delta, problem } = now
      const by = delta > 0 ? `+${delta}` : delta
      return html`<div class="k-bar align-items-end mb-2">
          <div>
            <label class="form-label" for="recodeStart">Số P.KN bắt đầu</label>
            <input
              class="form-control"
              style="width:9rem"
              id="recodeStart"
              inputmode="numeric"
              autocomplete="off"
              .defaultValue=${start}
              @input=${({ target }: Event) => {
                start = (target as HTMLInputElement).value
                redraw()
              }}
            />
          </div>
          <b class="mb-2">${own.length ? summary(now, changesOf(now).length) : nothing}</b>
        </div>
        ${problem ? html`<div class="alert alert-danger py-2">${problem}</div>` : nothing}
        <div class="k-scroll" style="max-height:50vh">
          <table class="table k-table">
            <thead>
              <tr>
                <th class="k-num">#</th>
                <th>Nhà máy</th>
                <th>Lô NM</th>
                <th>Hạng</th>
                <th class="k-num">P.KN cũ</th>
                <th class="k-num">P.KN mới</th>
              </tr>
            </thead>
            <tbody>
              ${own.map((one, at) => line(one, at + 1))}
              ${
                later.length
                  ? html`<tr>
                        <td colspan="6" class="text-center fw-bold">
                          --- Dồn ${later.length} lô phía sau (P.KN ${by}) ---
                        </td>
                      </tr>
                      ${capped(later, 200, 6, (one, at) => line(one, own.length + at + 1, true), 'lô')}`
                  : nothing
              }
            </tbody>
          </table>
        </div>
        <p class="form-text mb-0">
          Kết quả kiểm nghiệm đi theo lô. Ai đang nhập phiếu của những ngày này hãy lưu trước, rồi tải lại trang.
        </p>`
    },
    save: {
      label: 'Mã hóa lại',
      busy: 'Đang đổi số…',
      // Asked of a fresh plan: it must have no problem and at least one number that really
      // changes.
      disabled: () => !!plan().problem || !changesOf(plan()).length,
      async run() {
        // Taken once, before anything is loaded, as the version the person saw; `plan` goes along
        // as a function, so that `store` can work it out again and compare.
        const shown = plan()
        // Unsent samples have no document on the server yet, so the transaction could not update
        // them. Later lots that merely move up count as well.
        if (chosen().some(({ id }) => isUnsentId(id)) || shown.later.some(({ sample }) => isUnsentId(sample.id)))
          throw new Error('Có mẫu chưa gửi lên máy chủ. Chờ có mạng rồi làm lại.')
        await store(shown, plan)
        showToast(`Đã mã hóa lại ${changesOf(shown).length} lô + cập nhật dữ liệu kiểm nghiệm!`, 'success')
      },
    },
  })
}

publish({ openRecodePKN })
