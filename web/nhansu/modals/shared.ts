// What the dialogs of the personnel page share: what is said after a save, the confirmation, and their choices.
import { html } from 'lit-html'
import { ask } from '#components/dialog'
import { nameOfDepartment, nameOfPosition } from '#records/departments'
import { reasonOf } from '#utils/reason'
import type { Choice } from '#components/choices'
import type { Form } from '#components/forms/modal-form'
import { showToast } from '#components/toast'
import { byName } from '#nhansu/core/people'
import { sortByOrder } from '#nhansu/core/units'
import { NhansuMain } from '#nhansu/page'
import { NhansuState } from '#nhansu/state'
import { toldApart } from '#utils/lists/namesakes'

export const failed = (error: unknown) => {
  console.error('[personnel]', error)
  showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  return false
}

/** Says at the field and in a toast what is missing there; the form stays. */
export function wrong(form: Form, key: string, message: string) {
  form.setFieldError(key, message)
  showToast(message, 'error')
  return false
}

/** True when it is stored; then everything is read again. Without a `message` the work has said it. */
export async function store(work: () => Promise<unknown>, message = 'Đã lưu') {
  try {
    await work()
  } catch (error) {
    return failed(error)
  }
  if (message) showToast(message, 'success')
  NhansuMain.loadAll().catch(failed)
  return true
}

/** Asks, then does it; the operation reports its own failures. */
export async function confirmDialog(message: unknown, run: () => unknown) {
  if (await ask({ title: '⚠️ Xác nhận', text: message, yes: 'Xác nhận', danger: true })) await run()
}

export const confirmDeletion = (what: string, name: string, form: Form | undefined, run: () => Promise<unknown>) =>
  confirmDialog(html`Xóa ${what} <b>${name}</b>?`, async () => {
    if (await store(run, 'Đã xóa')) form?.close()
  })

/** "0" and what is no number mean: without an order. */
export const wholeNumber = (typed: unknown) => Math.trunc(Number(typed) || 0) || null

const lowest = 999
export const positionsByLevel = () =>
  [...NhansuState.positions].sort((a, b) => (a.level || lowest) - (b.level || lowest))

/** It comes with the department. */
export const factoryOf = (department: string | undefined) => NhansuState.dept(department)?.factory ?? ''

// ---- choices

/** With the factory: each has a "Ca 1". */
export const departmentChoices = (departments = sortByOrder(NhansuState.departments)): Choice[] =>
  departments.map((one) => {
    const factory = NhansuState.getFactories().find(({ id }) => id === one.factory)?.name
    const name = nameOfDepartment(one)
    return { value: one.id, label: factory && factory !== name ? `${name} (${factory})` : name }
  })
export const factoryChoices = (): Choice[] =>
  NhansuState.getFactories().map(({ id, name }) => ({ value: id, label: name || id }))
export const positionChoices = (): Choice[] =>
  positionsByLevel().map((one) => ({
    value: one.id,
    label: `${nameOfPosition(one)}${one.level ? ` (Bậc ${one.level})` : ''}`,
  }))
export const teamChoices = (department: string): Choice[] =>
  sortByOrder(NhansuState.allTeams.filter((team) => team.department === department)).map(({ id, name = id }) => ({
    value: id,
    label: name,
  }))
/** Who works in a department now. */
export function peopleChoices(department: string): Choice[] {
  const people = NhansuState.allPersonnel.filter((one) => one.department === department && !one.disabled).sort(byName)
  const shown = toldApart(people, ({ hoTen, employeeCode }) => ({ name: hoTen, code: employeeCode }))
  return people.map((one) => ({ value: one.id, label: shown(one) }))
}

/** A stored value stays to be chosen, also where its entry has gone. */
export const withStored = (offered: Choice[], stored: string | undefined, label = stored): Choice[] =>
  !stored || offered.some(({ value }) => value === stored)
    ? offered
    : [...offered, { value: stored, label: label || stored }]
