/*
 * Renders an empty host element, into which `open` brings the fertiliser minutes.
 */
import { html } from 'lit-html'
import { hostOf } from '#giamsatmu/field-minutes'
import { SanluongBpGS } from '#sanluong/minutes/fertiliser-minutes'

export const view = () => html`<div id="bpgsBody"></div>`
export const open = () => SanluongBpGS.open(hostOf('bpgsBody'))
