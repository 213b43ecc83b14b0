/*
 * Checks the rules of the fertiliser programme in two ways. Calculations get plans, diary rows and
 * receipts built around one shared configuration and one lot of 10 ha, and the results are
 * compared with figures that can be worked out by hand. Loading, stored records and access are
 * tested against a database that withBackend fills for the test, where refused writes matter as
 * much as accepted ones. Objects such as programme and teamManagers outlive a single test, so a
 * test sets up what it needs in them.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { EudrPlots } from '#eudr/plots/plots'
import {
  type DiaryRow,
  FERTILISER_APPROVALS,
  FERTILISER_CONFIG,
  FERTILISER_DIARY,
  FERTILISER_HISTORY,
  type FertiliserReceipt,
  FERTILISER_PLANS,
  FERTILISER_RECEIPTS,
  type LotPlan,
  type YearConfig,
} from '#records/fertiliser'
import type { Plot } from '#records/plots'
import { DOIS, LOS, refill } from '#sanluong/page'
import { teamManagers } from '#sanluong/rights'
import { addDays, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { collection, db, deleteDoc, doc, setDoc, writeBatch } from '#utils/db'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { handInFaults, planChangesSince } from './approval'
import { chinhThuc, dtBon, duyetDT, mergedAmounts, plannedLot, thamKhao, thucHien } from './calculations'
import { configChanges, checkedConfig, emptyConfig, mergedConfig, readEstimates } from './config'
import { tienDo, tienDoTheoNgay } from './progress'
import { xuatExcel } from './progress-report'
import { placeFor } from './diary'
import { viTriSoVoiLo } from './diary-rows'
import { newPlanFor } from './plan-lots'
import { loadYear, programme } from './programme'
import { khCongTy } from './documents'
import { chiTietBon, codeOfGroup, machineSettings, moiThau, renameCode } from './mechanised'
import { twinOf } from './receipt-entry'
import { teamStock } from './receipts'
import { tinhPA } from './scenarios'
import { trangThaiLo } from './status'

/**
 * Shared by many tests, so a changed number here moves expected results far below. The second
 * transfer goes from VA to itself and must have no effect.
 */
const config: YearConfig = {
  ...emptyConfig(2026),
  dinhLuong: [
    { vc: 'KD', cocau: 'VC', l1: [100, 0, 0, 300], l2: [50, 0, 0, 0] },
    { vc: 'KTCB', namTrong: '2021b', l1: [30, 0, 0, 0], l2: [0, 0, 0, 0] },
  ],
  duyet: { VA: { KD: 50 }, SV: { KD: 100 } },
  dieuChuyenDT: [
    { tu: 'SV', den: 'VA', nhom: 'KD', ha: 1 },
    { tu: 'VA', den: 'VA', nhom: 'KD', ha: 9 },
  ],
}
/**
 * A tapped lot of team VA with 10 ha, which makes a dose per hectare easy to multiply; each test
 * overrides only what it is about.
 */
const plan = (more: Partial<LotPlan> = {}): LotPlan => ({
  id: 'p',
  nam: 2026,
  loCode: 'VA1.2010',
  loKey: 'VA1.2010',
  doi: 'VA',
  vc: 'KD',
  cocau: 'VC',
  dt: 10,
  ...more,
})

test('quantities of a lot: doses in whole bags, adjustments, and lots that get nothing', () => {
  // Each application is rounded to whole bags by itself: 3.3 ha at 100 kg is 330 kg or 6.6 bags,
  // so 7 bags and 350 kg; at 50 kg it is 165 kg or 3.3 bags, so 150 kg.
  expect(thamKhao(config, plan({ dt: 3.3 }))).toEqual({ l1: [350, 0, 0, 1000], l2: [150, 0, 0, 0] })
  // Adjustments count in bags. One more bag turns 1000 kg into 1050, while 20 bags less than 500
  // kg would be below zero and stops at 0.
  expect(chinhThuc(config, plan({ cd1: [1, 0, 0, 0], cd2: [-20, 0, 0, 0] }))).toMatchObject({
    l1: [1050, 0, 0, 3000],
    l2: [0, 0, 0, 0],
  })
  // A TM-TC lot takes its dose from the KTCB row, found by planting year and variant joined as
  // "2021b": 30 kg on 10 ha is 300.
  expect(thamKhao(config, plan({ vc: 'TM-TC', cocau: 'x', namTrong: '2021', bienThe: 'b' })).l1[0]).toBe(300)
  expect(dtBon(plan({ cocau: '' }))).toBe(0)
  // Without a configuration there is no dose, yet the two adjustment bags remain and weigh 100 kg.
  expect(chinhThuc(null, plan({ cd1: [2, 0, 0, 0] })).ofYear[0]).toBe(100)
})

