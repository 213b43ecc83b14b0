// The supervisors' minutes of field work.
import { html } from 'lit-html'
import { hostOf } from './host'
import { SanluongNVGS } from '#sanluong/minutes/work-minutes'

export { prepare } from '#sanluong/minutes/work-state'
export const view = () => html`<div id="nvgsBody"></div>`
/**
 * hostOf draws the tab before it returns, so the element exists by the time the module opens.
 */
export const open = () => SanluongNVGS.open(hostOf('nvgsBody'))
