// The dialog of one ordering session.
import { ModalForm } from '#components/forms/modal-form'
import { mayBeNamed } from '#components/forms/same-name'
import { saveForm } from '#components/forms/save-form'
import { showToast } from '#components/toast'
import { SESSIONS_FIELDS, SUPPLY_SESSIONS, type SupplySession } from '#records/supplies'
import { newCode } from '#utils/codes'
import { dayOf } from '#utils/dates'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { notifyNewSession } from '#vpp/notices/queue'
import { allSessions, myRecord } from '#vpp/page'
import { loadSessions } from './sessions'

/**
 * What the dialog hands back on saving. The dates are still strings here; saveSession turns them
 * into Date objects for storing but keeps the strings for comparing with the record. The names
 * must stay those of the fields below, as the cast in onSave checks nothing.
 */
interface Typed {
  name: string
  startDate: string
  endDate: string
  status: SupplySession['status']
  description: string
}

/** Sending the same form twice makes one session. */
let newId = ''

const form = ModalForm.create<SupplySession>('sessionForm', {
  titleConfig: { create: '📅 Tạo Đợt Đăng Ký', edit: '✏️ Sửa Đợt Đăng Ký' },
  missing: 'Vui lòng điền đầy đủ thông tin',
  leaveOutside: false,
  holds: SESSIONS_FIELDS,
  fields: [
    {
      key: 'name',
      label: 'Tên đợt',
      required: true,
      full: true,
      // Trimmed before the test, so a name of three spaces is refused; saveSession trims again
      // before storing.
      validate: (name: string) => !!name.trim() || 'Chưa có tên',
    },
    { key: 'startDate', label: 'Từ ngày', type: 'date', required: true },
    {
      key: 'endDate',
      label: 'Đến ngày',
      type: 'date',
      required: true,
      // Compares the strings as text, which sorts rightly for dates written year first:
      // '2026-04-01' >= '2026-03-31' holds. A session of one day, with both dates equal, passes.
      validate: (end: string, { startDate }) => end >= startDate || 'Ngày kết thúc đứng trước ngày bắt đầu',
    },
    {
      key: 'status',
      label: 'Trạng thái',
      type: 'select',
      defaultValue: 'open',
      options: [
        { value: 'open', label: 'Đang mở' },
        { value: 'closed', label: 'Đã đóng' },
      ],
    },
    { key: 'description', label: 'Mô tả', type: 'textarea', rows: 2, full: true },
  ],
  // Drawn when the dialog opens and not on saving: a second try after a failed write goes to the
  // same document, and setDoc replaces it instead of adding another.
  onOpen: () => void (newId = newCode()),
  onSave: (data, id, record) => saveSession(data as Typed, id, record),
})

/**
 * Edits the copy from the last read of the sessions; without an id the form opens empty, for a new
 * one.
 */
export function openSessionModal(id?: string) {
  form.open(id ? allSessions.find((one) => one.id === id) : undefined)
}

/**
 * Checks the name, writes, then announces and reloads. It gives false when the name is turned down
 * or the write fails, in both cases before anything is announced.
 */
async function saveSession(typed: Typed, id?: string, record?: SupplySession) {
  const { id: uid, name: userName } = myRecord()
  const stamps = { updatedAt: serverTimestamp(), updatedBy: uid, updatedByName: userName }
  const { startDate, endDate, status } = typed
  const [name, description] = [typed.name.trim(), typed.description.trim()]
  const fields = { name, startDate: new Date(startDate), endDate: new Date(endDate), status, description }
  const names = allSessions.map((one) => one.name)
  if (!(await mayBeNamed(name, names, form, record?.name))) return false
  try {
    if (id) {
      // Only what was changed here: the warehouse and colleagues write other fields meanwhile.
      const before = { ...record!, startDate: dayOf(record!.startDate), endDate: dayOf(record!.endDate) }
      // The dates in `fields` are Date objects, which are never equal to one another by `!==`, so
      // the typed strings are compared with the days of the record. Moving just the end from
      // 2026-03-31 to 2026-04-05 leaves `endDate` alone in `mine`. A missing description counts as
      // '', so leaving it empty is no change.
      const changed = Object.entries(fields).filter(([key]) => {
        const now = key === 'name' ? name : key === 'description' ? description : typed[key as keyof Typed]
        return now !== (before[key as keyof Typed] ?? '')
      })
      await saveForm<SupplySession>({
        at: doc(db, SUPPLY_SESSIONS, id),
        shown: record!,
        mine: Object.fromEntries(changed),
        stamps,
      })
    } else
      await setDoc(doc(db, SUPPLY_SESSIONS, newId), {
        ...fields,
        ...stamps,
        orderCount: 0,
        createdAt: serverTimestamp(),
        createdBy: uid,
        createdByName: userName,
      })
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi lưu đợt đăng ký: ${reasonOf(error)}`, 'error')
    return false
  }
  showToast(id ? 'Cập nhật đợt đăng ký thành công' : 'Tạo đợt đăng ký thành công', 'success')
  if (!id && status === 'open') {
    // Reached just for a new session that starts open; saving an existing one as open again sends
    // nothing. The form does not wait for the sending.
    void notifyNewSession(newId, name, endDate)
    showToast('Đang gửi thông báo đến người dùng...', 'info')
  }
  // Not awaited: loadSessions catches its own read errors and redraws at its end, so the save
  // counts as done either way.
  void loadSessions()
  return true
}

publish({ openSessionModal })