test('of two people who correct the bags of one record, each changes the kinds that he typed', () => {
  // The first list is what both people started from. Kind one changed in the second list and kind
  // three in the third, so both changes survive; the entry missing at the end of the third list
  // becomes 0.
  expect(mergedAmounts([1, 2, 0, 0], [5, 2, 0, 0], [1, 2, 7])).toEqual([5, 2, 7, 0])
})

test('the area of an application counts for its inorganic kinds and for the organic one', () => {
  // One bag of an inorganic kind and three of the organic one went on the same 2 ha, so the area
  // appears under vc2 and under hcvs. The copy dated 1 June lies after the closing day and adds
  // nothing, hence n is 1.
  const row = { loKey: 'A', ngay: '2026-05-01', lan: 2, bao: [1, 0, 0, 3], dtBon: 2 } as unknown as DiaryRow
  const { A } = thucHien([row, { ...row, ngay: '2026-06-01' }], '2026-05-31')
  expect(A).toMatchObject({ ha: { vc1: 0, vc2: 2, hcvs: 2 }, l2: [50, 0, 0, 150], n: 1 })
})

test('progress: what no plan asks for is told apart, and the last day agrees with the table', () => {
  const plans = [plan({ dt: 4 }), plan({ id: 'q', loKey: 'B', doi: 'SV', cocau: 'VC', dt: 6 })]
  const row = (more: object) =>
    ({ loKey: 'VA1.2010', ngay: '2026-03-03', lan: 1, bao: [2, 0, 0, 0], dtBon: 1, ...more }) as unknown as DiaryRow
  // Lot VA1.2010 reaches 3.996 of its 4 ha, close enough to count as done. No plan knows lot Z.
  const diary = [row({}), row({ ngay: '2026-03-10', dtBon: 2.996 }), row({ loKey: 'Z' })]
  const { hang, ngoai } = tienDo(config, plans, diary, '2026-12-31')
  expect(hang[0]!.rows.map(({ doi, plannedHa, appliedHa, lotsDone }) => [doi, plannedHa, appliedHa, lotsDone])).toEqual(
    [
      ['SV', 6, 0, 0],
      ['VA', 4, 3.996, 1],
    ],
  )
  expect(ngoai.map(({ loKey, ly }) => [loKey, ly])).toEqual([['Z', 'Lô không có trong kế hoạch năm']])
  const { ngay, s } = tienDoTheoNgay(config, plans, diary)
  // The series has a point for every day from 3 to 10 March, also the days without work. Of 10
  // planned hectares 1 was done by the 9th, which is 10%, and 3.996 by the 10th, shown as 40.
  // Counting lot Z would make the 9th 20%.
  expect([ngay.length, s.vc1.slice(-2)]).toEqual([8, [10, 40]])
})

test('fertiliser that one team hands to another counts on both sides', () => {
  const receipts = [
    { doi: 'VA', loai: 'nhap', kg: [1000, 0, 0, 500] },
    { doi: 'SV', tuDoi: 'VA', loai: 'dieuchuyen', kg: [400, 0, 0, 0] },
  ] as unknown as FertiliserReceipt[]
  const diary = [{ doi: 'VA', bao: [0, 0, 0, 12] }] as unknown as DiaryRow[]
  // VA received 1000 kg and handed on 400, which leaves 600. Of the organic kind 12 bags or 600 kg
  // were spread from 500 kg, and the stock is allowed to go negative so that the gap shows.
  expect(teamStock(config, [], diary, receipts, 'VA').ton).toEqual([600, 0, 0, -100])
  expect(teamStock(config, [], diary, receipts, 'SV').nhan).toEqual([400, 0, 0, 0])
})

