/*
 * Drives the equipment form and the device dossier through the DOM and checks what then lies in
 * the backend that `withBackend` sets up. The first three tests seed a device, load the register,
 * open the dialog, fill its fields by id and submit or click. Saving is asynchronous, so they wait
 * for a visible or stored result before they compare. The last test needs neither page nor
 * backend: it is a table of dates for `daysLeft`.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_EQUIPMENT, labRecords } from '#records/laboratory'
import { DEVICE_RECORD_FIELDS, type LabDevice } from '#records/laboratory-devices'
import { drawNow, show } from '#components/screens'
import { syncLocalToFirestore } from '#chatluong/frame/lists'
import { keepOnDevice } from '#utils/device-store'
import { auth } from '#utils/server/backend'
import { loadEquipment } from './equipment'
import { addDays, today } from '#utils/dates'
import { moHoSoThietBi, tbChonLoai } from './equipment-dossier'
import { openEquipmentModal } from './equipment-form'
import { daysLeft, equipmentView } from './equipment-table'

const field = (id: string) => document.getElementById(id) as HTMLInputElement
/**
 * Setting `value` from a script fires no event, so both are sent by hand: whichever of the two a
 * field listens to, it learns of the text.
 */
function type(id: string, text: string) {
  const input = field(id)
  input.value = text
  input.dispatchEvent(new Event('input', { bubbles: true }))
  input.dispatchEvent(new Event('change', { bubbles: true }))
}
/**
 * A dispatched submit event skips the browser's own check of required fields, so the refusals
 * tested below have to come from the form's code.
 */
const save = () => document.querySelector('#equipmentModal form')!.dispatchEvent(new Event('submit'))

test('a device that reaches the server while it is edited stays one, also with another code', async () => {
  const backend = await withBackend()
  keepOnDevice(labRecords(LAB_EQUIPMENT, auth.currentUser!.uid), [{ id: 'local_1', code: 'TB-1', name: 'Tủ sấy' }])
  await loadEquipment()
  await openEquipmentModal('local_1')
  // The form is already open on `local_1` when the device is uploaded and the register read again.
  // The save that follows must still find that device, although its code changes from TB-1 to TB-2
  // as well.
  await syncLocalToFirestore()
  await loadEquipment()
  type('equip-code', 'TB-2')
  save()
  await vi.waitFor(() => expect(document.getElementById('equipmentModal')).toBeNull())
  const stored = backend.documents.list<LabDevice>(LAB_EQUIPMENT).map(({ data }) => data)
  // The array has one element, so a second copy of the device would fail here, too.
  expect(stored).toEqual([expect.objectContaining({ code: 'TB-2', name: 'Tủ sấy' })])
})

test('the form writes what was changed in it, and nothing that came in meanwhile is lost', async () => {
  const yesterday = addDays(today(), -1)
  const plan = { hieuchuan: { chuKy: 11, moc: '2026-03-20' } }
  const backend = await withBackend({
    [`${LAB_EQUIPMENT}/a`]: { code: 'CB-1', name: 'Cân', status: 'active', plan, nextCalibDate: yesterday, unit: 'mg' },
  })
  const stored = () => backend.documents.list<LabDevice>(LAB_EQUIPMENT).map(({ data }) => data)
  document.body.innerHTML = '<div id="box"></div>'
  show('box', equipmentView)
  await loadEquipment()
  drawNow()
  expect(document.querySelector('#box tbody')!.textContent).toContain('Cần hiệu chuẩn')

  await openEquipmentModal('a')
  // Written behind the open form, which was filled without this note. A save that sent the whole
  // device as the form knows it could lose it.
  backend.documents.set(`${LAB_EQUIPMENT}/a`, { note: 'của người khác' }, { merge: true })
  type('equip-location', ' Phòng cân ')
  type('equip-uValue', '0,0002')
  save()
  await vi.waitFor(() => expect(document.getElementById('equipmentModal')).toBeNull())
  // The blanks around the location are trimmed and the decimal comma is read as a number.
  // `markDue` has set the page's copy to 'calibration-due', so the stored 'active' proves that
  // this reckoned status was not written back.
  expect(stored()).toEqual([
    expect.objectContaining({
      location: 'Phòng cân',
      uValue: 0.0002,
      note: 'của người khác',
      status: 'active', // due by its date: nobody has said more
      nextCalibDate: yesterday, // named by the certificate, not reckoned
      plan,
    }),
  ])

  await openEquipmentModal()
  type('equip-name', '  ')
  save()
  await vi.waitFor(() => expect(document.querySelector('#equipmentModal')!.textContent).toContain('nhập mã và tên'))
  expect(stored()).toHaveLength(1)

  // Differs from the stored CB-1 in case alone and still counts as the same code.
  type('equip-code', 'cb-1') // nobody is asked whether to save what is refused afterwards
  type('equip-name', 'Cân khác')
  save()
  await vi.waitFor(() =>
    expect(document.querySelector('#equipmentModal')!.textContent).toContain('đã có thiết bị khác'),
  )
  expect(stored()).toHaveLength(1)
})

test('a certificate is recorded once, also when the button is pressed twice', async () => {
  const backend = await withBackend({ [`${LAB_EQUIPMENT}/a`]: { code: 'CB-1', name: 'Cân', status: 'active' } })
  await loadEquipment()
  await moHoSoThietBi('a')
  await tbChonLoai('hieuchuan')
  // Draws first, so that the click goes to the button as it stands after the latest change.
  const press = () => {
    drawNow()
    document.getElementById('record-save')!.click()
  }
  await vi.waitFor(() => {
    drawNow()
    expect(document.getElementById('record-save')).not.toBeNull()
  })
  type('record-soGiay', 'HC-12')
  press()
  await vi.waitFor(() => expect(backend.documents.list(DEVICE_RECORD_FIELDS.name)).toHaveLength(1))
  // Each retry presses again until the refusal shows, so the count below holds for two presses or
  // more.
  await vi.waitFor(() => {
    press()
    expect(document.body.textContent).toContain('Đã có bản ghi ngày')
  })
  expect(backend.documents.list(DEVICE_RECORD_FIELDS.name)).toHaveLength(1)
})

// Zero stands for everything outside 1 to 30 days: 31 May is 30 days ahead and counts, 1 June is
// 31 ahead and gives 0, as do the day itself and an empty date.
test.each([
  ['2026-05-02', 1],
  ['2026-05-31', 30],
  ['2026-06-01', 0],
  ['2026-05-01', 0],
  ['', 0],
])('due on %s: %s days are left', (due, days) => expect(daysLeft(due, Date.parse('2026-05-01T02:00:00Z'))).toBe(days))
