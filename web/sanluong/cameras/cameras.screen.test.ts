/*
 * Drives the cameras through the public `SanluongCameras` object and the real page elements,
 * against a test backend. `start` gives each test fresh records, an admin as the user and a spy in
 * place of the toast. The tests then act as a user would and wait for the toast or the page to
 * change, since most actions finish later than the call that began them. Cleanup closes the table
 * and the picture, because open dialogs would reach into the next test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { Camera } from '#records/cameras'
import { modules, publish } from '#utils/modules'
import { SanluongCameras } from './cameras'

/**
 * Kept before any test publishes its spy, so that the cleanup can put it back.
 */
const { showToast } = modules
afterEach(() => {
  SanluongCameras.dongBangTD()
  SanluongCameras.dongAnh()
  publish({ showToast, currentUser: null })
})

/** As older ones were stored: a text for a number, and the other way round. */
const camera = (ten: string, serial: string, lat: number) => ({ ten, serial, kenh: 0, lat, lng: '106.78', loCode: '' })
/**
 * Three cases of serial number: one in small letters, none at all, and one in capitals.
 */
const records = {
  'sanluong_cameras/a': camera('Cổng A', 'mau001d7f', 11.1),
  'sanluong_cameras/b': camera('Chốt B', '', 11.2),
  'sanluong_cameras/c': camera('Kho C', 'KHAC', 11.3),
}
/**
 * Tries again until a button with exactly this label exists, then clicks it once; dialogs and
 * questions may be drawn late.
 */
const press = (label: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === label)
    expect(button).toBeTruthy()
    button!.click()
  })
async function start() {
  const { documents } = await withBackend(records)
  const said = vi.fn()
  publish({ showToast: said })
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  await SanluongCameras.init()
  await vi.waitFor(() => expect(document.getElementById('cam_serial')).toBeNull()) // the form before has closed
  return { documents, said }
}

test('the table: new, moved and removed cameras in one go', async () => {
  const { documents, said } = await start()
  await SanluongCameras.moBangTD()
  const rows = () => [...document.querySelectorAll<HTMLElement>('#camTdThan [data-row]')]
  // Three rows are the stored cameras; a fourth shows that the shared devices have arrived too.
  await vi.waitFor(() => expect(rows().length).toBeGreaterThan(3))
  expect(rows().map(({ dataset }) => dataset.row)).not.toContain('sn:MAU001D7F') // it is Cổng A
  const box = document.getElementById('camTdDan') as HTMLTextAreaElement
  // The first line is matched by serial number, the second by name. The third has a digit but no
  // place, so it is reported; without the digit it would be passed over.
  box.value = 'MAU002D7F\t11.4, 106.78\nCổng A: 11.15, 106.78\nkhông rõ 5'
  SanluongCameras.apDanTD()
  await vi.waitFor(() => expect(document.getElementById('camTdDanKq')!.textContent).toMatch(/✓ điền 2 .*⚠ 1 dòng/))
  const cell = document.querySelector<HTMLInputElement>('[data-row="id:c"] input')!
  cell.value = ''
  // Setting `value` from code fires no event, so the emptied box is handed over by hand. The row
  // then counts as one to remove.
  SanluongCameras.kiemTD(cell)
  await press('💾 Lưu')
  await press('Gỡ camera')
  await vi.waitFor(() => expect(said.mock.lastCall?.[0]).toBe('Đã lưu: đặt mới 1, dời 1, gỡ 1 camera'))
  // Cổng A keeps its small letters because a move writes only place and stamp, while the empty
  // serial of Chốt B leaves a leading space.
  const stored = documents.list<Camera>('sanluong_cameras').map(({ data }) => `${data.serial} ${data.lat}`)
  expect(stored.sort()).toEqual([' 11.2', 'MAU002D7F 11.4', 'mau001d7f 11.15'])
})

test('the form saves what it changed: somebody else moved the camera meanwhile', async () => {
  const { documents, said } = await start()
  SanluongCameras.moForm('a')
  // Changed behind the open form. Had the form written its whole record, the old 11.1 would come
  // back.
  documents.set('sanluong_cameras/a', { lat: 11.5 }, { merge: true })
  const note = await vi.waitFor(() => document.querySelector<HTMLInputElement>('#cam_ghichu')!)
  note.value = 'Cột sắt'
  note.dispatchEvent(new Event('input', { bubbles: true }))
  void SanluongCameras.luu()
  await vi.waitFor(() => expect(said.mock.lastCall?.[0]).toBe('Đã lưu camera Cổng A'))
  expect(documents.get<Camera>('sanluong_cameras/a')).toMatchObject({ ghiChu: 'Cột sắt', lat: 11.5 })
})

test('a typed serial number that another place has is refused: it would show the picture of that one', async () => {
  const { documents, said } = await start()
  SanluongCameras.moForm('b')
  const serial = await vi.waitFor(() => document.querySelector<HTMLInputElement>('#cam_serial')!)
  // Spaces and small letters are there on purpose: it must still be recognised as the KHAC of Kho
  // C.
  serial.value = ' khac '
  serial.dispatchEvent(new Event('input', { bubbles: true }))
  void SanluongCameras.luu()
  await vi.waitFor(() => expect(said.mock.lastCall?.[0]).toContain('đã có trên bản đồ (Kho C)'))
  expect(documents.get<Camera>('sanluong_cameras/b')!.serial).toBe('')
  // The cleanup after each test doesn't close the form, so this test does.
  SanluongCameras.dongForm()
})

test('pictures: none without a serial number, and only the newest one counts', async () => {
  const { said } = await start()
  await SanluongCameras.chupAnh('b')
  expect(said).toHaveBeenLastCalledWith('Camera này chưa có số sê-ri', 'error')
  const first = SanluongCameras.chupAnh('a')
  const second = SanluongCameras.chupAnh('a')
  await Promise.all([first, second])
  const pictures = () => document.querySelectorAll('#camSnapOv img')
  await vi.waitFor(() => expect(pictures()).toHaveLength(1))
  pictures()[0]!.dispatchEvent(new Event('load'))
  await vi.waitFor(() => expect(document.getElementById('camSnapOv')!.textContent).toContain('Chụp lúc'))
  // Closed while the picture is still being fetched: the late answer must not open the window
  // again.
  const late = SanluongCameras.chupAnh('a')
  SanluongCameras.dongAnh()
  await late
  expect(document.getElementById('camSnapOv')).toBeNull()
})
