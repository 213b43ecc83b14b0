// Settlements from the factory's workbooks, and back into the same layout.
import type { CellValue, Style, Worksheet } from 'exceljs'
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { showToast } from '#components/toast'
import { type MaterialNorms, SETTLED_SITE, type SettledMonth, type Signers } from '#records/materials-settlement'
import { thisMonth } from '#utils/dates'
import { db, getDocFromServer, runTransaction } from '#utils/db'
import { newWorkbook, type ReadSheet, readSheets, saveWorkbook } from '#utils/papers/excel'
import { refuseUnread } from '#utils/together/unread'
import { DONG_CTY, DONG_NM, SEC } from './core/catalogue'
import { figureText } from './core/numbers'
import {
  readMonthSheets,
  checkRunningTotals,
  otherYear,
  sameMonth,
  unreadFigures,
  untilNow,
  withFigures,
} from './core/sheets'
import { bangQT, type SettlementRow } from './core/table'
import {
  requireRight,
  chooseInView,
  keepDialog,
  maySettle,
  monthRef,
  normsRef,
  type PendingImport,
  settlementStamps,
  syncState,
  TabVatTu,
} from './settlement'

/**
 * Shown when no workbook could be made, before any cell is filled.
 */
const NOT_READY = 'Chưa nạp xong thư viện Excel — thử lại sau vài giây'

// ---- in

export async function docFile(input: HTMLInputElement) {
  const file = input.files?.[0]
  if (!file) return
  try {
    const sheets: ReadSheet[] = await readSheets(file)
    // The parser works on plain rows and knows nothing of the Excel library; `ten` is the sheet's
    // name, which serves when a sheet has no title.
    const read = readMonthSheets(sheets.map(({ name, rows }) => ({ ten: name, aoa: rows })))
    // The first month sheet decides the year for the whole file, and `otherYear` then complains
    // about sheets that name another. Without such a sheet the year in view stands in.
    const year = read[0]?.nam ?? TabVatTu._nam
    // Months to come are set aside first, so an unfilled sheet of a later month is reported as not
    // yet due and not as empty.
    const { months: due, later } = untilNow(read, year, thisMonth())
    const { months, empty } = withFigures(due)
    // Used only if no month is left. Empty sheets are named first, then months not yet due; the
    // last text is for a file in which no month sheet was recognised.
    const none = empty.length
      ? `Sheet ${empty.join(', ')} chưa có số ở cột THỰC TẾ (cột B)`
      : later.length
        ? `Tháng ${read[0]!.thang}/${year} chưa tới`
        : 'Không thấy sheet T1…T12 đúng mẫu bảng kê quyết toán trong file này'
    // Only the first problem found is shown, and it stops the whole file: `_nhap` stays as it was
    // and no preview opens.
    const problem = months.length ? sameMonth(months) || otherYear(months) || unreadFigures(months) : none
    if (problem) {
      showToast(problem, 'error')
      return
    }
    // All months from 1 up to the last one are fetched, not just those of the file. With a file
    // that holds T5 alone, months 1 to 4 from the store let the running totals be checked.
    const storedMonths = await monthsThere(year, months.at(-1)!.thang)
    TabVatTu._nhap = {
      ten: file.name,
      nam: year,
      ds: months,
      kiem: checkRunningTotals(months, storedMonths),
      laterSheets: later,
      emptySheets: empty,
      storedMonths,
    }
    showPreview()
  } catch (error) {
    console.error('[VatTu] Excel', error)
    showToast(`Không đọc được file: ${reasonOf(error)}`, 'error')
  } finally {
    input.value = '' // the same file can be chosen again
  }
}

/** In January people take over the old year with the new one in view, or a sheet that still names the old year. */
export async function monthsThere(year: number, last: number): Promise<PendingImport['storedMonths']> {
  const months = Array.from({ length: last }, (_, at) => at + 1)
  // Asked of the server and not of the local cache, because the preview tells what will be
  // overwritten. Without a network this fails, and `docFile` shows the reason.
  const found = await Promise.all(months.map((month) => getDocFromServer(monthRef(month, year))))
  // A month without a record gets no key at all, which the preview shows as 'trống'. `Promise.all`
  // keeps the order, so the index still leads to the right month.
  return Object.fromEntries(
    found.flatMap((one, at) => (one.exists() ? [[months[at], one.data() as SettledMonth]] : [])),
  )
}

