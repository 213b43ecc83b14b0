// Month, rates, policies and payers of the open statement.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { dateField } from '#components/fields/date-field'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { RATE_KIND_NAMES } from '#hosomuasam/statements/constants'
import type { Statement } from '#records/payment-statements'
import { newCode } from '#utils/codes'
import { me } from '#utils/me'
import { newPayer } from './core/clean-up'
import { onRemoveRow, statementSelect, onStatementButton, statementField } from './fields'
import { statementPage, henLuuBk } from './statements'

/**
 * One of the two data attributes is set, and it decides which onRemoveRow registration below the
 * click belongs to; data-at carries the row's index. Without me.writes the cell is left out, and
 * the table heads drop their last column by the same test, so heads and cells stay equal in
 * number.
 */
const removes = (attribute: 'ct' | 'nguoi', at: number, name: string) =>
  me.writes
    ? html`<td>
        <button
          type="button"
          class="btn btn-link text-danger"
          ?data-bk-bo-ct=${attribute === 'ct'}
          ?data-bk-bo-nguoi=${attribute === 'nguoi'}
          data-at=${at}
          title=${attribute === 'ct' ? 'Bỏ chủ trương' : 'Bỏ người chi hộ'}
          aria-label="Bỏ ${name}"
        >
          ✕
        </button>
      </td>`
    : nothing

/**
 * Fields are handed over as paths into the statement, such as chu_truong.0.can_cu for the first
 * policy. The index is the row's place at this drawing, so paths and data-at values hold for the
 * order of rows drawn here. Renaming a property of the record means changing its path string too,
 * because these are plain strings.
 */
