// The lines of the open statement, two fields above one another in each cell.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { suggestions } from '#components/choices'
import { redraw } from '#components/screens'
import { dayFirst } from '#hosomuasam/core/dates'
import { dinhDangSo, lamTron, asNumber } from '#hosomuasam/core/numbers'
import { on } from '#hosomuasam/events'
import { CURRENCIES } from '#hosomuasam/statements/constants'
import type { Statement, StatementLine } from '#records/payment-statements'
import { me } from '#utils/me'
import { chuTruongCua, currencyOf, tinhBangKe, tyGiaGoiY, vndDong } from './core/statement'
import { statementSelect, statementField } from './fields'
import { statementPage, henLuuBk } from './statements'

/**
 * Draws from the statement alone and keeps nothing of its own: totals, suggestions and choices are
 * worked out again at each redraw. A statement without lines gets a hint and no table, so the
 * datalist and the total are absent then too.
 */
export function statementLines(statement: Statement) {
  if (!statement.dong.length)
    return html`<p class="px-3">Chưa có dòng nào: đọc chứng từ ở trên, hoặc thêm dòng rồi tự gõ.</p>`
  // A single sample rate among the stored ones is enough for the red warning below the table,
  // whether or not a line uses it.
  const invented = Object.values(statement.vcb).some(({ mau }) => mau)
  // The datalist serves the currency cells of the rows, which name it by its id. In the foot,
  // seven columns before the total put it under the eighth, the VND column; the closing cell spans
  // one column, or two where the remove buttons add a tenth. A new column means changing these
  // spans. Rows are keyed by the line object, so inputs stay with their line when another is
  // removed.
  return html`<datalist id="bkTienTe">${suggestions(CURRENCIES)}</datalist>
    <div class="k-scroll">
      <table class="table k-table k-edit k-stack">
        <thead>
          <tr>
            <th>STT</th>
            <th>Nhà cung cấp<br />Nội dung</th>
            <th>Số hoá đơn<br />Số biên nhận</th>
            <th>Ngày hoá đơn<br />Ngày thanh toán</th>
            <th>Kỳ dịch vụ<br />4 số cuối thẻ</th>
            <th>Số tiền<br />Tiền tệ</th>
            <th>Tỷ giá<br />VNĐ trên sao kê</th>
            <th class="k-num">VNĐ</th>
            <th>Người thanh toán<br />Chủ trương</th>
            ${me.writes ? html`<th></th>` : nothing}
          </tr>
        </thead>
        <tbody>
          ${repeat(
            statement.dong,
            (line) => line,
            (line, at) => row(statement, line, at),
          )}
        </tbody>
        <tfoot>
          <tr>
            <td colspan="7">Tổng</td>
            <td class="k-num" id="bkTong">${dinhDangSo(lamTron(tinhBangKe(statement).total))}</td>
            <td colspan=${me.writes ? 2 : 1}></td>
          </tr>
        </tfoot>
      </table>
    </div>
    ${
      invented
        ? html`<p class="px-3 pt-2 mb-2 text-danger">
            Máy chủ này chưa nối với ngân hàng: tỷ giá VCB ở đây là số mẫu, không dùng để thanh toán.
          </p>`
        : nothing
    }`
}

