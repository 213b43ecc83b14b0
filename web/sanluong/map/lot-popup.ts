// What the popup of a lot says and offers.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { me } from '#utils/me'
import { type MapYield, type Markup, popupParts } from './map-layers'
import type { Plot } from '#records/plots'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import type { LotStyle } from './lot-colours'

/** Text is taken as finished markup: who hands it over has escaped its values. */
export const asMarkup = (content: Markup) => (typeof content === 'string' ? unsafeHTML(content) : content)

/**
 * Anything falsy shows as a dash, a zero as well as an empty text.
 */
const cell = (name: string, value: unknown) =>
  html`<div class="sl-pop-c"><span>${name}</span><b>${value || '—'}</b></div>`

/**
 * Has three answers: nothing without figures, a waiting line while they load, and then the yield,
 * with a second line where `qhbc` is given.
 */
function yieldLine(figures: MapYield | undefined) {
  if (!figures) return nothing
  if (figures.loading) return html`<div class="sl-pop-sl sl-pop-wait">⏳ Đang tải năng suất…</div>`
  // Missing numbers become 0. Whether there is a yield depends on `qk`, not on `ns`, and the day
  // in `until` follows the text in either case.
  const { qk = 0, ns = 0, asOf, qhbc, qhbcChiTiet } = figures
  const until = asOf ? ` · đến ${showDay(asOf)}` : ''
  return html`<div class="sl-pop-sl">
      ${qk > 0 ? html`📊 <b>${showNumber(ns, 0)} kg/ha</b> · ${showNumber(qk, 0)} kg quy khô` : '📊 Chưa có sản lượng'}${until}
    </div>
    ${qhbc ? html`<div class="sl-pop-sl">📐 <b>${qhbc}</b>${qhbcChiTiet ? ` · ${qhbcChiTiet}` : ''}</div>` : nothing}`
}

/**
 * `act` gets the key of the button pressed, such as "detail" or "handle"; the popup itself carries
 * nothing out.
 */
export interface PopupContent {
  plot: Plot
  style: LotStyle
  alerted: boolean
  figures: MapYield | undefined
  extra: Markup
  act: (action: string) => void
}

/**
 * Builds the whole popup from what it is handed, apart from `popupParts`, to which other layers
 * add their own pieces, and `me.writes`, which decides on the button for reporting an alert. The
 * button for handling one shows only on an alerted lot. Values of the plot go in as text, while a
 * string in `extra` is read as markup.
 */
export function lotPopup({ plot, style, alerted, figures, extra, act }: PopupContent) {
  const { name, loCode, code, team, to, area, year, giong, certificate } = plot
  const action = (key: string, label: string, main = false) =>
    button(label, () => act(key), { look: main ? 'btn btn-sm btn-primary' : 'btn btn-sm btn-outline-secondary' })
  // The title is the name, else `loCode`, else `code`. A plot without `loCode` also gets the
  // warning that it matches no lot of the list.
  return html`<div class="sl-popup">
    <div class="sl-pop-h">
      <span class="sl-pop-ten">${name ? `Lô ${name}` : loCode || code}</span>
      <span class="sl-pop-chip"><i style="background:${style.color};border-color:${style.b}"></i>${style.label}</span>
    </div>
    <div class="sl-pop-sub">${[loCode || code, team, pointLabel(to)].filter(Boolean).join(' · ')}</div>
    <div class="sl-pop-g">
      ${cell('Diện tích', area && `${showNumber(area, 2)} ha`)} ${cell('Năm trồng', year)} ${cell('Giống', giong)}
      ${cell('Chứng chỉ', certificate)}
    </div>
    ${yieldLine(figures)} ${loCode ? nothing : html`<div class="sl-pop-warn">⚠️ Lô chưa khớp danh mục lô.</div>`}
    ${alerted ? html`<div class="sl-pop-warn">⚠️ Lô đang có cảnh báo chưa xử lý xong.</div>` : nothing}
    ${popupParts.map((part) => part(plot))} ${extra ? asMarkup(extra) : nothing}
    <div class="sl-popup-act">
      ${action('detail', '📋 Hồ sơ lô', true)} ${action('catalog', '🗂️ Danh mục lô')}
      ${action('cn', '👥 Ai cạo lô này')} ${action('pc', '✂️ Phần cạo')}
      ${me.writes ? action('alert', '⚠️ Báo cảnh báo') : nothing}
      ${alerted ? action('handle', '🛠️ Xử lý cảnh báo') : nothing}
    </div>
  </div>`
}
