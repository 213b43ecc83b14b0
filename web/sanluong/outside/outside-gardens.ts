// Gardens that outsiders tap: the register, and their month below it.
import { html } from 'lit-html'
import { drawNow } from '#components/screens'
import { doiName } from '#sanluong/core/names'
import { DOIS, LOS, TOS } from '#sanluong/page'
import { _myDois } from '#sanluong/rights'
import { SanluongVuonNgoai } from './outside-register'
import { modules } from '#utils/modules'

SanluongVuonNgoai.init({
  canEdit: () => !!modules.CAN_EDIT,
  myDois: _myDois,
  user: () => modules.currentUser,
  dois: () => DOIS,
  tos: () => TOS,
  los: () => LOS,
  doiName,
})

export const view = () => html`<div id="vnBang" style="min-width:0"></div>`

export function open() {
  drawNow() // its box has to stand before it is filled
  return SanluongVuonNgoai.render()
}