test('a voucher that two people enter is known by its number, or by day and weights', () => {
  const stored = { doi: 'VA', ngay: '2026-05-12', kg: [600, 0, 0, 0], soPhieu: 'PX-VA-05' }
  // The number is compared without spaces at the ends or regard to case, and it outweighs day and
  // weights: a different number means a different voucher even when the rest agrees. Day and
  // weights decide only when the number is empty. In the last case the number matches but the
  // sending team does not, which is enough to keep the two apart.
  const cases: [change: object, isKnown: boolean][] = [
    [{ soPhieu: ' px-va-05', ngay: '2026-05-13', kg: [6000, 0, 0, 0] }, true],
    [{ soPhieu: 'PX-VA-06' }, false],
    [{ soPhieu: '' }, true],
    [{ soPhieu: '', ngay: '2026-05-13' }, false],
    [{ tuDoi: 'SV' }, false],
  ]
  for (const [change, isKnown] of cases)
    expect(!!twinOf({ ...stored, ...change }, [stored]), JSON.stringify(change)).toBe(isKnown)
})

test('December’s bags are entered in January for a lot whose code was corrected since', () => {
  const plans = [
    { loCode: 'VA2.32004', loKey: 'VA2.32004' },
    { loCode: 'VA2.42004', loKey: 'VA2.42004' },
  ]
  // The plan keeps the old code as its key while the catalogue already shows the corrected one.
  // Old and new code, in full or shortened, must all lead back to the plan's key.
  const lots = new Map([['VA2.32004', { idvc_danhmuc_lo: 'VA2.3A2004' }]])
  for (const typed of ['2.3a', 'va2.3a2004', '2.3', 'VA2.32004'])
    expect(plannedLot(typed, plans, lots)).toBe('VA2.32004')
  // What matches no plan comes back as it was typed.
  expect(plannedLot('2.5', plans, lots)).toBe('2.5')
})

test('how far a lot is', () => {
  // Only the fields that the status depends on are given, hence the cast.
  const applied = (kg: number, ha: number) => ({ ofYear: [kg, 0, 0, 0], ha: { vc1: ha, vc2: 0, hcvs: 0 } }) as never
  // 10 kg on 10 ha makes 100 kg due, which is two bags; the amounts below are measured against
  // that.
  const only: YearConfig = { ...config, dinhLuong: [{ vc: 'KD', cocau: 'VC', l1: [10, 0, 0, 0], l2: [] }] }
  expect(trangThaiLo(only, undefined, undefined)).toBe('khong')
  expect(trangThaiLo(only, plan({ cocau: '' }), applied(50, 1))).toBe('ngoai')
  expect(trangThaiLo(only, plan(), undefined)).toBe('chua')
  // All the kilograms are out but only 9 of 10 ha are covered, so the lot is still in progress:
  // the area decides when it is done.
  expect(trangThaiLo(only, plan(), applied(100, 9))).toBe('dang')
  // Covers the small tolerance on the area, and an excess of 49 kg that does not count as too
  // much. At 150 kg, a whole bag over, the status changes.
  expect(trangThaiLo(only, plan(), applied(149, 9.996))).toBe('xong')
  expect(trangThaiLo(only, plan(), applied(150, 10))).toBe('vuot')
})

test('a price code that gets another name stays with its groups', () => {
  const settings = machineSettings(null)
  const [first, young] = settings.ma
  const groups = ['KD|Hàng đơn|VC', 'KTCB|Hàng đơn|KTCB']
  // The map stores the name of a code and not the code itself, so a rename has to update this
  // entry too, or the group would point at a name that is gone.
  settings.map['KD|Hàng kép|VC'] = young!.ten
  renameCode(settings, young!, 'Kiến thiết 2027', groups)
  // The second group has no entry set here and must still find the renamed code.
  expect([...groups, 'KD|Hàng kép|VC'].map((key) => codeOfGroup(settings, key))).toEqual([first, young, young])
})

