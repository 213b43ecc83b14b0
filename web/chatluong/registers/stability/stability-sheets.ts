// The control sheets, each of a device with a control sample, and a new one.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { typedNumber } from '#components/fields/number-field'
import { showToast } from '#components/toast'
import type { ControlReading, ControlSample, ControlSheet } from '#records/laboratory-registers'
import {
  controlCode,
  controlEnded,
  controlFollowed,
  controlLimits,
  controlOutdated,
  controlRefusal,
  dayOf,
  type JudgedControl,
  judgedControls,
  showValue,
  snapshotOf,
  displayStep,
  warningCounts,
} from '#chatluong/registers/stability/core/stability-rules'
import { deviceById, deviceChoices } from '#chatluong/equipment/equipment'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { peopleNames } from '#chatluong/frame/organisation'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { readingSheets, type Warning } from '#chatluong/register-frame/reading-sheets'
import { tellError, isRefused } from '#chatluong/register-frame/register-readings'
import { daysBetween, showDay, today } from '#utils/dates'
import { me } from '#utils/me'
import { CHART_ID, controlChart } from './stability-chart'
import { controlEntry, ruleLines } from './stability-entry'
import { controlHead, controlPeriod, nameOfChecked } from './stability-head'
import { printControlChart, printControlSheet } from './stability-print'
import { controlSamples, controlSheetBook } from './stability-store'

/**
 * Classes for the verdict in the table; they must cover each value of Conclusion's ma.
 */
const looks = { '': 'k-st', dat: 'k-st ok', canhbao: 'k-st warn', khongdat: 'k-st bad' }

/**
 * A count of zero gives no badge. One reading can count twice: with mean 50 and S 2, five readings
 * of 60 give 5 stopped and 1 run violation, since the run is complete only at the fifth. Yellow
 * runs are not counted. The name do is reserved in the language, hence the renaming.
 */
function warnings(readings: readonly JudgedControl[]): Warning[] {
  const { do: stopped, vang, chuoi } = warningCounts(readings)
  return [
    ...(stopped ? [['bad', `${stopped} ngừng dùng`] as const] : []),
    ...(vang ? [['warn', `${vang} báo bảo trì`] as const] : []),
    ...(chuoi ? [['bad', `${chuoi} vi phạm chuỗi`] as const] : []),
  ]
}

/**
 * Joins the rules, the entry, the chart and the printing into one register. The same
 * judgedControls feeds the table here, the chart and the paper, so a reading gets the same verdict
 * in all three.
 */
export const controlSheets = readingSheets<ControlReading, ControlSheet, JudgedControl>({
  book: controlSheetBook,
  kind: 'ondinh',
  noun: 'lần đo',
  texts: {
    title: '📋 Phiếu kiểm tra độ ổn định',
    add: 'Tạo phiếu',
    empty: 'Chưa có phiếu kiểm tra nào',
    deletion: 'Xóa phiếu kiểm tra',
  },
  // The arrow passes nothing on, so the dialog starts without a device.
  create: () => createControlSheet(),
  subject: ['Thiết bị', nameOfChecked],
  about: ['Chỉ tiêu', ({ ts }) => ts.chiTieuTen],
  startOf: ({ ngayBatDau }) => ngayBatDau,
  // Two ways to end: the sample's last day has passed, or a later sheet of the same device and
  // sample has taken over. The second can come well before the first.
  hasEnded: (sheet, day) => controlEnded(sheet, day) || controlFollowed(sheet, controlSheetBook.rows),
  periodOf: controlPeriod,
  progress({ dongDo }, day) {
    const done = dongDo.some(({ ngay }) => ngay === day)
    return { done, text: done ? 'đã đo' : 'chưa đo' }
  },
  warnings,
  headOf: controlHead,
  momentOf: dayOf,
  refusalOf: controlRefusal,
  judged: judgedControls,
  // The columns are made for each sheet, because the number of decimals depends on its own step.
  columns: ({ ts }) => [
    { label: 'Số đọc', show: ({ d }) => showValue(d.soDoc, ts), number: true },
    { label: 'Giá trị', show: ({ d }) => showValue(d.giaTri, ts), number: true },
    {
      label: 'Kết luận',
      // The verdict of the single reading comes first, then the run rules it completes. A dash
      // means that the sample has no limits or the value is no number.
      show: ({ kl, vp }) =>
        html`${kl.chu ? html`<span class="${looks[kl.ma]} text-wrap">${kl.chu}</span>` : '—'} ${ruleLines(vp)}`,
      wrap: true,
    },
    { label: 'Xử lý', show: ({ d }) => d.xuLy, wrap: true },
    { label: 'Người kiểm', show: ({ d }) => d.nguoiKiem },
  ],
  entry: controlEntry,
  entryTexts: { add: '📝 Nhập số liệu', save: '💾 Ghi', saved: 'Đã ghi', deletion: 'Xóa lần đo ngày' },
  charts: controlChart,
  canvases: [CHART_ID],
  paper: [1000, 460],
  print: printControlSheet,
  printCharts: printControlChart,
})

