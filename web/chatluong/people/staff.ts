// Who does what in the laboratory, and until when. The rights of the whole page rest on this list.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { LAB_ASSIGNMENTS, type LabAssignment } from '#records/laboratory'
import { showDay, today } from '#utils/dates'
import { later, publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { compareText } from '#utils/text'
import { holdsOn } from '#chatluong/frame/core/assignments'
import { labList } from '#chatluong/frame/lists'
import { staffAssignments } from '#chatluong/frame/page'

export const assignments = labList<LabAssignment>(LAB_ASSIGNMENTS, {
  rows: staffAssignments,
  // Who also stands in for somebody keeps his own position on the table of jobs: the first one is printed.
  order: (a: LabAssignment, b: LabAssignment) =>
    compareText(a.name, b.name) || compareText(a.validFrom ?? '', b.validFrom ?? ''),
  // Whose assignment was renewed goes on at once.
  followed: (before, now) =>
    void ([...before, ...now].some(isOwnAssignment) && Permissions.loadRights().catch(() => {})),
})

export const loadStaff = () => assignments.load()
globalThis.addEventListener?.('online', () => assignments.problem && void loadStaff())

/** Whose assignment the device knows begins with it; what has changed since follows. */
export async function staffKnown() {
  await assignments.showCopy()
  if (!staffAssignments.some(isOwnAssignment)) await loadStaff()
}

/** Nobody but an administrator changes his own rights. */
export function isOwnAssignment({ userId }: Pick<LabAssignment, 'userId'>) {
  const { id, email } = me.record ?? {}
  return !!userId && [id, email, email?.split('@')[0]].includes(userId)
}
/** Most assignments end with the year: since when the person's has not held, and what to do; '' while one does. */
export function endedText() {
  const own = staffAssignments.filter(isOwnAssignment)
  if (own.some((one) => holdsOn(today(), one))) return ''
  const last = own.flatMap(({ validTo }) => (validTo && validTo < today() ? validTo : [])).sort().at(-1) // prettier-ignore
  return last ? `đã hết hạn ngày ${showDay(last)}. Nhờ quản lý nhân sự của phòng gia hạn.` : ''
}
export const mayAssign = (one: Pick<LabAssignment, 'userId'>) =>
  me.may('laboratory.canManageHR') && (me.isAdmin || !isOwnAssignment(one))

export async function deleteStaff(id: string) {
  const one = assignments.byId(id)
  if (!one) return
  if (!mayAssign(one)) return showToast('Chỉ admin hoặc người có quyền Quản lý NS mới xoá được phân công', 'error')
  const text = `${one.name ?? ''} — các quyền của phân công này hết hiệu lực ngay.`
  if (!(await ask({ title: 'Xóa phân công này?', text, yes: 'Xóa phân công', no: 'Giữ lại', danger: true }))) return
  try {
    await assignments.remove(id, `Phân công: ${one.name ?? id}`)
  } catch (error) {
    return showToast(`Không xóa được: ${reasonOf(error)}`, 'error')
  }
  await loadStaff()
}

publish({ loadStaff, deleteStaff })
publish(later(() => import('./staff/staff-table'), 'renderStaff'))
publish(later(() => import('./staff/staff-form'), 'openStaffModal', 'editStaff'))
publish(later(() => import('./staff/staff-export'), 'exportStaff'))
declare module '#utils/modules' {
  interface Modules {
    loadStaff: typeof loadStaff
  }
}