test('scenarios, the sheet for machines, and the company’s plan', () => {
  const lots = [
    plan({ dt: 750 }),
    plan({ id: 'h', cocauKH: 'VC+HCVS', dt: 200 }),
    plan({ id: 't', cocau: 'Thí nghiệm A', dt: 50 }),
  ]
  const scenario = { ten: 'A', pctDT: 80, vc: [100, 0, 0], hc: [50, 0, 0, 300] }
  // 80% of 1000 ha is 800; the 200 ha with organic fertiliser and the 50 ha of trials come off
  // first, leaving 550 for inorganic. The first kind is then 550 × 100 + 200 × 50 = 65,000 kg and
  // the organic one 200 × 300 = 60,000. The trials add no kilograms.
  expect(tinhPA(config, lots, scenario)).toMatchObject({ dtKD: 1000, vcDt: 550, kg: [65_000, 0, 0, 60_000] })
  // 20% is 200 ha, less than the 250 already taken, and the remainder must not become negative.
  expect(tinhPA(config, lots, { ...scenario, pctDT: 20 }).vcDt).toBe(0)

  const machine = { ...config, moiThau: { ktcb: { 'KD|Hàng đơn|VC': { soHang: 3, soDuong: 2 } } } }
  const lot = plan({ pp: 'Cơ giới', tkHang: 'Hàng đơn', dt: 12.5 })
  const spread = (pp: string, dtBon: number) =>
    ({ loKey: lot.loKey, lan: 1, bao: [1, 0, 0, 0], pp, dtBon }) as unknown as DiaryRow
  const [row] = moiThau(machine, [lot], [spread('Cơ giới', 2), spread('Thủ công', 3)])
  // Three rows times two passes give a norm of 6, so 12.5 ha need 75. Both diary rows count as
  // area spread, 5 ha, but only the 2 ha done by machine count as work: 12.
  expect(row).toMatchObject({ dinhMuc: 6, cong: 75, dtDaBon: 5, congDaLam: 12 })
  expect(chiTietBon('Hàng kép', true, true)).toBe('Vô cơ luồng rộng 0,35×2 đường, HCVS luồng hẹp 0,35 + cày')

  // Doses shorter than the list of kinds are filled up with zeros, as the expected result shows.
  const doses = { ...config, dinhLuong: [{ vc: 'KD' as const, cocau: 'VC', l1: [200], l2: [100] }], tronKH: {} }
  const two = [plan({ dt: 1.23 }), plan({ id: 'q', dt: 2.34 })]
  // The two lots form one row of 3.57 ha. At 300 kg/ha for both applications that is 1071 kg or
  // 21.42 bags, printed as 21 bags.
  expect(khCongTy(doses, two)).toEqual([{ doi: 'VA', cocau: 'VC', dt: 3.57, kg: [1050, 0, 0, 0], ghiChu: '' }])
})

test('areas that may be fertilised, with what teams hand to each other', () => {
  const plans = [plan(), plan({ id: 'q', dt: 2, cocau: '' }), plan({ id: 'r', doi: 'SV', dt: 4 })]
  // The lot without a structure belongs to the total of 12 ha but not to the 10 chosen. Half of 12
  // is 6, and the hectare handed over by SV makes 7, so 10 is too much.
  expect(duyetDT(config, plans).VA!.KD).toMatchObject({ tongDt: 12, chon: 10, dieuChuyen: 1, duocBon: 7, vuot: true })
  // The third argument replaces the stored plan with the one being edited, which shows the effect
  // before saving: 3 ha less brings the choice to exactly 7.
  const smaller = duyetDT(config, plans, { id: 'p', p: plan({ dtGiam: 3 }) })
  expect(smaller.VA!.KD).toMatchObject({ chon: 7, conLai: 0, vuot: false })
  // SV may use all of its 4 ha but has given one away.
  expect(smaller.SV!.KD!.duocBon).toBe(3)
})

