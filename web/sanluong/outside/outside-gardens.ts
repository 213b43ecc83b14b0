// Gardens that outsiders tap: the register, and their month below it.
import { html } from 'lit-html'
import { drawNow } from '#components/screens'
import { SanluongVuonNgoai } from './outside-register'

export const view = () => html`<div id="vnBang" style="min-width:0"></div>`

export function open() {
  drawNow() // its box has to stand before it is filled
  return SanluongVuonNgoai.render()
}
