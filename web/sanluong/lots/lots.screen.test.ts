import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LOT_CONDITIONS } from '#records/lot-conditions'
import { SanluongCondition } from '#sanluong/conditions/conditions'
import { drawNow } from '#components/screens'
import { loadLo } from '#sanluong/catalogs'
import { mergeLotEntries } from '#sanluong/lots/core/lot-entries'
import { ALLDOIS, DOIS, LOS, refill, TOS, unreadCatalogs } from '#sanluong/page'
import type { Plot } from '#records/plots'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { addSheet, newWorkbook, workbookBytes } from '#utils/papers/excel'
import { openLoForm } from './lot-form'
import { SanluongLoImport } from './lot-import'
import { openLoImport } from './lot-inventory-form'
import { delLo } from './lot-store'

const lots = {
  'cansanluong_doi/V': { idphongban: 'V' },
  'cansanluong_to/V.1': { idbophan: 'V.1' },
  'cansanluong_lo/VA1.12020': {
    idvc_danhmuc_lo: 'VA1.12020',
    ten_lo: '1.1',
    idphongban: 'V',
    idbophan: 'V.1',
    namTrong: 2020,
    createdAt: '2020-01-01T00:00:00.000Z',
    slcc: 480,
  },
  'cansanluong_lo/VA2': { idvc_danhmuc_lo: 'VA2', ten_lo: '2', idphongban: 'V' },
}
const dialogs = () => [...document.querySelectorAll<HTMLElement>('[role=dialog], [role=alertdialog]')]
const said = () => dialogs().at(-1)?.textContent ?? ''
const press = (name: string) => {
  const buttons = [...dialogs().at(-1)!.querySelectorAll('button')]
  buttons.find((button) => button.textContent!.includes(name))!.click()
}
function type(id: string, value: string) {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  field.dispatchEvent(new Event(field.localName === 'select' ? 'change' : 'input', { bubbles: true }))
  drawNow()
}

beforeEach(async () => {
  await CatalogCache.forget('cansanluong_lo')
  document.body.innerHTML = '<div id="page"></div>'
  for (const list of [ALLDOIS, DOIS]) refill(list, [{ id: 'V', idphongban: 'V', ten_doi: 'Đội Veloa', prefix: 'va' }])
  refill(TOS, [{ id: 'V.1', idbophan: 'V.1', idphongban: 'V', ten_to: 'Tổ SX 1_Veloa' }])
  publish({ CAN_EDIT: true, currentUser: { id: 'tester', role: 'admin' } })
  return () => {
    for (const list of [ALLDOIS, DOIS, TOS, LOS]) refill(list as unknown[], [])
    publish({ CAN_EDIT: undefined, currentUser: undefined })
  }
})

test('a new code moves the lot with all that the form does not show, and writes nothing of the page’s old copy', async () => {
  const condition = { loCode: 'VA1.12020', loKey: 'VA1.12020', asOf: '2025-01-01' }
  const backend = await withBackend({ ...lots, [`${LOT_CONDITIONS}/old`]: condition })
  await loadLo()
  backend.documents.commit([
    { set: 'cansanluong_lo/VA1.12020', data: { ...lots['cansanluong_lo/VA1.12020'], giong: 'PB 255' } },
  ])
  void openLoForm('VA1.12020')
  type('f_malo', 'VA2')
  press('Lưu')
  await expect.poll(said).toContain('Mã lô "VA2" đã tồn tại')
  type('f_malo', 'VA1.12021')
  type('f_namtrong', '2021')
  press('Lưu')
  await expect.poll(() => dialogs().length).toBe(0)
  expect(backend.documents.get('cansanluong_lo/VA1.12020')).toBeNull()
  expect(backend.documents.get('cansanluong_lo/VA1.12021')).toMatchObject({
    idvc_danhmuc_lo: 'VA1.12021',
    namTrong: 2021,
    createdAt: '2020-01-01T00:00:00.000Z',
    slcc: 480,
    giong: 'PB 255',
    idbophan: 'V.1',
  })
  expect(LOS.map(({ id }) => id).sort()).toEqual(['VA1.12021', 'VA2'])
  // Its dossier still has what was recorded before.
  expect(await SanluongCondition.load('VA1.12021')).toMatchObject([condition])
})

