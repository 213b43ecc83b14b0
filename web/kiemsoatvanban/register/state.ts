// A law's state in force, as a coloured word.
import { html } from 'lit-html'
import { isOut, type Law, statusName } from './core/law'

const looks = { out: 'k-st bad', amended: 'k-st warn', active: 'k-st ok' }

export const lawState = (law: Law) =>
  html`<span class=${looks[isOut(law) ? 'out' : law.status === 'amended' ? 'amended' : 'active']}
    >${statusName(law.status || undefined)}</span
  >`
