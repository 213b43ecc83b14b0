// What the parts of a guard's own side share: the last point, the agreement, and whether location is refused.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { addCard, myRecord, type Place } from '#diemdanh/page'

export const guard = {
  /** The position of the last point that was recorded. */
  lastRecorded: null as Place | null,
  /** The person agreed to the recording, in a browser. */
  webViTriDongY: false,
  /** Location is refused or switched off: no check-in until it is back. */
  securityGpsDenied: false,
  /** Starts sharing anew; set by whoever shares. */
  restart: () => {},
}

/** Who a guard's records are about. */
export function identity() {
  const user = myRecord()
  const { department, departmentName, position, positionName } = user ?? {}
  return {
    uid: user?.uid ?? '',
    name: user?.name ?? '',
    departmentId: department ?? '',
    departmentName: departmentName ?? '',
    positionId: position ?? '',
    positionName: positionName ?? '',
  }
}

/** The same in the words of the live records, which others write, too. */
export function liveIdentity() {
  const { uid, name, departmentId, departmentName, positionName } = identity()
  return { odoo_id: uid, odoo_name: name, departmentId, departmentName, positionName }
}

// ---- the card of the shift, first in the tab

let card: (() => unknown) | undefined
/** Undefined hides it. */
export function showShiftCard(view: (() => unknown) | undefined) {
  card = view
  redraw()
}
addCard('checkin', 0, 'noSleepSection', () => (card ? html`<div class="mb-2">${card()}</div>` : nothing))
