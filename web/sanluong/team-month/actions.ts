// What people do with a team's monthly sheet: choose, save, lock, look behind a row, print.
import { html } from 'lit-html'
import { openDialog, showAlert, showConfirm } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { reasonOf } from '#utils/reason'
import { printInFrame } from '#components/print/print-frame'
import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { bareTeam, hostPage, pointName } from '#sanluong/minutes/host'
import { lastDay, showDay, showShortDay, thisMoment, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { settings } from '#utils/settings'
import { byText, normCode } from '#utils/text'
import { SIGNER } from './constants'
import { entryFaults, newsIn, reportRows, suggestionsFor } from './core/sheet'
import { teamMonthPaper } from './paper'
import {
  chooseMonth,
  figuresInForce,
  isMonthChanged,
  isMonthLocked,
  loadMonth,
  mayEditMonth,
  monthSheet,
  storeMonth,
  teamName,
  withoutEmptyRows,
} from './state'

/** More days or lines than these are only counted. */
const NAMED_DAYS = 5
/**
 * With 11 changed lines the question before locking quotes eight and adds that there are 3 more.
 */
export const NAMED_LINES = 8

/**
 * Turns 2025-03 into 03/2025.
 */
const monthText = () => monthSheet.month.split('-').reverse().join('/')
const named = () => `${monthText()} — ${teamName(monthSheet.team)}`

/**
 * An argument left out keeps the present month or team. An empty month also keeps the present one,
 * while an empty team is accepted as no team, and then nothing is loaded. Unsaved changes are
 * given up only after a yes.
 */
export async function changeMonth(month?: string, team?: string) {
  if (isMonthChanged() && !(await showConfirm('Có thay đổi chưa lưu — bỏ để chuyển?'))) {
    // The controls go back to what is shown.
    const field = document.getElementById('klThang') as HTMLInputElement | null
    if (field) field.value = monthSheet.month
    redraw()
    return
  }
  chooseMonth({ month: month || monthSheet.month, team: team ?? monthSheet.team })
  if (monthSheet.team) await loadMonth()
}

/** False: nothing was stored. */
export async function saveMonth(silent = false): Promise<boolean> {
  // Without a team or the right to edit, the answer is false and no message appears.
  if (!monthSheet.team || !mayEditMonth()) return false
  // Empty rows are taken out before the check, so a blank line does not stop the saving.
  const faults = entryFaults(withoutEmptyRows(monthSheet.entries))
  if (faults.length) {
    await showAlert(`Chưa lưu được:\n\n${faults.map((one) => `• ${one}`).join('\n')}`)
    return false
  }
  try {
    await storeMonth()
  } catch (error) {
    await showAlert(`Lỗi lưu: ${reasonOf(error)}`)
    return false
  }
  // `silent` drops only this message; faults and errors are still shown.
  if (!silent) showToast(`✅ Đã lưu báo cáo KLNT ${named()}.`, 'success')
  return true
}

/**
 * Locks the sheet, or opens it again when `lock` is false. Opening is for admins and loads the
 * month anew afterwards. Locking loads first, gathers its warnings into one question and stores
 * only after a yes; each early return on the way leaves the sheet unlocked by this call.
 */
export async function lockMonth(lock: boolean): Promise<void> {
  if (!monthSheet.team || !mayEditMonth()) return
  if (!lock) {
    if (!hostPage.isAdmin() || !(await showConfirm('Mở chốt? Số tự lấy sẽ cập nhật theo dữ liệu mới nhất.'))) return
    try {
      await storeMonth('mo')
    } catch (error) {
      return showAlert(`Lỗi: ${reasonOf(error)}`)
    }
    return void loadMonth()
  }
  // The figures that are frozen are those of now, and none is missing. What is new in them he reads first.
  const read = readNow()
  // The copy in `read` has to be taken before this load, because afterwards the earlier figures
  // are no longer there to compare with.
  if (!(await loadMonth(true))) return
  // The load may bring in a lock set elsewhere in the meantime, so the state is asked again before
  // storing.
  if (isMonthLocked()) return showAlert('Báo cáo này vừa được chốt trên máy khác.')
  // A refusal and not a warning, unlike in `isComplete`: a gap would be frozen into the sheet.
  if (monthSheet.problems.length)
    return showAlert(
      `Chưa chốt được vì không tải đủ số liệu (${monthSheet.problems.join('; ')}). Tải lại rồi chốt sau.`,
    )
  // The last day itself still counts as unfinished: June is warned about on 30 June, but not on 1
  // July.
  const early =
    lastDay(monthSheet.month) >= today()
      ? '⚠ Tháng chưa hết: mủ và công việc các ngày còn lại sẽ KHÔNG vào báo cáo.\n\n'
      : ''
  const days = monthSheet.figures?.unaccepted ?? []
  // With 7 such days, five are named and the total of 7 follows in brackets.
  const which = days.slice(0, NAMED_DAYS).map(showShortDay).join(', ')
  const missing = days.length
    ? `⚠ Đội đã giao mủ ngày ${which}${days.length > NAMED_DAYS ? `… (${days.length} ngày)` : ''} nhưng chưa có số nghiệm thu: chốt bây giờ thì mủ đó KHÔNG vào báo cáo.\n\n`
    : ''
  // When there were no figures before the load, there is nothing to compare and no news is
  // reported.
  const news = read ? newsIn(read, readNow()!) : []
  const more = news.length > NAMED_LINES ? `\n… và ${news.length - NAMED_LINES} dòng khác` : ''
  const changed = news.length
    ? `⚠ Báo cáo vừa thay đổi từ lúc bạn mở:\n${news.slice(0, NAMED_LINES).join('\n')}${more}\n\n`
    : ''
  // Only suggestions marked as old matter here; an empty remark box does not hold up the locking.
  // `at` counts from 0, so the first item of `p3` is shown as PL3 mục 1.
  const old = suggestionsFor(monthSheet.entries, monthSheet.figures!).filter(({ isOld }) => isOld)
  const remarks = old.length
    ? `⚠ Nhận xét ${old.map(({ key, at }) => `${key === 'p3' ? 'PL3' : 'PL4'} mục ${at + 1}`).join(', ')} còn theo số cũ: Hủy, rồi bấm 💡 để lấy lại gợi ý.\n\n`
    : ''
  // Each warning is an empty string when it does not apply, so the question may stand alone or
  // under as many as four warnings.
  if (
    !(await showConfirm(
      `${changed}${early}${missing}${remarks}Chốt số liệu báo cáo KLNT ${named()}?\n\nSố tự lấy (WEX, biên bản, tay nghề) được GIỮ NGUYÊN như bây giờ khi in sau này. Sau khi chốt chỉ admin sửa / mở chốt được.`,
    ))
  )
    return
  // The typed entries are checked as in `saveMonth`, because locking stores them too and does not
  // pass through that method.
  const faults = entryFaults(withoutEmptyRows(monthSheet.entries))
  if (faults.length) return showAlert(`Chưa lưu được:\n\n${faults.map((one) => `• ${one}`).join('\n')}`)
  try {
    await storeMonth('chot')
  } catch (error) {
    return showAlert(`Lỗi chốt: ${reasonOf(error)}`)
  }
  showToast(`🔒 Đã chốt báo cáo KLNT ${named()}.`, 'success')
}

/** Suggested remarks into the boxes that are empty, or still hold the suggestion of earlier figures. */
export async function dienGoiY(): Promise<void> {
  const figures = figuresInForce()
  if (!figures || !mayEditMonth()) return
  const suggested = suggestionsFor(monthSheet.entries, figures)
  // The text goes into both `nx` and `goiY`, so that right after filling, the remark and the
  // recorded suggestion agree.
  for (const { key, at, text } of suggested) Object.assign(monthSheet.entries.cd[key][at]!, { nx: text, goiY: text })
  drawNow()
  if (!suggested.length) await showAlert('Các ô nhận xét đã có nội dung (hoặc chưa có số liệu để gợi ý).')
}

// ---- what lies behind a row

/** Cells from `numbers` on are figures. */
const details = (heads: readonly string[], rows: readonly (readonly unknown[])[], numbers = 99) =>
  table({
    columns: heads.map((label, at) => ({
      label,
      // Rows are plain arrays, so a column finds its cell by its own position. With `numbers` at 1
      // the first column is text and the others are figures; the default of 99 leaves them all as
      // text.
      show: (cells: readonly unknown[]) => cells[at],
      number: at >= numbers,
    })),
    rows,
    stack: true,
  })
const kg = (value: number) => showNumber(value, 2)

/**
 * Opens the records behind one row of the sheet. 'sl' stands for the latex and 'tn' for the skill
 * inspections; any other key is read as two characters followed by the position of a work line.
 */
export function chiTiet(key: string) {
  const figures = figuresInForce()
  if (!figures) return
  // Undefined for a locked month, because the records of today may no longer be those behind the
  // frozen figures. The branches below then show a note in place of single records.
  const now = isMonthLocked() ? undefined : monthSheet.figures
  const say = (title: string, body: unknown) => openDialog({ title, size: 'lg', body: () => body })
  if (key === 'sl') {
    const { sl, nguon } = figures
    // Only the value 'harvestData' means a direct read; anything else is described as the summary
    // function.
    const source =
      nguon === 'harvestData'
        ? 'đọc thẳng harvestData (hàm máy chủ lỗi)'
        : 'hàm gộp sanluongHarvestSummary (cùng báo cáo toàn công ty app Sản lượng)'
    say(
      `Sản lượng nghiệm thu WEX — ${teamName(monthSheet.team)} tháng ${monthText()}`,
      html`<p class="text-secondary">Nguồn: ${source} · đơn vị WEX khớp: ${sl.donVi.join(', ') || '—'}</p>
        ${details(
          ['Loại', 'Tươi (kg)', 'Quy khô (kg)'],
          [
            ['Mủ nước', kg(sl.nuocF), kg(sl.nuoc)],
            ['Mủ chén', kg(sl.chenF), kg(sl.chen)],
            ['Mủ dây', kg(sl.dayF), kg(sl.day)],
            ['Mủ đông', kg(sl.dongF), kg(sl.dong)],
            ['Tổng', '', kg(sl.tong)],
            ['Ngày thường', '', kg(sl.thuong)],
            ['Chủ nhật', '', kg(sl.cn)],
          ],
          1,
        )}`,
    )
  } else if (key === 'tn') {
    // Copied before sorting, so the inspections in the shared sheet keep their order. For a locked
    // month the list is empty.
    const entries = [...(now?.kiemtra ?? [])].sort(byText(({ congNhan }) => congNhan))
    say(
      `Phiếu chấm tay nghề tháng (${entries.length})`,
      html`${now ? '' : html`<p>Báo cáo đã chốt — số giữ như lúc chốt.</p>`}
      ${details(
        ['Ngày', 'Công nhân', 'Điểm tiếp nhận', 'Lô', 'Điểm trừ', 'Xếp loại'],
        entries.map((one) => [
          showDay(one.ngay),
          one.congNhan,
          pointLabel(one.toTen) || pointName(one.toId),
          one.lo,
          showNumber(one.diemTru),
          one.xepLoai,
        ]),
      )}`,
    )
  } else {
    // A key such as cv3 gives position 3.
    const at = Number(key.slice(2))
    const line = now?.cv[at]
    if (line)
      say(
        `${line.nd} — ${line.ct.length} biên bản`,
        details(
          ['Ngày', 'Lô', 'Nội dung', 'Người lập'],
          line.ct.map((one) => [showDay(one.ngay), one.loCode, one.noiDung, one.createdByName]),
        ),
      )
    else
      say(
        figures.cv[at]?.nd ?? 'Chi tiết',
        'Báo cáo đã chốt — chi tiết giữ ở các biên bản gốc (tab 🌱 Biên bản nông vụ).',
      )
  }
}

// ---- paper and Excel

const rows = () => {
  // Undefined as long as there are no figures, which the callers take as a sign to stop.
  const figures = figuresInForce()
  return figures && reportRows(figures, withoutEmptyRows(monthSheet.entries), monthSheet.month)
}
const readNow = () => {
  // Holds the report rows together with the remarks in `cd`, so that `newsIn` gets both from
  // before and after a load.
  const all = rows()
  return all && { rows: all, cd: withoutEmptyRows(monthSheet.entries).cd }
}

/** Paper and workbook go to the board: with the records of now, and never with a part missing that nobody knows of. */
async function isComplete() {
  // A load that fails or is given up ends the export. A locked month then passes without a
  // question, since its figures are fixed; otherwise the user decides whether to go on with gaps.
  if (!(await loadMonth())) return false
  return (
    isMonthLocked() ||
    !monthSheet.problems.length ||
    showConfirm(`Không tải đủ số liệu (${monthSheet.problems.join('; ')}), nên báo cáo có thể THIẾU.\n\nVẫn xuất?`)
  )
}

export async function printTeamMonth(): Promise<void> {
  if (!(await isComplete())) return
  const all = rows()
  if (!all) return
  const heading = { company: settings.companyName, team: teamName(monthSheet.team), month: monthSheet.month }
  printInFrame('klPrint', teamMonthPaper(all, withoutEmptyRows(monthSheet.entries), heading))
}

export async function xuatExcel(): Promise<void> {
  // A failed import becomes undefined and then a message. It is tried before `isComplete`, so
  // nobody answers a question for an export that cannot run.
  const report = await import('#utils/papers/excel-report').catch(() => undefined)
  if (!report) return showAlert('Chưa tải xong bộ xuất Excel — chờ vài giây rồi thử lại.')
  if (!(await isComplete())) return
  const all = rows()
  if (!all) return
  // The month 2025-03 gives the sheet name KLNT_202503 and a title with month 03 and year 2025.
  const [year, month] = monthSheet.month.split('-')
  const team = teamName(monthSheet.team)
  await report.BaoCaoExcel.xuat({
    tenTep: `KLNT_${monthSheet.month}_${normCode(team)}.xlsx`,
    sheet: `KLNT_${year}${month}`,
    huong: 'doc',
    tieuDe: `BÁO CÁO KẾT QUẢ SẢN XUẤT THÁNG ${month} NĂM ${year}`,
    phuDe: `Đội sản xuất ${bareTeam(team)}`,
    donVi: '',
    ngay: thisMoment(),
    ky: ['', monthSheet.entries.kyCd || SIGNER],
    ghiChu: [
      'Kính đề nghị Hội đồng nghiệm thu Công ty nghiệm thu khối lượng công việc như trên. Các hạng mục công việc khối lượng trên đều có chi tiết kèm theo.',
    ],
    cot: [
      { ten: 'STT', rong: 5, kieu: 'ma' },
      { ten: 'NỘI DUNG', rong: 42, kieu: 'chu', xuong: true },
      { ten: 'ĐVT', rong: 7, kieu: 'ma' },
      { ten: 'Khối lượng', rong: 14, kieu: 'so2' },
      { ten: 'Ghi chú', rong: 34, kieu: 'chu', xuong: true },
    ],
    dong: all.map(({ stt, nd, dvt, kl, gc }) => [stt, nd, dvt, kl ?? '', gc]),
  })
}
