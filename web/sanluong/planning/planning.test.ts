// The roadmap workbook: read, stored twice with the same result, grouped, and closed to those without the right.
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { PLANNING_LINKS, PLANNING_PROJECTS, type PlanningLink } from '#records/planning'
import type { Lot } from '#records/lots'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { LOS, refill } from '#sanluong/page'
import { collection, db, doc, getDocsFromServer, setDoc } from '#utils/db'
import { addSheet, newWorkbook, workbookBytes } from '#utils/papers/excel'
import { groupByTeam, groupByProject, groupByYear, suggestLot, filterLinks, reviewOf } from './core/planning-groups'
import {
  CON_LAI,
  handoverYear,
  linkId,
  nhomOf,
  projectId,
  readPlanning,
  PLANNING_SHEET,
  sheetRows,
} from './core/planning-sheet'
import { SanluongQuyHoach } from './planning'
import { SanluongQhImport } from './planning-import'

/**
 * The id is the code itself, so one string serves as document id, lot code and catalog key.
 */
const lot = (code: string, dienTich: number, namTrong = 2007): Lot & { id: string } => ({
  id: code,
  idvc_danhmuc_lo: code,
  dienTich,
  namTrong,
})
/**
 * SV99 matches no entry exactly but begins two of them, of 5 and 7 in area, so a suggestion for it
 * has to be settled by area.
 */
const catalog = [lot('VA12007', 10), lot('SV992019', 5, 2019), lot('SV992003', 7, 2003), lot('QB10', 3, 0)]
const row = (maLo: string, duAn: string, namBanGiaoRaw: string, dienTich: number): PlanningLink => ({
  maLo,
  duAn,
  namBanGiaoRaw,
  dienTich,
  doi: maLo.slice(0, 2),
  namTrong: 2007,
})
/**
 * The first two rows are one lot in one project under two spellings, so they must merge into 2.25
 * + 1.25 = 3.5. The area of all five rows is 17.5, the figure that the totals below are measured
 * against.
 */
const rows = [
  row('VA-12007', 'KCN Nam', '2030-2032', 2.25),
  row('VA12007', 'KCN Nam', '2030-2032', 1.25),
  row('VA12007', CON_LAI, '', 6),
  row('SV99', 'Đường số 7', '2027', 5),
  row('QB10', 'Hồ nước', 'Sau này', 3),
]
/**
 * The sheet name has stray spaces and mixed case, a title and a blank row stand above the heading,
 * and a sum of 99 stands below. Data therefore begins at sheet row 4, and the 99 must never reach
 * a total.
 */
const read = (some = rows) =>
  readPlanning(
    [{ name: ' lo  TRINH', rows: [['LỘ TRÌNH 2026'], [], ...sheetRows(some), ['Cộng', '', '', '', '', 99]] }],
    lotKeyOf,
    new Set(catalog.map(({ id }) => id)),
  )

test('cells, names and ids', () => {
  // A range counts by its last year: "2030-2032" gives 2032. Text without a year gives null, not
  // 0.
  expect(['2030-2032', 'Sau 2030', 2032, 'chưa rõ', ''].map(handoverYear)).toEqual([2032, 2030, 2032, null, null])
  // Word order and double spaces do not change the group. The lower-case "cao su còn lại" lands in
  // "Khác", so it does not pass for `CON_LAI`.
  const names = ['KCN Mở rộng', 'Mở rộng  KCN', 'Đường sắt', CON_LAI, 'cao su còn lại', 'Trạm biến áp', 'Khu ĐT-DV Bắc']
  expect(names.map(nhomOf)).toEqual([
    'Khu công nghiệp',
    'Khu công nghiệp',
    'Giao thông',
    'Cao su giữ lại',
    'Khác',
    'Khác',
    'Đô thị & thương mại dịch vụ',
  ])
  // A name with no letter or digit still needs an id, and gets "da".
  expect(['Khu dân cư số 3', 'Đường số 7', '???'].map(projectId)).toEqual(['khu_dan_cu_so_3', 'duong_so_7', 'da'])
  // The slash has to go because it would split a document path. The double underscore parts the
  // lot from the project.
  expect(linkId('VA 11/2007', 'duong_so_7')).toBe('VA_11_2007__duong_so_7')
})

