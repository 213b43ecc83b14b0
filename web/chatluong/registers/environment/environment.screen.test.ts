/*
 * Drives the environment register through its dialogs against a test backend and compares what the
 * screen says with what is stored. The first test follows one sheet from its creation to a second
 * sheet with another device; the other takes a reading offline and follows it to the backend.
 * Controls are found by their text or id, through the small helpers below. The rows of the
 * register outlive a test, so the second one waits until the list holds just its own sheet before
 * it opens it.
 */
import { expect, test, vi } from 'vitest'
import { cutNetwork, networkReturns, withBackend } from '#backend/testing'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { ENV_AREAS, ENV_SHEETS, type EnvSheet } from '#records/laboratory-registers'
import { loadEquipment } from '#chatluong/equipment/equipment'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { QlclMoiTruong } from './environment'
import { headOf } from './environment-head'
import { addDays, today } from '#utils/dates'
import { db, disableNetwork } from '#utils/db'

/**
 * The last enabled match is clicked, so a button further down the document wins over an earlier
 * one with the same words. The poll also waits for a button that is still disabled.
 */
const press = async (text: string) => {
  const button = () =>
    [...document.querySelectorAll<HTMLButtonElement>('button:not([disabled])')]
      .filter((one) => one.textContent.includes(text))
      .at(-1)
  await expect.poll(button).toBeTruthy()
  button()!.click()
}
/**
 * Setting a value from code fires no event, so the change that a person's typing would cause is
 * sent by hand.
 */
const type = (id: string, value: string) => {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  field.dispatchEvent(new Event('change', { bubbles: true }))
}

/**
 * Joins the problems shown in place and the toasts, so a check need not know which of the two
 * carries a message.
 */
const said = () => [...document.querySelectorAll('.k-problem, .toast')].map((one) => one.textContent).join()

test('a sheet takes the readings of several devices, and opens its next steps once', async () => {
  const [now, due] = [today(), addDays(today(), 30)]
  const backend = await withBackend({
    [`${LAB_EQUIPMENT}/NA-01`]: { code: 'NA-01', name: 'Nhiệt ẩm kế', nextCalibDate: due },
    [`${LAB_EQUIPMENT}/NA-02`]: { code: 'NA-02', name: 'Nhiệt ẩm kế', nextCalibDate: due },
    [`${ENV_AREAS}/k`]: { ten: 'Phòng cân', tMin: 25, tMax: 29, shcNhiet: -0.3, uNhiet: 0.5, thietBiId: 'NA-01' },
  })
  const moLoai = vi.spyOn(QlclBuoc, 'moLoai').mockResolvedValue()
  vi.stubGlobal('currentUser', { id: 'tester', role: 'admin', hoTen: 'Lan' })
  await loadEquipment()
  await QlclMoiTruong.loadAll()

  QlclMoiTruong.taoPhieu()
  await press('Tạo phiếu')
  await expect.poll(() => QlclMoiTruong.dsPhieu().length).toBe(1)
  const { id } = QlclMoiTruong.dsPhieu()[0]!
  const path = `${ENV_SHEETS}/${id}`
  const stored = () => backend.documents.get(path) as unknown as EnvSheet
  expect(stored().ts).toMatchObject({
    khuVucId: 'k',
    hanHC: due,
    uNhiet: 0.5,
    hMax: null,
    nguoiTheoDoi: 'Kiểm nghiệm viên',
  })

  const elsewhere = {
    ngay: now,
    buoi: '1',
    nhietDoDo: 27,
    nhietDo: 26.7,
    doAmDo: null,
    doAm: null,
    xuLy: '',
    ghiLuc: 'x',
  }
  // Puts a colleague's reading for session 1 of today straight into the backend. The form's own
  // entry for the same day and session must then be refused and leave the stored one as it was.
  backend.documents.update(path, { dongDo: [elsewhere] })
  QlclMoiTruong.ghi()
  type('mtGhi-buoi', '1')
  // The comma is a decimal comma. With the correction of -0.3 from the area, 29.1 as read is
  // stored as 28.8.
  type('mtGhi-nhietDoDo', '29,1')
  type('mtGhi-xuLy', 'Bật máy lạnh')
  await press('💾 Ghi nhận')
  await expect.poll(() => said()).toContain('Đã có ghi nhận cho')
  expect(stored().dongDo).toEqual([elsewhere])
  type('mtGhi-buoi', '2')
  await press('💾 Ghi nhận')
  await expect
    .poll(() => stored().dongDo)
    .toMatchObject([elsewhere, { buoi: '2', nhietDoDo: 29.1, nhietDo: 28.8, nguoiGhi: 'Lan' }])
  await expect.poll(() => document.getElementById('mtGhiModal')).toBeNull()
  // The uncertainty narrows the limit: 29 - 0.5 = 28.5, so 28.8 counts as outside although it is
  // below 29.
  expect(QlclMoiTruong.chamPhieu(QlclMoiTruong.dsPhieu()[0]!).map(({ vp }) => vp)).toEqual([
    [],
    ['Nhiệt độ 28,8°C > 28,5°C'],
  ])

  void QlclMoiTruong.xoaDong(0)
  await press('Xóa')
  await expect.poll(() => stored().dongDo).toMatchObject([{ buoi: '2' }])

  // Taking and deleting readings opens no next steps. Over the two closings that follow there is
  // exactly one call.
  expect(moLoai).not.toHaveBeenCalled()
  await press('Đóng')
  QlclMoiTruong.moPhieu(id)
  await press('Đóng')
  expect(moLoai).toHaveBeenCalledExactlyOnceWith('moitruong', QlclMoiTruong.dsPhieu()[0])

  // The area still has an open sheet with this device, so a second is refused. Once the area names
  // NA-02, the same button goes through, and the two sheets carry different codes.
  QlclMoiTruong.taoPhieu()
  await press('Tạo phiếu')
  await expect.poll(() => said()).toContain('đang có phiếu mở')
  backend.documents.update(`${ENV_AREAS}/k`, { thietBiId: 'NA-02' })
  await press('Tạo phiếu')
  await expect.poll(() => new Set(QlclMoiTruong.dsPhieu().map(({ maPhieu }) => maPhieu)).size).toBe(2)
  // An area that sheets refer to stays in the backend when its deletion is asked for.
  await QlclMoiTruong.xoaKv('k')
  expect(backend.documents.get(`${ENV_AREAS}/k`)).toBeTruthy()

  // With the record of the device gone and the equipment loaded again, the head of the sheet must
  // still name it.
  backend.documents.delete(`${LAB_EQUIPMENT}/NA-01`)
  await loadEquipment()
  expect(headOf(stored())).toContainEqual(['Thiết bị đo', 'NA-01 — Nhiệt ẩm kế'])
})