test('trees planted anew do not take over the yield of the old ones unasked', async () => {
  const weighing = { idvc_danhmuc_lo: 'VA1.12020', ngay: '2025-12-30' }
  const backend = await withBackend({ ...lots, 'cansanluong_weighings/1': weighing })
  await loadLo()
  void openLoForm('VA1.12020')
  type('f_namtrong', '2026')
  type('f_malo', 'VA1.12026')
  press('Lưu')
  await expect.poll(said).toContain('Vườn trồng lại là lô mới')
  press('Xem lại')
  await expect.poll(() => dialogs().length).toBe(1)
  type('f_namtrong', '2021')
  type('f_malo', 'VA1.12021')
  press('Lưu')
  await expect.poll(() => dialogs().length).toBe(0)
  expect(backend.documents.get('cansanluong_lo/VA1.12021')).toMatchObject({ namTrong: 2021 })
})

test('a lot with panels that would lose its reception point to a change of team is asked about', async () => {
  const panel = { idvc_phancao: 'P1', idvc_danhmuc_lo: 'VA1.12020', idphongban: 'V', idbophan: 'V.1' }
  const backend = await withBackend({
    ...lots,
    'cansanluong_doi/S': { idphongban: 'S' },
    'cansanluong_phancao/P1': panel,
  })
  for (const list of [ALLDOIS, DOIS]) refill(list, [...list, { id: 'S', idphongban: 'S', ten_doi: 'Đội Sarvel' }])
  await loadLo()
  void openLoForm('VA1.12020')
  type('f_doi', 'S')
  press('Lưu')
  await expect.poll(said).toContain('1 phần cạo của lô vẫn thuộc đội')
  press('Xem lại')
  await expect.poll(() => dialogs().length).toBe(1)
  expect(backend.documents.get('cansanluong_lo/VA1.12020')).toMatchObject({ idphongban: 'V', idbophan: 'V.1' })
  press('Hủy')
})

test('the former code of a lot is not given to another one unasked: panels, weighings and map would go with it', async () => {
  const corrected = { ...lots['cansanluong_lo/VA2'], idvc_danhmuc_lo: 'VA5', maCu: ['VA4'] }
  const backend = await withBackend({ ...lots, 'cansanluong_lo/VA5': corrected })
  await loadLo()
  void openLoForm()
  type('f_doi', 'V')
  type('f_tenlo', '4')
  type('f_malo', 'va-4')
  press('Lưu')
  await expect.poll(said).toContain('là mã cũ của lô VA5')
  press('Xem lại')
  await expect.poll(() => dialogs().length).toBe(1)
  expect(backend.documents.list('cansanluong_lo')).toHaveLength(3)
  press('Hủy')
})

test('the code of a new lot follows team, name and year until somebody types it', async () => {
  const backend = await withBackend(lots)
  await loadLo()
  void openLoForm()
  type('f_doi', 'V')
  type('f_tenlo', '10_1')
  type('f_namtrong', '2022')
  const code = () => (document.getElementById('f_malo') as HTMLInputElement).value
  expect(code()).toBe('VA10.12022')
  type('f_malo', 'VA/3')
  type('f_namtrong', '2023')
  expect(code()).toBe('VA/3')
  press('Lưu')
  await expect.poll(said).toContain('không được chứa dấu "/"')
  type('f_malo', 'VA3')
  press('Lưu')
  await expect.poll(() => dialogs().length).toBe(0)
  expect(backend.documents.get('cansanluong_lo/VA3')).toMatchObject({ chung_chi: 'PEFC', idbophan: '', dienTich: null })
})

test('a company without certified gardens enters and keeps lots without a certificate', async () => {
  const backend = await withBackend({
    ...lots,
    'cansanluong_lo/VA2': { ...lots['cansanluong_lo/VA2'], chung_chi: 'PEFC' },
  })
  await loadLo()
  const { gardenCertificate } = settings
  settings.gardenCertificate = ''
  onTestFinished(() => void (settings.gardenCertificate = gardenCertificate))
  const certificate = () => (document.getElementById('f_chungchi') as HTMLSelectElement).value
  void openLoForm('VA1.12020')
  expect(certificate()).toBe('')
  press('Hủy')
  await expect.poll(() => dialogs().length).toBe(0)
  void openLoForm('VA2')
  await expect.poll(certificate).toBe('PEFC')
  type('f_chungchi', '')
  press('Lưu')
  await expect.poll(() => dialogs().length).toBe(0)
  expect(backend.documents.get('cansanluong_lo/VA2')).toMatchObject({ chung_chi: '' })
})

