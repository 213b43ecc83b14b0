/*
 * Runs the template commands end to end: calls go through hoiAI to a backend seeded with one small
 * company, and the workbook that comes back is opened again and compared cell by cell. The fixture
 * workbook's row numbers and the three harvest days are shared by the expectations, so a change to
 * either moves the expected cells as well. The remaining cases call unpacked, withRows and
 * filledText directly, with no backend behind them.
 */
import { unzipSync, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { unpacked } from '#backend/unpack'
import {
  type FileResult,
  type PrintResult,
  type ReadTemplate,
  type ReportTemplate,
  TEMPLATE_BYTES,
} from '#utils/assistant/protocol'
import { newWorkbook, workbookBytes } from '#utils/papers/excel'
import { callFunction } from '#utils/server/functions'
import { withRows } from './template-filling'
import { filledText } from './template-reading'

const hoi = <Reply>(data: object) => callFunction<Reply>('hoiAI', data)
/**
 * Turns the outcome into a plain value, so that success and refusal can be compared alike: a
 * fulfilled call gives 'done', a rejected one the part of its code after the slash, such as
 * 'not-found'.
 */
const refusal = (call: Promise<unknown>) =>
  call.then(
    () => 'done',
    ({ code }: { code: string }) => code.split('/')[1],
  )

/** Two lines of headings, one data row too few, a total, and a line to sign on. */
async function template() {
  const book = await newWorkbook()
  book.addWorksheet('Bìa').addRow(['Công ty'])
  const sheet = book.addWorksheet('Ngày ')
  // The expectations count on these positions: headings in rows 3 and 4, column numbers in 5, data
  // in 6 and 7, the total in 8, signatures in 9 and 10. Row 10 begins with "Tổng" too, but is a
  // job title and must not be taken for a total.
  sheet.addRows([
    ['BẢNG SẢN LƯỢNG <b>ĐỘI</b>'],
    ['Đội: Quenby · từ ngày 01/10/2025 đến ngày 31/10/2025'],
    ['STT', 'Ngày', 'Mủ nước', '', 'Tổng quy khô', 'Tấn'],
    ['', '', 'Tươi', 'Quy khô'],
    ['(1)', '(2)', '(3)', '(4)', '(5)', '(6)'],
    [1, '01/10', 5, 6, 7, { formula: 'E6/1000' }],
    [2, '02/10', 5, 6, 7, { formula: 'E7/1000' }],
    ['Tổng', '', 1, 2, 3, { formula: 'SUM(F6:F7)' }],
    ['Đội trưởng ký'],
    ['Tổng Giám đốc'],
  ])
  // A8:B8 and A9:F9 lie below the data, so they have to move along when rows are added.
  for (const range of ['A1:F1', 'A3:A4', 'B3:B4', 'C3:D3', 'E3:E4', 'F3:F4', 'A8:B8', 'A9:F9']) sheet.mergeCells(range)
  return Buffer.from(await workbookBytes(book)).toString('base64')
}

const donVi = 'Đội sản xuất Veloa'
/**
 * The team's name is what ties things together: harvestData carries it in donVi, the team record
 * in ten_doi and the department in name. In each harvest record the total is the sum of the two
 * kinds, as in 100 + 10 = 110.
 */
const company = {
  'categoryPositions/dt': { name: 'Đội trưởng', level: 3 },
  'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa' },
  'cansanluong_doi/Q': { idphongban: 'Q', ten_doi: 'Đội sản xuất Quenby' },
  'categoryDepartments/doi-v': { name: 'Đội sản xuất Veloa' },
  'categoryDepartments/doi-q': { name: 'Đội sản xuất Quenby' },
  'sanluong_lo_yield_meta/current': { asOf: '2026-11-04', wpAsOf: '2026-11-04', computedAt: new Date('2026-11-05') },
  'harvestData/1': { donVi, importDate: '2026-11-02', qkMuNuoc: 100, qkMuChen: 10, tongQKho: 110 },
  'harvestData/2': { donVi, importDate: '2026-11-03', qkMuNuoc: 200, qkMuChen: 20, tongQKho: 220 },
  'harvestData/3': { donVi, importDate: '2026-11-04', qkMuNuoc: 300, qkMuChen: 30, tongQKho: 330 },
}
const leader = { uid: 'leader', role: 'user' as const, hoTen: 'An', position: 'dt', department: 'doi-v' }
const days = { tu: '2026-11-02', den: '2026-11-04', doi: 'Veloa' }

