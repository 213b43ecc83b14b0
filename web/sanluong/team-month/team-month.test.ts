/*
 * Checks the month sheet at two depths: first the pure functions of `core/figures` and
 * `core/sheet` on records made by hand, then `loadMonth` and `storeMonth` against a test backend.
 * `teams`, `bucket` and `figures` are shared by several tests, so changing a number there shifts
 * expected totals, percentages and texts elsewhere. The two tests with a backend work on the one
 * `monthSheet` of the module, which outlives a test. They therefore start with `withBackend`,
 * `publish` and `joinHost`, then call `chooseMonth` to empty the sheet before anything is loaded.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { WorkMinutes } from '#records/field-minutes'
import type { InspectionEntry } from '#records/supervision-entries'
import { TEAM_MONTHS, type TeamFigures, type TeamMonth } from '#records/team-months'
import { joinHost } from '#sanluong/minutes/host'
import type { HarvestDays } from '#sanluong/yield/core/harvest-days'
import { db, doc, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { figuresOf, gradesOf, outputOf, workLines } from './core/figures'
import {
  completeEntries,
  entryFaults,
  mergedEntries,
  newsIn,
  newsSince,
  planBasis,
  proposedMonth,
  remarksFor,
  reportRows,
  suggestionsFor,
} from './core/sheet'
import { chooseMonth, loadMonth, monthSheet, storeMonth, teamsThen } from './state'

const teams = [
  { idphongban: 'DV.VA', ten_doi: 'Đội Vé Loa' },
  { idphongban: 'DV.SV', ten_doi: 'Đội SX Sarvel' },
]
/**
 * `mn` is three times `qkn`, so a total that added the wrong field would show at once. The
 * constant `dayQ` of 5 adds a little to each bucket, and a `t` above zero takes the place of the
 * sum of the parts.
 */
const bucket = (qkn: number, t = 0) => ({
  mn: qkn * 3,
  qkn,
  chenF: 0,
  chenQ: 0,
  dayF: 0,
  dayQ: 5,
  dongF: 0,
  dongQ: 0,
  t,
})

// The Sunday, 1 November, gives 100 + 5 and 10 + 5, together 120. On the 2nd the given total of 30
// counts instead of 20 + 5, so `tong` is 150, while `nuoc` still adds the parts: 100 + 10 + 20 =
// 130. Both spellings of the unit belong to DV.VA. `__tm`, the bare `NT`, the other team and
// December stay out.
test('accepted latex: units by their names, Sundays apart, purchases never', () => {
  const days = {
    '2026-11-01': { 'NT Vé Loa': bucket(100), 'Nông trường Véloa': bucket(10), __tm: bucket(9), NT: bucket(7) },
    '2026-11-02': { 'NT Vé Loa': bucket(20, 30), Sarvel: bucket(1) },
    '2026-12-01': { 'NT Vé Loa': bucket(1000) },
  } as HarvestDays
  expect(outputOf(days, '2026-11', 'DV.VA', teams)).toMatchObject({
    nuoc: 130,
    tong: 150,
    cn: 120,
    thuong: 30,
    ngay: 2,
    donVi: ['NT Vé Loa', 'Nông trường Véloa'],
  })
})

// Only the 31st is named: on that day the harvest knows Sarvel alone, while the 30th has latex of
// this team. The three trips are those of the 31st, the 30th and the 29th. The one with `ma_vuon`
// counts as a trip, yet its day is not listed as waiting.
test('latex that was handed over and is not accepted yet is named before the month is locked', () => {
  const trip = (ngay: string, more = {}) => ({ ngay, idphongban: 'DV.VA', vehicleNo: '1A', ...more })
  const records = {
    days: { '2027-01-30': { 'NT Vé Loa': bucket(9) }, '2027-01-31': { Sarvel: bucket(9) } } as HarvestDays,
    returned: [],
    plan: undefined,
    minutes: [],
    entries: [],
    trips: [
      trip('2027-01-31'),
      trip('2027-01-30'),
      trip('2027-01-29', { ma_vuon: 'TN1' }),
      trip('2027-01-28', { deleted: true }),
      // One trip that takes latex of two points; one whose point was corrected to its own team.
      trip('2027-01-31', { vehicleNo: '1 a', idbophan: 'P2' }),
      trip('2027-01-27', { idbophan: 'P9' }),
      trip('2027-01-27', { idbophan: 'P9', idphongban: 'DV.VB', version: 2 }),
    ],
  }
  // `1A` and `1 a` on the same day are one vehicle, hence one trip. For point P9 the row with
  // `version: 2` replaces the earlier one and moves it to DV.VB, so it leaves this team's count.
  const { unaccepted, soChuyen } = figuresOf(records, '2027-01', 'DV.VA', teams)
  expect([unaccepted, soChuyen]).toEqual([['2027-01-31'], 3])
})