test('the workbook: pieces add up, the newest areas count, and nothing is dropped in silence', () => {
  const { duAn, links, stat, issues } = read()
  expect(links[0]).toMatchObject({ dienTich: 3.5, soManh: 2, namBanGiao: 2032, namBanGiaoRaw: '2030-2032' })
  // `CON_LAI` is land that is left over, not a project: four links but three projects, and its 6
  // is counted apart in `dtConLai`. SV99 is the one lot of three without a catalog entry.
  expect(stat).toEqual({ soDuAn: 3, soLink: 4, soLo: 3, soLoKhop: 2, dtTong: 17.5, dtConLai: 6 })
  expect(issues).toEqual({ khongCoLo: ['SV99'], gop: ['VA-12007'], boQua: [] })
  expect(duAn.map(({ id }) => id)).toEqual(['kcn_nam', 'duong_so_7', 'ho_nuoc'])

  // With two area columns the newer year wins, and "12,5" is read with a decimal comma.
  const two = [
    ['Mã lô', 'Dự án', 'DT 2024', 'DT 2026'],
    ['VA1', 'A', 9, '12,5'],
  ]
  expect(readPlanning([{ name: 'x', rows: two }], lotKeyOf, new Set()).links[0]!.dienTich).toBe(12.5)
  // The links are already merged, so writing them out and reading them again changes only the list
  // of merged spellings, now empty.
  expect(read(links)).toEqual({ ...read(), issues: { ...issues, gop: [] } }) // the form with what is stored
  // These names differ only after 90 characters; an id cut short without regard to the rest would
  // make one link of two.
  const alike = ['một', 'hai'].map((end) => row('VA1', `${'Khu dự trữ đô thị '.repeat(5)}${end}`, '', 1))
  expect(read(alike).links).toHaveLength(2)
  // A sum that stands in the project column has no lot code. It is left out of the 17.5 but
  // reported by its sheet row: 3 rows above the data, 5 of data, then row 9.
  const withTotal = read([...rows, row('', 'Tổng cộng', '', 17.5)])
  expect([withTotal.stat.dtTong, withTotal.issues.boQua]).toEqual([17.5, [9]])
  expect(() => read([row('VA12007', '', '', 1)])).toThrow('Dòng 4: thiếu tên dự án')
  // A letter O in place of a zero, or a negative area, stops the whole reading instead of counting
  // as some other number.
  for (const slip of ['4O', '1O,5', '-3'])
    expect(() => read([{ ...rows[0]!, dienTich: slip as unknown as number }])).toThrow('không đọc được diện tích')
  expect(() => readPlanning([{ name: 'x', rows: [['a']] }], lotKeyOf, new Set())).toThrow('Không thấy bảng lộ trình')
})

test('groups, filters, what is left each year, and lots that are nearly in the catalog', () => {
  const { links } = read()
  // Projects run by handover year, and those without one come last with 0.
  expect(groupByProject(links).map(({ duAn, nam }) => [duAn, nam])).toEqual([
    ['Đường số 7', 2027],
    ['KCN Nam', 2032],
    [CON_LAI, 0],
    ['Hồ nước', 0],
  ])
  // What is left falls year by year: 17.5 − 3 without a year = 14.5, − 5 = 9.5, − 3.5 = 6. The
  // `CON_LAI` area is not handed over, so the last figure equals `dtConLai`.
  expect(groupByYear(links).years.map(({ nam, conLai }) => [nam, conLai])).toEqual([
    [0, 14.5],
    [2027, 9.5],
    [2032, 6],
  ])
  expect(groupByTeam(links).years).toEqual([0, 2027, 2032])
  const by = (some: object) => filterLinks(links, { nam: '', nhom: '', doi: '', tim: '', ...some }).length
  expect([by({ nam: '_conlai' }), by({ nam: '2027' }), by({ tim: 'kcn' }), by({ doi: 'VA' })]).toEqual([1, 1, 1, 2])

  const lots = new Map(catalog.map((one) => [one.id, one]))
  // Two lots begin with SV99, and only SV992019 has the area 5.
  expect(suggestLot('SV99', 5, lots)).toMatchObject({ ma: 'SV992019', khopDT: true, datTrong: false })
  expect(suggestLot('SV99', 6, lots)).toBeUndefined() // two lots, and no area that fits
  // A single candidate is offered even though its area, 3, is far from 9; `khopDT` says that it
  // does not fit.
  expect(suggestLot('QB1', 9, lots)).toMatchObject({ ma: 'QB10', khopDT: false, datTrong: true })
  // The filter leaves only the KCN Nam link of 3.5, yet the parts are summed over all links: 3.5 +
  // 6 = 9.5 against 10 in the catalog. Summing the filtered links alone would report a false gap.
  const review = reviewOf(filterLinks(links, { nam: '2032', nhom: '', doi: '', tim: '' }), links, lots)
  expect(review.apart).toEqual([{ ma: 'VA-12007', parts: 9.5, so: 10, lech: -0.5 }])
  expect(reviewOf(links, links, lots)).toMatchObject({
    missing: [{ ma: 'SV99', goiY: { ma: 'SV992019' } }],
    bare: [{ ma: 'QB10' }],
  })
})

