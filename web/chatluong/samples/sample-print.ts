// The printed sample book: one page for each production day.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import type { RowInput } from 'jspdf-autotable'
import { dateField } from '#components/fields/date-field'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import { INDICATOR_KEYS } from '#chatluong/terms/core/indicators'
import { bookLines, liquidationDates, type RangePreset, rangePresets } from '#chatluong/samples/core/sample-book'
import { loadLibrary } from '#chatluong/frame/libraries'
import { factoryFullName } from '#chatluong/frame/organisation'
import { department } from '#chatluong/frame/paper'
import { sampleList, samples } from './samples'
import { getAutoSampleQty } from '#chatluong/sampling/sampling-quantities'
import {
  formCodeLines,
  getTemplateField,
  getTemplateIndicatorColumns,
  loadFormTemplates,
  templateList,
} from '#chatluong/frame/form-templates'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { newPdf, pdfTable } from '#utils/papers/pdf'
import { settings } from '#utils/settings'
import { filteredSamples } from './sample-list'

const FORM = 'PL2'

/** What the form says of an indicator: the samples that the lot needs, or nothing. */
function cell(sample: SvrSample, flag: SvrFlag) {
  if (!sample[flag]) return ''
  const { factory, grade, materialSource, sampleDate, prepDate, batchPKN } = sample
  // The count depends on the day as well as on factory, grade and source. A sample without a
  // production day is judged by the day it was prepared.
  const count = getAutoSampleQty(factory, grade, flag, materialSource, sampleDate || prepDate, batchPKN)
  return count > 0 ? String(count) : ''
}

/**
 * Takes a function and not a list, because the samples are picked only after the reload below. A
 * list made by the caller beforehand would lack what that reload brings in.
 */
async function writeBook(of: () => readonly SvrSample[], name: string) {
  await Promise.all([loadLibrary('pdf'), sampleList.load()]) // the paper has what others have entered meanwhile
  const shown = of()
  // Must come before the first `getTemplateField` and `getTemplateIndicatorColumns`, since titles
  // and columns are taken from the templates.
  if (!templateList.fresh) await loadFormTemplates()
  const field = (key: string) => getTemplateField(FORM, key)
  const columns = getTemplateIndicatorColumns(FORM)
  // Finds the flag of each template column: a key `cb` looks for `chkCB`. A key that matches none
  // gives undefined, and its place is kept so that the cells still stand under their own headings.
  const flags = columns.map((key) => INDICATOR_KEYS.find((flag) => flag === `chk${key.toUpperCase()}`))
  // Pages go by production day, even where the samples were chosen by the day of preparation.
  // Samples without a production day share the key '' and so one page, which sorts first.
  const days = new Map<string, SvrSample[]>()
  for (const sample of shown) {
    const day = sample.sampleDate ?? ''
    days.set(day, [...(days.get(day) ?? []), sample])
  }
  const head = (key: string, more: object = {}) => ({ content: field(key), ...more })
  const both = { rowSpan: 2 }
  // Two rows of headings that have to cover the same width. With 8 indicators the upper row spans
  // 1 + 2 + 1 + 8 + 1 + 1 + 1 = 15 columns, and the lower one fills the 2 + 8 that are not spanned
  // downwards. Without indicators their shared heading is left out altogether.
  const headRows: RowInput[] = [
    [
      head('h1_factory', both),
      head('h1_lot', { colSpan: 2 }),
      head('h1_grade', both),
      ...(columns.length ? [head('h1_indicator', { colSpan: columns.length })] : []),
      head('h1_total', both),
      head('h1_preparer', both),
      head('h1_note', both),
    ],
    [head('h2_lotNM'), head('h2_lotPKN'), ...columns.map((key) => head(`h2_${key}`))],
  ]

  const pdf = await newPdf({ orientation: 'landscape' })
  const width = pdf.internal.pageSize.getWidth()
  const write = (text: string, x: number, y: number, align: 'left' | 'center' | 'right', size: number, bold = false) =>
    pdf
      .setFont('times', bold ? 'bold' : 'normal')
      .setFontSize(size)
      .text(text, x, y, { align })
  // Days are ISO text, so sorting them as text puts them in order of time. `at` is counted after
  // sorting: only from the second day on is a page added, as the first is written on the page that
  // the document starts with.
  for (const [at, [day, own]] of [...days].sort(([one], [other]) => one.localeCompare(other)).entries()) {
    if (at) pdf.addPage()
    write(settings.companyName.toUpperCase(), 12, 13, 'left', 11)
    write(department, 12, 18, 'left', 11, true)
    for (const [line, text] of formCodeLines(FORM).entries()) write(text, width - 12, 13 + line * 5, 'right', 11)
    write(field('title'), width / 2, 28, 'center', 16, true)
    // What the first sample of the day has stored wins over the dates worked out from the day,
    // because it is spread last.
    const { liquidDate6, liquidDate9 } = { ...liquidationDates(day), ...own[0] }
    const facts = [
      [field('labelProductionDate'), showDay(day)],
      [field('labelTotalLots'), String(own.length)],
      [field('labelLiquidSVR'), showDay(liquidDate6)],
      [field('labelLiquidCV'), showDay(liquidDate9)],
    ]
    // Four facts share the width between the margins: at a width of 297 each gets 273 / 4 = 68.25,
    // so they start at 12, 80.25, 148.5 and 216.75.
    for (const [place, [label, value]] of facts.entries())
      write(`${label}: ${value}`, 12 + (place * (width - 24)) / 4, 36, 'left', 12)
    // Used twice: joined to one text for `bookLines`, and as the cells of the line. A line prints
    // the marks of one sample only, so lots with other marks must not hide behind it.
    const marks = (sample: SvrSample) => flags.map((flag) => (flag ? cell(sample, flag) : ''))
    // Awaited within the loop, since all tables are drawn on one document and the next page may be
    // added only when this one is done. The last column has index indicators + 6: four columns
    // stand before the indicators, the total and the preparer after them.
    await pdfTable(pdf, {
      startY: 40,
      margin: 12,
      head: headRows,
      body: bookLines(own, (sample) => marks(sample).join()).map(({ sample, nm, pkn, count }) => [
        factoryFullName(sample.factory),
        nm,
        pkn,
        sample.grade ?? '',
        ...marks(sample),
        String(count),
        sample.preparer ?? '',
        '',
      ]),
      styles: { fontSize: 11, halign: 'center', valign: 'middle' },
      columnStyles: { 0: { halign: 'left' }, [columns.length + 6]: { cellWidth: 30 } },
    })
  }
  pdf.save(name)
}

