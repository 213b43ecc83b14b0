// The evaluations of analysts.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { typedNumber } from '#components/number-field'
import { empty, redraw } from '#components/screens'
import type { Evaluation } from '#records/laboratory-assurance'
import { evaluations } from '#src/chatluong/assurance/books'
import { openEval } from '#src/chatluong/assurance/evaluation-form'
import { offer } from '#src/chatluong/assurance/module'
import { _getIndicator, indicatorLabel, INDICATORS } from '#src/chatluong/core/assured'
import { QlclBuocQC } from '#src/chatluong/next-steps/frequency'
import { personName } from '#src/chatluong/organisation'
import { followBadge, followUp } from '#src/chatluong/register/list'
import { printRegister, printTable } from '#src/chatluong/register/print'
import { _currentUserCan } from '#src/chatluong/rights'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'

/**
 * Kept outside view(), so the choice survives each redraw. An empty string means no restriction on
 * that field.
 */
const filter = { indicator: '', result: '' }
/**
 * The redraw is needed because the filter is a plain object: changing it alone would leave the old
 * rows on the screen.
 */
function _setEvalFilter(field: keyof typeof filter, value: string) {
  filter[field] = value
  redraw()
}

const results = [
  { value: 'pass', label: 'Đạt' },
  { value: 'fail', label: 'Không đạt' },
]

/**
 * Anything but pass or fail shows a dash, so an evaluation without a result is not taken for a
 * failed one.
 */
const verdict = ({ overallResult }: Evaluation) =>
  overallResult === 'pass'
    ? html`<span class="k-st ok">Đạt</span>`
    : overallResult === 'fail'
      ? html`<span class="k-st bad">Không đạt</span>`
      : '—'

