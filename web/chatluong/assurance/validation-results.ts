// What the raw results of an indicator give: the figures of each grade with their verdicts, and how they were reckoned.
import { html, nothing } from 'lit-html'
import { typedNumber } from '#components/fields/number-field'
import type { Precision, ResultVerdict } from '#chatluong/assurance/core/mv-calc'
import type { ExperimentResult } from '#chatluong/assurance/core/validation-experiment'

/**
 * The keys index the limits typed in the calculator as well as the figures and their verdicts. The
 * order must match the headings in precisionResults, which are written out separately.
 */
export const precisionLimits = [
  ['r', 'r'],
  ['rPct', 'r %'],
  ['R', 'R'],
  ['RPct', 'R %'],
] as const

/**
 * Rounds to significant digits, not decimals, and the unary plus turns the text back into a number
 * without padding or exponent: 0.0123456 gives 0.01235, 12.5 stays 12.5 and 12345.6 gives 12350.
 * Infinity and NaN show as a dash.
 */
const figure = (value: number, digits = 4) => (Number.isFinite(value) ? typedNumber(+value.toPrecision(digits)) : '—')
/**
 * Typed by the verdict, so a new verdict does not compile until it has a look here. The empty look
 * of the dash makes verdict() return bare text without a badge.
 */
const looks: Record<ResultVerdict, string> = {
  Đạt: 'k-st ok',
  '*': 'k-st warn',
  'số lạc': 'k-st bad',
  'Không đạt': 'k-st bad',
  '—': '',
}
const verdict = (text: ResultVerdict) => (looks[text] ? html`<span class=${looks[text]}>${text}</span>` : text)

type Grade = ExperimentResult['kq'][number]
/**
 * No uncertainty and one that ended in an error come to the same here: undefined, which the tables
 * show as a dash.
 */
const uncertaintyOf = ({ u }: Grade) => (u && u.loi === undefined ? u : undefined)

/**
 * The count of left-out cells is the full one, though just the first eight are listed: with 12 the
 * line says 12, shows eight and ends in an ellipsis. The calculator scrolls to the table by its id
 * mvcKQ, so the two must keep the same name.
 */
export function precisionResults({ kq, knv, leftOut }: ExperimentResult) {
  return html`<p class="mt-3 mb-2">${knv.length} kiểm nghiệm viên: ${knv.join(', ')}</p>
    ${
      leftOut.length
        ? html`<div class="alert alert-warning py-2" role="status">
            ${leftOut.length} ô không được tính (không phải số, nằm ở cột tên hoặc ngoài các cột cấp hạng):
            ${leftOut
              .slice(0, 8)
              .map((cell) => (typeof cell === 'number' ? typedNumber(cell) : cell))
              .join(' · ')}${leftOut.length > 8 ? ' …' : ''}
          </div>`
        : nothing
    }
    <div class="k-scroll" id="mvcKQ">
      <table class="table table-sm k-table mb-0">
        <thead>
          <tr>
            ${['Cấp hạng', 'Trung bình', 'Grubbs', 'Cochran', 'r', 'r %', 'R', 'R %', 'U', 'Chệch %'].map(
              (label, at) => html`<th class=${at ? 'k-num' : ''}>${label}</th>`,
            )}
          </tr>
        </thead>
        <tbody>
          ${kq.map(summary)}
        </tbody>
      </table>
    </div>
    <details class="mt-2">
      <summary>Bảng tính chi tiết</summary>
      <div class="k-scroll">${details(kq, knv)}</div>
    </details>`
}

function summary(grade: Grade) {
  const { hang, dc } = grade
  // The message spans the nine columns after the grade, so colspan has to follow the number of
  // headings. Returning here also tells the compiler that the figures read below exist.
  if (dc.loi !== undefined)
    return html`<tr>
      <td>${hang}</td>
      <td colspan="9" class="text-danger">${dc.loi}</td>
    </tr>`
  // Precision can be reckoned where the uncertainty is not, so U and the bias fall back to dashes
  // on their own. The bias in per cent can be null even when U is there.
  const u = uncertaintyOf(grade)
  return html`<tr>
    <td>${hang}</td>
    <td class="k-num">${figure(dc.m)}</td>
    <td class="k-num">${verdict(dc.grubbs.danhGia)}</td>
    <td class="k-num">${verdict(dc.cochran.danhGia)}</td>
    ${precisionLimits.map(
      ([key]) =>
        html`<td class="k-num">${figure(dc[key])} ${dc.danhGia[key] === '—' ? nothing : verdict(dc.danhGia[key])}</td>`,
    )}
    <td class="k-num">${u ? figure(u.U) : '—'}</td>
    <td class="k-num">${u && u.biasPct !== null ? figure(u.biasPct) : '—'}</td>
  </tr>`
}