/**
 * Both ends belong to the range, and the days are compared as ISO text. A sample without a day of
 * preparation counts as '' and falls out as soon as `from` is filled.
 */
const inRange = (from: string, to: string) =>
  samples.filter(({ deletedAt, prepDate = '' }) => !deletedAt && prepDate >= from && prepDate <= to)

/** The samples that were prepared from day to day. */
export const exportSamplesPDFByDateRange = (from: string, to: string) =>
  writeBook(() => inRange(from, to), `So-soan-mau-SVR_${from}_${to}.pdf`)

/** The samples that the list shows. */
export async function exportSamplesPDF() {
  // Evaluated twice: here to see whether there is anything to print, and again in `writeBook`
  // after the reload.
  const shown = () => filteredSamples().filter(({ deletedAt }) => !deletedAt)
  if (!shown().length) return showToast('Không có mẫu nào để in.', 'warning')
  await writeBook(shown, `So-soan-mau-SVR_${today()}.pdf`)
}

// ---- from day to day

const range = { from: '', to: '' }

/**
 * Changes the shared `range` in place, which the date fields, the preview and the export all read.
 * An unknown preset leaves it as it was.
 */
export function choosePrintRange(preset: string) {
  if (Object.hasOwn(rangePresets, preset)) Object.assign(range, rangePresets[preset as RangePreset][1](today()))
  redraw()
}

function preview() {
  const { from, to } = range
  if (!from || !to) return nothing
  if (from > to) return html`<p class="text-danger mb-0">⚠️ Từ ngày phải &lt;= đến ngày</p>`
  const found = inRange(from, to)
  if (!found.length)
    return html`<p class="text-warning-emphasis mb-0">⚠️ Không có phiếu soạn mẫu nào trong khoảng này.</p>`
  // Counts different days, not lots: 5 lots prepared on 2 days and produced on 3 are announced as
  // 3 pages, in line with the grouping in `writeBook`.
  const count = (field: 'prepDate' | 'sampleDate') => new Set(found.map((one) => one[field])).size
  return html`<p class="mb-0">
    📊 Sẽ xuất <b>${found.length} lô</b> trong <b>${count('prepDate')} ngày SM</b> (${count('sampleDate')} ngày SX, mỗi
    ngày SX = 1 trang PDF).
  </p>`
}

/**
 * Starts from the month preset each time, so a range typed earlier is not kept.
 */
export function openExportRangePDFModal() {
  choosePrintRange('month')
  const day = (id: string, label: string, field: 'from' | 'to') =>
    html`<div class="col-6">
      <label class="form-label" for=${id}>${label}</label>
      ${dateField({
        id,
        value: range[field],
        change(value) {
          range[field] = value
          redraw()
        },
      })}
    </div>`
  openDialog({
    id: 'exportRangeModal',
    title: 'In sổ soạn mẫu',
    guard: false,
    // A function, so that each redraw reads `range` anew and the preview follows the fields.
    body: () =>
      html`<div class="btn-group mb-2" role="group" aria-label="Chọn nhanh">
          ${Object.entries(rangePresets).map(([key, [label]]) => button(label, () => choosePrintRange(key)))}
        </div>
        <div class="row g-2 mb-3">
          ${day('exportFrom', 'Ngày soạn mẫu, từ', 'from')} ${day('exportTo', 'đến', 'to')}
        </div>
        <div id="exportRangePreview">${preview()}</div>`,
    save: {
      label: '📄 Xuất PDF',
      busy: 'Đang xuất…',
      async run() {
        const { from, to } = range
        const wrong = !from || !to ? 'Vui lòng chọn từ ngày - đến ngày' : from > to ? 'Từ ngày phải <= đến ngày' : ''
        if (wrong) showToast(wrong, 'warning')
        if (wrong) return false
        // Ends without a toast, because the preview in the dialog already says that the range is
        // empty.
        if (!inRange(from, to).length) return false
        await exportSamplesPDFByDateRange(from, to)
      },
    },
  })
}

publish({ openExportRangePDFModal, exportSamplesPDF, exportSamplesPDFByDateRange })
