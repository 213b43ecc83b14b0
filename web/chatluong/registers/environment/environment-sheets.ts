// The monitoring sheets, each with what was read in one room while its instrument was calibrated, and a new one for an area.
import { html, nothing } from 'lit-html'
import { askOnce, openDialog } from '#components/dialog'
import { hasBeenRead } from '#components/tables/server-list'
import { showToast } from '#components/toast'
import { type EnvArea, type EnvReading, type EnvSheet, ENV_SHEETS_FIELDS } from '#records/laboratory-registers'
import {
  copyOfArea,
  correctionsOf,
  dueBy,
  effectiveRange,
  showReading,
  hasEnded,
  isFollowed,
  isOutdated,
  type JudgedReading,
  judgedReadings,
  momentOf,
  MT_BUOI,
  prescribedRange,
  refusalOf,
  sheetCode,
  shortDays,
  firstDayOf,
  watcherOf,
} from '#chatluong/registers/environment/core/environment-rules'
import { deviceById, devices } from '#chatluong/equipment/equipment'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { peopleNames } from '#chatluong/frame/organisation'
import type { Stored } from '#chatluong/register-frame/register-book'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { readingSheets, type Warning } from '#chatluong/register-frame/reading-sheets'
import { tellError, isRefused } from '#chatluong/register-frame/register-readings'
import { showDay, today } from '#utils/dates'
import { canvases, trends } from './environment-charts'
import { readingEntry } from './environment-entry'
import { headOf, periodOf, valueColumns } from './environment-head'
import { printCharts, printSheet } from './environment-print'
import { areas, environmentSheets } from './environment-store'

function warnings(readings: readonly JudgedReading[]): Warning[] {
  // Counts readings, not reasons: one that is out for both temperature and humidity adds 1.
  const outside = readings.filter(({ vp }) => vp.length).length
  return outside ? [['bad', `${outside} lần ngoài ngưỡng`]] : []
}

/**
 * Whether the day's work is done. With two readings a day prescribed and one made, it tells "1/2
 * lần" and not done; without a prescribed frequency, a single reading is enough.
 */
function progress({ dongDo, ts }: EnvSheet, day: string) {
  const count = dongDo.filter(({ ngay }) => ngay === day).length
  return { done: count >= (ts.soLanNgay || 1), text: ts.soLanNgay ? `${count}/${ts.soLanNgay} lần` : `${count} lần` }
}

/**
 * Sets the sheet against the due date that the equipment list gives now, not only the one copied
 * at its creation. The end, the period and the refusal below all go through this, so that they
 * agree with one another.
 */
const asDue = (sheet: EnvSheet) => dueBy(sheet, deviceById(sheet.ts.thietBiId)?.nextCalibDate)

function notes(sheet: EnvSheet) {
  // The summary quotes the required count of the first short day, which exists because the list is
  // not empty. Each day in the details shows its own, such as (1/2).
  const missing = shortDays(sheet)
  return missing.length
    ? html`<details class="mt-3">
        <summary>
          <span class="k-st warn">${missing.length} ngày ghi thiếu</span> so với ${missing[0]!.can} lần/ngày
        </summary>
        <p class="mb-0 mt-1">${missing.map(({ ngay, co, can }) => `${showDay(ngay)} (${co}/${can})`).join(', ')}</p>
      </details>`
    : nothing
}

/**
 * Joins the parts of this register to the shared frame for reading sheets. The three types are the
 * raw reading, the sheet that holds it and the reading with its verdict; judged leads from the
 * second to the third, and the columns and warnings work on that.
 */