test('a workbook that unpacks to more than it says does not fill the memory', async () => {
  const name = 'xl/bomb.xml'
  const parts = unzipSync(Buffer.from(await template(), 'base64'))
  // Five million zero bytes pack into very little, yet exceed the limit of four million once
  // unpacked.
  const file = Buffer.from(zipSync({ ...parts, [name]: new Uint8Array(5e6) }))
  expect(() => unpacked(file, 4e6)).toThrow('too much')
  // A zip file names each entry twice: in the local header before its data and in the central
  // directory at the end. The unpacked size stands 8 bytes before the name in the first and 22
  // before it in the second, so both are made to claim 1000 bytes.
  const [local, central] = [file.indexOf(name), file.lastIndexOf(name)]
  file.writeUInt32LE(1000, local - 8)
  file.writeUInt32LE(1000, central - 22)
  expect(unpacked(file, 4e6).length).toBeLessThan(1e5)
})

test('a workbook is read, kept and filled with the rows that there are', async () => {
  const { documents } = await withBackend(company, { as: leader })
  const file = { base64: await template(), tenTep: 'Sản lượng ngày.xlsx' }
  const { dinhNghia, cacTrang, nhomCuaToi, truong } = await hoi<ReadTemplate>({
    mauBaoCao: { lenh: 'phanTich', ...file, sheet: '' },
  })
  expect([cacTrang, nhomCuaToi]).toEqual([['Bìa', 'Ngày '], 'Đội sản xuất Veloa'])
  expect(dinhNghia).toMatchObject({
    ten: 'Sản lượng ngày',
    nhomTheo: 'ngay',
    sheet: 'Ngày ',
    hangDuLieu: 6,
    hangCuoiDuLieu: 7,
    dongDacBiet: [{ hang: 8, loai: 'tong' }],
    oChu: [{ o: 'A2' }],
  })
  // C and F have no field: the fresh weight is not recognised, and F holds a formula of the
  // sheet's own.
  expect(dinhNghia.cot.map(({ cot, truong: field }) => `${cot}:${field ?? ''}`)).toEqual([
    'A:stt',
    'B:ngay',
    'C:',
    'D:nuoc',
    'E:tong',
    'F:',
  ])
  expect(truong.ngay!.nuoc).toBe('Mủ nước (kg khô)')

  // Any phamVi other than 'nhom' keeps the template private.
  const { id } = await hoi<{ id: string }>({ mauBaoCao: { lenh: 'luu', ...file, dinhNghia, phamVi: 'nguoi' } })
  const filled = await hoi<FileResult>({ xuatBaoCao: { mauId: id, ...days } })
  const book = await newWorkbook()
  await book.xlsx.load(Buffer.from(filled.base64, 'base64') as unknown as ArrayBuffer)
  const sheet = book.getWorksheet('Ngày ')!
  const row = (at: number) =>
    ['A', 'B', 'C', 'D', 'E', 'F'].map((column) => {
      const cell = sheet.getCell(`${column}${at}`)
      // A cell covered by a merge repeats its master's value, so it is read as null; a formula is
      // compared by its text rather than its result.
      return cell.isMerged && cell.master !== cell ? null : cell.formula || cell.value
    })
  expect(row(2)[0]).toBe('Đội sản xuất Veloa · từ ngày 02/11/2026 đến ngày 04/11/2026')
  // Three days go into two data rows, so one row is added: the total moves from 8 to 9 and its
  // formula reaches F8. D and E are summed (100 + 200 + 300 = 600), while C, without a field,
  // keeps the 1 of the template.
  expect([6, 7, 8, 9, 10].map(row)).toEqual([
    [1, '02/11/2026', null, 100, 110, 'E6/1000'],
    [2, '03/11/2026', null, 200, 220, 'E7/1000'],
    [3, '04/11/2026', null, 300, 330, 'E8/1000'],
    ['Tổng', null, 1, 600, 660, 'SUM(F6:F8)'],
    ['Đội trưởng ký', null, null, null, null, null],
  ])
  expect(row(11)).toEqual(['Tổng Giám đốc', null, null, null, null, null])

  // A single day needs one row fewer than the template has, so the signature moves up from row 9
  // to row 8.
  const one = await hoi<FileResult>({ xuatBaoCao: { mauId: id, ...days, tu: '2026-11-04' } })
  await book.xlsx.load(Buffer.from(one.base64, 'base64') as unknown as ArrayBuffer)
  expect(book.getWorksheet('Ngày ')!.getCell('A8').value).toBe('Đội trưởng ký')
  const { html } = await hoi<PrintResult>({ xuatBaoCao: { mauId: id, ...days, dang: 'html' } })
  expect(html).toContain('&lt;b&gt;ĐỘI&lt;/b&gt;')

  // With the template saved above these make 30, the most that one person may keep, so the next
  // save is refused.
  const others = Array.from({ length: 29 }, (_, at) => ({ set: `hoiAIMau/m${at}`, data: { uid: 'leader' } }))
  documents.commit(others)
  expect(await refusal(hoi({ mauBaoCao: { lenh: 'luu', ...file, dinhNghia } }))).toBe('failed-precondition')
})

