/*
 * Renders an empty host element, into which `open` brings the team's month.
 */
import { html } from 'lit-html'
import { hostOf } from '#giamsatmu/field-minutes'
import { SanluongKLNT } from '#sanluong/team-month/team-month'

export const view = () => html`<div id="klntBody"></div>`
export const open = () => SanluongKLNT.open(hostOf('klntBody'))