export const envSheets = readingSheets<EnvReading, EnvSheet, JudgedReading>({
  book: environmentSheets,
  kind: 'moitruong',
  noun: 'lần ghi',
  texts: {
    title: '📋 Phiếu theo dõi nhiệt độ, độ ẩm',
    add: 'Tạo phiếu theo dõi',
    empty: 'Chưa có phiếu theo dõi nào',
    deletion: 'Xóa phiếu theo dõi',
  },
  // Wrapped so that no argument from the caller can be taken for the id of an area.
  create: () => createSheet(),
  subject: ['Khu vực', ({ ts }) => ts.tenKhuVuc],
  startOf: firstDayOf,
  // Either is enough to end a sheet: its due date has passed, or another sheet follows it. The
  // second needs the whole list, read anew at each call.
  hasEnded: (sheet, day) => hasEnded(asDue(sheet), day) || isFollowed(sheet, environmentSheets.rows),
  periodOf: (sheet) => periodOf(asDue(sheet)),
  progress,
  warnings,
  headOf,
  momentOf,
  refusalOf: (sheet, reading) => refusalOf(asDue(sheet), reading),
  judged: judgedReadings,
  // A slot that is not in the table shows its stored value in place of a blank.
  slotOf: ({ buoi }) => MT_BUOI[buoi] ?? buoi,
  columns: (sheet) => [
    ...valueColumns(sheet).map(({ label, show }) => ({
      label,
      // Unwraps the judged reading, as valueColumns expects the bare one.
      show: ({ d }: JudgedReading) => show(d),
      number: true,
    })),
    {
      label: 'Đánh giá',
      show: ({ vp }) =>
        vp.length ? html`<span class="text-danger">✕ ${vp.join(' · ')}</span>` : html`<span class="k-st ok">Đạt</span>`,
      wrap: true,
    },
    { label: 'Xử lý', show: ({ d }) => d.xuLy, wrap: true },
    { label: 'Người ghi', show: ({ d }) => d.nguoiGhi },
  ],
  notes,
  entry: readingEntry,
  entryTexts: {
    add: '📝 Ghi nhận',
    save: '💾 Ghi nhận',
    saved: 'Đã ghi nhận',
    deletion: 'Xóa ghi nhận ngày',
  },
  charts: trends,
  canvases,
  paper: [720, 330],
  print: printSheet,
  printCharts,
})

const bold = (text: unknown) => html`<b>${text}</b>`
const known = (value: unknown) => bold(showReading(value))

/** What the sheet will copy from the area. */
function preview(area: Stored<EnvArea>) {
  // Reads the area and the instrument as they are now, so it follows the choice in the dialog. run
  // loads both again before copying, so the sheet may get newer values than were shown here.
  const due = deviceById(area.thietBiId)?.nextCalibDate
  const set = correctionsOf(area)
  return html`<div class="border rounded p-2">
    <div>Quy định ${bold(prescribedRange(area) || 'chưa đặt ngưỡng')}</div>
    <div>Hiệu dụng sau khi thu hẹp theo U: ${bold(effectiveRange(area))}</div>
    <div>
      Thiết bị đo: ${bold(deviceLabel(area.thietBiId) || 'chưa chọn')}${due ? ` (hiệu lực ${showDay(due)})` : nothing} ·
      SHC ${known(set.shcNhiet)} / ${known(set.shcAm)} · U ${known(set.uNhiet)} / ${known(set.uAm)}
    </div>
    ${area.soLanNgay ? html`<div>Tần suất bắt buộc: ${bold(`${area.soLanNgay} lần/ngày`)}</div>` : nothing}
  </div>`
}

/**
 * Warns while the date is being chosen; run refuses under the same condition. The due day itself
 * is still a valid start, as only a later one is marked.
 */
function period(day: string, due: string | undefined) {
  const end = due && ` đến ${showDay(due)}`
  return html`<p class="mt-3 mb-0">
    Phiếu theo dõi <b>từ ${showDay(day)}${end}</b>${
      due ? ' — hết hiệu lực hiệu chuẩn của nhiệt ẩm kế là hết phiếu' : ' — chưa biết hạn hiệu chuẩn của nhiệt ẩm kế'
    }
    ${due && day > due ? html`<b class="text-danger">— ngày bắt đầu đã quá hạn hiệu chuẩn</b>` : nothing}
  </p>`
}

