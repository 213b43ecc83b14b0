import { html } from 'lit-html'
import { hostOf } from '#giamsatmu/field-minutes'
import { SanluongNVGS } from '#sanluong/minutes/work-minutes'

export const view = () => html`<div id="nvgsBody"></div>`
export const open = () => SanluongNVGS.open(hostOf('nvgsBody'))