function parameters(sample: ControlSample) {
  const limits = controlLimits(sample)
  if (!limits) return html`<span class="text-danger">Mẫu này chưa có Mean và SD: phiếu sẽ không kết luận được.</span>`
  const { mean, low, high, min, max, shc, u } = limits
  const value = (number: number) => showValue(number, sample)
  // Corrections and uncertainties of 0 are falsy and drop out at the filter, so the line names
  // just those that have an effect.
  const more = [
    `Làm tròn ${typedNumber(displayStep(sample))}`,
    shc && `số hiệu chính ${typedNumber(shc)}`,
    u && `U của chuẩn ${typedNumber(u)}`,
    sample.hanDung && `HSD ${showDay(sample.hanDung)}`,
  ]
  return html`Mean ${value(mean)} ${sample.donVi} · ±SD ${value(low)} – ${value(high)} · Max–Min ${value(min)} –
    ${value(max)}<br />${more.filter(Boolean).join(' · ')}`
}

/**
 * Warns while the user still chooses; saving refuses the same case. A start on the last day itself
 * is allowed, as the comparison is strict.
 */
function period(day: string, { hanDung }: ControlSample) {
  if (!hanDung) return html`Phiếu kiểm soát từ <b>${showDay(day)}</b>`
  return html`Phiếu kiểm soát từ <b>${showDay(day)}</b> đến <b>${showDay(hanDung)}</b> — hết hạn mẫu là hết
    phiếu${
      hanDung < day
        ? html`<span class="text-danger"> — ngày bắt đầu đã quá hạn mẫu</span>`
        : ` (${daysBetween(day, hanDung)} ngày)`
    }`
}

/**
 * Opens the dialog for a new sheet, with the device filled in if the caller names one. The form
 * writes into row, and sample, devices and body read from it afresh, so a new choice of sample
 * changes the offered devices and the shown limits at once.
 */
