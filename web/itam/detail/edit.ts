// What the IT staff say about a computer: its name, whose it is, where it stands; its removal; and the department of all
// computers that have none yet, by the name that their agents were told.
import { html } from 'lit-html'
import { ask, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { choiceGroup, choices } from '#components/choices'
import { saveForm } from '#components/forms/save-form'
import { typed } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { ItamAccess, itamGuard } from '#itam/access'
import { departmentGroups, matchByName } from '#itam/core/departments'
import { deptName, type Device, deviceById, deviceLabel, facName, page } from '#itam/page'
import { IT_DEVICES, IT_INVENTORY, type ItDevice, type OfficeData } from '#records/it-assets'
import { inTransactions } from '#utils/documents/batches'
import { db, doc, runTransaction } from '#utils/db'
import { publish } from '#utils/modules'

// ---- editing

/** As the form showed it first: only what differs from it is written. */
let editing: Device | undefined

const fields: Record<keyof OfficeData, string> = {
  displayName: 'eName',
  department: 'eDept',
  departmentId: 'eDeptId',
  location: 'eLoc',
  machineType: 'eType',
  ownership: 'eOwn',
}

const names: Record<keyof OfficeData, string> = {
  displayName: 'Tên máy',
  department: 'Đơn vị (ghi theo máy)',
  departmentId: 'Đơn vị (cơ cấu tổ chức)',
  location: 'Vị trí',
  machineType: 'Loại máy',
  ownership: 'Sở hữu',
}

/** The groups of the department choice. One that the catalog has lost stays on offer, or saving would take it away. */
export function fillEditDeptOptions(chosen = editing?.departmentId) {
  const groups = departmentGroups(page.departments, facName)
  const lost = chosen && !page.departments.some(({ id }) => id === chosen)
  return html`<option value="">— Không gán —</option>
    ${lost ? html`<option value=${chosen}>${deptName(chosen)}</option>` : ''}
    ${groups.map(({ label, items }) => choiceGroup(label, items))}`
}

const types = [
  { value: 'laptop', label: 'Laptop' },
  { value: 'pc', label: 'PC' },
]
const owners = [
  { value: 'company', label: 'Công ty' },
  { value: 'personal', label: 'Cá nhân' },
]

export function openEdit(id: string) {
  const device = deviceById(id)
  if (!device) return
  editing = device
  const text = (key: keyof OfficeData) =>
    html`<div>
      <label class="form-label" for=${fields[key]}>${names[key]}</label>
      <input class="form-control" id=${fields[key]} .value=${unlessTyped(device[key])} />
    </div>`
  const select = (key: keyof OfficeData, options: unknown) =>
    html`<div>
      <label class="form-label" for=${fields[key]}>${names[key]}</label>
      <select class="form-select" id=${fields[key]} .value=${unlessTyped(device[key])}>
        ${options}
      </select>
    </div>`
  openDialog({
    id: 'ovEdit',
    title: `Sửa máy ${deviceLabel(device)}`,
    body: () =>
      html`<div class="d-grid gap-3">
        ${text('displayName')} ${select('departmentId', fillEditDeptOptions())} ${text('department')}
        ${text('location')} ${select('machineType', choices(types, undefined, 'Chưa rõ'))}
        ${select('ownership', choices(owners, undefined, 'Chưa rõ'))}
      </div>`,
    save: { label: '💾 Lưu máy', run: saveEdit },
    closed: () => (editing = undefined),
  })
}

/** Answers false when nothing was written. */
export async function saveEdit() {
  if (!editing || !itamGuard('device:edit')) return false
  const before = editing
  const all = Object.entries(fields) as [keyof OfficeData, string][]
  const now = all.map(([key, id]) => [key, typed(id)] as const).filter(([key, value]) => value !== (before[key] ?? ''))
  if (!now.length) return true
  const to = now.find(([key]) => key === 'departmentId')?.[1]
  const away = {
    title: 'Chuyển máy sang đơn vị khác?',
    text: `${to ? `“${deptName(to)}”` : 'Máy không gán đơn vị'} không thuộc phạm vi của bạn: lưu xong bạn không còn thấy máy này và không chuyển lại được.`,
    yes: 'Chuyển máy',
  }
  if (to !== undefined && !ItamAccess.inDeptScope(to) && !(await ask(away))) return false
  try {
    const idOf = (name: string) => fields[name as keyof OfficeData]
    const mine = Object.fromEntries(now)
    await saveForm<ItDevice>({ at: doc(db, IT_DEVICES, before.id), shown: before, mine, idOf, done: 'Đã lưu máy' })
  } catch (error) {
    // Who has a limit is refused what is gone, as if he had lost his rights.
    const isGone = !deviceById(before.id)
    showToast(`Lỗi lưu: ${isGone ? 'máy này vừa bị xóa, hoặc chuyển sang đơn vị khác.' : reasonOf(error)}`, 'error')
    return false
  }
  return true
}

// ---- matching

export async function matchDepartments() {
  if (!itamGuard('device:assign')) return
  if (!page.departments.length) return showAlert('Chưa nạp được cơ cấu tổ chức (categoryDepartments).')
  const candidates = page.devices.filter(({ departmentId, department }) => !departmentId && department)
  if (!candidates.length) return showAlert('Không có máy nào cần khớp (đã gán hết hoặc không có đơn vị).')
  const { found, ambiguous, missing } = matchByName(candidates, page.departments)
  try {
    await inTransactions(db, found, (batch, { id, departmentId }) =>
      batch.update(doc(db, IT_DEVICES, id), { departmentId }),
    )
  } catch (error) {
    return showToast(`Lỗi khớp: ${reasonOf(error)}`, 'error')
  }
  const lines = [
    'Khớp tự động xong:',
    `• ${found.length} máy đã gán đơn vị.`,
    ambiguous && `• ${ambiguous} máy trùng tên nhiều đơn vị → gán tay.`,
    missing && `• ${missing} máy không tìm thấy đơn vị khớp → gán tay.`,
  ]
  return showAlert(lines.filter(Boolean).join('\n'))
}

// ---- deleting

export async function delDevice(id: string) {
  if (!itamGuard('device:delete')) return
  const sure = await ask({
    title: `Xóa máy "${deviceLabel(deviceById(id) ?? { id })}" khỏi hệ thống?`,
    text: '(Agent trên máy đó sẽ tự enroll lại ở lần gửi sau)',
    yes: 'Xóa máy',
    no: 'Giữ lại',
    danger: true,
  })
  if (!sure) return
  try {
    await runTransaction(db, async (transaction) => {
      transaction.delete(doc(db, IT_INVENTORY, id))
      transaction.delete(doc(db, IT_DEVICES, id))
    })
  } catch (error) {
    showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
}

publish({ openEdit, fillEditDeptOptions, saveEdit, matchDepartments, delDevice })