/** For the area that is named, or any other. */
export function createSheet(khuVucId?: string) {
  if (isRefused()) return
  // Areas that are no longer watched get no new sheets, though their old ones remain.
  const offered = areas.rows.filter(({ ngungTheoDoi }) => !ngungTheoDoi)
  // An empty list has two causes with different advice: no area in use has been declared, or the
  // areas have not been read yet.
  if (!offered.length)
    return showToast(
      hasBeenRead(areas) ? 'Khai khu vực theo dõi trước' : 'Chưa đọc được khu vực theo dõi. Hãy thử lại sau ít giây.',
      'warning',
    )
  // The named area may be stopped or gone, and then the first one offered is taken. That one
  // exists because an empty list has already returned.
  const first = offered.find(({ id }) => id === khuVucId) ?? offered[0]!
  const row = { khuVucId: first.id, ngayBatDau: today(), nguoiTheoDoi: watcherOf(first) }
  // Functions and not values, as is due below: the choice changes while the dialog is open and run
  // reloads both stores, so each use must look up the present record.
  const area = () => areas.byId(row.khuVucId)
  const due = () => deviceById(area()?.thietBiId)?.nextCalibDate
  const form = formDraft(
    'mtPhieu',
    row,
    (field) => {
      // Another area brings its own watcher, replacing even a name typed by hand. The name can be
      // changed again afterwards.
      if (field === 'khuVucId') row.nguoiTheoDoi = watcherOf(area())
    },
    ENV_SHEETS_FIELDS,
  )
  const people = peopleNames()
  // Shows the message and returns false, so that a check in run can warn and stop in one
  // statement.
  const warn = (message: string): false => {
    showToast(message, 'warning')
    return false
  }
  openDialog({
    title: '📋 Tạo phiếu theo dõi',
    body: () =>
      html`${registerFields(form, [
          {
            name: 'khuVucId',
            label: 'Khu vực',
            required: true,
            options: offered.map(({ id, ten }) => ({ value: id, label: ten })),
            width: 'full',
          },
        ])}
        <div class="my-3">${area() && preview(area()!)}</div>
        ${registerFields(form, [
          {
            name: 'ngayBatDau',
            label: 'Thời gian bắt đầu theo dõi',
            kind: 'date',
            required: true,
            width: 'full',
          },
          { name: 'nguoiTheoDoi', label: 'Người theo dõi', suggest: people, width: 'full' },
        ])}
        ${area() && row.ngayBatDau ? period(row.ngayBatDau, due()) : nothing}`,
    save: {
      label: '💾 Tạo phiếu',
      // Loads, checks, asks and only then begins the sheet. The order matters: the checks must see
      // the freshly loaded records, because those are what gets copied.
      async run(dialog) {
        // What the sheet copies now holds for all its readings.
        const read = await Promise.all([areas.load(), devices.load()])
        // If either load fails no sheet is made, since outdated corrections would stay with its
        // readings.
        if (read.includes(false))
          return tellError(new Error('Không đọc được khu vực và thiết bị. Kiểm tra mạng rồi thử lại.'))
        // Looked up after the loading, which may have removed the area; the check below then asks
        // for another choice.
        const chosen = area()
        const { ngayBatDau } = row
        if (!chosen) return warn('Chọn khu vực')
        if (!ngayBatDau) return warn('Chọn thời gian bắt đầu theo dõi')
        const last = due()
        // The last valid day may still begin a sheet: with a due date of 31 May, a start on 31 May
        // passes and 1 June is refused. Without a known due date nothing is refused.
        if (last && ngayBatDau > last)
          return warn(`Ngày bắt đầu đã quá hạn hiệu chuẩn của nhiệt ẩm kế (${showDay(last)})`)
        const calibrated = deviceById(chosen.thietBiId)?.calibDate ?? ''
        const early = `Nhiệt ẩm kế này hiệu chuẩn ngày ${showDay(calibrated)}: phiếu từ ${showDay(ngayBatDau)} lấy số hiệu chính của lần đó cho cả những ngày trước.`
        // A start before the calibration is allowed once confirmed. With a calibration on 10 June
        // and a start on 1 June, the corrections found on the 10th would also be applied to the
        // nine days before it.
        if (ngayBatDau < calibrated && !(await askOnce([early], row))) return false
        // Limits, corrections and due date go into ts, which the head, the charts and the entry
        // read in place of the area. The name of the instrument is stored too, so the head can
        // still tell it after the device has left the list.
        const sheet = {
          maPhieu: sheetCode(ngayBatDau, chosen.ten),
          ngayBatDau,
          tenMay: deviceLabel(chosen.thietBiId),
          ts: copyOfArea(chosen, last ?? '', row.nguoiTheoDoi),
          dongDo: [],
        }
        // The test picks out the sheets that stand in the way: those of the same area whose copied
        // conditions are not outdated against the new ones. When the area's conditions have
        // changed, its earlier sheet does not match.
        return envSheets.begin(
          dialog,
          sheet,
          (other) => other.ts.khuVucId === chosen.id && !isOutdated(other, sheet.ts),
          'Khu vực này đang có phiếu mở — mở phiếu đó ra ghi tiếp',
        )
      },
    },
  })
}
