// The year's schedule of calibrations, verifications and checks.
import { html, nothing } from 'lit-html'
import { markupOf } from '#components/print/markup'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type DeviceRecord, EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { TB_VIEC } from '#chatluong/equipment/core/control-plan'
import { cycleText, filedIn, monthsText, scheduleOf } from '#chatluong/equipment/core/schedule'
import { formCodeLines } from '#chatluong/frame/form-templates'
import { loadLibrary } from '#chatluong/frame/libraries'
import { devices } from './equipment'
import { asStoredNow } from '#chatluong/frame/lists'
import { equipment } from '#chatluong/frame/page'
import { department, formPage } from '#chatluong/frame/paper'
import { showReportPreview } from '#chatluong/frame/preview'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { followCurrent, showDay, today, yearsBack, thisYear } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'

/**
 * The year that the page, the titles and both exports work on. choose() is the only place that
 * changes it later, and a running load compares it with the year it asked for.
 */
let year = thisYear()
const follow = followCurrent(thisYear)
/**
 * Set from the records of the shown year and emptied by choose(), so that ticks of one year do not
 * stand under another.
 */
let filed: ReadonlySet<string> = new Set()
let unread = false

/**
 * When follow() answers a year other than the shown one, choose() switches to it and loads.
 * Otherwise only the records are read again.
 */
export function open() {
  const now = follow(year)
  return now === year ? loadScheduleList() : choose(now)
}

async function loadScheduleList() {
  // Kept before the wait, because choose() can change the year meanwhile. If 2025 was asked for
  // and 2026 is picked, the late answer for 2025 is dropped without a redraw, and the load for
  // 2026 brings its own.
  const asked = year
  try {
    // The bounds are compared as text, which follows the calendar for days written YYYY-MM-DD.
    // Both ends count: 2026-01-01 and 2026-12-31 belong to 2026.
    const inYear = [where('ngay', '>=', `${asked}-01-01`), where('ngay', '<=', `${asked}-12-31`)]
    // This read does not fall back to the local cache: offline it rejects, and the catch below
    // raises the warning.
    const { docs } = await getDocsFromServer(query(collection(db, EQUIPMENT_RECORDS), ...inYear))
    if (asked !== year) return
    filed = filedIn(
      docs.map((one) => one.data() as DeviceRecord),
      asked,
    )
    unread = false
  } catch (error) {
    console.warn('[lịch thiết bị]', (error as Error).message)
    // The failure of a year that has been left must not put the warning over the year now shown.
    if (asked === year) unread = true
  }
  redraw()
}

/**
 * The rows come from the equipment in memory, so the new year is drawn at once without ticks; the
 * load draws again when the records are there.
 */
function choose(next: number) {
  year = next
  filed = new Set()
  redraw()
  void loadScheduleList()
}

const title = () => `LỊCH HIỆU CHUẨN, KIỂM ĐỊNH VÀ KIỂM TRA NĂM ${year}`
/**
 * Worked out at each call, so a caller that first awaits fresh devices gets rows made from them.
 */
const rows = () => scheduleOf(equipment, year)

export function view() {
  const years = yearsBack()
  const all = rows()
  return html`<div class="k-bar align-items-center mb-2">
      <label for="scheduleYearSelect">Năm</label>
      <select
        class="form-select w-auto"
        id="scheduleYearSelect"
        @change=${({ target }: Event) => choose(+(target as HTMLSelectElement).value)}
      >
        ${choices(years, String(year))}
      </select>
      <div class="d-flex gap-2 k-push">
        ${busyButton('📊 Xuất Excel', exportScheduleListExcel, { look: 'btn btn-outline-secondary' })}
        ${busyButton('🖨 In lịch', exportScheduleListPDF, { look: 'btn btn-outline-secondary' })}
      </div>
    </div>
    ${unread ? html`<div class="alert alert-warning py-2">Chưa đọc được hồ sơ thiết bị: lịch không có dấu ✓.</div>` : nothing}
    ${
      all.length
        ? html`<div class="card k-scroll">${table('table table-hover k-table mb-0')}</div>
            ${footnote()}`
        : empty(`Năm ${year} chưa có việc nào trong kế hoạch kiểm soát`)
    }`
}

/**
 * Serves the page and, without a look, the printed form. Each job takes two columns under one
 * heading, so every row must give two cells for each entry of TB_VIEC, in the same order.
 */