function row(statement: Statement, line: StatementLine, at: number) {
  const small = true
  // The path counts from zero and the label from one: the amount of the third line has the path
  // dong.2.so_tien and is named with row number 3.
  const cell = (field: keyof StatementLine, name: string, kind?: Parameters<typeof statementField>[1], list?: string) =>
    statementField(`dong.${at}.${field}`, kind, { name: `${name}, dòng ${at + 1}`, small, list })
  // The set merges payers of the same name into one choice, and unnamed ones are left out.
  const names = new Set(statement.nguoi.map(({ ten }) => ten).filter(Boolean))
  // A line may name somebody who is no longer among the payers. Without this the select would have
  // no choice for the stored name.
  if (line.nguoi) names.add(line.nguoi)
  // Looked for when the line has no choice of its own. A dash counts as a choice, so it skips the
  // search too.
  const found = line.ct ? undefined : chuTruongCua(line, statement)
  // ct has three kinds of value: empty for the automatic match, a dash for deliberately none,
  // otherwise the id of a policy. The first label shows which policy the automatic match finds
  // now.
  const policies = [
    { value: '', label: found ? `Tự nhận: ${found.ten}` : 'Tự nhận theo nhà cung cấp' },
    { value: '-', label: 'Không theo chủ trương' },
    ...statement.chu_truong.map(({ id, ten }) => ({ value: id, label: ten || '(chưa đặt tên)' })),
  ]
  // An id that fits no choice belongs to a policy that was removed. Adding it keeps the stored
  // value visible. A missing ct counts as empty and matches the first choice.
  if (!policies.some(({ value }) => value === (line.ct ?? '')))
    policies.push({ value: line.ct, label: '(chủ trương đã bỏ)' })
  // A zero or missing amount is shown as a dash, so an unfinished line does not look like one that
  // costs nothing.
  const vnd = vndDong(line)
  return html`<tr class="align-top">
    <td>${at + 1}</td>
    <td data-label="Nhà cung cấp, nội dung" style="min-width:13rem">
      ${cell('ncc', 'Nhà cung cấp')}${cell('mo_ta', 'Nội dung')}
    </td>
    <td data-label="Số hoá đơn, số biên nhận" style="min-width:9rem">
      ${cell('so_hd', 'Số hoá đơn')}${cell('so_bn', 'Số biên nhận')}
    </td>
    <td data-label="Ngày hoá đơn, ngày thanh toán" style="min-width:7.5rem">
      ${cell('ngay_hd', 'Ngày hoá đơn', 'ngay')}${cell('ngay_tt', 'Ngày thanh toán', 'ngay')}
    </td>
    <td data-label="Kỳ dịch vụ, 4 số cuối thẻ" style="min-width:8rem">
      ${cell('ky_dv', 'Kỳ dịch vụ')}${cell('the4', '4 số cuối thẻ')}
    </td>
    <td data-label="Số tiền, tiền tệ" style="min-width:7rem">
      ${cell('so_tien', 'Số tiền', 'so')}${cell('tien_te', 'Tiền tệ', 'ma', 'bkTienTe')}
    </td>
    <td data-label="Tỷ giá, VNĐ trên sao kê" style="min-width:8.5rem">
      ${cell('ty_gia', 'Tỷ giá', 'so')}${rate(statement, line, at)}${cell('vnd_sao_ke', 'VNĐ trên sao kê', 'so')}
    </td>
    <td class="k-num" data-label="VNĐ" id="bkVnd${at}">${vnd ? dinhDangSo(lamTron(vnd)) : '—'}</td>
    <td data-label="Người thanh toán, chủ trương" style="min-width:12rem">
      ${statementSelect(
        `dong.${at}.nguoi`,
        [{ value: '', label: '(chưa chọn người)' }, ...[...names].map((value) => ({ value, label: value }))],
        { name: `Người thanh toán, dòng ${at + 1}`, small },
      )}
      ${statementSelect(`dong.${at}.ct`, policies, { name: `Chủ trương, dòng ${at + 1}`, small })}
    </td>
    ${
      me.writes
        ? html`<td>
            <button
              type="button"
              class="btn btn-link text-danger"
              data-bk-bo-dong
              data-at=${at}
              title="Bỏ dòng"
              aria-label="Bỏ dòng ${at + 1}"
            >
              ✕
            </button>
          </td>`
        : nothing
    }
  </tr>`
}

/** Beside the typed rate: does it agree with the bank's? */
function rate(statement: Statement, line: StatementLine, at: number) {
  // Four outcomes follow: no hint for VND, a note that the rate is not looked up yet, a tick when
  // the rates agree, or a button with the bank's rate.
  if (currencyOf(line) === 'VND') return nothing
  const suggested = tyGiaGoiY(statement, line)
  // Without a payment day there is no rate to look up, so the note would be of no use.
  if (!suggested) return line.ngay_tt ? html`<div class="small text-secondary">chưa tra VCB</div>` : nothing
  // The typed rate goes through asNumber because the comparison is strict: the text of a number
  // would not equal the number.
  if (asNumber(line.ty_gia) === suggested) return html`<div class="small text-success">✓ khớp VCB</div>`
  return html`<button
    type="button"
    class="btn btn-link btn-sm p-0 m-0 d-block"
    data-bk-ap-tg=${at}
    title="Điền tỷ giá Vietcombank ngày ${dayFirst(line.ngay_tt)}"
    ?disabled=${!me.writes}
  >
    VCB: ${dinhDangSo(suggested)} ↵
  </button>`
}

on('click', '[data-bk-ap-tg]', ({ dataset }) => {
  // The button carries the index of its line. If no such line is open, the result is undefined and
  // the click does nothing.
  const line = statementPage.statement?.dong[Number(dataset.bkApTg)]
  if (!line || !me.writes) return
  // The rate is worked out again at the click, not read from the button's text, so it fits the
  // line as it is now and is not a rounded or formatted figure.
  line.ty_gia = tyGiaGoiY(statementPage.statement!, line)
  henLuuBk()
  redraw()
})