test('who approves a team’s plan hears what is new in it, and nothing of other teams', () => {
  const read = { plans: [plan(), plan({ id: 'r', doi: 'SV' })], cfg: config }
  const [own, other] = read.plans as [LotPlan, LotPlan]
  const news = (more: Partial<typeof read>) => planChangesSince('VA', read, { ...read, ...more })
  // A new time stamp alone is no news, nor is a smaller area in the plan of another team.
  expect(
    news({
      plans: [
        { ...own, updatedAt: 'later' },
        { ...other, dt: 1 },
      ],
    }),
  ).toBe('')
  expect(news({ plans: [{ ...own, dtGiam: 2 }, other] })).toBe('1 lô (VA1.2010)')
  // The team's share belongs to the company's configuration, so it is reported apart from the
  // lots.
  expect(news({ cfg: { ...config, duyet: { ...config.duyet, VA: { KD: 20 } } } })).toContain('của công ty')
})

test('the configuration: what is refused, and two administrators at once', () => {
  const dose = (more: object) => ({ ...config, dinhLuong: [{ vc: 'KD' as const, l1: [], l2: [], ...more }] })
  expect(() => checkedConfig(dose({ namTrong: '2020' }), [])).toThrow('Dòng KD cần cơ cấu')
  // A row with nothing filled in is dropped without complaint, whereas the one above had a
  // planting year and was refused for lack of a structure.
  expect(checkedConfig(dose({}), []).dinhLuong).toEqual([])
  // A share may not exceed 100, and the message must name the team so that the field can be found.
  expect(() => checkedConfig({ ...config, duyet: { VA: { KD: 100.5 } } }, ['SV', 'VA'])).toThrow('(đội VA)')
  // Dots group thousands and the comma marks decimals; both the equals sign and the colon separate
  // year and amount.
  expect(readEstimates('2024 = 3.369.752\n2023: 1.234,5')).toEqual({ 2023: 1234.5, 2024: 3369752 })
  expect(() => readEstimates('2024 3369752')).toThrow('"2024 3369752"')

  const mine = { ...config, duyet: { ...config.duyet, VA: { KD: 60 } } }
  const stored = { ...config, duyet: { ...config.duyet, SV: { KD: 90 } }, moiThau: { da: 'ghi' } }
  const merged = mergedConfig(config, mine, stored)
  expect(merged).toMatchObject({ duyet: { VA: { KD: 60 }, SV: { KD: 90 } }, moiThau: { da: 'ghi' } })
  // Compared with what is stored, so the log names my change alone and not the 90 that the other
  // person had already saved.
  expect(configChanges(stored, merged)).toEqual([{ k: '% DT được bón VA KD', tu: '50%', den: '60%' }])
})

test("two people who began with last year's doses keep what each has corrected", () => {
  const corrected = (l1: number[]) => ({
    ...config,
    dinhLuong: [{ ...config.dinhLuong[0]!, l1 }, config.dinhLuong[1]!],
  })
  const [mine, stored] = [corrected([100, 0, 70, 300]), corrected([80, 0, 0, 300])]
  // Merged kind by kind inside one dose row: 80 is their correction, 70 is mine. Replacing whole
  // rows would lose one of them.
  expect(mergedConfig(config, mine, stored, true)).toEqual(corrected([80, 0, 70, 300]))
  const without = { ...emptyConfig(2026), phanBoMua: { VA: [50, 0, 0, 0] } }
  // Nothing was corrected here, but the stored configuration has no doses yet. The last argument
  // makes the doses taken from last year count as new, so they are written and not mistaken for
  // unchanged.
  expect(mergedConfig(config, config, without, true)).toMatchObject({ ...without, dinhLuong: config.dinhLuong })
})

