// The farming calendar outside its own tab: a theme of the garden map, a lot's year on paper, the task list in Excel.
import { showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { printInFrame } from '#components/print/print-frame'
import { showToast } from '#components/toast'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { currentLotKey } from '#sanluong/lots/lot-codes'
import { SanluongMap } from '#sanluong/map/lot-map'
import { showDay, showShortDay, thisMoment, today } from '#utils/dates'
import { escapeHtml as esc } from '#utils/html'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { settings } from '#utils/settings'
import { compareText } from '#utils/text'
import { pointName, teamName } from '#sanluong/core/names'
import {
  taskFilter,
  farmingYear,
  loadFarmingOnce,
  nameOf,
  taskRows,
  calendarView,
  templateOf,
  readLotYear,
} from './calendar'
import { LOT_STATES, TASK_STATUSES } from './constants'
import { lotState, type TaskRow } from './core/tasks'
import { taskList } from './task-list'

// ---- the map

const MAX_LINES = 5

export async function banDo() {
  await loadFarmingOnce()
  if (farmingYear.problem) showToast(`Lịch nông vụ trên bản đồ có thể thiếu: ${farmingYear.problem}`, 'warning')
  const lots = new Map<string, TaskRow[]>(farmingYear.plans.map(({ loKey }) => [currentLotKey(loKey), []]))
  for (const row of taskRows(false))
    if (row.status !== 'truoclap' && row.status !== 'hoan') lots.get(currentLotKey(row.plan.loKey))?.push(row)
  const of = ({ loCode, code }: { loCode?: string; code?: string }) => lots.get(lotKeyOf(loCode || code))
  SanluongMap.setTheme(
    `🌱 Nông vụ ${farmingYear.nam}`,
    (plot) => lotState(of(plot)?.map(({ status }) => status)),
    LOT_STATES,
  )
  SanluongMap.setPopupExtra((plot) => {
    const own = of(plot)
    if (!own?.length) return ''
    const done = own.filter(({ status }) => status === 'nt' || status === 'hoanthanh').length
    const open = own.filter(({ status }) => status === 'quahan' || status === 'denhan')
    const lines = open
      .slice(0, MAX_LINES)
      .map((row) => `${row.status === 'quahan' ? '🔴' : '🟠'} ${esc(nameOf(row))} (đến ${showShortDay(row.task.den)})`)
    return [
      `<b>🌱 Nông vụ ${farmingYear.nam}:</b> ${done}/${own.length} việc xong`,
      ...lines,
      ...(open.length > MAX_LINES ? ['…'] : []),
    ].join('<br>')
  })
}

// ---- a lot's year on paper

export const taskDetails = ({ minutes, report, task }: TaskRow) => [
  ...(minutes ? [`📋 ${showDay(minutes.ngay)} · ${minutes.createdByName}`] : []),
  ...(report ? [`✓ ${showDay(report.ngay)} · ${report.byName ?? ''}`] : []),
  ...(task.hoan ? [`⏸ ${task.hoan.lyDo}`] : []),
]
export async function inHoSo(lotKey: string) {
  const year = await readLotYear(lotKey, true).catch((error: unknown) => reasonOf(error))
  if (typeof year === 'string') return showAlert(`Không tải được: ${year}`)
  const { nam, tasks } = year
  const minutes = year.minutes.reverse()
  const head = tasks[0]?.plan ?? minutes[0]
  if (!head) return showAlert('Lô này chưa có việc hay biên bản nào để in.')
  const line = (cells: readonly unknown[], tag = 'td') =>
    `<tr>${cells.map((cell) => `<${tag}>${esc(cell)}</${tag}>`).join('')}</tr>`
  const place = [teamName(head.idphongban), pointName(head.idbophan)].filter(Boolean).join(' · ')
  printInFrame(
    'nvPrint',
    `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${esc(`Hồ sơ nông vụ ${nam} lô ${head.loCode}`)}</title>
<style>
@page { size: A4; margin: 15mm } ${PRINT_STYLES}
body { margin: 0; font: 12pt/1.4 'Times New Roman', serif; color: #000 } h1 { margin: 12pt 0 0; font-size: 15pt; text-align: center }
p { margin: 4pt 0 10pt; text-align: center } h2 { margin: 14pt 0 4pt; font-size: 13pt }
table { width: 100%; border-collapse: collapse; font-size: 11pt } th, td { padding: 3pt 5pt; border: 1px solid #000; text-align: left; vertical-align: top }
</style></head><body>${esc(settings.companyName.toUpperCase())}
<h1>HỒ SƠ NÔNG VỤ NĂM ${nam}</h1><p>Lô <b>${esc(head.loCode)}</b> · ${esc(place)} · in ngày ${showDay(today())}</p>
<h2>Công việc theo lịch</h2><table><thead>${line(['Công việc', 'Lần', 'Thời gian', 'Trạng thái', 'Chi tiết'], 'th')}</thead>
<tbody>${tasks
      .map((row) =>
        line([
          nameOf(row),
          row.task.lan,
          `${showShortDay(row.task.tu)} – ${showShortDay(row.task.den)}`,
          TASK_STATUSES[row.status].n,
          taskDetails(row).join('; '),
        ]),
      )
      .join('')}</tbody></table>
<h2>Biên bản giám sát hiện trường (${minutes.length})</h2>
<table><thead>${line(['Ngày', 'Nội dung', 'Người lập'], 'th')}</thead>
<tbody>${minutes.map((one) => line([showDay(one.ngay), one.noiDung, one.createdByName])).join('')}</tbody></table>
</body></html>`,
  )
}

// ---- Excel

export async function xuatExcel() {
  const report = await import('#utils/papers/excel-report').catch(() => undefined)
  if (!report) return showAlert('Chưa tải xong bộ xuất Excel — chờ vài giây rồi thử lại.')
  if (!(await loadFarmingOnce())) return // another year was chosen meanwhile
  if (farmingYear.problem) return showAlert(`Không tải đủ dữ liệu (${farmingYear.problem}) nên chưa xuất được.`)
  const list = taskList().sort(
    (a, b) =>
      compareText(teamName(a.plan.idphongban), teamName(b.plan.idphongban)) ||
      compareText(a.plan.loCode, b.plan.loCode) ||
      compareText(a.task.tu, b.task.tu),
  )
  if (!list.length) return showAlert('Không có việc nào để xuất (theo bộ lọc đang chọn).')
  const { nam } = farmingYear
  const place = calendarView.doi
    ? `Đội ${teamName(calendarView.doi).replace(/^đội\s+/i, '')}${calendarView.to && ` · ${pointName(calendarView.to)}`}`
    : 'Toàn công ty'
  const narrowed = [
    taskFilter.ma && (templateOf(taskFilter.ma)?.ten ?? taskFilter.ma),
    taskFilter.month && `tháng ${taskFilter.month}`,
    taskFilter.status && (taskFilter.status === 'canlam' ? 'cần làm' : TASK_STATUSES[taskFilter.status].n),
    taskFilter.text.trim() && `tìm "${taskFilter.text.trim()}"`,
  ].filter(Boolean)
  await report.BaoCaoExcel.xuat({
    tenTep: `Lich_nong_vu_${nam}${calendarView.doi && `_${calendarView.doi}`}.xlsx`,
    sheet: `NongVu_${nam}`,
    huong: 'ngang',
    tieuDe: `TIẾN ĐỘ THỰC HIỆN LỊCH NÔNG VỤ NĂM ${nam}`,
    phuDe: [place, ...narrowed].join(' · '),
    donVi: '',
    ky: ['PHÒNG KỸ THUẬT NÔNG NGHIỆP', 'NGƯỜI LẬP BIỂU'],
    ngay: thisMoment(),
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Đội', rong: 12, kieu: 'chu' },
      { ten: 'Điểm tiếp nhận', rong: 9, kieu: 'chu' },
      { ten: 'Lô', rong: 10, kieu: 'ma' },
      { ten: 'Vườn', rong: 7, kieu: 'ma' },
      { ten: 'Công việc', rong: 30, kieu: 'chu', xuong: true },
      { ten: 'Lần', rong: 5, kieu: 'ma' },
      { ten: 'Từ ngày', rong: 10, kieu: 'ma' },
      { ten: 'Đến ngày', rong: 10, kieu: 'ma' },
      { ten: 'KL KH', rong: 9, kieu: 'so2' },
      { ten: 'ĐVT', rong: 6, kieu: 'ma' },
      { ten: 'Trạng thái', rong: 13, kieu: 'chu' },
      { ten: 'Ngày báo xong', rong: 11, kieu: 'ma' },
      { ten: 'KL thực hiện', rong: 10, kieu: 'so2' },
      { ten: 'Biên bản nghiệm thu', rong: 22, kieu: 'chu', xuong: true },
      { ten: 'Ghi chú', rong: 24, kieu: 'chu', xuong: true },
    ],
    dong: list.map((row, at) => {
      const { plan, task, template, minutes, report: done, status } = row
      return [
        at + 1,
        teamName(plan.idphongban),
        pointName(plan.idbophan),
        plan.loCode,
        plan.vc,
        nameOf(row),
        task.lan,
        showDay(task.tu),
        showDay(task.den),
        task.kl || '',
        template?.dvt ?? '',
        TASK_STATUSES[status].n,
        done ? showDay(done.ngay) : '',
        done?.kl || '',
        minutes ? `${showDay(minutes.ngay)} · ${minutes.createdByName}` : '',
        [done?.ghiChu, task.hoan && `Hoãn: ${task.hoan.lyDo}`].filter(Boolean).join('; '),
      ]
    }),
  })
}
