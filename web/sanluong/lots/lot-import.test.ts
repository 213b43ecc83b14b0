import { afterEach, beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { newWorkbook, workbookBytes, addSheet, type Cell } from '#utils/papers/excel'
import { closingDayIn, mapHeadings, readInventory } from './core/lot-inventory'
import { conditionId } from '#sanluong/core/lot-key'
import { removePeriod } from './inventory-periods'
import { SanluongLoImport } from './lot-import'
import { SchemaRender } from './lot-schema'
import { ALLDOIS, LOS, refill, TOS } from '#sanluong/page'

test.each([
  [['DT 01/01/2026'], '2026-01-01'],
  [['Đt (ha)', 'DT chốt 1.8.2026'], '2026-08-01'],
  [['DT 2026'], '2026-01-01'],
  [['Ngày 01/01/2026', 'Diện tích 2026'], ''],
])('closing day from %j', (headings, day) => expect(closingDayIn(headings)).toBe(day))

test('headings: dots are blanks, and a column that nothing takes is named', () => {
  const { idx, missing, la } = mapHeadings(['STT', 'QH.BC', 'Chi tiết - QHBC', 'ĐTN', 'DT 01/01/2026', 'Cây gãy đổ'])
  expect(idx).toEqual({ qhbc: 1, qhbcChiTiet: 2, idbophan: 3, dienTich: 4 })
  expect([missing, la]).toEqual([['ma lo'], ['Cây gãy đổ']])
})

test('a lot keeps its name where a table program has made a number or a day of it', () => {
  const name = (cell: unknown) => {
    const rows = [['Mã lô', 'Tên lô'], ['VA2', cell]] // prettier-ignore
    return readInventory([{ name: '', rows }], [{ ...LOS[1]!, ten_lo: '2.10' }])
  }
  for (const cell of [2.1, 46_024, '-']) expect(name(cell).rows[0]!.changes).toEqual({})
  expect(name(46_024).loi).toHaveLength(1)
  expect(name('2.1').rows[0]!.changes).toEqual({ ten_lo: '2.1' })
})

beforeEach(() => {
  refill(ALLDOIS, [{ id: 'V', idphongban: 'V', ten_doi: 'Đội sản xuất Veloa', prefix: 'VA' }])
  refill(TOS, [{ id: 'V.5', idbophan: 'V.5', idphongban: 'V', ten_to: 'Tổ SX 5_Veloa' }])
  refill(LOS, [
    { id: 'VA1', idvc_danhmuc_lo: 'VA1', ten_lo: '1', idphongban: 'V', dienTich: 5, ghiChu: 'ven suối' },
    { id: 'old-2', idvc_danhmuc_lo: 'VA2', ten_lo: '2', idphongban: 'V', dienTich: 7 },
  ])
})
afterEach(() => [ALLDOIS, TOS, LOS].forEach((list) => refill(list as unknown[], [])))

async function workbook(...rows: Cell[][]) {
  const book = await newWorkbook()
  const head = [
    ['Mã lô', 'Đội', 'Tổ', 'DT 01/01/2026', 'Số cây'],
    [null, null, null, null, 'Cây cạo', 'Cây chưa cạo', 'Tổng cây'],
  ]
  addSheet(book, {
    name: 'KKVC',
    rows: [['KIỂM KÊ VƯỜN CÂY'], ...head, ['(1)', '(2)', '(3)'], ...rows, ['Tổng cộng 2026']],
    merges: [...[1, 2, 3, 4].map((column) => [2, column, 3, column] as [number, number, number, number]), [2, 5, 2, 7]],
  })
  return new Blob([await workbookBytes(book)])
}

test('an inventory changes what it names and leaves the rest; a replaced period holds the file alone', async () => {
  const day = '2026-01-01'
  const backend = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V' },
    'cansanluong_to/V.5': { idbophan: 'V.5' },
    'cansanluong_lo/VA1': { idvc_danhmuc_lo: 'VA1', dienTich: 5, ghiChu: 'ven suối' },
    'cansanluong_lo/old-2': { idvc_danhmuc_lo: 'VA2', dienTich: 7 },
    [`sanluong_lo_hientrang/${conditionId('VA1', day)}`]: { asOf: day, slk1: 9 },
    [`sanluong_lo_hientrang/${conditionId('VA9', day)}`]: { asOf: day },
    'sanluong_lo_hientrang/old': { asOf: day, loKey: 'VA3', slk2: 4 },
    [`sanluong_lo_hientrang/${conditionId('VA9', '2025-01-01')}`]: { asOf: '2025-01-01' },
  })
  const stored = (path: string) => backend.documents.get(path)
  const file = await workbook(
    ['va-1', 'VA', 'Tổ 05', 5.25, '1.200', null, 1200],
    ['VA2', { error: '#REF!' } as never, null, 7, 'x', 10, 10],
    ['VA-3', 'Veloa', null, 3, null, null, null],
  )
  const parsed = await SanluongLoImport.parse(file)
  expect(parsed).toMatchObject({ asOf: day, asOfSua: false, boQua: 2, stat: { moi: 1, doi: 1, hienTrangSe: 3 } })
  expect(parsed.loi).toEqual(['dòng 6, cột "Đội": #REF!', 'dòng 6, cột "Cây cạo": x'])

  expect(await SanluongLoImport.commit()).toEqual({ written: 2, hienTrang: 3, asOf: day, xoa: 0 })
  expect(stored('cansanluong_lo/VA1')).toMatchObject({
    dienTich: 5.25,
    slcc: 1200,
    idbophan: 'V.5',
    ghiChu: 'ven suối',
  })
  expect(stored('cansanluong_lo/VA3')).toMatchObject({ idvc_danhmuc_lo: 'VA3', idphongban: 'V' })
  expect(stored('cansanluong_lo/old-2')).not.toHaveProperty('updatedAt')
  expect(stored(`sanluong_lo_hientrang/${conditionId('VA1', day)}`)).toMatchObject({
    slk1: 9,
    caykk: 1200,
    nguon: 'kkvc',
  })
  expect(stored('sanluong_lo_hientrang/old')).toMatchObject({ slk2: 4, dienTich: 3, nguon: 'kkvc' })
  expect(stored(`sanluong_lo_hientrang/${conditionId('VA3', day)}`)).toBeNull()

  // A heading of another century makes no period; one that an older version wrote goes whole.
  expect(SanluongLoImport.setAsOf('2062-12-01')).toMatchObject({ asOf: '' })
  backend.documents.set('sanluong_lo_hientrang/slip', { asOf: '2062-12-01' })
  expect([await removePeriod('2062-12-01'), stored('sanluong_lo_hientrang/slip')]).toEqual([1, null])

  // The count of another day says nothing about this one.
  SanluongLoImport.setAsOf('2025-01-01')
  await SanluongLoImport.scanPeriod()
  expect(SanluongLoImport.setAsOf(day)).toMatchObject({ kyDaCo: null })
  expect(await SanluongLoImport.commit(undefined, { replace: true })).toMatchObject({ hienTrang: 3, xoa: 1 })
  expect(stored(`sanluong_lo_hientrang/${conditionId('VA1', day)}`)).not.toHaveProperty('slk1')
  expect(stored(`sanluong_lo_hientrang/${conditionId('VA9', day)}`)).toBeNull()
  expect(stored(`sanluong_lo_hientrang/${conditionId('VA9', '2025-01-01')}`)).not.toBeNull()
})

