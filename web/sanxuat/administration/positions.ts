// The company's positions.
import { html } from 'lit-html'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { mayBeNamed } from '#components/forms/same-name'
import { redraw } from '#components/screens'
import { type Position, POSITIONS } from '#records/departments'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import {
  requireAdmin,
  addButton,
  askAndDelete,
  storeFields,
  deleteButton,
  editButton,
  numberedList,
  type ReadingState,
  rowActions,
  tellWrong,
} from './shared'

type PositionRow = Position & { id: string }

export const positions = { rows: [] as PositionRow[], state: 'quiet' as ReadingState }

/** Without a level a position stands behind all others. */
const place = ({ level }: Position) => level || 99

export async function loadPositions() {
  positions.state = 'loading'
  try {
    const rows = await CatalogCache.list<Position>(db, POSITIONS)
    positions.rows = rows.sort((a, b) => place(a) - place(b))
    positions.state = 'ready'
  } catch (error) {
    console.warn('[positions]', error)
    positions.state = 'failed'
  }
  redraw()
}

export const positionName = (id: string | undefined) =>
  (id && positions.rows.find((one) => one.id === id)?.name) || id || ''

let form: Form | undefined

export function openPositionModal(id?: string) {
  const position = positions.rows.find((one) => one.id === id)
  form = ModalForm.create<PositionRow>('adminPosition', {
    titleConfig: { create: 'Thêm chức vụ mới', edit: 'Sửa chức vụ' },
    saveLabel: 'Lưu',
    fields: [
      { key: 'name', label: 'Tên chức vụ *' },
      { key: 'code', label: 'Mã chức vụ', placeholder: 'VD: CT' },
      { key: 'level', label: 'Cấp bậc (1 = cao nhất)', type: 'number', min: 0 },
      { key: 'description', label: 'Mô tả', type: 'textarea', full: true },
    ],
    onSave: (typed) => store(typed, position),
  })
  form.open(position)
}

export const savePosition = () => form?.save()

async function store(typed: Record<string, any>, position?: PositionRow) {
  if (!requireAdmin('Chỉ admin được sửa chức vụ')) return false
  const fields = {
    name: String(typed.name).trim(),
    code: String(typed.code).trim(),
    level: Math.trunc(typed.level ?? 0) || null,
    description: String(typed.description).trim(),
  }
  if (!fields.name) return tellWrong(form!, 'name', 'Vui lòng nhập tên chức vụ')
  const others = positions.rows.map(({ name }) => name)
  if (!(await mayBeNamed(fields.name, others, form!, position?.name))) return false
  if (!(await storeFields(POSITIONS, fields, position, 'chức vụ'))) return false
  void loadPositions()
  return true
}

export async function deletePosition(id: string) {
  if (await askAndDelete(POSITIONS, id, 'chức vụ')) await loadPositions()
}

export const positionsView = () =>
  html`<div class="k-bar mb-2">${addButton('+ Thêm chức vụ', () => openPositionModal())}</div>
    ${numberedList({
      heads: ['STT', 'Tên chức vụ', 'Mã', 'Cấp bậc', 'Thao tác'],
      rows: positions.rows,
      state: positions.state,
      again: loadPositions,
      empty: 'Chưa có chức vụ',
      cells: ({ id, name, code, level }, number) =>
        html`<td class="k-off">${number}</td>
          <td class="k-called"><b>${name}</b></td>
          <td data-label="Mã">${code}</td>
          <td data-label="Cấp bậc">${level}</td>
          ${rowActions(
            editButton(() => openPositionModal(id)),
            deleteButton(() => deletePosition(id)),
          )}`,
    })}`
