// Deletes what was entered for some lots on the open test sheet, of block rubber or latex. A sheet that has nothing left
// goes into the trash.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { EquipmentRun, TestSheet } from '#records/laboratory-sheets'
import { editKey, removedRows } from '#chatluong/sheets/core/edits'
import { definitionOf } from '#chatluong/terms/core/indicators'
import type { Numbered } from '#chatluong/terms/core/lot-identity'
import { me } from '#utils/me'
import { changeIn } from './sheet-changes'
import { sendSheets } from './sheet-sending'
import { latexSettled, sampleSettled } from '#chatluong/samples/core/settled'
import { labLots } from '#chatluong/samples/samples'
import { bookThere } from './early-day'
import { sheetLists } from './sheets'
import { keepInTrash } from '#chatluong/trash/trash'
import { logReadingChanges } from '#chatluong/trash/trash-reasons'
import { showDay } from '#utils/dates'
import { db, doc, runTransaction } from '#utils/db'
import { changed } from '#utils/news'
import { settledAmong } from '#utils/documents/settled-now'
import type { SheetDay } from './sheet-day'
import type { SheetGrid } from './sheet-grid'

/**
 * What the dialog and the deletion both work on. The sheet itself is day.sheets[indicator], looked
 * up when needed, because it can be replaced while something is awaited.
 */
interface Open {
  day: SheetDay
  grid: SheetGrid
  /** The open tab: an indicator, or the summary. */
  indicator: string
}

/** Who tests the indicator, and who may delete test values. A closed sheet stays as it is. */
export const mayDeleteLots = ({ day, indicator }: Pick<Open, 'day' | 'indicator'>) =>
  me.writes &&
  !day.sheets[indicator]?.submittedBy &&
  (me.may(`laboratory.enters:${indicator}`) || me.may('laboratory.canDelete'))

/** What others go by is not emptied: published results, reports that wait, certificates, delivery orders. */
async function refuseSettled({ day }: Open, numbers: ReadonlySet<string>) {
  // For block rubber the lot number is looked up together with the day, to get the sample that the
  // book has. Where none is found, and for latex, a bare record of number and day has to do for
  // the check.
  const isSvr = day.kind === 'SVR'
  const samples = [...numbers].map(
    (lot): Numbered => (isSvr ? labLots().ofRow(day.date, lot) : undefined) ?? { batchPKN: lot, sampleDate: day.date },
  )
  // One settled lot is enough to refuse the whole deletion, and the message names the first one
  // found.
  const [settled] = await settledAmong(isSvr ? sampleSettled : latexSettled, samples)
  if (settled) throw new Error(`Không xóa được số liệu của lô ${settled.record.batchPKN}: ${settled.by}.`)
}

/** Instruments that tested nothing else go with the lots. */
const without = (runs: readonly EquipmentRun[], isGone: (lot: unknown) => boolean) =>
  runs
    .map((run) => (run.lots ? { ...run, lots: run.lots.filter((lot) => !isGone(lot)) } : run))
    .filter(({ lots }) => !lots || lots.length)

