// What a lot's dossier shows of the land titles that cover it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { empty } from '#components/screens'
import { type DossierRecord, SanluongDossier } from '#sanluong/dossier'
import { switchTab } from '#sanluong/frame'
import { showDay, today } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { isExpired } from './core/title-rules'
import { SanluongSoDat, type StoredTitle } from './land-titles'

/**
 * The dossier closes first, then the tab changes. The form opens only if `switchTab` agrees, and
 * the null id makes it a new title that starts with this lot. The tab's code is imported only at
 * that point.
 */
async function addFor({ code }: DossierRecord) {
  SanluongDossier.close()
  if (await switchTab('sodat')) (await import('./title-tab')).SanluongSoDatTab.form(null, code)
}

function title(one: StoredTitle) {
  const kind = SanluongSoDat.loaiOf(one.loai)
  // Facts with an empty value are left out of the card below. That is why a null area becomes ''
  // here instead of a text with a unit, which would always be shown.
  const facts: [string, unknown][] = [
    ['Ngày cấp', showDay(one.ngayCap)],
    ['Cơ quan cấp', one.coQuanCap],
    [
      'Thời hạn',
      isExpired(one, today()) ? html`<b class="text-danger">${showDay(one.thoiHan)} ⛔</b>` : showDay(one.thoiHan),
    ],
    ['Diện tích trên sổ', one.dienTich === null ? '' : `${showNumber(one.dienTich, 2)} ha`],
    ['Các lô thuộc sổ', one.loCodes.join(', ')],
    ['Ghi chú', one.ghiChu],
  ]
  return html`<article class="sld-card">
    <h3 class="h6 mb-2">${kind.i} ${one.soHieu || '(chưa số)'} <small class="text-secondary">${kind.n}</small></h3>
    <dl class="k-facts mb-0">
      ${facts.map(([name, value]) =>
        value
          ? html`<dt>${name}</dt>
              <dd>${value}</dd>`
          : nothing,
      )}
    </dl>
    ${one.files.map(
      ({ ten, url }) =>
        html`<a class="d-block text-break py-2 py-md-0" href=${safeUrl(url)} target="_blank" rel="noopener"
          >📎 ${ten}</a
        >`,
    )}
  </article>`
}

/**
 * The titles are loaded before the drawing function is handed out. That function looks them up
 * itself, so each redraw shows what the store holds then; a failed load rejects before anything is
 * drawn.
 */
export async function render(lot: DossierRecord) {
  await SanluongSoDat.load()
  return () => {
    const titles = SanluongSoDat.forLot(lot.code)
    return html`${
      me.may('garden.edit')
        ? button('＋ Thêm sổ', () => addFor(lot), { look: 'btn btn-outline-secondary mb-3' })
        : nothing
    }
    ${
      titles.length
        ? html`<div class="d-grid gap-2">${titles.map(title)}</div>`
        : empty('Chưa có sổ đất nào ghi lô này.', nothing, '📕')
    }`
  }
}