test('a second import changes nothing, a new roadmap takes the place of the old one, and only some may read it', async () => {
  // This link has another `nguon`, so no import of the workbook may remove it.
  const backend = await withBackend({
    [`${PLANNING_LINKS}/other`]: { maLo: 'X', dienTich: 1, nguon: 'khac' },
  })
  const fileOf = async (some: PlanningLink[]) => {
    const book = await newWorkbook()
    addSheet(book, { name: PLANNING_SHEET, rows: sheetRows(some) })
    return new Blob([await workbookBytes(book)])
  }
  const ids = () => backend.documents.list(PLANNING_LINKS).map(({ id }) => id)
  // The import compares against the shared `LOS`, so it must be filled before the first `parse`.
  refill(LOS, catalog as typeof LOS)
  await expect(SanluongQhImport.commit()).rejects.toThrow('Chưa đọc file.')
  // This reading is checked but not committed; the next `parse` takes its place, which is why the
  // first commit finds nothing to remove.
  await SanluongQhImport.parse(await fileOf([row('VA12007', 'KCN Nam', '2030', 100)]))
  expect(SanluongQhImport.tooLarge()).toMatchObject([{ ma: 'VA12007', parts: 100, so: 10 }])
  await SanluongQhImport.parse(await fileOf(rows))
  const heard: number[] = []
  expect(await SanluongQhImport.commit((done) => heard.push(done))).toMatchObject({ xoa: 0, duAn: 3, links: 4 })
  expect(heard).toEqual([4])
  const before = ids()
  // The 3 projects and 4 links of the first commit make the 7. They come back under the same ids.
  expect(await SanluongQhImport.commit()).toMatchObject({ xoa: 7, links: 4 })
  expect(ids()).toEqual(before)
  // Forced, because an ordinary `load` returns at once when loaded and otherwise reads through the
  // catalog cache. The five are the four imported links and the one from elsewhere.
  await SanluongQuyHoach.load(true)
  expect(SanluongQuyHoach.getLinks()).toHaveLength(5)

  // The lot is planted anew under another code; the workbook still has the former one.
  refill(LOS, [{ ...lot('VA12027', 10, 2027), maCu: ['VA12007'] }])
  // No new load is needed: `getLinks` works out the keys again once the catalog version has moved.
  // `maLo` keeps the spelling of the workbook.
  const parts = SanluongQuyHoach.getLinks().filter(({ loKey }) => loKey === 'VA12027')
  expect(parts.map(({ maLo }) => maLo)).toEqual(['VA-12007', 'VA12007'])
  refill(LOS, catalog as typeof LOS)

  // The one before came from a device whose clock was ahead.
  const ahead = { updatedAt: '2100-01-01T00:00:00.000Z' }
  backend.documents.commit([{ set: `${PLANNING_LINKS}/${before[0]}`, data: ahead, merge: true }])
  // Only SV99 and QB10 remain in this file, so VA12007 is the lot that `lost` has to announce
  // before the commit.
  await SanluongQhImport.parse(await fileOf(rows.slice(3)))
  expect(SanluongQhImport.lost()).toEqual(['VA12007'])
  await SanluongQhImport.commit()
  expect(ids().sort()).toEqual(['QB10__ho_nuoc', 'SV99__duong_so_7', 'other'])
  expect(backend.documents.list(PLANNING_PROJECTS)).toHaveLength(2)

  // The new backend signs in an ordinary user. Reading from the server makes the rules answer, not
  // a local copy.
  await withBackend({}, { as: { uid: 'head', role: 'user' } })
  const refused = { code: 'permission-denied' }
  await expect(getDocsFromServer(collection(db, PLANNING_LINKS))).rejects.toMatchObject(refused)
  await expect(setDoc(doc(db, PLANNING_LINKS, 'x'), { maLo: 'X' })).rejects.toMatchObject(refused)
})
