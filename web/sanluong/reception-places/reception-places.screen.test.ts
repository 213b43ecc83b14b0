/*
 * Drives the coordinate table through its real dialog against a test backend: it types into cells,
 * presses buttons by their label, and looks at the messages and stored documents. Each test first
 * sets up the backend, then calls open(), which grants editing, fills the catalogue and opens the
 * table. The cases cover a full save, a conflict with another person's edit, and a refused
 * reading.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { refill, TOS } from '#sanluong/page'
import { modules, publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { SanluongDiemTN } from './reception-places'

const { showToast } = modules
afterEach(() => {
  SanluongDiemTN.dongBang()
  publish({ showToast, CAN_EDIT: false })
  refill(TOS, [])
})

const place = (lat: number, more = {}) => ({ lat, lng: 106.78, ...more })
/**
 * J1 has its coordinates directly on the document instead of in `diem`. X9 is missing from the
 * catalogue below, and J3 is in the catalogue without being stored, so the three sources of a
 * block all occur.
 */
const records = {
  'sanluong_diemtiepnhan/J1': { ten: 'Tổ SX 1_Jalvo', idphongban: 'J', ...place(11.1), ghiChu: 'cổng' }, // an older document
  'sanluong_diemtiepnhan/J2': { ten: 'Tổ SX 2_Jalvo', idphongban: 'J', diem: [place(11.2, { ten: '' })] },
  'sanluong_diemtiepnhan/X9': { ten: 'Tổ SX 9', idphongban: 'J', diem: [place(11.3, { ten: '' })] },
}
const points = ['J1', 'J2', 'J3'].map((id) => ({ id, idbophan: id, idphongban: 'J', ten_to: `Tổ SX ${id[1]}_Jalvo` }))

/**
 * Waits for the stored places to load. Each row gives two inputs, coordinates first and then the
 * name, so the first element is the first row's coordinates.
 */
const cells = async (id: string) => {
  await vi.waitFor(() => expect(document.querySelector(`[data-point="${id}"] input`)).toBeTruthy())
  return [...document.querySelectorAll<HTMLInputElement>(`[data-point="${id}"] input`)]
}
async function type(id: string, text: string) {
  const [cell] = await cells(id)
  // Setting the value alone fires no event, and the table takes text over on `input`.
  cell!.value = text
  cell!.dispatchEvent(new Event('input', { bubbles: true }))
}
/**
 * Retries until the button exists, which also covers the question that appears after saving. The
 * click comes after the expectation, so it happens once.
 */
const press = (label: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === label)
    expect(button).toBeTruthy()
    button!.click()
  })
async function open() {
  const said = vi.fn()
  publish({ showToast: said, CAN_EDIT: true })
  refill(TOS, points)
  await SanluongDiemTN.init()
  SanluongDiemTN.moBang()
  return said
}

test('one wrong cell stops all; then changed points are written whole, emptied ones go after a question', async () => {
  const { documents } = await withBackend(records)
  const said = await open()
  expect((await cells('J1')).map(({ value }) => value)).toEqual(['11.1, 106.78', 'cổng'])
  expect(document.querySelector('[data-point="X9"]')!.textContent).toContain('(điểm tiếp nhận đã xoá)')
  await type('J1', '11.15, 106.78')
  await type('X9', '')
  await type('J3', 'cạnh suối')
  await press('💾 Lưu')
  await vi.waitFor(() => expect(said.mock.lastCall?.[0]).toMatch(/^Còn ô toạ độ sai ở 1 điểm tiếp nhận/))
  // The old field is still there, so J1 was not written although its own cell was right.
  expect(documents.get('sanluong_diemtiepnhan/J1')).toHaveProperty('ghiChu')

  // Longitude first and a semicolon between: the numbers are still stored as latitude 11.4 and
  // longitude 106.78.
  await type('J3', '106.78; 11.4')
  await press('💾 Lưu')
  await press('Gỡ toạ độ')
  await vi.waitFor(() =>
    expect(said.mock.lastCall?.[0]).toBe('Đã lưu 2 điểm của 2 điểm tiếp nhận, gỡ 1 điểm tiếp nhận'),
  )
  const { diem, ...rest } = documents.get<{ diem: unknown }>('sanluong_diemtiepnhan/J1')!
  expect(diem).toEqual([place(11.15, { ten: 'cổng' })])
  expect(rest).not.toHaveProperty('lat')
  expect(documents.get('sanluong_diemtiepnhan/J3')).toMatchObject({ idphongban: 'J', diem: [place(11.4)] })
  expect(documents.get('sanluong_diemtiepnhan/X9')).toBeNull()
})

test('what somebody else has changed meanwhile is not written over', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { documents } = await withBackend(records)
  const said = await open()
  await type('J2', '11.25, 106.78')
  // Changes the document behind the open table, whose `saved` for J2 still holds the single place
  // at 11.2.
  documents.set('sanluong_diemtiepnhan/J2', { diem: [place(11.2), place(11.21)] })
  await press('💾 Lưu')
  await vi.waitFor(() =>
    expect(said.mock.lastCall?.[0]).toContain('Có người vừa sửa toạ độ của Điểm tiếp nhận 2_Jalvo'),
  )
  expect(documents.get('sanluong_diemtiepnhan/J2')).toEqual({ diem: [place(11.2), place(11.21)] })
  expect((await cells('J2'))[0]!.value).toBe('11.25, 106.78')
})

test('without the stored places there is nothing to edit, and nothing to save', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await withBackend(records, { as: { uid: 'la', role: 'user', status: 'inactive' } })
  // Grants the permission locally so that the table opens at all; the inactive account is then
  // refused by the backend when the places are read.
  Permissions.take(['garden.edit'])
  await open()
  await vi.waitFor(() => expect(document.getElementById('dtnOv')?.textContent).toContain('Thử lại'))
  expect(document.querySelectorAll('#dtnOv input')).toHaveLength(0)
  expect((document.getElementById('dtnLuu') as HTMLButtonElement).disabled).toBe(true)
})