/**
 * Lot A with 4 ha is the default, so two calls without a key speak of the same lot. The cast is
 * needed because only the fields used by `workLines` are filled in.
 */
const minutes = (loaiNV: string, so: object, loKey = 'A', dtLo = 4) =>
  ({ loaiNV, so, loKey, loCode: loKey, dtLo, ngay: '2026-11-02' }) as unknown as WorkMinutes

// Quantities add up differently by kind. The two `mcm` checks are weighed by trees, (20 + 25) /
// (20 + 40) = 75 %, not averaged from 100 % and 62.5 %. Lot A appears twice under `kkmo` and
// counts once, with 5 ha rather than 4 + 5. Disease names that differ only in capitals share one
// line of 2 + 1 = 3 ha, and a quantity of zero, like `ngua`, gets no line.
test('other work by its minutes', () => {
  const lines = workLines([
    minutes('gaydo', { soCay: 3 }),
    minutes('mcm', { cayKT: 20, cayDat: 20 }),
    minutes('mcm', { cayKT: 40, cayDat: 25 }),
    minutes('kkmo', { cayVanh: 1, tongCay: 2 }),
    minutes('kkmo', { cayVanh: 1, tongCay: 2 }, 'A', 5),
    minutes('benh', { benh: 'Phấn trắng', dt: 2, cong: 1 }),
    minutes('benh', { benh: 'phấn trắng', dt: 1 }, 'B'),
    minutes('ganmcm', { ngua: 0, maiChe: 7 }),
    minutes('tia', { hinhThuc: 'Tỉa chồi', soCay: 9 }),
  ])
  expect(lines.map(({ nd, kl, dvt }) => `${nd}: ${kl} ${dvt}`)).toEqual([
    'Phòng trị bệnh phấn trắng: 3 Ha',
    'Mái che chén PE: 7 Cái',
    'Kiểm tra chất lượng máng chắn mưa: 75 %',
    'KK mở bổ sung: 5 Ha',
    'Tỉa chồi: 9 Cây',
    'Gãy đổ: 3 Cây',
  ])
  // Its code was corrected in mid-month: it is the same five hectares.
  const twice = [minutes('kkmo', {}, 'VA1.12041', 5), minutes('kkmo', {}, 'VA1.12014', 5)]
  // `maCu` ties the old code to the present one. Without it the two minutes would look like two
  // lots and give 10 ha.
  const lots = [{ idvc_danhmuc_lo: 'VA1.12014', maCu: ['VA1.12041'] }]
  expect(workLines(twice, lots)).toMatchObject([{ kl: 5 }])
})

test('a tapper counts by the last inspection of the month', () => {
  const entry = (congNhan: string, ngay: string, createdAtMs: number, xepLoai: string) =>
    ({ congNhan, ngay, createdAtMs, xepLoai }) as InspectionEntry
  // Both inspections of A fall on one day, so `createdAtMs` decides, and the later one stands
  // first to show that list order does not. B has a grade outside the known ones: he is counted in
  // `tong` but under no grade. A row without a name is skipped, which leaves two people.
  const found = gradesOf([
    entry('A', '2026-11-05', 2, 'Giỏi'),
    entry('A', '2026-11-05', 1, 'Kém'),
    entry('B', '2026-11-01', 9, 'lạ'),
    entry('', '2026-11-01', 9, 'Khá'),
  ])
  expect([found.tong, found.loai.Giỏi, found.loai.Kém]).toEqual([2, 1, 0])
})

const figures: TeamFigures = {
  sl: outputOf({ '2026-11-02': { Sarvel: bucket(0, 52_000) } } as HarvestDays, '2026-11', 'DV.SV', teams),
  quiTra: 0,
  khNam: null,
  cv: [],
  tn: { tong: 3, loai: { Giỏi: 1, Khá: 2, Kém: 0 } },
  soChuyen: 0,
  nguon: 'server',
}

test('what has come since a month was locked is named', () => {
  const line = { nd: 'Gãy đổ', dvt: 'Cây', kl: 3, gc: '' }
  // Adding floating-point numbers in another order may change the last digits, so a difference of
  // 0.01 must not be reported as news.
  const near = { ...figures, sl: { ...figures.sl, tong: figures.sl.tong + 0.01 } } // added up in another order
  const since = (now: TeamFigures) => newsSince(figures, now, completeEntries(), '2026-11')
  expect(since(near)).toEqual([])
  expect(since({ ...figures, cv: [line] })).toEqual(['Gãy đổ: trống → 3'])
})