test('where a record was made: at the lot, beside it, or unknown while the map has not come', () => {
  // A closed ring of five points, 0.001 degree wide and high, with its south-west corner at 106,
  // 11.
  const square = [0, 1, 1, 0, 0].map((x, at) => [106 + x / 1000, 11 + [0, 0, 1, 1, 0][at]! / 1000])
  const plot = { code: 'VA1.2010', geometry: { type: 'Polygon', coordinates: [square] } }
  const at = (lng: number, plots: object[]) => {
    vi.spyOn(EudrPlots, 'getPlots').mockReturnValue(plots as Plot[])
    return viTriSoVoiLo('VA1.2010', { lat: 11.0005, lng })?.kq
  }
  // An empty list means the map has not arrived, so no verdict is given. With a map that lacks
  // this lot the answer is that it has no boundary.
  expect(at(106.0005, [])).toBeUndefined()
  expect(at(106.0005, [{ ...plot, code: 'VA2' }])).toBe('khongranh')
  // The second point lies 0.0003 degree east of the edge, some 33 m, and still passes as at the
  // lot; the third is about 109 m away and does not.
  expect([106.0005, 106.0013, 106.002].map((lng) => at(lng, [plot]))).toEqual(['trong', 'trong', 'ngoai'])
})

test('of two years asked for in a row the last one is shown', async () => {
  // Stored without a key on purpose: loading has to fill it from loCode.
  await withBackend({ [`${FERTILISER_PLANS}/a`]: { ...plan(), loKey: '' }, [`${FERTILISER_CONFIG}/2026`]: config })
  // Both loads run at the same time, so the answer for 2025 must not overwrite 2026, whichever
  // arrives first.
  await Promise.all([loadYear(2025), loadYear(2026)]) // the person went on at once
  expect([programme.nam, programme.plans.map(({ loKey }) => loKey), programme.problem]).toEqual([
    2026,
    ['VA1.2010'],
    '',
  ])
})

test('a workbook asked for while the year is still on its way waits for it', async () => {
  await withBackend({ [`${FERTILISER_PLANS}/p`]: plan(), [`${FERTILISER_CONFIG}/2026`]: config })
  const save = vi.spyOn(BaoCaoExcel, 'xuatNhieu').mockResolvedValue({} as never)
  // Clears what earlier tests loaded; otherwise the export could succeed with old plans and prove
  // nothing.
  Object.assign(programme, { plans: [], loaded: 0 })
  // Deliberately not awaited, so that the export starts while loading is under way.
  void loadYear(2026)
  await xuatExcel('td')
  const [file] = save.mock.lastCall!
  save.mockRestore()
  // Exactly one row, with the 10 ha of the stored plan in the fifth column.
  expect(file.trang[0]!.dong.map((row) => (row as unknown[])[4])).toEqual([10])
})

test('teams change their own plans until they are handed in', async () => {
  const own = { ...plan(), idphongban: 'DV.VA' }
  const { documents } = await withBackend(
    {
      'categoryPersonnel/u': { role: 'user', status: 'active' },
      'cansanluong_config/doi_managers': { map: { u: ['DV.VA'] } },
      'cansanluong_doi/DV.VA': { idphongban: 'DV.VA', prefix: 'VA' },
      'cansanluong_lo/SV1': { idvc_danhmuc_lo: 'SV1', idphongban: 'DV.SV' },
      'cansanluong_lo/VA1.2010': { idvc_danhmuc_lo: 'VA1.2010', idphongban: 'DV.VA', dienTich: 4.3 },
      [`${FERTILISER_PLANS}/a`]: own,
      [`${FERTILISER_PLANS}/b`]: { ...own, idphongban: 'DV.SV', doi: 'SV' },
    },
    { as: { uid: 'u', role: 'user' } },
  )
  // Touches a harmless field only, so a refusal comes from whose plan it is or from its state, not
  // from the value.
  const write = (id: string) => setDoc(doc(db, FERTILISER_PLANS, id), { ghiChu: 'x' }, { merge: true })
  await write('a')
  await expect(write('b')).rejects.toThrow()
  await expect(deleteDoc(doc(db, FERTILISER_PLANS, 'a'))).rejects.toThrow() // lots leave the plan by an administrator
  const applied = { nam: 2026, doi: 'VA', idphongban: 'DV.VA', loCode: 'VA1.2010', loKey: 'VA1.2010', createdBy: 'u' }
  const record = (more: object) => setDoc(doc(db, FERTILISER_DIARY, 'd'), { ...applied, ...more })
  await record({ dtBon: 4 })
  // The lot has 4.3 ha, so this is what a slipped decimal comma looks like.
  await expect(record({ dtBon: 43 })).rejects.toThrow('Diện tích 43,00 ha lớn hơn diện tích lô')
  // The team id stays DV.VA while the code says SV; both have to name the same team.
  await expect(record({ doi: 'SV' })).rejects.toThrow() // would weigh on another team's stock
  await expect(record({ loCode: 'SV1', loKey: 'SV1' })).rejects.toThrow()
  // Put straight into the store, past the access rules, to bring about the handed-in state.
  documents.set('sanluong_bonphan_tt/2026__VA', { nam: 2026, doi: 'VA', trangThai: 'cho' })
  await expect(write('a')).rejects.toThrow()
})

