/*
 * Drives the badges, the band and the panel through a drawn page and a test backend. A
 * confirmation goes from the dialog into the stored record, then into the row object from which
 * the next drawing counts. The parts build on one another: the tick made on the first sheet closes
 * the shared step of the second, and is emptied again before the write that fails.
 */
import { html } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { redraw, show } from '#components/screens'
import type { FollowedRecord } from '#records/next-steps'
import { QlclBuoc } from './next-steps'
import { sharedDuty } from './next-steps-shared'

interface Sheet extends FollowedRecord {
  maPhieu: string
  ok?: boolean
}

const button = (text: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('button')].find((one) => one.textContent!.includes(text))
const press = async (text: string) => {
  await expect.poll(() => button(text)).toBeTruthy()
  button(text)!.click()
}

test('a step is confirmed in the record itself, beside what others write; one duty counts for all sheets', async () => {
  const backend = await withBackend(
    {
      'qualityEquipment/a': {
        maPhieu: 'P1',
        buocTiep: { khac: { by: 'b', byName: 'Bình', at: '2026-02-01', ghiChu: '' } },
      },
      'qualityEquipment/b': { maPhieu: 'P2' },
    },
    { as: { uid: 'tester', hoTen: 'Lan' } },
  )
  vi.stubGlobal('currentUser', { id: 'tester', hoTen: 'Lan' })
  // The second name carries markup, to show further down that a title is drawn as text.
  const sheets: Sheet[] = [
    { id: 'a', maPhieu: 'P1', ok: true },
    { id: 'b', maPhieu: 'P2 <b>' },
  ]
  // One mock stands for both the form a step opens and the call after a tick, so the checks look
  // at its last call.
  const drawn = vi.fn<(row: Sheet) => void>()
  QlclBuoc.dangKy<Sheet>('thu', {
    thuTuc: 'TT-01/02',
    bang: 'qualityEquipment',
    tieuDe: ({ maPhieu }) => `phiếu ${maPhieu}`,
    buoc: (row) => [
      { ma: 'so', ten: 'Có số liệu', kiem: ({ ok }) => ({ tt: ok ? 'xong' : 'thieu', mo: 'mo' }) },
      { ma: 'quy', ten: 'Kiểm tra quý', ...sharedDuty('quy', row, sheets) },
    ],
    hanhDong: { mo: drawn },
    sauKhiDoi: drawn,
  })
  document.body.innerHTML = '<div id="list"></div>'
  const row = vi.fn<() => void>()
  show('list', () => [
    QlclBuoc.tomTatHtml('thu', sheets, 'phiếu'),
    sheets.map((sheet) => html`<p id=${sheet.id} @click=${row}>${QlclBuoc.nhan('thu', sheet)}</p>`),
  ])
  const shownAt = (id: string) => document.getElementById(id)!.textContent!.trim()
  expect(shownAt('a')).toBe('▶ Bước tiếp 1/2')
  expect(document.getElementById('list')!.textContent).toMatch(/2 phiếu chưa làm xong các bước theo\s+TT-01\/02/)

  await press('Bước tiếp 1/2')
  // The badge stops its click from bubbling, or opening the steps would also trigger the row.
  expect(row).not.toHaveBeenCalled()
  await press('Xác nhận đã làm')
  document.querySelector<HTMLInputElement>('[id$=-note]')!.value = ' số 12 '
  document.querySelector<HTMLFormElement>('[id$=-note]')!.closest('form')!.requestSubmit()
  await expect.poll(() => button('Bỏ xác nhận')).toBeTruthy()
  const stored = () => backend.documents.get('qualityEquipment/a')
  // The other tick survives because the update addresses one field path, not the whole map; the
  // note is stored trimmed.
  expect(stored()).toMatchObject({
    maPhieu: 'P1',
    buocTiep: { khac: { byName: 'Bình' }, quy: { by: 'tester', ghiChu: 'số 12' } },
  })
  expect(drawn).toHaveBeenLastCalledWith(sheets[0])
  redraw()
  await expect.poll(() => shownAt('a')).toBe('✅ Đủ 2 bước')
  // Sheet b gets its one from the tick on a; its readings are still missing.
  expect(shownAt('b')).toBe('▶ Bước tiếp 1/2')

  await QlclBuoc.moLoai('thu', 'b')
  const panel = document.querySelector('[role=dialog]')!
  expect(panel.textContent).toContain('Bước tiếp theo — phiếu P2 <b>')
  expect(panel.textContent).toMatch(/Đã xác nhận ở phiếu P1: Lan · \d\d\/\d\d\/\d{4} — số 12/)
  await press('Mở để sửa')
  expect(drawn).toHaveBeenLastCalledWith(sheets[1])
  expect(document.querySelector('[role=dialog]')).toBeNull()

  // What the server refuses is not shown as done, and the note stays.
  sheets[0]!.buocTiep = {}
  // This row has no document in the backend, so the update is refused. With the tick on a emptied,
  // its shared step can be confirmed again.
  await QlclBuoc.moLoai('thu', { id: 'gone', maPhieu: 'P3' } as Sheet)
  await press('Xác nhận đã làm')
  document.querySelector<HTMLInputElement>('[id$=-note]')!.value = 'nháp'
  document.querySelector<HTMLFormElement>('[id$=-note]')!.closest('form')!.requestSubmit()
  await expect.poll(() => document.body.textContent).toContain('Không lưu được: ')
  expect(document.querySelector<HTMLInputElement>('[id$=-note]')!.value).toBe('nháp')
})
