// What the test methods can do: the table in force, and all versions of it.
import { html, nothing } from 'lit-html'
import { typedNumber } from '#components/fields/number-field'
import { empty, redraw } from '#components/screens'
import { validationFigures } from '#records/laboratory-assurance'
import { validations } from '#chatluong/assurance/assurance-books'
import { offerAssurance } from '#chatluong/assurance/assurance-module'
import { activeValidationTable } from '#chatluong/assurance/validation'
import { MV_HOSO, openCreateMV, statusLook, statusOf } from '#chatluong/assurance/validation-form'
import { INDICATORS } from '#chatluong/assurance/core/assured'
import { byGrade } from '#chatluong/assurance/core/validation-data'
import { asStoredNow } from '#chatluong/frame/lists'
import { followBadge, followUp, oldCopy } from '#chatluong/register-frame/register-list'
import { printRegister } from '#chatluong/register-frame/register-print'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'

/**
 * Decides which of the two screens `view` draws: the list of versions when true, the table in
 * force when false. It belongs to the module and not to a drawing, so it outlasts every redraw
 * until `turn` sets it again.
 */
let history = false

/** As stored: small limits need all their decimals. */
const number = (value: number | null | undefined) => typedNumber(value)
/**
 * The text is tested, not the number, so a figure without text leaves its cell empty instead of
 * showing a lone "%".
 */
const percent = (value: number | null | undefined) => (number(value) ? `${number(value)}%` : '')

/** A row for each grade that has figures. */
function rows() {
  const { data } = activeValidationTable()
  // An indicator with three grades gives three rows. The first carries number and name with a
  // rowspan of 3; the other two leave both cells out, or they would be two cells too wide. The
  // number is the indicator's place in INDICATORS, not a count of the rows drawn.
  return INDICATORS.flatMap(({ key, label, method }, at) =>
    byGrade(data[key]).map(
      ([grade, entry], nth, all) =>
        html`<tr>
          ${
            nth
              ? nothing
              : html`<td class="c" rowspan=${all.length}>${at + 1}</td>
                  <td rowspan=${all.length}>${label}<br /><small>${method}</small></td>`
          }
          <td class="ps-2">${grade}</td>
          ${validationFigures.map((figure) => {
            const value = entry[figure]
            const shown = figure.endsWith('Pct') ? percent(value) : number(value)
            return html`<td class="k-num c">${figure === 'R' ? html`<b>${shown}</b>` : shown}</td>`
          })}
        </tr>`,
    ),
  )
}
/**
 * Serves both the screen, which passes its classes, and the print, which passes none. The nine
 * headings must stay in step with the cells of `rows`: number, name and grade, then one cell for
 * each of `validationFigures` in that order. Headings after the third are set as figures.
 */
const table = (look = '') =>
  html`<table class=${look}>
    <thead>
      <tr>
        ${['STT', 'Tên phương pháp', 'Cấp hạng', 'Độ lặp r', '%r', 'Độ tái lập R', '%R', 'Chệch PT', 'ĐKĐBĐ U'].map(
          (label, at) => html`<th class=${at > 2 ? 'k-num' : ''}>${label}</th>`,
        )}
      </tr>
    </thead>
    <tbody>
      ${rows()}
    </tbody>
  </table>`

/**
 * Returns a handler, so `turn(false)` can stand directly in a template. The redraw comes before
 * the load and the load is not awaited: the list appears at once with the rows already held. Going
 * back to the table in force loads nothing.
 */
const turn = (to: boolean) => () => {
  history = to
  redraw()
  if (to) void validations.load() // colleagues may have drawn up another one
}
const showMVHistory = turn(true)

export const view = () => (history ? versions() : inForce())

/**
 * The heading and the table each ask for the active version, but within one drawing and with no
 * wait between, so both speak of the same one. The button for a new version calls `openCreateMV`
 * without an id; the list of versions calls it with the id of the row.
 */