export function createControlSheet(thietBiId = '') {
  if (isRefused()) return
  const row = { mauId: '', thietBiId, ngayBatDau: today(), nguoiLap: me.name }
  const sample = () => controlSamples.byId(row.mauId)
  /** Those that the sample is for; all when it names none, or only such as another has replaced. */
  const devices = () => {
    // One device not marked broken is enough to keep the sample's own list, broken ones included.
    // With none such, or no list at all, the full choice is offered.
    const own = deviceChoices().filter(({ value }) => sample()?.thietBiIds?.includes(value))
    return own.some(({ value }) => deviceById(value)?.status !== 'broken') ? own : deviceChoices()
  }
  // A change of sample can leave a device that is no longer offered. It is cleared, so that no
  // hidden choice gets saved. A sole device is taken at once, since its list has no blank entry to
  // choose from.
  const form = formDraft('odPhieu', row, (field) => {
    if (field !== 'mauId') return
    const offered = devices()
    if (offered.length === 1) row.thietBiId = offered[0]!.value
    else if (!offered.some(({ value }) => value === row.thietBiId)) row.thietBiId = ''
  })
  // Returns false so that a check in run can show its message and leave in one statement.
  const warn = (message: string): false => {
    showToast(message, 'warning')
    return false
  }
  openDialog({
    title: '📋 Tạo phiếu kiểm tra',
    body() {
      const chosen = sample()
      const offered = devices()
      return html`${registerFields(form, [
        {
          name: 'mauId',
          label: 'Chuẩn kiểm soát',
          required: true,
          options: [
            { value: '', label: '— chọn chuẩn —' },
            ...controlSamples.rows.map(({ id, maMau, chiTieuTen }) => ({
              value: id,
              label: [maMau, chiTieuTen].filter(Boolean).join(' — '),
            })),
          ],
          width: 'full',
        },
        {
          name: 'thietBiId',
          label: 'Thiết bị cần kiểm tra',
          required: true,
          options: offered.length === 1 ? offered : [{ value: '', label: '— chọn thiết bị —' }, ...offered],
          width: 'full',
        },
        { name: 'ngayBatDau', label: 'Thời gian bắt đầu kiểm soát', kind: 'date', required: true, width: 'half' },
        { name: 'nguoiLap', label: 'Người lập', suggest: peopleNames(), width: 'half' },
      ])}
      ${
        chosen
          ? html`<div class="border rounded p-2 mt-3">${parameters(chosen)}</div>
              ${row.ngayBatDau ? html`<p class="mt-2 mb-0">${period(row.ngayBatDau, chosen)}</p>` : nothing}`
          : nothing
      }`
    },
    save: {
      label: '💾 Tạo phiếu',
      async run(dialog) {
        // What the sheet copies now holds for all its readings.
        if (!(await controlSamples.load()))
          return tellError(new Error(`Không đọc được chuẩn kiểm soát. ${controlSamples.problem}`))
        // Looked up after the load, so that the copy is made from the rows as just read. An id
        // that is gone by now ends in the same message as no choice.
        const chosen = sample()
        const { thietBiId, ngayBatDau } = row
        if (!chosen) return warn('Chọn mẫu kiểm soát')
        if (!thietBiId) return warn('Chọn thiết bị cần kiểm tra')
        if (!ngayBatDau) return warn('Chọn thời gian bắt đầu kiểm soát')
        if (chosen.hanDung && ngayBatDau > chosen.hanDung)
          return warn(`Ngày bắt đầu đã quá hạn sử dụng của mẫu (${showDay(chosen.hanDung)})`)
        // Names and limits are copied into the sheet as they stand now; nameOfChecked and
        // controlHead prefer these stored names. A device without a code leaves the label with an
        // empty last part.
        const sheet = {
          maPhieu: controlCode(ngayBatDau, deviceById(thietBiId)?.code ?? ''),
          thietBiId,
          tenMay: deviceLabel(thietBiId),
          tenChuan: deviceLabel(chosen.tbTheoDoiId),
          ngayBatDau,
          nguoiLap: row.nguoiLap.trim(),
          ts: snapshotOf(chosen),
          dongDo: [],
        }
        // The test finds a sheet with the same device, the same sample and unchanged conditions.
        // If the sample's mean moved from 50 to 51, controlOutdated is true for the old sheet, so
        // it does not match, and the new one can follow it.
        return controlSheets.begin(
          dialog,
          sheet,
          (other) => other.thietBiId === thietBiId && other.ts.mauId === chosen.id && !controlOutdated(other, sheet.ts),
          `Máy này đang có phiếu mở với mẫu ${chosen.maMau} — mở phiếu đó ra nhập tiếp`,
        )
      },
    },
  })
}