test('a template belongs to a person or to his department', async () => {
  const stored = { nhomTheo: 'ngay', dinhNghia: {}, base64: '', tenTep: '', phong: '', tenPhong: '' }
  const backend = await withBackend(
    {
      ...company,
      'hoiAIMau/mine': { ...stored, ten: 'Của tôi', uid: 'leader' },
      'hoiAIMau/ours': { ...stored, ten: 'Của đội', uid: 'other', phong: 'doi-v', tenPhong: 'Đội V' },
      'hoiAIMau/theirs': { ...stored, ten: 'Đội khác', uid: 'other', phong: 'doi-q' },
      'hoiAIMau/his': { ...stored, ten: 'Riêng người khác', uid: 'other' },
    },
    { as: leader },
  )
  const { ds } = await hoi<{ ds: ReportTemplate[] }>({ mauBaoCao: { lenh: 'ds' } })
  expect(ds.map(({ id }) => id)).toEqual(['mine', 'ours', 'pl3_doi', 'slcn_ngay', 'pl2_giaonop', 'sl_doi', 'sl_lo'])
  const remove = (id: string) => refusal(hoi({ mauBaoCao: { lenh: 'xoa', id } }))
  // Templates that he cannot see answer as if they did not exist; the one of his department is
  // visible, but only its uploader may delete it.
  expect([await remove('theirs'), await remove('his'), await remove('ours'), await remove('mine')]).toEqual([
    'not-found',
    'not-found',
    'permission-denied',
    'done',
  ])
  expect(backend.documents.list('hoiAIMau')).toHaveLength(3)
  for (const mauId of ['his', 'theirs'])
    expect(await refusal(hoi({ xuatBaoCao: { mauId, ...days } }))).toBe('not-found')

  const read = (bytes: number) =>
    refusal(hoi({ mauBaoCao: { lenh: 'phanTich', base64: Buffer.alloc(bytes, 1).toString('base64'), tenTep: 'x' } }))
  // Exactly the largest size passes the size check, so it is the content that gets refused here.
  expect(await read(TEMPLATE_BYTES)).toBe('invalid-argument') // no workbook
})

test.each([
  ['SUM(F6:F7)+F5*F8', 'SUM(F6:F10)+F5*F11'],
  ['IF(A8="F8",$B$8,LOG10(C9))', 'IF(A11="F8",$B$11,LOG10(C12))'],
  ["'Bìa F8'!F8+Bia!A1:A9", "'Bìa F8'!F8+Bia!A1:A9"],
])('%s moves along', (formula, moved) => {
  // Stands for three rows added after row 7: everything below moves by 3, and row 7 itself only as
  // the end of a range. So F6:F7 becomes F6:F10, while quoted text, the function name LOG10 and
  // references to other sheets stay.
  const refer = (row: number, _: boolean, place: string) => (row > 7 || (place === 'last' && row === 7) ? row + 3 : row)
  expect(withRows(formula, refer)).toBe(moved)
})

test('titles follow the period and the team', () => {
  const period = { tu: '2026-11-01', den: '2026-11-30', doi: '' }
  // A whole month is written as a month, a blank date takes the last day of the period, and an
  // empty doi stands for the whole company, in capitals where the title was.
  const cases = [
    ['Tháng 10 năm 2025', 'Tháng 11/2026'],
    ['Ngày …../…../……', 'Ngày 30/11/2026'],
    ['ĐỘI SẢN XUẤT VELOA', 'TOÀN CÔNG TY'],
    ['Đội trưởng ký', 'Đội trưởng ký'],
  ] as const
  expect(cases.map(([text]) => filledText(text, period, ['Veloa']))).toEqual(cases.map(([, filled]) => filled))
  const ofSystem = 'Công ty · Bình lập lúc 01/10/2025 08:00'
  expect(filledText(ofSystem, { ...period, made: 'An, hôm nay' }, [])).toBe('An, hôm nay')
})
