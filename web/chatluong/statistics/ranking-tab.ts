// The lots of a month, for shipments.
import { html } from 'lit-html'
import { openRanking, rankingView } from './statistics-ranking'

export const view = () => html`<div class="d-grid gap-2">${rankingView()}</div>`
export const open = openRanking