test('rows, remarks, and what is refused', () => {
  const entries = completeEntries({ kh: { thang: 50 } })
  const rows = reportRows(figures, entries, '2026-11')
  // The plan is typed in tonnes and the output is kept in kg: 52,000 kg against 50 t is 104 %. The
  // comma in the expected text is a decimal comma.
  expect(rows.find(({ nd }) => nd.endsWith('giao tháng 11'))).toMatchObject({
    stt: 4,
    gc: 'KH 50,000 tấn · đạt 104,00%',
  })
  // Grade Kém and the returned rubber are both 0 in `figures`, and such rows are left out of the
  // report.
  expect(rows.map(({ nd }) => nd)).toEqual(expect.not.arrayContaining(['Loại Kém:', 'Qui trả bổ sung / chuyển']))
  expect(remarksFor(figures).p3[0]).toBe('Phúc tra tay nghề công nhân: 3 CN; giỏi: 1 chiếm 33,3%; khá: 2 chiếm 66,7%.')
  const later = completeEntries({ kh: { thang: 50 }, cong: { doMu: 45, tsc: null } })
  later.cd.p3[0] = { diem: 35, nx: 'đều' }
  later.cd.tonTai = 'cỏ'
  const more = { ...figures, tn: { tong: 4, loai: figures.tn.loai } }
  // Each side is a whole report, rows together with the marks and remarks. A field that was empty
  // reads `trống`, and `tsc`, empty on both sides, gives no line. The remark `đều` beside the mark
  // of 35 is not named.
  expect(newsIn({ rows, cd: entries.cd }, { rows: reportRows(more, later, '2026-11'), cd: later.cd })).toEqual([
    'Công đổ mủ lên xe: trống → 45',
    'Tổng CN: 3 → 4',
    'Điểm Tay nghề công nhân cạo: trống → 35',
    'Tồn tại: “cỏ”',
  ])
  entries.cd.p4[1]!.diem = 99
  entries.cong.doMu = NaN
  entries.kh.thang = 200_000 // kg, where tonnes are asked
  entries.slRieng = [{ id: 'x', nd: '', dvt: '', kl: -1, gc: '' }]
  // The faults come in the order of the form, not in the order they were made above. The single
  // added row yields two of them, one for its negative quantity and one for its missing text.
  expect(entryFaults(entries)).toEqual([
    '"Kế hoạch tháng" không quá 5.000.',
    '"Công đổ mủ" phải là số.',
    '"dòng thêm" không được âm.',
    'Dòng thêm có khối lượng nhưng thiếu nội dung.',
    'Điểm PL4 mục 2 phải từ 0 đến 30.',
  ])
  // A large plan is read as kg and a small one as tonnes: 120,000 becomes 120 and 95 stays 95,
  // each written with three decimals after a comma.
  expect([planBasis(120_000), planBasis(95)].map((text) => text.match(/[\d,]+/)![0])).toEqual(['120,000', '95,000'])
  const before = (month: string) => `before ${month}`
  // Up to the 10th the month before is proposed, from the 11th the current one. The stub shows
  // which month was handed to the callback.
  expect(['2026-03-10', '2026-03-11'].map((day) => proposedMonth(day, before))).toEqual(['before 2026-03', '2026-03'])
})

test('a suggested remark follows the figures until somebody writes his own', () => {
  const text = remarksFor(figures).p3[0]!
  // `goiY` keeps the suggestion as it was taken over. While `nx` still equals it, the remark
  // counts as nobody's own.
  const entries = completeEntries({ cd: { ...completeEntries().cd, p3: [{ diem: 35, nx: text, goiY: text }] } })
  const later = { ...figures, tn: { tong: 4, loai: figures.tn.loai } }
  const first = (now: TeamFigures) => suggestionsFor(entries, now).find(({ key, at }) => key === 'p3' && at === 0)
  expect(first(figures)).toBeUndefined()
  expect(first(later)).toMatchObject({ text: remarksFor(later).p3[0], isOld: true })
  entries.cd.p3[0]!.nx = 'Tay nghề đều'
  expect(first(later)).toBeUndefined()
})

test('two people in one sheet keep what each wrote, row by row', () => {
  const row = (id: string, kl: number) => ({ id, nd: id, dvt: '', kl, gc: '' })
  const before = completeEntries({ slRieng: [row('a', 1), row('b', 1), row('c', 1)] })
  const mine = completeEntries({ ...before, kyTen: 'An', slRieng: [row('a', 2), row('c', 1), row('new', 5)] })
  const stored = completeEntries({ ...before, kh: { thang: 7 }, slRieng: [row('a', 1), row('b', 1), row('theirs', 1)] })
  stored.cd.p3[2]!.nx = 'x'
  mine.cd.p3[0]!.diem = 8
  const merged = mergedEntries(before, mine, stored)
  expect(merged).toMatchObject({ kyTen: 'An', kh: { thang: 7 } })
  expect(merged.slRieng.map(({ id, kl }) => [id, kl])).toEqual([
    ['a', 2],
    ['theirs', 1],
    ['new', 5],
  ])
  expect(merged.cd.p3.map(({ diem, nx }) => [diem, nx])).toEqual([
    [8, ''],
    [null, ''],
    [null, 'x'],
  ])
})

