// "Nhận phân & tồn kho": each team's balance, and the vouchers behind it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { empty } from '#components/screens'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import type { FertiliserReceipt } from '#records/fertiliser'
import { amountsByKind } from '#sanluong/fertiliser/calculations'
import { TEN, FERTILISER_LETTERS } from '#sanluong/fertiliser/constants'
import { mayWriteTeam, searchText, screenState, teamCodes, teamName, programme } from '#sanluong/fertiliser/programme'
import { teamStock, mayEnterReceipts, moNhap, type TeamStock, xoaNhap } from '#sanluong/fertiliser/receipts'
import { showKilos } from '#sanluong/fertiliser/texts'
import { showDay } from '#utils/dates'
import { isWaiting } from '#utils/offline/outbox'

/**
 * Receipts are narrowed by the chosen team and the search text, but `to` plays no part in this
 * view.
 */
export const shared = { to: false }

/**
 * The lines of each team's block, from top to bottom. The keys pick lists out of `TeamStock`, and
 * the row span of the team's cell comes from the length of this list, so a line can be added here
 * alone.
 */
const LINES: readonly (readonly [keyof TeamStock, string])[] = [
  ['nhuCau', 'Kế hoạch cần'],
  ['pbMua', 'Công ty phân bổ khi mua'],
  ['nhan', 'Đã nhận'],
  ['bon', 'Đã bón'],
  ['ton', 'Tồn tại đội'],
  ['thieu', 'Nhận − kế hoạch'],
]

/**
 * Reckons the stock once per team and spreads it over one table row for each of LINES. Only the
 * first row carries the cell with the team, which spans the whole block; repeating it would push
 * the figures of the other rows to the right. The amounts stand under the names in TEN by
 * position. A negative amount is red, for instance when a team has applied more than it received.
 */
function balances(teams: readonly string[]) {
  return html`<section class="card">
    <h2 class="card-header h6 mb-0">📦 Cân đối phân theo đội (kg)</h2>
    <div class="k-scroll">
      <table class="table k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Đội</th>
            <th></th>
            ${TEN.map((name) => html`<th class="k-num">${name}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${teams.map((team) => {
            const stock = teamStock(programme.cfg, programme.plans, programme.diary, programme.receipts, team)
            return LINES.map(
              ([key, label], at) =>
                html`<tr class=${key === 'ton' ? 'table-light fw-bold' : ''}>
                  ${at ? nothing : html`<td class="k-whole" rowspan=${LINES.length}><b>${team}</b><br />${teamName(team)}</td>`}
                  <td class="k-whole">${label}</td>
                  ${stock[key].map(
                    (kg, kind) =>
                      html`<td class=${kg < 0 ? 'k-num text-danger' : 'k-num'} data-label=${FERTILISER_LETTERS[kind]!}>
                        ${showKilos(kg)}
                      </td>`,
                  )}
                </tr>`,
            )
          })}
        </tbody>
      </table>
    </div>
  </section>`
}

const columns: PlainColumn<FertiliserReceipt>[] = [
  { label: 'Ngày', show: ({ ngay }) => showDay(ngay) },
  {
    label: 'Loại',
    phone: 'first',
    // Anything that is not marked as a transfer is shown as received.
    show: ({ loai }) => (loai === 'dieuchuyen' ? '🔀 Điều chuyển' : '📥 Nhận'),
  },
  { label: 'Đội', phone: 'bare', show: ({ doi, tuDoi }) => (tuDoi ? `${tuDoi} → ${doi}` : doi) },
  { label: 'Số phiếu', show: ({ soPhieu }) => soPhieu },
  { label: 'Nguồn', long: true, phone: 'bare', show: ({ nguon }) => nguon },
  ...FERTILISER_LETTERS.map((name, kind): PlainColumn<FertiliserReceipt> => ({
    label: `${name} (kg)`,
    number: true,
    // A kind with no amount leaves the cell blank instead of showing 0.
    show: ({ kg }) => (amountsByKind(kg)[kind] ? showKilos(amountsByKind(kg)[kind]!) : ''),
  })),
  { label: 'Ghi chú', long: true, phone: 'bare', show: ({ ghiChu }) => ghiChu },
  {
    label: '',
    end: true,
    // Waiting is asked about first, so a voucher that has not been sent yet offers no deletion,
    // even to somebody who may write for the team. For a transfer the right is looked up for the
    // receiving team `doi`, not for `tuDoi`.
    show: ({ id, doi, soPhieu }) =>
      isWaiting(id)
        ? html`<span class="k-st warn">Chờ gửi</span>`
        : mayWriteTeam(doi)
          ? html`<button
              type="button"
              class="btn btn-link text-danger"
              aria-label="Xoá phiếu ${soPhieu}"
              @click=${() => void xoaNhap(id)}
            >
              🗑
            </button>`
          : nothing,
  },
]
/**
 * Kept for the module, so that redraws share it.
 */
const more = unroll()

/**
 * The search narrows only the list of vouchers. The balances take in all receipts, plans and diary
 * rows of the teams shown, because a stock reckoned from a part of them would be wrong.
 */
export function view() {
  const text = searchText()
  const teams = screenState.doi ? [screenState.doi] : teamCodes()
  // `filter` gives a new array, so sorting it leaves `programme.receipts` in its own order. A
  // transfer from VA to VB is listed under either team. Missing numbers and sources count as empty
  // text, so that a search cannot hit the word "undefined". Only the voucher's side is put in
  // capitals here, so the search text has to come in capitals already. Later days come first.
  const rows = programme.receipts
    .filter(
      ({ doi, tuDoi, soPhieu = '', nguon = '' }) =>
        (!screenState.doi || doi === screenState.doi || tuDoi === screenState.doi) &&
        (!text || `${soPhieu} ${nguon}`.toUpperCase().includes(text)),
    )
    .sort((a, b) => (a.ngay < b.ngay ? 1 : -1))
  return html`<div class="k-bar">
      ${mayEnterReceipts() ? button('+ Nhập phiếu', moNhap, { look: 'btn btn-primary k-push' }) : nothing}
    </div>
    ${balances(teams)}
    ${
      rows.length
        ? html`<section class="card">
            <h2 class="card-header h6 mb-0">Phiếu nhận và điều chuyển</h2>
            ${table({ columns, rows, more, rest: 'phiếu' })}
          </section>`
        : empty('Chưa có phiếu nhận phân nào trong năm')
    }`
}
