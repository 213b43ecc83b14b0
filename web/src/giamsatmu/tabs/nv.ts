/*
 * Renders an empty host for the work minutes, opens them in it and passes on their `prepare`.
 */
import { html } from 'lit-html'
import { hostOf } from '#giamsatmu/field-minutes'
import { SanluongNVGS } from '#sanluong/minutes/work-minutes'

export { prepare } from '#sanluong/minutes/work-state'
export const view = () => html`<div id="nvgsBody"></div>`
export const open = () => SanluongNVGS.open(hostOf('nvgsBody'))