test('the last bags of a lot that has gone to another team come out of the stock of the team that spread them', async () => {
  const [moved, first] = [addDays(today(), -2), addDays(today(), -9)]
  // The lot's former place with the last day it was valid, two days ago. The catalogue below
  // already shows the new team.
  await withBackend({ 'cansanluong_lo_cu/VA1.2010': { noi: [{ idphongban: 'DV.VA', idbophan: 'P1', den: moved }] } })
  refill(DOIS, [
    { id: 'DV.VA', idphongban: 'DV.VA', prefix: 'VA' },
    { id: 'DV.SV', idphongban: 'DV.SV', prefix: 'SV' },
  ])
  refill(LOS, [{ id: 'VA1.2010', idvc_danhmuc_lo: 'VA1.2010', idphongban: 'DV.SV', idbophan: 'P9' }])
  // Changes the signed-in user and his teams globally, so the calls must run one after the other
  // and not in parallel.
  const teamOf = async (leads: string, day: string) => {
    Permissions.take([])
    modules.currentUser = { id: 'u', uid: 'u' }
    teamManagers.u = [leads]
    return (await placeFor(plan(), day))?.doi
  }
  // Nine days ago the lot was still with VA, whose leader may enter bags for that day but not for
  // today.
  expect([await teamOf('DV.VA', first), await teamOf('DV.VA', today()), await teamOf('DV.SV', today())]).toEqual([
    'VA',
    undefined,
    'SV',
  ])
  // teamManagers is shared, and the entry would otherwise give user u a team in later tests.
  delete teamManagers.u
})

