// The departments of the chosen factory, its shifts among them.
import { html } from 'lit-html'
import { askOnce } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { mayBeNamed } from '#components/forms/same-name'
import { redraw } from '#components/screens'
import { recodedShift } from '#nhansu/core/units'
import { type Department, DEPARTMENTS } from '#records/departments'
import type { DepartmentRow } from '#sanxuat/core/organisation'
import * as organisation from '#sanxuat/organisation'
import { SanxuatFactories } from '#sanxuat/page'
import { modules } from '#utils/modules'
import {
  requireAdmin,
  addButton,
  askAndDelete,
  storeFields,
  deleteButton,
  editButton,
  tellFailed,
  numberedList,
  type ReadingState,
  rowActions,
  tellWrong,
} from './shared'
import { changed } from '#utils/news'

/**
 * Labels for the table. The keys must match the values of the choices below: a type offered there
 * but absent here would be shown as a dash.
 */
const types = { ca_sx: 'Ca sản xuất', ca_tn: 'Ca tiếp nhận', quan_ly: 'Bộ phận QL' } as const
const typeChoices = [
  { value: 'ca_sx', label: 'Ca sản xuất' },
  { value: 'ca_tn', label: 'Ca tiếp nhận' },
  { value: 'quan_ly', label: 'Bộ phận quản lý' },
]

/**
 * Shared by the loading, which sets it, and the view, which passes it to the list; a change shows
 * at the next drawing.
 */
let state: ReadingState = 'quiet'

/**
 * A failed reading ends in the state and not in a rejection, so callers can await this without a
 * catch. The list is drawn again in either case and gets this same function for another try.
 */
export async function loadDepartments() {
  state = 'loading'
  try {
    await organisation.loadDepartments()
    state = 'ready'
  } catch (error) {
    console.warn('[departments]', error)
    state = 'failed'
  }
  redraw()
}

declare module '#utils/news' {
  interface News {
    /** One was written or deleted; the production shifts are among them. */
    departments: void
  }
}

/**
 * Tells the listeners first, then reads the departments again so that the table shows what was
 * written.
 */
async function written() {
  changed('departments')
  await loadDepartments()
}

const here = () => modules.currentFactory ?? ''
/**
 * An empty name counts as missing, too: the parent's name comes first, then the factory's, then
 * its bare code.
 */
const scopeName = () => organisation.scope.parent?.name || SanxuatFactories.getName(here()) || here()

/** A department is stored by its id; older records hold a name. */
export const departmentOf = (stored: string | undefined): DepartmentRow | undefined => {
  // Looks only at the parent and children of the chosen factory. Both ca2 and Ca 2 lead to the
  // same row; the parent is tried first and wins if a child bears its name.
  const { parent, children } = organisation.scope
  const own = [...(parent ? [parent] : []), ...children]
  return stored ? own.find(({ id, name }) => id === stored || name === stored) : undefined
}

/**
 * Departments outside the scope are found by id alone. What matches nothing is shown as stored,
 * and no value gives an empty text.
 */
export const departmentName = (stored: string | undefined): string =>
  departmentOf(stored)?.name ?? organisation.allDepartments.find(({ id }) => id === stored)?.name ?? stored ?? ''

/**
 * The form opened last; until one has been opened, saveDepartment does nothing.
 */
let form: Form | undefined

export function openDepartmentModal(id?: string) {
  // Without an id, or with one that is not among the children, this is undefined and the form
  // creates a new department.
  const department = organisation.scope.children.find((one) => one.id === id)
  form = ModalForm.create<DepartmentRow>('adminDepartment', {
    titleConfig: { create: 'Thêm bộ phận mới', edit: 'Sửa bộ phận' },
    saveLabel: 'Lưu',
    customBodyHtml: html`<p>Bộ phận con của: <b>${scopeName()}</b></p>`,
    fields: [
      { key: 'name', label: 'Tên bộ phận *' },
      { key: 'code', label: 'Mã bộ phận', placeholder: 'VD: CSX1' },
      { key: 'type', label: 'Loại', type: 'select', options: typeChoices, defaultValue: 'ca_sx' },
      { key: 'description', label: 'Mô tả', type: 'textarea', full: true },
    ],
    onSave: (typed) => store(typed, department),
  })
  form.open(department)
}

export const saveDepartment = () => form?.save()

/**
 * Gives true only after the record was written. The order matters: the departments must be there
 * before the parent and the other names are read from the scope, and the questions come before the
 * write so that a refusal leaves the record as it was.
 */
async function store(typed: Record<string, any>, department?: DepartmentRow) {
  if (!requireAdmin('Chỉ admin được sửa bộ phận')) return false
  try {
    await organisation.departmentsReady() // else it would belong to no parent
  } catch (error) {
    return tellFailed('Lỗi tải bộ phận: ', error)
  }
  // Built after the waiting above, since the scope may have been empty when the form opened. A
  // factory without a parent department stores null.
  const fields = {
    name: String(typed.name).trim(),
    code: String(typed.code).trim(),
    type: (typed.type || 'ca_sx') as NonNullable<Department['type']>,
    description: String(typed.description).trim(),
    factory: here(),
    parentId: organisation.scope.parent?.id ?? null,
  }
  if (!fields.name) return tellWrong(form!, 'name', 'Vui lòng nhập tên bộ phận')
  // On an edit this list contains the department's own name as well, which is why its present name
  // is passed along to the check.
  const others = organisation.scope.children.map(({ name }) => name)
  if (!(await mayBeNamed(fields.name, others, form!, department?.name))) return false
  if (!(await askOnce(recodedShift(department, fields.code), form!))) return false
  if (!(await storeFields(DEPARTMENTS, fields, department, 'bộ phận'))) return false
  // Not awaited, so the form need not wait for the list to be read again.
  void written()
  return true
}

/**
 * Without a deletion nothing is announced or read again.
 */
export async function deleteDepartment(id: string) {
  if (await askAndDelete(DEPARTMENTS, id, 'bộ phận')) await written()
}

/**
 * Takes rows and names from the scope at every drawing, so it follows a change of factory once
 * that is loaded. The parent is named above the table and is no row of it.
 */
export const departmentsView = () =>
  html`<div class="k-bar align-items-center mb-2">
      ${addButton('+ Thêm bộ phận', () => openDepartmentModal())}
      <span>Phòng ban cha: <b>${scopeName()}</b></span>
    </div>
    ${numberedList({
      heads: ['STT', 'Tên bộ phận', 'Loại', 'Mã', 'Thao tác'],
      rows: organisation.scope.children,
      state,
      again: loadDepartments,
      empty: 'Chưa có bộ phận con',
      cells: ({ id, name, type, code }, number) =>
        html`<td class="k-off">${number}</td>
          <td class="k-called"><b>${name}</b></td>
          <td>${(type && types[type]) ?? '—'}</td>
          <td data-label="Mã">${code}</td>
          ${rowActions(
            editButton(() => openDepartmentModal(id)),
            deleteButton(() => deleteDepartment(id)),
          )}`,
    })}`