export function statementGeneral(statement: Statement) {
  // Payers without a name are dropped: they would show up as blank choices in the select of the
  // person who receives the joint payment, next to its own empty choice.
  const payers = statement.nguoi.map(({ ten }) => ten).filter(Boolean)
  // Handed to the month field as its change handler. It writes to statementPage.statement, the one
  // open at the time of the change, and not to the statement this drawing was made from.
  const month = (chosen: string) => {
    // An emptied month is ignored and the earlier one stays, so clearing the field cannot leave
    // the statement without a month. The second test covers a change that comes when no statement
    // is open.
    if (!chosen || !statementPage.statement) return
    statementPage.statement.thang = chosen
    henLuuBk()
    redraw()
  }
  // The two tables key their rows differently. Policies go by id, so a row keeps its inputs when
  // its text changes. Payers are keyed by the object itself: two with the same name remain two
  // rows, and taking out the middle one of three leaves the inputs of the others with their
  // owners. Replacing a payer by a copy would make lit build its row anew. The select for the
  // receiver is drawn while gop_mot_nguoi is set, and its choices are the payers' names.
  return html`<section class="card card-body mb-3">
    <div class="row g-2 mb-3">
      <div class="col-md-5">
        <label class="form-label" for="bk_ten">Tên bộ hồ sơ</label>${statementField('ten', 'text', { id: 'bk_ten' })}
      </div>
      <div class="col-6 col-md-2">
        <label class="form-label" for="bk_thang">Tháng</label>
        ${dateField({ id: 'bk_thang', month: true, value: statement.thang, change: month, disabled: !me.writes })}
      </div>
      <div class="col-6 col-md-2">
        <label class="form-label" for="bk_loai">Loại tỷ giá</label>
        ${statementSelect(
          'loai_ty_gia',
          Object.entries(RATE_KIND_NAMES).map(([value, label]) => ({ value, label })),
          { id: 'bk_loai' },
        )}
      </div>
      <div class="col-md-3">
        <label class="form-label" for="bk_ghi_chu">Ghi chú tỷ giá</label
        >${statementField('ghi_chu_ty_gia', 'text', { id: 'bk_ghi_chu' })}
      </div>
    </div>
    <div class="row g-4">
      <div class="col-xl-7">
        <h3 class="h5">Chủ trương đã duyệt</h3>
        <div class="k-scroll">
          <table class="table k-table k-edit k-stack">
            <thead>
              <tr>
                <th>Nội dung chi</th>
                <th>Theo văn bản</th>
                <th title="Từ khoá trong tên nhà cung cấp, cách nhau bằng dấu phẩy">Nhà cung cấp có chữ</th>
                <th>Người chi</th>
                ${me.writes ? html`<th></th>` : nothing}
              </tr>
            </thead>
            <tbody>
              ${repeat(
                statement.chu_truong,
                ({ id }) => id,
                ({ ten }, at) =>
                  html`<tr>
                    <td data-label="Nội dung chi">
                      ${statementField(`chu_truong.${at}.ten`, 'text', { name: 'Nội dung chi', placeholder: 'phí dịch vụ AI' })}
                    </td>
                    <td data-label="Theo văn bản">
                      ${statementField(`chu_truong.${at}.can_cu`, 'text', { name: 'Theo văn bản', placeholder: 'Tờ trình số …' })}
                    </td>
                    <td data-label="Nhà cung cấp có chữ">
                      ${statementField(`chu_truong.${at}.ncc_khop`, 'text', { name: 'Nhà cung cấp có chữ' })}
                    </td>
                    <td data-label="Người chi">
                      ${statementField(`chu_truong.${at}.nguoi`, 'ds', { name: 'Người chi' })}
                    </td>
                    ${removes('ct', at, ten || 'chủ trương')}
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>
        ${addButton('btnBkCt', '＋ Thêm chủ trương')}
      </div>
      <div class="col-xl-5">
        <h3 class="h5">Người chi hộ</h3>
        <div class="k-scroll">
          <table class="table k-table k-edit k-stack">
            <thead>
              <tr>
                <th>Họ tên</th>
                <th>4 số cuối thẻ</th>
                <th>Số tài khoản</th>
                <th>Ngân hàng</th>
                ${me.writes ? html`<th></th>` : nothing}
              </tr>
            </thead>
            <tbody>
              ${repeat(
                statement.nguoi,
                (payer) => payer,
                ({ ten }, at) =>
                  html`<tr>
                    <td data-label="Họ tên" style="min-width:11rem">
                      ${statementField(`nguoi.${at}.ten`, 'nguoi', { name: 'Họ tên', list: 'dsNhanSu' })}
                    </td>
                    <td data-label="4 số cuối thẻ">
                      ${statementField(`nguoi.${at}.the4`, 'text', { name: '4 số cuối thẻ' })}
                    </td>
                    <td data-label="Số tài khoản">
                      ${statementField(`nguoi.${at}.tk`, 'text', { name: 'Số tài khoản' })}
                    </td>
                    <td data-label="Ngân hàng">${statementField(`nguoi.${at}.nh`, 'text', { name: 'Ngân hàng' })}</td>
                    ${removes('nguoi', at, ten || 'người chi hộ')}
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>
        ${addButton('btnBkNguoi', '＋ Thêm người')}
        <div class="k-bar mt-2">
          <label class="form-check mb-0">
            <input
              class="form-check-input"
              type="checkbox"
              data-bk="gop_mot_nguoi"
              ?disabled=${!me.writes}
              .checked=${unlessTyped(!!statement.gop_mot_nguoi)}
            />
            Trả gộp về một người
          </label>
          ${
            statement.gop_mot_nguoi
              ? html`<div class="flex-fill">
                  ${statementSelect('nguoi_nhan_gop', [{ value: '', label: '(chọn người nhận)' }, ...payers.map((value) => ({ value, label: value }))], { name: 'Người nhận' })}
                </div>`
              : nothing
          }
        </div>
      </div>
    </div>
  </section>`
}

/**
 * Declared below its use in statementGeneral, which works because it is called while drawing,
 * after the module has been evaluated. The id must match the selector of an onStatementButton
 * registration below, or the button does nothing.
 */
const addButton = (id: string, label: string) =>
  me.writes
    ? html`<button type="button" class="btn btn-outline-secondary btn-sm mt-2" id=${id}>${label}</button>`
    : nothing

// The new id is what the lines store in their ct to point at a policy, and also the key of its
// row. That is why a policy can be renamed without losing its lines. The person list starts empty,
// as an array, since its field is of the kind for lists.
onStatementButton('#btnBkCt', ({ chu_truong }) =>
  chu_truong.push({ id: newCode(), ten: '', can_cu: '', ncc_khop: '', nguoi: [] }),
)
// Rows of payers are keyed by object, so an entry must not be pushed twice.
onStatementButton('#btnBkNguoi', ({ nguoi }) => nguoi.push(newPayer()))
// The last function makes one line of text out of the row, with blank parts left out: a name
// without a document gives just the name, and a row with both blank gives an empty string. Lines
// that point at a removed policy are not changed here; their select then offers the old id as a
// dropped policy.
onRemoveRow(
  '[data-bk-bo-ct]',
  ({ chu_truong }) => chu_truong,
  ({ ten, can_cu }) => [ten, can_cu].filter(Boolean).join(' · '),
)
// Lines keep the name of a removed payer: they store the name itself, and their select adds it to
// the choices.
onRemoveRow(
  '[data-bk-bo-nguoi]',
  ({ nguoi }) => nguoi,
  ({ ten, the4, tk, nh }) => [ten, the4, tk, nh].filter(Boolean).join(' · '),
  (statement, { ten }) => {
    // The receiver is stored by name, not by index. Left in place, it would name somebody the
    // select no longer offers. With two payers of the same name, removing one clears the choice as
    // well.
    if (ten === statement.nguoi_nhan_gop) statement.nguoi_nhan_gop = ''
  },
)