function inForce() {
  const { version, effectiveDate, decisionRef } = activeValidationTable()
  return html`<div class="k-bar align-items-center mb-2">
      <div>
        <b>Bản đang hiệu lực: ${version}</b> — từ ${showDay(effectiveDate)}
        <div class="text-secondary">${decisionRef}</div>
      </div>
      <div class="d-flex flex-wrap gap-2 k-push">
        <button type="button" class="btn btn-outline-secondary" @click=${showMVHistory}>📜 Lịch sử</button>
        <button type="button" class="btn btn-outline-secondary" @click=${printMV}>🖨 In bảng tổng hợp</button>
        ${
          me.may('laboratory.canApprove')
            ? html`<button type="button" class="btn btn-primary" @click=${() => openCreateMV()}>+ Bản MV mới</button>`
            : nothing
        }
      </div>
    </div>
    ${oldCopy(validations)}
    <div class="card k-scroll">${table('table k-table mb-0')}</div>`
}

/**
 * Each version gets one paperclip for each entry of `MV_HOSO`. It is faint, and its title says the
 * papers are lacking, unless at least one file is stored under that `ma`; a version with no
 * `tepHoSo` at all has only faint ones.
 */
function versions() {
  // Sorted on a copy, because `sort` works in place and would reorder the rows of the book itself.
  // Newest first, compared as text, which is right for dates written year first: 2025-03-01 comes
  // before 2024-11-20, and a version without a date counts as '' and goes last.
  const all = [...validations.rows].sort((a, b) => (b.effectiveDate || '').localeCompare(a.effectiveDate || ''))
  return html`<div class="k-bar align-items-center mb-2">
      <button type="button" class="btn btn-outline-secondary" @click=${turn(false)}>← Quay lại MV</button>
      <h3 class="h6 m-0">📜 LỊCH SỬ CÁC BẢN MV</h3>
    </div>
    ${oldCopy(validations)} ${followUp('mv', all, 'bản xác nhận giá trị sử dụng (MV)')}
    ${
      all.length
        ? html`<div class="card k-scroll">
            <table class="table table-hover k-table mb-0">
              <thead>
                <tr>
                  <th>Phiên bản</th>
                  <th>Ngày hiệu lực</th>
                  <th>Quyết định</th>
                  <th>Trạng thái</th>
                  <th title="Kế hoạch · Điều kiện · Tính toán · Quyết định">Hồ sơ</th>
                  <th>Thao tác</th>
                </tr>
              </thead>
              <tbody>
                ${all.map(
                  (one) =>
                    html`<tr>
                      <td><b>${one.version}</b> ${followBadge('mv', one)}</td>
                      <td>${showDay(one.effectiveDate)}</td>
                      <td class="k-wrap">${one.decisionRef}</td>
                      <td><span class=${statusLook(one)}>${statusOf(one)}</span></td>
                      <td>
                        ${MV_HOSO.map(({ ma, ten }) => {
                          const filled = !!one.tepHoSo?.[ma]?.length
                          return html`<span
                            class=${filled ? '' : 'opacity-25'}
                            title=${filled ? ten : `${ten} — chưa có`}
                            >📎</span
                          >`
                        })}
                      </td>
                      <td>
                        <button
                          type="button"
                          class="btn btn-link p-0"
                          title="Xem/Sửa"
                          aria-label="Xem/Sửa bản ${one.version}"
                          @click=${() => openCreateMV(one.id)}
                        >
                          ✏
                        </button>
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : empty('Chưa có bản nào')
    }`
}

async function printMV() {
  // Must be awaited before the active version is read. Read earlier, the title could name one
  // version while `table()`, which asks again further down, prints the figures of another.
  await asStoredNow(validations)
  const { version, effectiveDate, decisionRef } = activeValidationTable()
  printRegister({
    title: 'Bảng tổng hợp giá trị sử dụng phương pháp',
    name: `MV v${version}`,
    subtitle: `Phiên bản: ${version} — Hiệu lực: ${showDay(effectiveDate)}`,
    form: 'MV-TONGHOP',
    signedOn: effectiveDate,
    tableText: 8.5,
    signs: ['TRƯỞNG PHÒNG QLCL', 'TỔNG GIÁM ĐỐC'],
    body: html`<p>Quyết định: ${decisionRef}</p>
      ${table()}`,
  })
}

/**
 * The type is taken from this object, so a function added here also appears in `Assurance` without
 * a second list to keep.
 */
const operations = { showMVHistory, printMV }
offerAssurance(operations)
type Operations = typeof operations
/**
 * Merges into the interface for the type checker only; at run time it is the call of
 * `offerAssurance` that hands the functions over.
 */
declare module '#chatluong/assurance/assurance-module' {
  interface Assurance extends Operations {}
}