test('a sheet that was locked meanwhile is no longer changed, on the page and past it', async () => {
  const person = { role: 'user', status: 'active', department: 'ky-thuat' } as const
  const { documents } = await withBackend(
    { 'appPermissions/giamsatmu_department_access': { allowAll: false, departments: ['ky-thuat'] } },
    { as: { uid: 'u', ...person } },
  )
  publish({ currentUser: { id: 'u', name: 'u' } })
  joinHost({ db, getDois: () => teams, isAdmin: () => false })
  chooseMonth({ month: '2026-11', team: 'DV.VA' })
  await loadMonth()
  expect(monthSheet.problems).toEqual([])
  const path = `${TEAM_MONTHS}/2026-11__DV.VA`
  const theirs = completeEntries()
  theirs.cd.canCu = 'Công văn 12'
  // Written straight to the backend after the page has loaded, as a colleague's save would be.
  documents.set(path, { ...theirs, thang: '2026-11', doiId: 'DV.VA', chot: false })
  monthSheet.entries.cong.doMu = 12
  await storeMonth()
  expect(monthSheet.entries.cd.canCu).toBe('Công văn 12') // not the suggestion of the empty sheet
  const stored = () => documents.get(path) as unknown as TeamMonth
  expect(stored()).toMatchObject({ chot: false, cong: { doMu: 12 }, doiTen: 'Đội Vé Loa' })
  documents.update(path, { kyTen: 'Bình' })
  // The new `kyTen` is not in the `base` of the page, so `refuseUnread` throws inside the
  // transaction and nothing is locked. Loading again brings it into `base`, and the same call then
  // succeeds.
  await expect(storeMonth('chot'), 'what nobody has read').rejects.toThrow('Xem lại')
  await loadMonth()
  await storeMonth('chot')
  expect(stored()).toMatchObject({ chot: true, kyTen: 'Bình', soLieu: { quiTra: 0 } })
  monthSheet.entries.cong.doMu = 13
  await expect(storeMonth()).rejects.toThrow('đã chốt')
  // This write goes round `storeMonth`, so the refusal comes from the backend's own rules.
  await expect(setDoc(doc(db, path), { chot: false }, { merge: true })).rejects.toThrow()
})

test('the last months of a team that was deleted are still accepted, on the page and by the server', async () => {
  const { documents } = await withBackend(
    {
      'appPermissions/giamsatmu_department_access': { allowAll: false, departments: ['ky-thuat'] },
      'cansanluong_doi/DV.SV': { idphongban: 'DV.SV', ten_doi: 'Đội SX Sarvel' },
      'cansanluong_config/doi_da_xoa': {
        map: {
          'DV.VA': {
            ten_doi: 'Đội Vé Loa',
            prefix: 'VA',
            tenCu: [],
            deletedAt: '2026-12-01T01:00:00Z',
            deletedBy: 'a',
          },
        },
      },
      'harvestData/a': { importDate: '2026-11-02', donVi: 'NT Vé Loa', qkMuNuoc: 900, tongQKho: 900 },
    },
    { as: { uid: 'u', role: 'user', status: 'active', department: 'ky-thuat' } },
  )
  publish({ currentUser: { id: 'u', name: 'u' } })
  joinHost({ db, getDois: () => [teams[1]!], isAdmin: () => false })
  chooseMonth({ month: '2026-11', team: 'DV.VA' })
  // `loadMonth` also reads the deleted teams, which `getDois` no longer gives; without them
  // neither the harvest of `NT Vé Loa` nor the team's name would be found.
  await loadMonth(true)
  expect(monthSheet).toMatchObject({ problems: [], figures: { sl: { tong: 900 } } })
  await storeMonth('chot')
  expect(documents.get(`${TEAM_MONTHS}/2026-11__DV.VA`)).toMatchObject({ chot: true, doiTen: 'Đội Vé Loa' })
  // `teamsThen` needs only the month and the deleted teams read above, so nothing is loaded here.
  // Deleted on 1 December, the team is still offered for that month and gone from January.
  const offered = (month: string) => {
    chooseMonth({ month, team: '' })
    return teamsThen().map(({ idphongban }) => idphongban)
  }
  expect([offered('2026-12'), offered('2027-01')]).toEqual([['DV.SV', 'DV.VA'], ['DV.SV']])
})