function table(look = '') {
  // Counts devices, not parts, and starts anew at each drawing: a device, its two parts and
  // another device read 1, blank, blank, 2.
  let number = 0
  return html`<table class=${look}>
    <thead>
      <tr>
        <th rowspan="2">Stt</th>
        <th rowspan="2">Tên thiết bị</th>
        <th rowspan="2">Số hiệu</th>
        ${TB_VIEC.map(({ tat, ten }) => html`<th colspan="2" title=${ten} class="text-center">${tat}</th>`)}
        <th rowspan="2">Nơi sử dụng</th>
      </tr>
      <tr>
        ${TB_VIEC.map(
          () =>
            html`<th class="c">Tháng</th>
              <th class="c">Chu kỳ</th>`,
        )}
      </tr>
    </thead>
    <tbody>
      ${rows().map(
        (row) =>
          html`<tr>
            <td class="c">${row.part ? '' : ++number}</td>
            <td style=${row.part ? 'padding-left:1.5em' : ''}>${row.part ? '- ' : ''}${row.device.name}</td>
            <td class="c">${row.device.code}</td>
            ${TB_VIEC.map(
              ({ ma }) =>
                html`<td class="c">${monthsText(row, ma, filed)}</td>
                  <td class="c">${cycleText(row, ma)}</td>`,
            )}
            <td>${row.device.location}</td>
          </tr>`,
      )}
    </tbody>
  </table>`
}

const footnote = () =>
  html`<p class="small mt-2 mb-0">
    <i
      >${TB_VIEC.map(({ tat, ten }) => `${tat} = ${ten.toLowerCase()}`).join(' · ')}. Cột Tháng là các tháng đến hạn
      trong năm ${year}; tháng có dấu ✓ là đã có hồ sơ.</i
    >
  </p>`

async function exportScheduleListPDF() {
  // Both must end before rows() and the ticks are read. A failed read of the records is caught
  // inside loadScheduleList(), so it does not stop the print, whereas a rejection of asStoredNow()
  // does.
  await Promise.all([asStoredNow(devices), loadScheduleList()])
  if (!rows().length) return showToast('Không có dữ liệu', 'warning')
  showReportPreview(
    formPage({
      title: `Lịch hiệu chuẩn ${year}`,
      code: 'TB-LICH',
      heading: title(),
      line: [`Bộ phận: ${department}`, `Ngày in: ${showDay(today())}`],
      body: markupOf(html`${table()} ${footnote()}`),
      wide: true,
      signs: ['NGƯỜI LẬP', 'PHÊ DUYỆT'],
    }),
  )
}

async function exportScheduleListExcel() {
  await loadLibrary('excel')
  await asStoredNow(devices)
  // Taken only after the devices are refreshed. The cells below are made without the filed set, so
  // the records are not read first.
  const all = rows()
  if (!all.length) return showToast('Không có dữ liệu', 'warning')
  // Two columns for each job, held together by the same group name. Their order must match the
  // cells built for each row: two jobs would make 3 + 4 + 1 = 8 columns and as many cells.
  const works = TB_VIEC.flatMap(({ ten }): ReportColumn[] => [
    { ten: 'Tháng', nhom: ten.toUpperCase(), rong: 9, kieu: 'chu', xuong: true },
    { ten: 'Chu kỳ', nhom: ten.toUpperCase(), rong: 7, kieu: 'ma' },
  ])
  await BaoCaoExcel.xuat({
    tenTep: `Lich-hieu-chuan-${year}.xlsx`,
    sheet: `Lich HC ${year}`,
    huong: 'ngang',
    maBM: formCodeLines('TB-LICH', 'Phụ lục 3'),
    tieuDe: title(),
    cot: [
      { ten: 'STT', rong: 4.5, kieu: 'stt' },
      { ten: 'Tên thiết bị', rong: 22, kieu: 'chu', xuong: true },
      { ten: 'Số hiệu', rong: 12, kieu: 'ma', xuong: true },
      ...works,
      { ten: 'Nơi sử dụng', rong: 12, kieu: 'chu', xuong: true },
    ],
    dong: all.map((row, at) => [
      at + 1,
      row.device.name,
      row.device.code,
      ...TB_VIEC.flatMap(({ ma }) => [monthsText(row, ma), cycleText(row, ma)]),
      row.device.location,
    ]),
  })
}

// A change in the records reads the shown year again, and the old ticks stay until the answer
// comes.
onChanged('deviceRecords', loadScheduleList)

publish({ loadScheduleList })
