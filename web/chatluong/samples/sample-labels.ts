// Labels that stick on devices and on retained samples.
import { html, nothing } from 'lit-html'
import { showToast } from '#components/toast'
import type { SvrSample } from '#records/laboratory-samples'
import { addMonths, showDay } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import type {} from '#utils/modules'
import { getFormTemplateCode } from '#chatluong/frame/form-templates'
import { factoryFullName } from '#chatluong/frame/organisation'
import { showReportPreview } from '#chatluong/frame/preview'
import { markupOf } from '#components/print/markup'
import { latexSampleList, sampleList } from './samples'

/**
 * The title is escaped here because it goes into a plain string. The style goes in as it stands,
 * so it has to be a constant of the code and not something typed.
 */
const page = (title: string, style: string, body: unknown) =>
  showReportPreview(
    `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>
* { box-sizing: border-box } body { margin: 0; font-family: "Times New Roman", "Liberation Serif", serif; color: #000 }
@media screen { body { padding: 8mm } }
${style}</style></head><body>${markupOf(body)}</body></html>`,
  )

/** "07/03/2025" for a stored day; what people typed otherwise stays. */
const dayOn = (text: string) => (/^\d{4}-\d{2}-\d{2}$/.test(text) ? showDay(text) : text)

// ---- devices

const deviceLook = `@page { size: 100mm 70mm; margin: 3mm }
.l { width: 94mm; height: 64mm; margin: 0 auto; padding: 2mm 4mm; border: 2px solid #000; font-size: 10pt }
.l .a { font-size: 8pt; text-align: right } .l h1 { margin: 1mm 0 2mm; font-size: 12pt; text-align: center }
.l div.r { display: flex; margin-bottom: 1.5mm } .l div.r b { flex: none; width: 36mm }
.l .v { width: 50%; margin: 2mm auto 0; padding: 1mm; font-size: 13pt; font-weight: bold; text-align: center; border: 1px solid #000 }`

export interface DeviceLabel {
  /**
   * Stands both as the title of the printed document and as the heading on the label.
   */
  title: string
  /** Appendix and procedure. */
  code: readonly [string, string]
  /**
   * Name and value, printed in this order; the colon after the name is added in printing.
   */
  rows: readonly (readonly [string, string])[]
  /**
   * Left out or empty, the label gets no verdict box.
   */
  verdict?: string
}

export const printDeviceLabel = ({ title, code, rows, verdict }: DeviceLabel) =>
  page(
    title,
    deviceLook,
    html`<div class="l">
      <div class="a">${code[0]} &emsp;&emsp; ${code[1]}</div>
      <h1>${title}</h1>
      ${rows.map(([name, value]) => html`<div class="r"><b>${name}:</b><span>${value}</span></div>`)}
      ${verdict ? html`<div class="v">${verdict}</div>` : nothing}
    </div>`,
  )

export interface CheckLabel {
  name: string
  number: string
  checker: string
  /**
   * A day stored as year-month-day is printed in the usual form, any other text as it was typed.
   */
  day: string
  /**
   * Just 'dat' counts as passed. Every other value, an empty one too, prints KHÔNG ĐẠT.
   */
  result: string
}

/**
 * The name is the one field that must be filled in; the others may be blank and then leave their
 * line empty.
 */
export function printNhanKTNoiBo({ name, number, checker, day, result }: CheckLabel) {
  if (!name.trim()) return showToast('Vui lòng nhập tên thiết bị', 'error')
  printDeviceLabel({
    title: 'NHÃN KIỂM TRA NỘI BỘ',
    code: ['Phụ lục 5', 'TT-QLCL-03/11'],
    rows: [
      ['Tên thiết bị', name],
      ['Số hiệu', number],
      ['Người kiểm tra', checker],
      ['Ngày kiểm tra', dayOn(day)],
    ],
    verdict: result === 'dat' ? 'ĐẠT' : 'KHÔNG ĐẠT',
  })
}

// ---- retained samples

type Retained = Partial<Omit<SvrSample, 'type'>> & { id: string }