function showPreview() {
  const pending = TabVatTu._nhap
  if (!pending) return
  const { ten, nam, ds, kiem, laterSheets, emptySheets, storedMonths } = pending
  // Any source other than 'excel' counts as typed in the app.
  const present = (month: number) => {
    const stored = storedMonths[month]
    if (!stored) return 'trống'
    return `có số (${stored.nguon === 'excel' ? `Excel ${stored.tepNguon ?? ''}` : 'nhập trên app'}) — sẽ GHI ĐÈ thực tế/định mức`
  }
  // At most 12 differences are spelled out; the warning gives their full count and ends in '…'
  // when there are more.
  const reports = kiem.lech
    .slice(0, 12)
    .map((one) => `${one.ten}: tự cộng ${figureText(one.tuCong, 2)} / Excel ${figureText(one.excel, 2)}`)
    .join(' · ')
  const dialog = openDialog({
    title: '⇪ Nạp Excel quyết toán vật tư – hoá chất',
    size: 'xl',
    cancel: 'Huỷ',
    guard: false,
    // Someone without the right to enter still sees the preview and its button, with a note;
    // `requireRight` in `storeImport` does the refusing.
    body: () =>
      html`<p>
          File <b>${ten}</b> · năm <b>${nam}</b> · ${ds.length} tháng. Mỗi tháng ghi: Thực tế, Định mức (giữ nguyên số
          Excel), giải trình. Sản lượng không có trong file này — tháng mới nhập tiếp ở mục Sản lượng.
        </p>
        ${laterSheets.length ? html`<p>Bỏ qua sheet ${laterSheets.join(', ')}: tháng chưa tới.</p>` : nothing}
        ${emptySheets.length ? html`<p>Bỏ qua sheet ${emptySheets.join(', ')}: chưa có số thực tế.</p>` : nothing}
        ${table({
          columns: [
            { label: 'Tháng', show: ({ thang }) => html`T${thang}` },
            { label: 'Số dòng có số', show: ({ tt }) => Object.keys(tt).length, number: true },
            { label: 'Dòng ngoài danh mục (thêm vào tháng đó)', show: ({ la }) => la.join(', ') || '—', long: true },
            { label: 'Giải trình', show: ({ giaiTrinh }) => (giaiTrinh ? 'có' : '—') },
            { label: 'Trên app hiện có', show: ({ thang }) => present(thang), long: true },
          ],
          rows: ds,
        })}
        ${
          kiem.lech.length
            ? html`<div class="alert alert-warning mt-3 mb-0">
                Lũy kế tự cộng các tháng KHÁC cột Lũy kế trong sheet T${ds.at(-1)!.thang} ở
                ${kiem.lech.length}/${kiem.tong} dòng (file có thể thiếu tháng hoặc lũy kế gõ tay):<br />${reports}${
                  kiem.lech.length > 12 ? ' …' : ''
                }
              </div>`
            : html`<p class="mt-3 mb-0">✓ Lũy kế tự cộng khớp cột Lũy kế của Excel (${kiem.tong} dòng).</p>`
        }
        ${maySettle('create') ? nothing : html`<p class="mt-2 mb-0 text-danger">Bạn chỉ xem được: cần quyền nhập để ghi.</p>`}`,
    save: { label: `Ghi ${ds.length} tháng`, run: () => storeImport() },
  })
  // Handed over so that `dongModal` in settlement.ts can close it.
  keepDialog(dialog)
}

/** What a colleague corrected since the preview would be gone without a word. */
const replacedIn = (month: number) => ({
  tt: `thực tế tháng ${month}`,
  dmTay: `định mức tháng ${month}`,
  giaiTrinh: `giải trình tháng ${month}`,
})

/** The months are written together or not at all. Output and all else that a workbook lacks stay. */
export async function storeImport() {
  const pending = TabVatTu._nhap
  if (!pending || !requireRight('create')) return false
  const { ten, nam, ds, storedMonths } = pending
  // The last sheet supplies the signers and becomes the month in view afterwards.
  const last = ds.at(-1)!
  // Taken once, outside the transaction, so that all months of one import carry the same time even
  // if the transaction runs again.
  const written = settlementStamps()
  try {
    // Firestore wants all reads of a transaction before its first write. That is why the norms and
    // all months are read and compared in one loop, and written in a second one.
    await runTransaction(db, async (transaction) => {
      const norms = ((await transaction.get(normsRef())).data() ?? {}) as MaterialNorms
      for (const { thang } of ds) {
        const [shown, now] = [
          storedMonths[thang],
          (await transaction.get(monthRef(thang, nam))).data() as SettledMonth | undefined,
        ]
        // Must come before the check, which throws when a colleague changed something. The next
        // press of the button then compares with this newer state and can go through.
        storedMonths[thang] = now
        // A month that had no record at the preview is compared as an empty one, so a record made
        // since then is noticed too.
        refuseUnread({ ...shown }, now ?? {}, replacedIn(thang))
      }
      for (const { thang, tt, dmTay, them, giaiTrinh } of ds) {
        // `napLuc` and `napBoi` keep the time and person of the import; `suaLuc` and `suaBoi`,
        // equal to them now, move on with later edits of cells.
        const month: SettledMonth = {
          factory: SETTLED_SITE,
          nam,
          thang,
          tt,
          dmTay,
          them,
          giaiTrinh,
          nguon: 'excel',
          tepNguon: ten,
          napLuc: written.suaLuc,
          napBoi: me.name || me.id,
          ...written,
        }
        // Each named field is replaced as a whole. With `merge: true` the maps would be joined,
        // and a material missing from the file would keep its old figure in `tt`. Fields not
        // named, such as `sl`, stay.
        transaction.set(monthRef(thang, nam), month, { mergeFields: Object.keys(month) })
      }
      // Signers from the file are taken only if neither name is stored yet. Here `merge: true` is
      // right, as `norm` and `cach` in the same record must remain.
      const known = norms.ky?.quanDoc || norms.ky?.lapBang
      if (!known && (last.ky.quanDoc || last.ky.lapBang))
        transaction.set(normsRef(), { factory: SETTLED_SITE, ky: last.ky, ...written }, { merge: true })
    })
  } catch (error) {
    console.error('[VatTu]', error)
    showToast(`Lỗi ghi: ${reasonOf(error)}`, 'error')
    // `_nhap` is kept, so the same import can be tried again without choosing the file anew.
    return false
  }
  showToast(`Đã nạp ${ds.length} tháng từ ${ten}`, 'success')
  TabVatTu._nhap = null
  chooseInView({ _nam: nam, _thang: last.thang, _xem: 'qt' })
  return true
}

