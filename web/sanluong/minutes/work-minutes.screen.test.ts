import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { GARDEN_VISITS } from '#records/lot-visits'
import { SanluongNVGS } from './work-minutes'
import { loadWorkMinutes } from './work-state'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, today } from '#utils/dates'
import { Permissions } from '#utils/account/permissions'

const field = (id: string) => document.getElementById(id) as HTMLInputElement
function type(id: string, text: string) {
  field(id).value = text
  field(id).dispatchEvent(new Event('input', { bubbles: true }))
  drawNow()
}

test('minutes of a lot that left the catalog are corrected: what is emptied goes, what others wrote stays', async () => {
  const lot = { loCode: 'VA1.12010', loKey: 'VA1.12010', idphongban: 'DV.VA', idbophan: '', dtLo: 10 }
  const so = { hinhThuc: 'Vun gốc', dt: 4, cong: 3 }
  const stored = { ...lot, loai: 'nongvu', loaiNV: 'co', ngay: '2026-05-03', so, createdBy: 'tester', photos: [] }
  const other = { ...stored, loCode: 'VA2', loKey: 'VA2', gps: { lat: 11, lng: 106, acc: 5, at: '' } }
  const { documents } = await withBackend({ [`${GARDEN_VISITS}/a`]: stored, [`${GARDEN_VISITS}/b`]: other })
  document.body.innerHTML = '<div id="nvgsBody"></div>'
  const getDois = () => [{ idphongban: 'DV.VA', ten_doi: 'Veloa' }]
  vi.spyOn(Permissions, 'may').mockReturnValue(false)
  await SanluongNVGS.open({ el: 'nvgsBody', getDois, isAdmin: () => false })
  expect(document.body.textContent).toContain('Bạn chỉ xem được') // else the server refuses what was typed
  await SanluongNVGS.open({ el: 'nvgsBody', getDois, isAdmin: () => true })
  await SanluongNVGS.sua('a')
  await vi.waitFor(() => expect(field('nvgsLo').textContent).toContain('(không còn trong danh mục)'))
  documents.set(`${GARDEN_VISITS}/a`, { ...stored, so: { ...so, hinhThuc: 'Làm cỏ hàng' } })
  type('nvgsF_cong', '')
  type('nvgsF_dt', '4,5')
  const saved = SanluongNVGS.gui()
  void SanluongNVGS.sua('b') // does not lend them its place
  await saved
  const now = documents.get(`${GARDEN_VISITS}/a`) as Record<string, unknown>
  expect(now).toMatchObject({ so: { hinhThuc: 'Làm cỏ hàng', dt: 4.5 }, dtLo: 10, createdBy: 'tester' })
  expect(now.so).not.toHaveProperty('cong')
  expect(now).not.toHaveProperty('gps')
  expect(now.noiDung).toBe('Làm cỏ: Làm cỏ hàng, DT (ha) 4,50')

  // A colleague corrects them, and deletes them, while this page stays open: both sides sign what is printed here.
  const made = { createdAt: '2026-05-03T02:00:00.000Z', updatedAt: '2026-05-04T03:10:00.000Z' }
  documents.set(`${GARDEN_VISITS}/a`, { ...stored, ...made, so: { ...so, dt: 3.25 } })
  await SanluongNVGS.inBB('a')
  const paper = document.querySelector<HTMLIFrameElement>('#nvgsPrint')!.srcdoc
  expect(paper).toContain('3,25')
  expect(paper).toContain('lập lúc 09:00, sửa lúc 10:10 ngày 04/05/2026')
  document.querySelector('#nvgsPrint')!.remove()
  documents.delete(`${GARDEN_VISITS}/a`)
  void SanluongNVGS.inBB('a')
  await vi.waitFor(() => expect(document.body.textContent).toContain('vừa được xoá'))
  expect(document.querySelector('#nvgsPrint')).toBeNull()

  type('nvgsF_dt', '3')
  void SanluongNVGS.sua('b')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Biên bản đang nhập chưa lưu'))
  expect(field('nvgsF_dt').value).toBe('3')
})

test('the last work on a lot counts for the team that had it then, also when the minutes come after it went to another', async () => {
  const { documents, settled } = await withBackend({
    'cansanluong_lo/VA1.12010': { idvc_danhmuc_lo: 'VA1.12010', idphongban: 'DV.SV', dienTich: 10 },
    'cansanluong_lo_cu/VA1.12010': { noi: [{ idphongban: 'DV.VA', idbophan: 'P1', den: addDays(today(), -2) }] },
  })
  document.body.innerHTML = '<div id="nvgsBody"></div>'
  const getDois = () => [
    { idphongban: 'DV.VA', ten_doi: 'Veloa' },
    { idphongban: 'DV.SV', ten_doi: 'Sarvel' },
  ]
  const getCurrentUser = () => ({ id: 'tester', uid: 'tester', name: 'tester' })
  await SanluongNVGS.open({ el: 'nvgsBody', getDois, getCurrentUser, isAdmin: () => true })
  await loadWorkMinutes()
  SanluongNVGS.xoaForm()
  SanluongNVGS.chonLoai('co')
  drawNow()
  const choose = (id: string, value: string) => {
    field(id).value = value
    field(id).dispatchEvent(new Event('change', { bubbles: true }))
    drawNow()
  }
  choose('nvgsDoi', 'DV.VA')
  choose('nvgsLo', 'VA1.12010')
  type('nvgsF_hinhThuc', 'Vun gốc')
  type('nvgsF_dt', '4')
  void SanluongNVGS.gui()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Veloa có lô VA1.12010 đến hết'))
  choose('nvgsNgay', addDays(today(), -3))
  await SanluongNVGS.gui()
  expect(documents.list(GARDEN_VISITS).map(({ data }) => data)).toMatchObject([
    { idphongban: 'DV.VA', idbophan: 'P1', doi: 'Veloa' },
  ])

  // The same work again, after the lot's code was corrected.
  const corrected = { idvc_danhmuc_lo: 'VA1.12011', maCu: ['VA1.12010'], idphongban: 'DV.SV', dienTich: 10 }
  documents.commit([{ delete: 'cansanluong_lo/VA1.12010' }, { set: 'cansanluong_lo/VA1.12011', data: corrected }])
  await CatalogCache.forget('cansanluong_lo')
  await loadWorkMinutes()
  SanluongNVGS.xoaForm()
  choose('nvgsDoi', 'DV.VA')
  choose('nvgsLo', 'VA1.12011')
  choose('nvgsNgay', addDays(today(), -3))
  type('nvgsF_hinhThuc', 'Vun gốc')
  type('nvgsF_dt', '8')
  void SanluongNVGS.gui()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Đã có biên bản làm cỏ lô VA1.12011'))

  // And after the lot was felled.
  documents.delete('cansanluong_lo/VA1.12011')
  const slip = { idvc_danhmuc_lo: 'VA1.12110', idphongban: 'DV.SV', createdAt: new Date().toISOString() }
  documents.set('cansanluong_lo/VA1.12110', slip)
  documents.delete('cansanluong_lo/VA1.12110')
  await settled()
  await CatalogCache.forget('cansanluong_lo')
  await loadWorkMinutes()
  SanluongNVGS.xoaForm()
  choose('nvgsDoi', 'DV.SV')
  expect(field('nvgsLo').textContent).toContain('VA1.12011 · 10,00 ha · đã ra khỏi danh mục')
  expect(field('nvgsLo').textContent).not.toContain('VA1.12110') // typed wrongly, and deleted at once
})
