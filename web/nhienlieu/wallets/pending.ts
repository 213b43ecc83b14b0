// Fills that no wallet has paid yet, by card: a manager attaches the card to its holder.
import { html, nothing } from 'lit-html'
import { table } from '#components/tables/plain-table'
import { NO_CARD } from '#records/fuel'
import { showShortDay } from '#utils/dates'
import { me } from '#utils/me'
import { showNumber, sum } from '#utils/numbers'
import { fmtL } from '#nhienlieu/core/format'
import { groupPending } from '#nhienlieu/core/wallets'
import { dsTheDayDu } from '#nhienlieu/catalogue/cards'
import { page, tenLoaiTheoId } from '#nhienlieu/page'
import { walletTrouble } from './load'

/**
 * Cuts by position, without converting time zones: '2000-01-02T03:04:05' gives the day
 * '2000-01-02' and the time '03:04'.
 */
const moment = (at: string) => `${showShortDay(at.slice(0, 10))} ${at.slice(11, 16)}`

export function veChoGan() {
  const { choGan } = page
  if (!me.sees('fuel.see')) return nothing
  // With nothing waiting the whole card is left out; what remains is the notice if the read
  // failed, else nothing.
  if (!choGan.length) return walletTrouble('choGan')
  // Built once per draw, so that each row looks its card up by code without searching the list.
  const cards = new Map(dsTheDayDu().map((card) => [card.rfid, card]))
  // Three outcomes: nothing for fills without a card, the details of a known card, or a remark
  // that the station's list lacks it. A known card whose details are all empty gives '', which ??
  // lets through, so it is not taken for an unknown one.
  const about = (code: string) => {
    const card = cards.get(code)
    const text = card && [card.bienSo, card.taiXe, card.nhomTen].filter(Boolean).join(' · ')
    if (code === NO_CARD) return nothing
    return text ?? html`<span class="text-secondary">không có trong danh mục trạm</span>`
  }
  // The header counts single fills while the rows are groups: three fills in one group read '3
  // lượt' above one row. The last column exists for managers only, and its button is left out
  // where there is no card to attach; the editor gets no wallet, just the card's code.
  return html`${walletTrouble('choGan')}
    <section class="card" id="veChoGan">
      <div class="card-header k-bar align-items-center">
        <h2 class="h6 m-0">Lượt đổ chờ gán ví</h2>
        <span class="k-push text-secondary">${choGan.length} lượt · ${fmtL(sum(choGan.map(({ lit }) => lit)))} L</span>
      </div>
      ${table({
        columns: [
          { label: 'Mã thẻ', show: ({ the }) => html`<b>${the === NO_CARD ? '(không quẹt thẻ)' : the}</b>` },
          { label: 'Thẻ trên trạm', phone: 'bare', show: ({ the }) => about(the) },
          { label: 'Nhiên liệu', phone: 'bare', show: ({ loai }) => [...loai].filter(Boolean).join(', ') },
          { label: 'Số lượt', show: ({ luot }) => luot, number: true },
          { label: 'Số lít', show: ({ lit }) => html`<b>${showNumber(lit, 2)}</b> L`, number: true, phone: 'first' },
          { label: 'Từ – đến', phone: 'bare', show: ({ tu, den }) => html`${moment(tu)} – ${moment(den)}` },
          me.may('fuel.manage') && {
            label: html`<span class="visually-hidden">Gắn thẻ</span>`,
            end: true,
            show: ({ the }) =>
              the === NO_CARD
                ? nothing
                : html`<button
                    type="button"
                    class="btn btn-link"
                    aria-label="Gắn vào ví… thẻ ${the}"
                    @click=${async () => (await import('./editor')).moSuaVi(undefined, [the])}
                  >
                    Gắn vào ví…
                  </button>`,
          },
        ],
        rows: groupPending(choGan, tenLoaiTheoId),
      })}
      <p class="card-body text-secondary m-0">
        Lượt "không quẹt thẻ" không gán được cho ai — quản lý trạm lập điều chỉnh giảm cho đúng người nếu biết ai đổ.
      </p>
    </section>`
}
