// The station at a glance: its link, the period's figures, the wallets and the charts.
import { html } from 'lit-html'
import { veTomTatVi } from '#nhienlieu/wallets/summary'
import { chartNgay, detailCharts } from './charts'
import { veKPI } from './figures'
import { linkState } from './link-state'

export const view = () =>
  html`<section class="d-grid gap-3">${linkState()} ${veKPI()}</section>
    <section class="d-grid gap-3">${veTomTatVi()}</section>
    <section class="d-grid gap-3">${chartNgay()} ${detailCharts()}</section>`
