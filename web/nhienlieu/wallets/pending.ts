// Fills that no wallet has paid yet, by card: a manager attaches the card to its holder.
import { html, nothing } from 'lit-html'
import { NO_CARD } from '#records/fuel'
import { showShortDay } from '#utils/dates'
import { sum } from '#utils/numbers'
import { fmtL } from '#nhienlieu/core/format'
import { gomChoGan } from '#nhienlieu/core/wallets'
import { dsTheDayDu } from '#nhienlieu/catalogue/cards'
import { page, tenLoaiTheoId } from '#nhienlieu/page'
import { walletTrouble } from './load'

const moment = (at: string) => `${showShortDay(at.slice(0, 10))} ${at.slice(11, 16)}`

export function veChoGan() {
  const { choGan, quyen } = page
  if (!quyen.xemTatCa) return nothing
  if (!choGan.length) return walletTrouble('choGan')
  const cards = new Map(dsTheDayDu().map((card) => [card.rfid, card]))
  const about = (code: string) => {
    const card = cards.get(code)
    const text = card && [card.bienSo, card.taiXe, card.nhomTen].filter(Boolean).join(' · ')
    if (code === NO_CARD) return nothing
    return text ?? html`<span class="text-secondary">không có trong danh mục trạm</span>`
  }
  return html`${walletTrouble('choGan')}
    <section class="card" id="veChoGan">
      <div class="card-header k-bar align-items-center">
        <h2 class="h6 m-0">Lượt đổ chờ gán ví</h2>
        <span class="k-push text-secondary">${choGan.length} lượt · ${fmtL(sum(choGan.map(({ lit }) => lit)))} L</span>
      </div>
      <div class="k-scroll">
        <table class="table table-hover k-table m-0">
          <thead>
            <tr>
              <th>Mã thẻ</th>
              <th>Thẻ trên trạm</th>
              <th>Nhiên liệu</th>
              <th class="k-num">Số lượt</th>
              <th class="k-num">Số lít</th>
              <th>Từ – đến</th>
              ${quyen.quanLy ? html`<th aria-label="Gắn thẻ"></th>` : nothing}
            </tr>
          </thead>
          <tbody>
            ${gomChoGan(choGan, tenLoaiTheoId).map(
              ({ the, lit, luot, tu, den, loai }) =>
                html`<tr>
                  <td><b>${the === NO_CARD ? '(không quẹt thẻ)' : the}</b></td>
                  <td>${about(the)}</td>
                  <td>${[...loai].filter(Boolean).join(', ')}</td>
                  <td class="k-num">${luot}</td>
                  <td class="k-num"><b>${fmtL(lit)}</b></td>
                  <td>${moment(tu)} – ${moment(den)}</td>
                  ${
                    quyen.quanLy
                      ? html`<td>
                          ${
                            the === NO_CARD
                              ? nothing
                              : html`<button
                                  type="button"
                                  class="btn btn-link"
                                  aria-label="Gắn thẻ ${the} vào ví"
                                  @click=${async () => (await import('./editor')).moSuaVi(undefined, [the])}
                                >
                                  Gắn vào ví…
                                </button>`
                          }
                        </td>`
                      : nothing
                  }
                </tr>`,
            )}
          </tbody>
        </table>
      </div>
      <p class="card-body text-secondary m-0">
        Lượt "không quẹt thẻ" không gán được cho ai — quản lý trạm lập điều chỉnh giảm cho đúng người nếu biết ai đổ.
      </p>
    </section>`
}