test('a lot is deleted only when nothing refers to it', async () => {
  const backend = await withBackend({
    ...lots,
    'cansanluong_weighings/w': { idvc_danhmuc_lo: 'VA2' },
    'cansanluong_phancao/p': { idvc_danhmuc_lo: 'va-1.1-2020' }, // made since the page was opened
    // Under codes that were corrected since
    'cansanluong_lo/VA5': { ...lots['cansanluong_lo/VA2'], idvc_danhmuc_lo: 'VA5', maCu: ['VA4'] },
    'cansanluong_phancao/old': { idvc_danhmuc_lo: 'VA4' },
    'cansanluong_lo/VA7': { ...lots['cansanluong_lo/VA2'], idvc_danhmuc_lo: 'VA7', maCu: ['VA6'] },
    'cansanluong_weighings/old': { idvc_danhmuc_lo: 'VA6' },
  })
  await CatalogCache.forget('cansanluong_phancao')
  await loadLo()
  const refusals: [id: string, reason: string][] = [
    ['VA1.12020', 'đang có 1 phần cạo'],
    ['VA2', 'đã có sản lượng cân tham chiếu'],
    ['VA5', 'đang có 1 phần cạo'],
    ['VA7', 'đã có sản lượng cân tham chiếu'],
  ]
  for (const [id, reason] of refusals) {
    void delLo(id)
    await expect.poll(said).toContain(reason)
    press('Đóng')
  }
  backend.documents.delete('cansanluong_phancao/p')
  const reading = vi.spyOn(CatalogCache, 'list').mockRejectedValue(new Error('offline')) // not read is not empty
  void delLo('VA1.12020')
  await expect.poll(said).toContain('Lỗi xóa')
  press('Đóng')
  reading.mockRestore()
  void delLo('VA1.12020')
  await expect.poll(said).toContain('Xóa lô TRỐNG "VA1.12020" (1.1)?')
  press('Xóa lô')
  await expect.poll(() => LOS.map(({ id }) => id)).toEqual(['VA2', 'VA5', 'VA7'])
  expect(backend.documents.get('cansanluong_lo/VA1.12020')).toBeNull()
})

test('an inventory does not overwrite unasked what a team has counted since its workbook was opened', async () => {
  const later = { loCode: 'VA2', loKey: 'VA2', asOf: '2026-02-01', caykk: 800 }
  const backend = await withBackend({ ...lots, [`${LOT_CONDITIONS}/VA2_2026-02-01`]: later })
  await loadLo()
  for (const one of ['doi', 'to'] as const) unreadCatalogs.delete(one)
  const book = await newWorkbook()
  const rows = [
    ['Mã lô', 'DT 01/01/2026', 'CâyKK'],
    ['VA2', 5, 700],
    ['VA5', 6, 700],
  ]
  addSheet(book, { name: 'KKVC', rows })
  void openLoImport(new File([await workbookBytes(book)], 'kkvc.xlsx'))
  await expect.poll(said).toContain('Sẽ ghi 2 lô danh mục')
  await expect.poll(() => SanluongLoImport.parsed()?.kyDaCo?.tong).toBe(0)
  await expect.poll(said).toContain('mới hơn, ngày 01/02/2026: 1 lô trong danh mục')
  const count = { loCode: 'VA2', loKey: 'VA2', asOf: '2026-01-01', caykk: 900 }
  backend.documents.set(`${LOT_CONDITIONS}/VA2_2026-01-01`, count)
  press('Ghi vào danh mục')
  await expect.poll(said).toContain('Kỳ 01/01/2026 đang có 1 bản kiểm kê khác với file (VA2)')
  press('Xem lại')
  await expect.poll(() => dialogs().length).toBe(1)
  expect(backend.documents.get(`${LOT_CONDITIONS}/VA2_2026-01-01`)).toMatchObject({ caykk: 900 })
  press('Hủy')
})

test('catalog and map as one list: the map fills gaps and adds its own lots', () => {
  const geometry = { type: 'Polygon' as const, coordinates: [] }
  const plot = (code: string, more: Partial<Plot> = {}): Plot => ({
    id: code,
    code,
    loCode: '',
    name: code,
    team: 'Đội Veloa',
    to: 'Tổ 01',
    idphongban: '',
    idbophan: '',
    area: 7,
    year: 2020,
    geometry,
    ...more,
  })
  const lot = (code: string, more = {}) => ({ id: code, idvc_danhmuc_lo: code, ...more })
  const entries = mergeLotEntries(
    [lot('VA1', { dienTich: 0, giong: 'GT 1' }), lot('VA2')],
    [
      plot('va-1', { giong: 'PB 255' }),
      plot('VA-2'),
      plot('VA-2', { area: 9 }),
      plot('SV-99-0'),
      plot('X', { geometry: undefined }),
    ],
  )
  const seen = entries.map(({ code, dienTich, giong, toId, editId, onMap }) => [
    code,
    dienTich,
    giong,
    toId,
    editId,
    onMap,
  ])
  expect(seen).toEqual([
    ['VA1', 0, 'GT 1', '', 'VA1', true],
    ['VA2', 7, '', '', 'VA2', true],
    ['SV990', 7, '', 'V.1', null, true],
  ])
})