test('a reading taken without a network is sent later, and shown beside the one that somebody else took', async () => {
  const now = today()
  const reading = { ngay: now, buoi: '1', nhietDoDo: 27, nhietDo: 27, doAmDo: null, doAm: null, nguoiGhi: 'Lộc' }
  const theirs = { ...reading, xuLy: '', ghiLuc: 'x' }
  const sheet = { maPhieu: 'MT-1', ngayBatDau: now, ts: { tenKhuVuc: 'Phòng cân', hanHC: '' }, dongDo: [] }
  const backend = await withBackend({ [`${ENV_SHEETS}/s`]: sheet })
  const stored = () => (backend.documents.get(`${ENV_SHEETS}/s`) as unknown as EnvSheet).dongDo
  vi.stubGlobal('currentUser', { id: 'tester', role: 'admin', hoTen: 'Lan' })
  await QlclMoiTruong.loadAll()
  await expect.poll(() => QlclMoiTruong.dsPhieu().map(({ id }) => id)).toEqual(['s']) // without a network the last test's would stay
  QlclMoiTruong.moPhieu('s')

  cutNetwork()
  await disableNetwork(db)
  try {
    QlclMoiTruong.ghi()
    type('mtGhi-buoi', '1')
    type('mtGhi-nhietDoDo', '27,4')
    await press('💾 Ghi nhận')
    await expect.poll(() => said()).toContain('trên máy này, sẽ gửi khi')
    await expect.poll(() => QlclMoiTruong.dsPhieu()[0]!.dongDo).toMatchObject([{ nhietDo: 27.4, nguoiGhi: 'Lan' }])
    // Arrives while this browser is offline, so the check for a session already taken cannot have
    // seen it. Both readings are kept after the network returns.
    backend.documents.update(`${ENV_SHEETS}/s`, { dongDo: [theirs] })
  } finally {
    // In finally, so that a failed check does not leave later tests without a network.
    await networkReturns()
  }
  await expect.poll(stored, { timeout: 20_000 }).toMatchObject([theirs, { nhietDo: 27.4 }])

  vi.stubGlobal('currentUser', { id: 'tester', role: 'admin' })
  await press('Đóng')
  QlclMoiTruong.moPhieu('s')
  await expect.poll(() => document.getElementById('dialogs')?.textContent).toContain('Ghi trùng')
  // Index 1 is the reading sent late; deleting it leaves the colleague's as it was stored.
  void QlclMoiTruong.xoaDong(1)
  await press('Xóa')
  await expect.poll(stored).toEqual([theirs])
}, 30_000)