// ---- out

type Entry = { kind: 'sec' | 'grp' | 'cong'; text: string } | { kind: 'dong'; row: SettlementRow }

/** The month as it is printed: titles, rows and the labels of the subtotals. */
function printedMonth(): { entries: Entry[]; explanation: string; signers: Signers } {
  const { _thangs, _thang, _ch } = TabVatTu
  const rows = bangQT(_thangs, _thang, _ch)
  const entries: Entry[] = []
  // `SEC` sets the order and also what is printed: a row whose section or group is not listed
  // there does not reach the sheet.
  for (const section of SEC) {
    const own = rows.filter(({ s }) => s === section.k)
    if (!own.length) continue
    entries.push({ kind: 'sec', text: section.t })
    section.g.forEach(([key, title], at) => {
      const group = own.filter(({ g }) => g === key)
      if (!group.length) return
      if (title) entries.push({ kind: 'grp', text: title })
      entries.push(...group.map((row) => ({ kind: 'dong', row }) as const))
      // The number is the group's place in the catalogue, not among the printed ones: if only the
      // second group has rows, its label is still 'Cộng (2)'.
      if (title && section.g.length > 1) entries.push({ kind: 'cong', text: `Cộng (${at + 1})` })
    })
    if (section.g.length > 1 && section.g[0]![1]) entries.push({ kind: 'cong', text: 'Cộng (1 + 2)' })
  }
  entries.push({ kind: 'cong', text: 'Tổng cộng' })
  return { entries, explanation: _thangs[_thang]?.giaiTrinh ?? '', signers: _ch.ky ?? {} }
}

const font = { name: 'Times New Roman', size: 11 }
const thin = { style: 'thin' } as const
const border = { top: thin, left: thin, bottom: thin, right: thin }
/**
 * One width for each column from A to I; the length also serves as the number of columns for label
 * rows and merged lines.
 */
const WIDTHS = [34, 12, 12, 12, 10, 12, 12, 12, 10]
/**
 * Columns counted from 0, so these are E and I, the two headed (%).
 */
const PERCENT = new Set([4, 8])