test('a team hands in, withdraws, and opens its approved plan for adjustment; approving is not its own', async () => {
  const { documents } = await withBackend(
    {
      'categoryPersonnel/u': { role: 'user', status: 'active' },
      'cansanluong_config/doi_managers': { map: { u: ['DV.VA'] } },
      'cansanluong_config/to_managers': { map: { u: ['SV.1'] } },
      'cansanluong_doi/DV.VA': { idphongban: 'DV.VA', prefix: 'VA' },
      'cansanluong_doi/DV.SV': { idphongban: 'DV.SV', prefix: 'SV' },
      'cansanluong_doi/DV.JV': { idphongban: 'DV.JV', prefix: 'JV' },
      'cansanluong_to/SV.1': { idbophan: 'SV.1', idphongban: 'DV.SV' },
    },
    { as: { uid: 'u', role: 'user' } },
  )
  const step = (trangThai: string, more: object = {}, team = 'VA') =>
    setDoc(
      doc(db, FERTILISER_APPROVALS, `2026__${team}`),
      { nam: 2026, doi: team, idphongban: `DV.${team}`, trangThai, guiBy: 'u', ...more },
      { merge: true },
    )
  /** The history says why. */
  const reopen = (more: object = {}) => {
    // Both writes go in one batch, so the rule for the approval can see the history entry that
    // comes with it. The same step without that entry is refused below.
    const batch = writeBatch(db)
    const approval = { nam: 2026, doi: 'VA', idphongban: 'DV.VA', trangThai: 'lap', ...more }
    batch.set(doc(db, FERTILISER_APPROVALS, '2026__VA'), approval, { merge: true })
    batch.set(doc(collection(db, FERTILISER_HISTORY)), { nam: 2026, doi: 'VA', by: 'u', lyDo: 'đổi lô' })
    return batch.commit()
  }
  await step('cho')
  // The team may hand in, but it cannot declare its own plan approved.
  await expect(step('duyet', { daDuyet: true })).rejects.toThrow()
  await expect(step('lap')).rejects.toThrow()
  await reopen()
  const approved = { nam: 2026, doi: 'VA', idphongban: 'DV.VA', trangThai: 'duyet', daDuyet: true }
  // Approval is written past the rules because user u is not allowed to give it.
  documents.set(`${FERTILISER_APPROVALS}/2026__VA`, approved)
  // An approved plan must first be reopened with a reason; it cannot go straight back to waiting.
  await expect(step('cho')).rejects.toThrow()
  // The mark that the plan was once approved may not be erased on reopening. The next call leaves
  // it alone, and the merge keeps it.
  await expect(reopen({ daDuyet: false })).rejects.toThrow()
  await reopen({ ghiChuTT: 'Đang điều chỉnh: đổi lô' })
  await expect(step('cho', { idbophan: 'SV.1' }, 'SV')).rejects.toThrow() // has one point of that team
  const receipt = { nam: 2026, loai: 'nhap', doi: 'SV', idphongban: 'DV.SV', kg: [50, 0, 0, 0], createdBy: 'u' }
  await setDoc(doc(db, FERTILISER_RECEIPTS, 'r'), receipt) // but enters what came for it
  // A receipt cannot be overwritten afterwards, not even by the person who entered it.
  await expect(setDoc(doc(db, FERTILISER_RECEIPTS, 'r'), { ...receipt, kg: [5, 0, 0, 0] })).rejects.toThrow()
  const received = (more: object) => setDoc(doc(db, FERTILISER_RECEIPTS, 'q'), { ...receipt, ...more })
  await expect(received({ doi: 'JV' })).rejects.toThrow()
  // Here team code and id agree, but the point belongs to SV, so it gives no right to enter
  // receipts for JV.
  await expect(received({ doi: 'JV', idphongban: 'DV.JV', idbophan: 'SV.1' })).rejects.toThrow()
})

test('the approval of one year is not stored as that of another', async () => {
  await withBackend()
  const step = (nam: number) =>
    setDoc(doc(db, FERTILISER_APPROVALS, '2026__VA'), { nam, doi: 'VA', idphongban: '', trangThai: 'lap' })
  // The year inside the record matches the one in its id, so this passes; the same id with 2027
  // must not.
  await step(2026)
  await expect(step(2027)).rejects.toThrow('Năm vừa đổi')
})

test('a plan without lots cannot be approved: it would be locked, and the lots shut out', () => {
  expect(handInFaults('SV', [plan()], config)[0]).toContain('chưa có lô nào')
  // Other faults may be reported for this plan, so only the absence of this one is checked.
  expect(handInFaults('VA', [plan()], config).join()).not.toContain('chưa có lô nào')
})

test("a lot that was opened for tapping stands in the company's plan as its team has chosen", () => {
  const lot = { id: 'VA1.2010', idvc_danhmuc_lo: 'VA1.2010', loaiVuon: 'KD', dienTich: 4 }
  // The second argument is an earlier plan from before tapping, and its structures no longer suit
  // the lot.
  const made = newPlanFor(lot, plan({ vc: 'KTCB', cocau: 'KTCB', cocauKH: 'KTCB' }))
  const opened = { cocau: 'VC', cocauKH: 'KTCB' } // after the plan was made
  // Covers a team that chose a structure after the plan was made, and a plan that still carries
  // the old cocauKH. Both must count 4 ha under VC.
  for (const one of [
    { ...made, cocau: 'VC' },
    { ...made, ...opened },
  ])
    expect(khCongTy(config, [one]).map(({ cocau, dt }) => [cocau, dt])).toEqual([['VC', 4]])
  // An earlier cocauKH that does suit a tapped lot is carried over into the new plan.
  expect(newPlanFor(lot, plan({ cocauKH: 'VC+HCVS' })).cocauKH).toBe('VC+HCVS')
})
