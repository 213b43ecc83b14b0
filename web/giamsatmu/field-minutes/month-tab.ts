// What was accepted of a team's field work in a month.
import { html } from 'lit-html'
import { hostOf } from './host'
import { SanluongKLNT } from '#sanluong/team-month/team-month'

export const view = () => html`<div id="klntBody"></div>`
export const open = () => SanluongKLNT.open(hostOf('klntBody'))