export function view() {
  // Deleted evaluations remain among the book's rows and are dropped here. The two filters add up:
  // with no indicator chosen and the result "fail", the failed evaluations of all indicators
  // remain. The follow-up line and the table both use this list, so both follow the filters.
  const rows = evaluations.rows.filter(
    (one) =>
      !one.deleted &&
      (!filter.indicator || one.indicator === filter.indicator) &&
      (!filter.result || one.overallResult === filter.result),
  )
  // Both filters are drawn by this one helper. The field name is tied to the keys of the filter,
  // so a misspelt one does not compile, and the current value is handed to the choices so that a
  // redraw keeps the selection.
  const select = (field: keyof typeof filter, label: string, options: Parameters<typeof choices>[0], first: string) =>
    html`<select
      class="form-select w-auto"
      aria-label=${label}
      @change=${({ target }: Event) => _setEvalFilter(field, (target as HTMLSelectElement).value)}
    >
      ${choices(options, filter[field], first)}
    </select>`
  // Any one of the three rights is enough for the button that starts a new evaluation. The empty
  // notice appears both when nothing is stored and when the filters leave no row.
  return html`<div class="k-bar align-items-center mb-2">
      ${select(
        'indicator',
        'Chỉ tiêu',
        INDICATORS.map(({ key }) => ({ value: key, label: indicatorLabel(key) })),
        'Mọi chỉ tiêu',
      )}
      ${select('result', 'Kết quả', results, 'Mọi kết quả')}
      ${
        _currentUserCan('canManageHR') || _currentUserCan('canInput') || _currentUserCan('canApprove')
          ? html`<button type="button" class="btn btn-primary k-push" @click=${() => openEval()}>
              + Phiên đánh giá
            </button>`
          : nothing
      }
    </div>
    ${QlclBuocQC()} ${followUp('danhgia', rows, 'phiên đánh giá')}
    ${
      rows.length
        ? html`<div class="card k-scroll">
            <table class="table table-hover k-table mb-0">
              <thead>
                <tr>
                  <th>Ngày</th>
                  <th>Chỉ tiêu</th>
                  <th>Cấp hạng</th>
                  <th>Người thực hiện</th>
                  <th>Kết quả</th>
                  <th>Trạng thái</th>
                  <th></th>
                </tr>
              </thead>
              <tbody>
                ${rows.map(
                  (one) =>
                    html`<tr>
                      <td>
                        <button type="button" class="btn btn-link p-0" @click=${() => openEval(one.id)}>
                          ${showDay(one.evalDate) || 'Mở'}
                        </button>
                        ${followBadge('danhgia', one)}
                      </td>
                      <td>${indicatorLabel(one.indicator)}</td>
                      <td>${one.grade}</td>
                      <td>${personName(one.performerId)}</td>
                      <td>${verdict(one)}</td>
                      <td>
                        ${
                          one.status === 'signed'
                            ? html`<span class="k-st ok">Đã ký ${showDay(one.signedAt)}</span>`
                            : html`<span class="k-st">Nháp</span>`
                        }
                      </td>
                      <td>
                        <button type="button" class="btn btn-link p-0" @click=${() => printPL4(one.id)}>🖨 In</button>
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : empty('Chưa có phiên đánh giá nào')
    }`
}

/**
 * Takes an id and looks the record up in the book when called, so it prints what the book holds
 * then, whatever the filters on the screen. An unknown id prints nothing.
 */
function printPL4(id: string) {
  const one = evaluations.byId(id)
  if (!one) return
  const { evalDate, location, indicator, overallResult, rows, conclusion, status, signedByName, signedAt } = one
  // An indicator that is not known any more falls back to its stored key as the label and has no
  // method, so the line below is printed without the brackets.
  const { label = indicator, method } = _getIndicator(indicator) ?? {}
  const line = (name: string, value: unknown) => html`<div><b>${name}</b> ${value}</div>`
  // The ticked wording is in capitals, the other in small letters. A passed evaluation prints "☑
  // ĐẠT ☐ Không đạt", and one without a result leaves both boxes open.
  const box = (on: boolean, yes: string, no: string) => (on ? `☑ ${yes}` : `☐ ${no}`)
  // The deviation is blank only when it is null, so a measured 0 is still printed. The overall
  // result is taken as stored and not worked out from the rows; the count beside it is worked out
  // here, so 4 passed rows of 5 give (4/5). A row whose pass is not set prints as ✗ and is not
  // counted. The name and day of signing appear only for the status "signed"; a draft leaves the
  // place free.
  printRegister({
    title: 'Bảng đánh giá kết quả kiểm nghiệm',
    name: `Đánh giá đảm bảo kết quả thử nghiệm ${evalDate}`,
    subtitle: '',
    form: 'DB-DANHGIA',
    body: html`${line('Thời gian:', showDay(evalDate))} ${line('Địa điểm:', location)}
      ${line('Chỉ tiêu kiểm nghiệm:', method ? `${label} (${method})` : label)}
      ${line('Người thực hiện:', personName(one.performerId))}
      ${line('Người đánh giá kết quả:', personName(one.evaluatorId))} <br />
      ${printTable(rows, [
        { label: 'Lô', show: (row) => row.lot },
        { label: 'Mẫu', show: ({ sampleNo }) => sampleNo },
        { label: 'KQ lần đầu', show: ({ result1 }) => typedNumber(result1), centred: true },
        { label: 'KQ đo lại', show: ({ result2 }) => typedNumber(result2), centred: true },
        {
          label: 'Độ lệch R (1)',
          show: ({ deviationR }) => (deviationR === null ? '' : showNumber(deviationR, 4)),
          centred: true,
        },
        { label: 'Độ tái lập (2)', show: ({ allowedR }) => typedNumber(allowedR), centred: true },
        { label: 'Đánh giá (3)', show: ({ pass }) => (pass ? '✓' : '✗'), centred: true },
      ])}
      <p>
        <i
          >Với độ tái lập R (thông số trong xác nhận giá trị sử dụng của phương pháp).<br />Tiêu chí đánh giá chấp nhận:
          (3) = Đạt, khi (1) ≤ (2); (3) = Không đạt, khi (1) > (2).</i
        >
      </p>
      ${line(
        'KẾT LUẬN:',
        `${box(overallResult === 'pass', 'ĐẠT', 'Đạt')} ${box(overallResult === 'fail', 'KHÔNG ĐẠT', 'Không đạt')} (${rows.filter(({ pass }) => pass).length}/${rows.length})`,
      )}
      ${line('Nhận xét:', conclusion)}
      <footer style="justify-content:flex-end">
        <div>
          <b>TRƯỞNG PHÒNG QLCL</b><br />
          ${status === 'signed' ? `Đã ký: ${signedByName} - ${showDay(signedAt)}` : html`<i></i>`}
        </div>
      </footer>`,
  })
}

/**
 * What other code may call through the assurance module. A function added here is offered and
 * typed at once, since the type below is taken from this object.
 */
const operations = { _setEvalFilter, printPL4 }
offer(operations)
type Operations = typeof operations
/**
 * Adds these operations to the shared Assurance interface by declaration merging. This concerns
 * types alone: at run time it is the call of offer above that hands the functions over, so the two
 * must use the same object.
 */
declare module '#src/chatluong/assurance/module' {
  interface Assurance extends Operations {}
}
