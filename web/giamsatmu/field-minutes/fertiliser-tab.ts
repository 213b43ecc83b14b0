// The supervisors' minutes of fertilising.
import { html } from 'lit-html'
import { hostOf } from './host'
import { SanluongBpGS } from '#sanluong/minutes/fertiliser-minutes'

export { prepare } from '#sanluong/minutes/fertiliser-state'
/**
 * The id must be the one that open hands over: the module fills the element found by it.
 */
export const view = () => html`<div id="bpgsBody"></div>`
export const open = () => SanluongBpGS.open(hostOf('bpgsBody'))