/**
 * Adds the remark and leaves the number as it came; setting a negative value to zero is not done
 * here.
 */
const zeroed = (text: string, wasNegative: boolean) => (wasNegative ? `${text} (âm, lấy 0)` : text)

/** In the order of the procedure, so that a page of the workbook can be held against it. */
const lines: readonly (readonly [label: string, show: (precision: Precision) => string])[] = [
  ['Grubbs: Gp (trung bình lớn nhất)', ({ grubbs }) => figure(grubbs.Gp)],
  ['Grubbs: G1 (trung bình nhỏ nhất)', ({ grubbs }) => figure(grubbs.Gp1)],
  ['Grubbs: tra bảng 5 % · 1 %', ({ grubbs }) => `${figure(grubbs.tra5)} · ${figure(grubbs.tra1)}`],
  ['Cochran: C', ({ cochran }) => figure(cochran.C)],
  ['Cochran: tra bảng 5 % · 1 %', ({ cochran }) => `${figure(cochran.tra)} · ${figure(cochran.tra1)}`],
  ...(['T1', 'T2', 'T3', 'T4', 'T5'] as const).map((key) => [key, ({ T }: Precision) => figure(T[key], 7)] as const),
  ['Phương sai lặp lại s²r', ({ s2r }) => figure(s2r)],
  ['Phương sai giữa các KNV s²L', ({ s2L, s2Lam }) => zeroed(figure(s2L), s2Lam)],
  ['Phương sai tái lập s²R', ({ s2R }) => figure(s2R)],
  ['sr', ({ sr }) => figure(sr)],
  ['sR', ({ sR }) => figure(sR)],
]

function details(grades: readonly Grade[], names: readonly string[]) {
  // Each row passes over the same grades as the header, so a row without a value must still return
  // a dash or the columns would shift.
  const line = (label: string, show: (grade: Grade) => string) =>
    html`<tr>
      <td>${label}</td>
      ${grades.map((grade) => html`<td class="k-num">${show(grade)}</td>`)}
    </tr>`
  // Lets the rows on uncertainty read its fields directly, as the callback runs just for grades
  // that have one.
  const ofUncertainty = (label: string, show: (u: NonNullable<ReturnType<typeof uncertaintyOf>>) => string) =>
    line(label, (grade) => {
      const u = uncertaintyOf(grade)
      return u ? show(u) : '—'
    })
  // Analysts are matched by position: the name at index 2 goes with analyst[2] of each grade, so
  // both lists must keep the same order. A grade without an entry there shows a dash, as does one
  // whose precision failed in the rows of the procedure.
  return html`<table class="table table-sm k-table mb-0">
    <thead>
      <tr>
        <th></th>
        ${grades.map(({ hang }) => html`<th class="k-num">${hang}</th>`)}
      </tr>
    </thead>
    <tbody>
      ${names.map((name, at) =>
        line(`${name}: trung bình · s (n)`, ({ analyst }) => {
          const own = analyst[at]
          return own ? `${figure(own.tb)} · ${figure(own.s)} (${own.n})` : '—'
        }),
      )}
      ${lines.map(([label, show]) => line(label, ({ dc }) => (dc.loi === undefined ? show(dc) : '—')))}
      ${ofUncertainty('Độ chệch d', ({ d }) => figure(d))}
      ${ofUncertainty('uΔ của độ chệch', ({ uDelta, amTrongCan }) => zeroed(figure(uDelta), amTrongCan))}
      ${ofUncertainty('Độ KĐB chuẩn tổng hợp uc', ({ uc }) => figure(uc))}
    </tbody>
  </table>`
}
