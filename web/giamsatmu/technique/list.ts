// The latest inspection sheets: what the month shows, which tappers nobody has looked at yet, and the Excel report.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { shortNameList, onPaper } from '#components/print/paper'
import { failure, redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { unroll } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { newestEntries } from '#giamsatmu/entries/save'
import { pointLabel } from '#utils/map/reception-points'
import { DOIS, showFigure, figureTile, figureTiles, WORKERS } from '#giamsatmu/page'
import { cnList } from '#giamsatmu/who-was-where'
import type { InspectionEntry } from '#records/supervision-entries'
import { showDay, thisMonth, today } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { KT_MIENG_TEN, shortLabel } from './core/scale'
import { byCount } from './core/score'

const state = { loading: false, problem: '' }
/**
 * Undefined until the first reading has come in, empty when there are no sheets. It stands apart
 * from `state`, so a later failure does not take away the rows already shown.
 */
export let inspectionRows: InspectionEntry[] | undefined

const read = readerOf(state)
/**
 * The rows arrive through the callback, which stores them and redraws. The 300 are asked for
 * before other kinds of entries are filtered out, so fewer sheets may remain.
 */
export const ktLoadList = () =>
  read(() =>
    newestEntries(300, (found) => {
      inspectionRows = found.filter((entry): entry is InspectionEntry => entry.loai === 'kiemtra')
      redraw()
    }),
  )

/**
 * Picks from the loaded sheets only and reads nothing itself. A sheet without a day is left out.
 */
const ofMonth = () => (inspectionRows ?? []).filter(({ ngay }) => ngay?.startsWith(thisMonth()))
/**
 * The pair `pham`, 3 reads "Phạm cây ×3": shortLabel() drops the detail in parentheses.
 */
const times = ([code, count]: [string, number]) => `${shortLabel(code)} ×${count}`

/**
 * People are told apart by team and name, so the same name in two teams counts twice. The grade
 * Khá is in neither of the two grade tiles, which therefore need not add up to the number of
 * sheets. Fault counts are added over the sheets: 2 trees on one and 3 on another give 5.
 */
function statistics(sheets: readonly InspectionEntry[]) {
  const graded = (...grades: string[]) => sheets.filter(({ xepLoai }) => grades.includes(xepLoai)).length
  const people = new Set(sheets.map(({ doiId, congNhan }) => `${doiId}|${congNhan}`))
  const counts: Record<string, number> = {}
  for (const { demLoi = {} } of sheets)
    for (const [code, count] of Object.entries(demLoi)) counts[code] = (counts[code] ?? 0) + count
  // Sorted by frequency, so the first five are the most common. Its length is the number of kinds
  // of faults, not of trees.
  const faults = byCount(counts)
  const [year, month] = thisMonth().split('-')
  return figureTiles([
    figureTile(
      sheets.length,
      `Phiếu kiểm tra tháng ${month}/${year}`,
      'var(--k-info)',
      `${people.size} công nhân đã kiểm`,
    ),
    figureTile(graded('Xuất sắc', 'Giỏi'), 'Xuất sắc + Giỏi', 'var(--k-ok)'),
    figureTile(graded('Trung bình', 'Kém'), 'Trung bình + Kém', 'var(--k-bad)', 'cần nhắc nhở, kiểm lại'),
    figureTile(
      faults.length || '—',
      'Loại lỗi ghi nhận',
      'var(--k-warn)',
      faults.slice(0, 5).map(times).join(' · ') || 'chưa có lỗi nào',
    ),
  ])
}

// ---- who was looked at

const share = (done: number, all: number) => (all ? (done / all) * 100 : 0)
/**
 * Green needs the full 100; from 50 up to just below it is yellow, anything less is red.
 */
const bar = (percent: number) =>
  percent >= 100 ? 'progress-bar bg-success' : percent >= 50 ? 'progress-bar bg-warning' : 'progress-bar bg-danger'

/**
 * Compares the workers of each team with those who have a sheet, and puts the team with the lowest
 * share first. Without the list of workers it says so instead of showing a coverage of 0%. Teams
 * without workers are dropped. For 40 workers of whom 10 have no sheet, 30 are done, or 75%.
 */
export function ktCover(sheets: readonly InspectionEntry[] = ofMonth()) {
  if (!WORKERS.length)
    return html`<p class="form-text">
      Chưa đọc được danh sách công nhân (cansanluong_workers) nên chưa tính được độ phủ kiểm tra.
    </p>`
  // Goes by the worker's id, unlike the people in statistics(), who go by name. As a set it counts
  // somebody with several sheets once.
  const seen = new Set(sheets.map(({ congNhanId }) => congNhanId))
  const teams = DOIS.flatMap(({ idphongban, ten_doi }) => {
    const workers = cnList(idphongban)
    const left = workers.filter(({ idnhanvien }) => !seen.has(idnhanvien))
    // Derived from those left, so that done and left always add up to the workers of the team. A
    // sheet of somebody who is not on the team's list adds nothing.
    const done = workers.length - left.length
    return workers.length
      ? { name: ten_doi, all: workers.length, done, left, percent: share(done, workers.length) }
      : []
  }).sort((a, b) => a.percent - b.percent)
  if (!teams.length) return nothing
  // The overall share comes from the sums, not from the mean of the teams: 10 of 10 and 10 of 30
  // give 20 of 40, or 50%, where the mean would be about 67%.
  const all = teams.reduce((sum, team) => sum + team.all, 0)
  const done = teams.reduce((sum, team) => sum + team.done, 0)
  // The names of those left are cut at twelve: with 15 left, "(+3)" follows on the screen. On
  // paper this addition is left out.
  return html`<section class="card my-3">
    <h2 class="card-header h5 m-0">
      Độ phủ kiểm tra tháng — ${done}/${all} công nhân (${showFigure(share(done, all), 1)}%)
    </h2>
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack">
        <thead>
          <tr>
            <th>Đội</th>
            <th class="k-num">CN cạo</th>
            <th class="k-num">Đã kiểm</th>
            <th class="k-num">Còn lại</th>
            <th style="min-width:8rem">Độ phủ</th>
            <th style="min-width:22rem">Công nhân chưa kiểm tháng này</th>
          </tr>
        </thead>
        <tbody>
          ${teams.map(
            (team) =>
              html`<tr>
                <td>${team.name}</td>
                <td class="k-num" data-label="CN cạo">${team.all}</td>
                <td class="k-num" data-label="Đã kiểm">${team.done}</td>
                <td class="k-num fw-bold ${team.left.length ? 'text-danger' : 'text-success'}" data-label="Còn lại">
                  ${team.left.length}
                </td>
                <td>
                  ${showFigure(team.percent, 1)}%
                  <div class="progress">
                    <div class=${bar(team.percent)} style="width:${Math.min(100, team.percent)}%"></div>
                  </div>
                </td>
                <td class="k-wrap">
                  ${
                    team.left.length
                      ? shortNameList(
                          team.left.map(({ ten_nhanvien, idnhanvien }) => ten_nhanvien || idnhanvien),
                          12,
                        ) + (team.left.length > 12 && !onPaper.matches ? ` (+${team.left.length - 12})` : '')
                      : '✅ đã kiểm đủ'
                  }
                </td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
  </section>`
}

// ---- the sheets

const looks: Record<string, string> = {
  'Xuất sắc': 'k-st ok',
  Giỏi: 'k-st ok',
  Khá: 'k-st info',
  'Trung bình': 'k-st warn',
  Kém: 'k-st bad',
}
/**
 * A grade outside the table above keeps a plain look instead of failing; a sheet without a grade
 * shows a dash.
 */
export const ktLoaiPill = (grade: string | undefined) =>
  grade ? html`<span class=${looks[grade] ?? 'k-st'}>${grade}</span>` : '—'

/**
 * A code without a name is shown as it is.
 */
const cutName = (cut: string) => KT_MIENG_TEN[cut] ?? cut

/**
 * Points get a decimal only when they have a fraction: 7.5 shows one, 7 none. The red above 10 is
 * the same for every cut and does not follow the limits of the grades. Only the three most
 * frequent faults are named.
 */
const line = (sheet: InspectionEntry) =>
  html`<tr>
    <td>${showDay(sheet.ngay)}</td>
    <td>${sheet.doiTen || sheet.doiId}</td>
    <td>${pointLabel(sheet.toTen)}</td>
    <td><strong>${sheet.congNhan}</strong></td>
    <td>${[sheet.phanCao, sheet.lo].filter(Boolean).join(' / ')}</td>
    <td>${cutName(sheet.mieng)}</td>
    <td class="k-num fw-bold ${sheet.diemTru > 10 ? 'text-danger' : ''}" data-label="Điểm trừ">
      ${showFigure(sheet.diemTru, sheet.diemTru % 1 ? 1 : 0)}
    </td>
    <td>${ktLoaiPill(sheet.xepLoai)}</td>
    <td class="k-wrap">${byCount(sheet.demLoi).slice(0, 3).map(times).join(', ') || '—'}</td>
    <td>${sheet.nguoiNhap}</td>
  </tr>`

/**
 * Writes all loaded sheets, not just those of the month or the 80 on the screen. The cells of a
 * row must keep the order of the columns, since nothing but their position links them: whoever
 * adds a column has to add its cell at the same place. Faults are all listed, in the order in
 * which the sheet stores them. One sheet with half a point switches the whole points column to a
 * decimal.
 */
export async function ktExport() {
  if (!inspectionRows?.length) return showToast('Chưa có phiếu kiểm tra để xuất', 'error')
  // Held fast for the whole export: a reload meanwhile replaces the module's list, and count,
  // columns and rows must come from the same one.
  const sheets = inspectionRows
  await BaoCaoExcel.xuat({
    tenTep: `Kiemtra_kythuat_${today()}.xlsx`,
    sheet: 'KiemTraKyThuat',
    huong: 'ngang',
    tieuDe: 'KẾT QUẢ KIỂM TRA KỸ THUẬT CẠO MỦ',
    phuDe: `${sheets.length} phiếu kiểm tra`,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Ngày', rong: 10, kieu: 'ma' },
      { ten: 'Đội', rong: 12, kieu: 'chu' },
      { ten: 'Điểm tiếp nhận', rong: 18, kieu: 'chu' },
      { ten: 'Mã CN', rong: 9, kieu: 'ma' },
      { ten: 'Công nhân', rong: 18, kieu: 'chu' },
      { ten: 'Phần cạo', rong: 7, kieu: 'ma' },
      { ten: 'Lô', rong: 8, kieu: 'ma' },
      { ten: 'Loại miệng', rong: 10, kieu: 'ma' },
      { ten: 'Tuổi cạo', rong: 7, kieu: 'ma' },
      { ten: 'Nhịp', rong: 6, kieu: 'ma' },
      { ten: 'Bảng cạo', rong: 7, kieu: 'ma' },
      { ten: 'BO-2', rong: 5, kieu: 'ma' },
      // Half points exist: whole numbers would round them away.
      { ten: 'Điểm trừ', rong: 7, kieu: sheets.some(({ diemTru }) => diemTru % 1) ? 'so1' : 'so' },
      { ten: 'Xếp loại', rong: 10, kieu: 'ma' },
      { ten: 'Các lỗi ghi nhận', rong: 30, kieu: 'chu', xuong: true },
      { ten: 'Ghi chú', rong: 18, kieu: 'chu', xuong: true },
      { ten: 'Người chấm', rong: 14, kieu: 'chu' },
    ],
    dong: sheets.map((sheet, at) => [
      at + 1,
      showDay(sheet.ngay),
      sheet.doiTen || sheet.doiId,
      pointLabel(sheet.toTen),
      sheet.congNhanId,
      sheet.congNhan,
      sheet.phanCao,
      sheet.lo,
      cutName(sheet.mieng),
      sheet.tuoiCao === '12' ? '1-2' : '>=3',
      sheet.nhip,
      sheet.bangCao ?? '',
      sheet.bo2 ? 'x' : '',
      sheet.diemTru || 0,
      sheet.xepLoai,
      Object.entries(sheet.demLoi ?? {})
        .map(([code, count]) => `${shortLabel(code)} x${count}`)
        .join('; '),
      sheet.ghiChu,
      sheet.nguoiNhap,
    ]),
  })
}

/**
 * Made once for the module and not inside table(), which runs again at each redraw and would start
 * with a new one every time.
 */
const more = unroll()
/**
 * Draws at most the first 80 of the loaded sheets, in the order in which they were delivered; the
 * Excel report has the rest.
 */
const table = (sheets: readonly InspectionEntry[]) =>
  html`<div class="k-scroll" style="max-height:36rem">
    <table class="table table-hover k-table k-stack">
      <thead>
        <tr>
          <th>Ngày</th>
          <th>Đội</th>
          <th>Điểm tiếp nhận</th>
          <th>Công nhân</th>
          <th>Phần/Lô</th>
          <th>Miệng</th>
          <th class="k-num">Điểm trừ</th>
          <th>Xếp loại</th>
          <th>Lỗi chính</th>
          <th>Người chấm</th>
        </tr>
      </thead>
      <tbody>
        ${more(sheets.slice(0, 80), 10, line, 'phiếu')}
      </tbody>
    </table>
  </div>`

/**
 * Tiles and coverage look at this month, the list at all loaded sheets, so the list can be full
 * while the tiles show 0. After a failed reload the message with its retry stands above the older
 * rows. The loading text appears only while there are no rows yet.
 */
export const inspections = () =>
  html`<div id="ktStats">${inspectionRows ? statistics(ofMonth()) : nothing}</div>
    <div id="ktCover">${inspectionRows ? ktCover() : nothing}</div>
    <section class="card">
      <div class="card-header k-bar align-items-center">
        <h2 class="h5 m-0">Phiếu mới nhất</h2>
        <span class="k-push"
          >${busyButton('📥 Xuất Excel', ktExport, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
        >
      </div>
      <div id="ktList">
        ${state.problem ? failure('Không tải được phiếu kiểm tra.', state.problem, ktLoadList) : nothing}
        ${
          inspectionRows
            ? inspectionRows.length
              ? table(inspectionRows)
              : html`<p class="card-body m-0">Chưa có phiếu kiểm tra nào.</p>`
            : state.loading
              ? html`<p class="card-body m-0">Đang tải…</p>`
              : nothing
        }
      </div>
    </section>`