/** Fills the sheet of the month in view. */
export function fillSheet(sheet: Worksheet) {
  const { _thang: month, _nam: year } = TabVatTu
  // Rows count from 1 as in Excel, columns from 0 as in the arrays here. An empty text becomes
  // null to leave the cell truly empty. A style passed with its own `font` replaces the usual one.
  const put = (row: number, column: number, value: CellValue, style: Partial<Style> = {}) => {
    const cell = sheet.getCell(row, column + 1)
    cell.value = value === '' ? null : value
    cell.style = { font, ...style }
  }
  const bold = { ...font, bold: true }
  const centre = { horizontal: 'center', vertical: 'middle', wrapText: true } as const
  put(1, 0, DONG_CTY)
  put(2, 0, DONG_NM, { font: bold })
  put(4, 0, 'BẢNG KÊ QUYẾT TOÁN VẬT TƯ, HOÁ CHẤT  SỬ DỤNG', { font: { ...bold, size: 14 }, alignment: centre })
  // The import reads month and year from this title, so its wording has to stay readable for
  // `readMonthSheets`.
  put(5, 0, `THÁNG ${month} NĂM ${year}`, { font: { ...bold, size: 12 }, alignment: centre })
  const kg = 'S.lượng (kg)'
  // The import expects these places: THỰC TẾ has to stay in column B, or `unreadFigures` rejects
  // the exported file.
  const heads = [
    ['ĐƠN VỊ', 'THỰC TẾ', 'ĐỊNH MỨC', 'T/T -Đ/M', 'So sánh', 'LŨY KẾ', '', 'TT - ĐM', 'So sánh'],
    ['', kg, kg, kg, '(%)', 'T. T', 'Đ. M', '', '(%)'],
  ]
  heads.forEach((texts, at) =>
    texts.forEach((text, column) => put(6 + at, column, text, { font: bold, border, alignment: centre })),
  )
  for (const place of ['A4:I4', 'A5:I5', 'F6:G6']) sheet.mergeCells(place)

  const { entries, explanation, signers } = printedMonth()
  let row = 8
  for (const entry of entries) {
    if (entry.kind === 'dong') {
      const { t, tt, dm, cl, pt, lkTT, lkDM, lkCL, lkPT } = entry.row
      put(row, 0, t, { border, alignment: { wrapText: true, vertical: 'middle' } })
      ;[tt, dm, cl, pt, lkTT, lkDM, lkCL, lkPT].forEach((value, at) => {
        // Sums of fractions can miss a whole number by a hair, so anything closer than 1e-9 counts
        // as whole.
        const whole = value !== null && Math.abs(value - Math.round(value)) < 1e-9
        // Whole numbers get a format of their own, since '#,##0.0##' would show 5 as 5.0. The
        // place is `at + 1` because column 0 holds the name.
        const numFmt = PERCENT.has(at + 1) ? '#,##0.00' : whole ? '#,##0' : '#,##0.0##'
        // The value goes in unrounded and only its display is limited, so an import gets back the
        // full figure. A missing value leaves a bordered empty cell, not a 0.
        put(row, at + 1, value, value === null ? { border } : { border, numFmt, alignment: { horizontal: 'right' } })
      })
    } else {
      const look = { ...font, bold: entry.kind !== 'cong', italic: entry.kind !== 'sec' }
      // All nine cells are written, though only the first has text, to keep the border unbroken.
      WIDTHS.forEach((_, column) => put(row, column, column ? '' : entry.text, { border, font: look }))
    }
    row++
  }
  row++
  if (explanation) {
    put(row++, 0, 'Giải trình hóa chất sử dụng vượt so với định mức:', { font: bold })
    // Each line gets its own row, from which the import puts the text together again; blank lines
    // are left out.
    for (const line of explanation.split(/[\r\n]+/).filter((text) => text.trim())) {
      put(row, 0, line, { alignment: { wrapText: true, vertical: 'top' } })
      sheet.mergeCells(row, 1, row, WIDTHS.length)
      // Excel does not fit the height of merged cells by itself, so it is estimated at 15 points
      // for every 120 characters begun: a line of 250 takes 45.
      sheet.getRow(row).height = 15 * Math.ceil(line.length / 120)
      row++
    }
  }
  put(row, 0, 'QUẢN ĐỐC', { font: bold })
  put(row, 5, 'LẬP BẢNG', { font: bold })
  // Five rows leave room for the signature. Each name stands in the column of its title, A or F,
  // where the import looks for it.
  put(row + 5, 0, signers.quanDoc ?? '', { font: bold })
  put(row + 5, 5, signers.lapBang ?? '', { font: bold })
  WIDTHS.forEach((width, column) => (sheet.getColumn(column + 1).width = width))
}

export async function xuatExcel() {
  // A month that could not be read would come out empty.
  if (!syncState.answered || syncState.problem) return showToast('Đang tải số liệu — thử lại sau giây lát', 'error')
  const { _thang: month, _nam: year } = TabVatTu
  // A failure is logged and leaves `book` undefined, which the next line turns into the message to
  // try again.
  const book = await newWorkbook().catch((error: unknown) => console.error('[VatTu] Excel', error))
  if (!book) return showToast(NOT_READY, 'error')
  try {
    // The sheet is named like T5, the form in which the import recognises a month.
    fillSheet(book.addWorksheet(`T${month}`, { pageSetup: { paperSize: 9, orientation: 'portrait' } }))
    const file = `Quyet toan vat tu hoa chat VA-LT T${month}-${year}.xlsx`
    await saveWorkbook(book, file)
    showToast(`Đã tải ${file}`, 'success')
  } catch (error) {
    console.error('[VatTu] Excel', error)
    showToast(`Lỗi xuất Excel: ${reasonOf(error)}`, 'error')
  }
}

// Added from here because this module already imports `TabVatTu`; naming these functions in
// settlement.ts would make the two import each other. They exist on the object only once this
// module has loaded.
Object.assign(TabVatTu, { docFile, ghiNhap: storeImport, xuatExcel })