/** What was measured, who removed it and why stay in the log. */
export async function deleteLots(open: Open, numbers: ReadonlySet<string>, reason: string) {
  // Goes from checks to server to page: the lots are checked first, the stored sheets change in
  // one transaction, and the lists and the grid follow after it has succeeded. If anything throws
  // before that, the rows on the page stay as they were.
  const { day, grid, indicator } = open
  const { kind, sheets } = day
  // While the sample book is still being read, the day may stand on early samples. The sheet is
  // therefore looked up after this wait; when no book is being followed, the wait ends at once.
  await bookThere(kind)
  const state = sheets[indicator]!
  const list = sheetLists[kind]
  // Lots can be numbers or strings in the rows, while the chosen set holds strings.
  const isGone = (lot: unknown) => numbers.has(String(lot))
  const count = state.rows.filter(({ lot }) => isGone(lot)).length
  if (!count) return showToast('Không tìm thấy dữ liệu cần xóa', 'warning')
  // Asked again here, since the sheet may have been closed after the dialog was opened.
  if (!mayDeleteLots(open)) throw new Error('Bạn không có quyền xóa số liệu của phiếu này.')
  await refuseSettled(open, numbers)
  // The sheets of other days are read for their rows of these lots.
  const holding = new Set(
    Object.entries(state.daysOf ?? {}).flatMap(([row, days]) =>
      isGone(row.slice(0, row.lastIndexOf('|'))) ? days : [],
    ),
  )
  // daysOf tells on which days a row is stored, under keys that end in "|" and a further part;
  // cutting at the last "|" leaves the lot. With the days {2026-05-12} and the documents
  // 2026-05-12: a and 2026-05-13: b, just a is read.
  const ids = Object.entries(state.docIds ?? {}).flatMap(([testDate, id]) => (holding.has(testDate) ? [id] : []))
  await sendSheets() // what waits on this device would bring the lots back
  const written = await runTransaction(db, async (transaction) => {
    // Firestore wants the reads of a transaction before its writes, so the sheets are fetched
    // together first. It may also run this function again after a conflict, which is why the
    // page's own state is left alone in here.
    const read = await Promise.all(ids.map((id) => transaction.get(doc(db, list.name, id))))
    return read.flatMap((record): TestSheet[] => {
      // A sheet that somebody else has deleted meanwhile needs nothing more.
      if (!record.exists()) return []
      const sheet = { ...record.data(), id: record.id } as TestSheet
      // Judged by the stored sheet, which may have been closed on another device. Throwing here
      // abandons the transaction, so the other sheets stay unchanged too.
      if (sheet.submittedBy)
        throw new Error(`Phiếu đã được ${sheet.submittedByName ?? 'KNV'} hoàn tất, chỉ quản trị viên mở khoá được.`)
      // Filtered from the stored rows, not from those on the page, so that what others have
      // entered for other lots survives.
      const rows = (sheet.rows ?? []).filter(({ lot }) => !isGone(lot))
      const equipAssignments = without(sheet.equipAssignments ?? [], isGone)
      const removed = removedRows(sheet.rows ?? [], rows, indicator)
      const about = { collection: list.name, docId: sheet.id, indicator, testDate: sheet.testDate }
      // The log takes a reason per edit; the one reason typed in the dialog is given to each
      // removed reading.
      logReadingChanges(transaction, about, removed, Object.fromEntries(removed.map((edit) => [editKey(edit), reason])))
      // Runs can keep a sheet alive without rows: one that names no lots, or still has other lots,
      // stays in the list.
      if (rows.length || equipAssignments.length)
        return [changeIn(transaction, kind, sheet, () => ({ rows, equipAssignments }), 'bulk-delete-lots')!]
      // The trash copy and the deletion belong to the same transaction, so neither happens without
      // the other.
      keepInTrash(transaction, record, `Bảng KN ${kind}`)
      transaction.delete(record.ref)
      // Answered with its emptied rows and runs, by which the loop after the transaction knows to
      // drop it from the list.
      return [{ ...sheet, rows, equipAssignments }]
    })
  })
  const now = sheets[indicator]! // read again meanwhile
  now.rows = now.rows.filter(({ lot }) => !isGone(lot))
  now.equipAssignments = without(now.equipAssignments ?? [], isGone)
  // The same test of emptiness as in the transaction, so the list in memory ends up with the
  // sheets that still exist. The id is taken out because the list gets it separately.
  for (const { id, ...sheet } of written) {
    if (sheet.rows?.length || sheet.equipAssignments?.length) list.put(id, sheet)
    else list.drop(id)
  }
  // Tells the days that were really written, which can be others than the open one.
  changed('sheets', { kind, days: written.map(({ testDate }) => testDate) })
  grid.renew()
  const { label } = definitionOf(kind, indicator)!
  showToast(`Đã xóa ${count} dòng dữ liệu ${label} của ${numbers.size} lô!`, 'success')
}

