// A law's state in force, as a coloured word.
import { html } from 'lit-html'
import { beginsAhead, normalizeExpDate } from '#kiemsoatvanban/updates/core/alerts'
import { today } from '#utils/dates'
import { isOut, type Law, statusName } from './core/law'

const looks = { out: 'k-st bad', amended: 'k-st warn', active: 'k-st ok' }

export const lawState = (law: Law) => {
  const day = today()
  if (!isOut(law) && beginsAhead(law, day)) return html`<span class="k-st info">Chưa có hiệu lực</span>`
  // Its last day was entered in time, and nobody has marked it since.
  const end = normalizeExpDate(law.expiredDate)
  const status = !isOut(law) && end && end <= day ? 'expired' : law.status || undefined
  return html`<span class=${looks[isOut({ status }) ? 'out' : status === 'amended' ? 'amended' : 'active']}
    >${statusName(status)}</span
  >`
}
