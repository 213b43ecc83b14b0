// What both tables of assignments show in their cells.
import { html, nothing } from 'lit-html'
import type { LabAssignment, LabLevel } from '#records/laboratory'
import { narrow } from '#components/page/narrow'
import { showDay } from '#utils/dates'
import { levelOf, jobLevels } from '#chatluong/frame/core/levels'
import { deleteStaff, mayAssign } from '#chatluong/people/staff'
import { openStaffModal } from './staff-form'

export const noneMark = html`<span class="text-body-tertiary" aria-hidden="true">·</span>`

/** Behind a sign that would else be drawn as a coloured picture. */
export const TEXT_SIGN = '\uFE0E'

export function levelSign(stored: LabLevel | undefined) {
  const level = levelOf(stored)
  if (!level) return noneMark
  const { sign, hint, look } = jobLevels[level]
  return html`<b class=${look} title=${hint}>${sign}${TEXT_SIGN}</b>`
}

export function validityText({ validFrom, validTo }: LabAssignment) {
  return validFrom ? `${showDay(validFrom)} → ${validTo ? showDay(validTo) : 'Nay'}` : '-'
}

export const buttons = (one: LabAssignment) =>
  mayAssign(one)
    ? html`<button type="button" class="btn btn-link" @click=${() => openStaffModal(one.id)}>Sửa</button
        ><button type="button" class="btn btn-link text-danger" @click=${() => deleteStaff(one.id)}>Xóa</button>`
    : nothing

/** The buttons stay in sight while a wide table is moved; on a phone they would cover it. */
export const buttonCell = () => (narrow.matches ? '' : 'position-sticky end-0 bg-white border-start')
export const buttonHead = () => (narrow.matches ? '' : 'end-0 z-3 border-start')