export function openDeleteIndicatorModal(open: Open) {
  const { day, indicator } = open
  const definition = definitionOf(day.kind, indicator)
  if (!definition) return showToast('Không thể xóa tab tổng hợp', 'warning')
  const { rows } = day.sheets[indicator]!
  if (!rows.length) return showToast('Không có dữ liệu để xóa', 'warning')
  // Keyed by the lot as a string, so that 57 and "57" count as one lot. The grade shown is that of
  // its first row; later rows just raise the count.
  const found = new Map<string, { grade: string; count: number }>()
  for (const { lot, grade = '' } of rows) {
    if (!lot) continue
    const one = found.get(String(lot)) ?? { grade, count: 0 }
    one.count++
    found.set(String(lot), one)
  }
  const number = (lot: string) => Number.parseInt(lot, 10) || 0
  // By number first, so that 9 comes before 10, which plain text order would reverse. Lots with
  // the same leading number, such as 10 and 10a, are ordered as text; those without one count as
  // 0.
  const offered = [...found].sort(([a], [b]) => number(a) - number(b) || (a < b ? -1 : 1))
  // Reached when there are rows but none of them names a lot.
  if (!offered.length) return showToast('Không có dữ liệu lô nào', 'warning')

  const chosen = new Set<string>()
  let reason = ''
  // Serves a single box with one lot and the box for all with the whole list. The redraw is needed
  // because the boxes take their state from `chosen`: unticking one lot also unticks the box for
  // all.
  const choose = (ids: readonly string[], { target }: Event) => {
    for (const id of ids)
      if ((target as HTMLInputElement).checked) chosen.add(id)
      else chosen.delete(id)
    redraw()
  }
  openDialog({
    id: 'deleteIndicatorModal',
    guard: false,
    title: html`<span id="deleteIndicatorTitle">Xóa dữ liệu ${definition.label} - Ngày ${showDay(day.date)}</span>`,
    body: () =>
      html`<div id="deleteIndicatorBody" class="d-grid gap-2">
        <p class="m-0">Chọn các lô cần xóa dữ liệu chỉ tiêu <b>${definition.label}</b>:</p>
        <label class="form-check border-bottom pb-2">
          <input
            type="checkbox"
            class="form-check-input"
            id="deleteIndSelectAll"
            .checked=${live(chosen.size === offered.length)}
            @change=${(event: Event) =>
              choose(
                offered.map(([lot]) => lot),
                event,
              )}
          />
          Chọn tất cả
        </label>
        ${offered.map(
          ([lot, { grade, count }]) =>
            html`<label class="form-check">
              <input
                type="checkbox"
                class="form-check-input delete-ind-lot-cb"
                value=${lot}
                .checked=${live(chosen.has(lot))}
                @change=${(event: Event) => choose([lot], event)}
              />
              <b>Lô ${lot}</b>
              <span class="text-secondary">${grade && `${grade} – `}${count} dòng dữ liệu</span>
            </label>`,
        )}
        <label class="form-label mt-2 mb-0" for="deleteIndReason">Lý do xóa</label>
        <input
          class="form-control"
          id="deleteIndReason"
          autocomplete="off"
          @input=${({ target }: Event) => (reason = (target as HTMLInputElement).value.trim())}
        />
        <p class="text-secondary m-0">Số liệu bị xóa, người xóa và lý do được ghi vào nhật ký.</p>
      </div>`,
    save: {
      label: '🗑️ Xóa dữ liệu',
      danger: true,
      busy: 'Đang xóa…',
      // Nothing is deleted without at least one lot and a reason; in both cases it answers false.
      // Spaces alone are no reason, since the input is trimmed.
      async run(dialog) {
        if (!chosen.size) {
          showToast('Vui lòng chọn ít nhất 1 lô', 'warning')
          return false
        }
        // A copy of the choice is handed over, because deleteLots consults it again after its
        // waits, and a box ticked meanwhile must not change what is deleted.
        if (reason) return deleteLots(open, new Set(chosen), reason)
        dialog.problem = '✕ Nhập lý do xóa.'
        document.getElementById('deleteIndReason')?.focus()
        return false
      },
    },
  })
}