/** Viscosity-controlled grades are kept for nine months, others for six. */
export function disposalDay({ grade = '', sampleDate, liquidDate6, liquidDate9 }: Omit<Retained, 'id'>) {
  // Found anywhere in the grade and in either case, so "SVR CV60" and "svr cv60" both get nine
  // months, while "SVR 10" gets six.
  const constant = grade.toUpperCase().includes('CV')
  // The stored day of the other term is not looked at: a CV lot with just liquidDate6 gets its day
  // worked out from the sample date.
  const stored = constant ? liquidDate9 : liquidDate6
  // A stored day goes before a calculated one. For a sample of 2025-01-10 without a stored day
  // this gives 10 October for a CV grade and 10 July for others; without a sample date either, it
  // is empty.
  return stored || (sampleDate ? addMonths(sampleDate, constant ? 9 : 6) : '')
}

/**
 * The measures depend on each other: A4 less its side margins is 190mm, which is two labels of
 * 92mm and a gap of 6mm. Of the 281mm left in height, five rows take 5 × 44 + 4 × 4 = 236mm, and a
 * sixth would need 284mm, so a page holds ten labels.
 */
const sampleLook = `@page { size: A4; margin: 8mm 10mm }
main { display: grid; grid-template-columns: 1fr 1fr; gap: 4mm 6mm; width: 190mm; margin: 0 auto }
.l { position: relative; width: 92mm; height: 44mm; padding: 2.5mm 4mm 2mm; border: 1.5pt solid #222; break-inside: avoid }
.l .a { position: absolute; top: 1.5mm; right: 2mm; font-size: 7pt; line-height: 1.1; text-align: right; color: #666 }
.l h1 { margin: 0 0 1.5mm; font-size: 11pt; text-align: center }
.l div.r { display: flex; font-size: 8.5pt; line-height: 1.35 } .l div.r span { width: 38% }
.l div.r b { flex: 1; font-weight: 600; border-bottom: 1px dotted #888 }`

/** Of one sample, or of those that a list shows. */
export function printNhanMauLuu(kind: string, id?: string, shown?: readonly Retained[]) {
  // Any kind other than 'SVR' is printed from the latex book.
  const svr = kind === 'SVR'
  const book = svr ? sampleList : latexSampleList
  const all = book.rows as readonly Retained[]
  // An empty book that is not fresh may just not have arrived, so people are asked to wait. An
  // empty book that is fresh goes on to the message that there is nothing to print.
  if (!all.length && !book.fresh) return showToast('Sổ soạn mẫu chưa tải xong. Hãy thử lại sau ít giây.', 'warning')
  // An id goes before the shown list and finds a deleted sample too. Deleted samples are left out
  // when several are printed, whether the list was handed over or is the whole book.
  const rows = id ? all.filter((one) => one.id === id) : (shown ?? all).filter(({ deletedAt }) => !deletedAt)
  if (!rows.length)
    return id ? showToast('Không tìm thấy mẫu', 'error') : showToast('Không có lô nào để in nhãn', 'warning')
  const title = `NHÃN MẪU LƯU ${svr ? 'SVR' : 'LATEX'}`
  const code = getFormTemplateCode(svr ? 'PL2' : 'PL9') // of the book in which the sample stands
  const label = (one: Retained) => {
    // The order here is the order on the label. Latex keeps the line for the disposal day but
    // leaves it blank, because the terms of six and nine months are applied to SVR alone.
    const lines: [string, unknown][] = [
      ['Nhà máy', factoryFullName(one.factory)],
      [`Hạng cao su ${svr ? 'SVR' : 'latex'}`, one.grade],
      ['Số lô NM', `${one.batchNM ?? ''}${one.materialSuffix ?? ''}`],
      ['Số lô PKN', one.batchPKN],
      ['Ngày SX', showDay(one.sampleDate)],
      ['Ngày TL', svr ? showDay(disposalDay(one)) : ''],
    ]
    return html`<div class="l">
      <div class="a">${svr ? 'Phụ lục 3' : 'Phụ lục 8'}<br />${code}</div>
      <h1>${title}</h1>
      ${lines.map(([name, value]) => html`<div class="r"><span>${name}</span><b>${value}</b></div>`)}
    </div>`
  }
  page(title, sampleLook, html`<main>${rows.map(label)}</main>`)
}