test('the exported list of lots, whose codes have names, changes nothing when it comes back', () => {
  const lot = {
    idphongban: 'V',
    idbophan: 'V.5',
    chung_chi: 'CS',
    loaiVuon: 'KD',
    cheDoCao: 'K2',
    qhbc: 'KCN',
  } as const
  refill(LOS, [{ id: 'VA1', idvc_danhmuc_lo: 'VA1', ...lot }])
  const fields = SchemaRender.cols('lo')
  const cells = fields.map((field) => SchemaRender.fmt(field, LOS[0]![field.k]))
  const read = (row: string[]) => readInventory([{ name: '', rows: [fields.map(({ n }) => n), row] }], LOS)
  expect(read(cells)).toMatchObject({ loi: [], la: [], rows: [{ lot, changes: {} }] })
  const others = cells.map((text) => (text.startsWith('KD') ? 'Kiến thiết cơ bản' : text))
  expect(read(others).rows[0]!.changes).toEqual({ loaiVuon: 'KTCB' })
})

test('a lot that goes to another team leaves the reception point of its former one', () => {
  ALLDOIS.push({ id: 'S', idphongban: 'S', ten_doi: 'Đội sản xuất Sarvel', prefix: 'SV' })
  refill(LOS, [{ id: 'VA1', idvc_danhmuc_lo: 'VA1', idphongban: 'V', idbophan: 'V.5' }])
  const read = (team: string) =>
    readInventory(
      [
        {
          name: '',
          rows: [
            ['Mã lô', 'Đội'],
            ['VA1', team],
          ],
        },
      ],
      LOS,
    ).rows[0]
  expect(read('Sarvel')).toMatchObject({ changes: { idphongban: 'S', idbophan: '' } })
  expect(read('Veloa')).toMatchObject({ changes: {} })
})

test('a lot that got another code since the inventory has one record in it, not two', async () => {
  refill(LOS, [{ id: 'VA7', idvc_danhmuc_lo: 'VA7', idphongban: 'V', maCu: ['VA6'] }])
  const former = `sanluong_lo_hientrang/${conditionId('VA6', '2026-01-01')}`
  const backend = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V' },
    'cansanluong_lo/VA7': { idvc_danhmuc_lo: 'VA7', maCu: ['VA6'] },
    [former]: { asOf: '2026-01-01', loKey: 'VA6', slk2: 4 },
  })
  await SanluongLoImport.parse(await workbook(['VA7', 'Veloa', null, 3]))
  await SanluongLoImport.commit()
  expect(backend.documents.list('sanluong_lo_hientrang')).toHaveLength(1)
  expect(backend.documents.get(former)).toMatchObject({ loKey: 'VA7', slk2: 4, dienTich: 3 })
})

test('two lines for one lot are refused, and nothing is held', async () => {
  await expect(SanluongLoImport.parse(await workbook(['VA1'], ['va-1']))).rejects.toThrow('VA1 (dòng 5, 6)')
  expect(SanluongLoImport.parsed()).toBeNull()
})
