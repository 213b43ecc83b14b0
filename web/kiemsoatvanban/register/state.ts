// A law's state in force, as a coloured word.
import { html } from 'lit-html'
import { beginsAhead } from '#kiemsoatvanban/updates/core/alerts'
import { today } from '#utils/dates'
import { isOut, type Law, statusName } from './core/law'

const looks = { out: 'k-st bad', amended: 'k-st warn', active: 'k-st ok' }

export const lawState = (law: Law) => {
  if (!isOut(law) && beginsAhead(law, today())) return html`<span class="k-st info">Chưa có hiệu lực</span>`
  return html`<span class=${looks[isOut(law) ? 'out' : law.status === 'amended' ? 'amended' : 'active']}
    >${statusName(law.status || undefined)}</span
  >`
}
