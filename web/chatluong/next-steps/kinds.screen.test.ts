// What each procedure asks for, by records as people leave them.
import { html, render } from 'lit-html'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Evaluation, PtRound } from '#records/laboratory-assurance'
import type { Assessment, Training } from '#records/laboratory-people'
import type {
  Chemical,
  Complaint,
  ControlReading,
  ControlSheet,
  EnvReading,
  EnvSheet,
  ManagementReview,
  RiskRound,
  Supplier,
} from '#records/laboratory-registers'
import type { FollowedRecord } from '#records/next-steps'
import { corrections, evaluations } from '#chatluong/assurance/assurance-books'
import { equipment, refill } from '#chatluong/frame/page'
import { trainings } from '#chatluong/people/people-books'
import type { FoundAction } from '#chatluong/registers/complaints/complaint-actions'
import { kiemHDKP } from '#chatluong/registers/complaints/complaint-steps'
import { environmentSheets as envSheets } from '#chatluong/registers/environment/environment-store'
import { reviews } from '#chatluong/registers/reviews/review-store'
import { controlSamples, controlSheetBook as controlSheets } from '#chatluong/registers/stability/stability-store'
import { evaluateSteps } from '#chatluong/next-steps/core/next-steps-rules'
import { REVIEW_INPUTS } from '#chatluong/registers/reviews/core/reviews-rules'
import { tooRare } from '#chatluong/assurance/control-frequency'
import { trainingSteps, klDaoTao } from '#chatluong/people/steps-daotao'
import { evaluationSteps } from '#chatluong/assurance/steps-danhgia'
import { assessmentSteps } from '#chatluong/people/steps-danhgianam'
import { solutionSteps } from '#chatluong/registers/chemicals/steps-dungdich'
import { chuKyKiem, chemicalSteps } from '#chatluong/registers/chemicals/steps-hoachat'
import { complaintSteps } from '#chatluong/registers/complaints/steps-khieunai'
import { environmentSteps, quyDaQua } from '#chatluong/registers/environment/steps-moitruong'
import { validationSteps, ptGanNhat } from '#chatluong/assurance/steps-mv'
import { supplierSteps } from '#chatluong/registers/suppliers/steps-ncc'
import { coDaoTao17025 } from '#chatluong/people/steps-nhansu'
import { controlKind, controlSteps } from '#chatluong/registers/stability/steps-ondinh'
import { proficiencySteps } from '#chatluong/assurance/steps-pt'
import { isReplaced, reviewResult, riskSteps } from '#chatluong/registers/risks/steps-risk'
import { reviewSteps } from '#chatluong/registers/reviews/steps-xemxet'
import type { Registration } from './next-steps-registry'

// Due dates below are judged against 5 July 2026, and several cases sit right on that day or one
// day beside it, so moving this date breaks them. Without fake timers switched on, Vitest replaces
// only Date here, and real timers still run.
beforeEach(() => vi.setSystemTime('2026-07-05T03:00:00Z'))
// Gives the real Date back, so that the fixed day does not leak out of a test.
afterEach(() => vi.useRealTimers())

/**
 * A note may be a plain string or a lit template, so it is rendered into a detached box and read
 * back as text. Runs of whitespace from template line breaks become one space, which lets the
 * expectations be written on one line.
 */
const text = (note: unknown) => {
  const box = document.createElement('div')
  render(html`${note}`, box)
  return box.textContent.replace(/\s+/g, ' ').trim()
}
/** Each step's state and note by its code. */
function list<Row extends FollowedRecord>({ buoc, nhanh }: Registration<Row>, row: Partial<Row>) {
  // The cast lets a test give only the fields that matter; the steps then meet the others as
  // undefined.
  const one = row as Row
  // With an empty name and note, the waiting step `_cho` shows up in the results as just 'cho: '.
  const cho = { ten: '', ghi: '' }
  // A registration without `nhanh` passes undefined on, instead of a function that would fail once
  // it was called.
  const steps = evaluateSteps(() => buoc(one), { nhanh: nhanh && (() => nhanh(one)), cho }, one).steps
  // The codes keep the order of the steps, so tests that compare Object.keys check the order too.
  // If two steps shared a code, the later would hide the earlier.
  return Object.fromEntries(steps.map((step) => [step.step.ma, `${step.result.tt}: ${text(step.result.ghi)}`]))
}
/**
 * One confirmation shared by several tests; notes show it as 'Lan · 02/04/2026'.
 */
const tick = { by: 'u', byName: 'Lan', at: '2026-04-02T03:00:00Z', ghiChu: '' }

test('reference standards: the earliest end counts, checks are due by the shorter interval', () => {
  // Opened on 15/03 with 6 months allowed, the standard ends on 15/09/2026, before the maker's
  // 31/12/2026. Last checked on 05/01 with a 6-month interval, it is due on 05/07, which is today
  // and still counts as in time.
  const row: Partial<Chemical> = {
    ten: 'Cao su chuẩn',
    nhaSanXuat: 'A',
    soLo: '',
    hanNSX: '2026-12-31',
    ngayMo: '2026-03-15',
    thangSauMo: 6,
    noiBaoQuan: 'Tủ 1',
    ngayKiemGanNhat: '2026-01-05',
  }
  expect(list(chemicalSteps, row)).toEqual({
    dinhdanh: 'thieu: Còn thiếu: số lô, nồng độ / quy cách (đặc tính kỹ thuật), ngày nhận.',
    han: 'xong: Hạn hiệu lực 15/09/2026 (hạn sau khi mở nắp)',
    kiemtra:
      'xong: Kiểm tra gần nhất 05/01/2026 · lần kế tiếp trước 05/07/2026 (chu kỳ 6 tháng — TT-QLCL-07/07 bước 2 (6 tháng))',
    baoquan: 'thieu: Chưa khai điều kiện bảo quản.',
    conhan: 'xong: Còn hạn đến 15/09/2026',
  })
  // One day earlier puts the due date on 04/07, yesterday, so the check is overdue.
  expect(list(chemicalSteps, { ...row, ngayKiemGanNhat: '2026-01-04' }).kiemtra).toMatch(
    /^thieu: .* quá hạn chu kỳ 6 tháng/,
  )
  // The last day of validity still counts as valid; the step fails from the day after. Here the
  // maker's date comes before the 15/09 that follows from the opening.
  expect(list(chemicalSteps, { ...row, hanNSX: '2026-07-05' }).conhan).toMatch(/^xong/)
  expect(list(chemicalSteps, { ...row, hanNSX: '2026-07-04' }).conhan).toMatch(/^thieu: Đã hết hạn từ 04\/07\/2026/)
  // Once the standard is marked as destroyed, only its identity and its expiry are still asked
  // for.
  expect(Object.keys(list(chemicalSteps, { ...row, daHuy: true }))).toEqual(['dinhdanh', 'han'])
  // Destruction wins over an expiry that passed in January: the step is done and not reported as
  // expired.
  expect(list(solutionSteps, { hanTuPha: '2026-01-01', daHuy: true }).conhan).toBe('xong: Đã hủy.')
  // Six months from the opening on 01/01/2025 give 01/07/2025, which outranks the far later date
  // of preparation expiry.
  expect(list(solutionSteps, { hanTuPha: '2999-01-01', ngayMo: '2025-01-01', thangSauMo: 6 }).conhan).toContain(
    '01/07/2025',
  )
})

// The last two columns are the interval used and whether the declared one was too long. The E2
// weights may go up to 36 months, so 24 stays as declared while 48 is cut to 36 and flagged. The
// other rows are held to 6, and with nothing declared the 6 applies without a flag.
test.each([
  ['Bộ quả cân E2', true, 24, 24, false],
  ['Bộ quả cân E2', true, 48, 36, true],
  ['Đĩa màu Lovibond', true, 12, 6, true],
  ['Cao su chuẩn', false, 12, 6, true],
  ['Cao su chuẩn', false, null, 6, false],
])('%s (without expiry: %s), declared %s months: checked every %s', (ten, khongHan, chuKyKiemThang, thang, qua) =>
  expect(chuKyKiem({ ten, khongHan, chuKyKiemThang })).toMatchObject({ thang, qua }),
)

test('subcontractors: the yearly update is asked for once they are accepted', () => {
  const row: Partial<Supplier> = { ten: 'A', loai: 'thunghiem', tepNangLuc: [] }
  // Before approval there is no `capnhat` step at all, only the waiting step at the end.
  expect(Object.keys(list(supplierSteps, row))).toEqual(['phieuhoi', 'traloi', 'duyet', '_cho'])
  // Although 24 months are declared, the update is overdue from 01/07/2026, one year after the
  // approval: a longer declared cycle does not postpone the yearly update.
  const accepted = { ...row, daPheDuyet: true, ngayPheDuyet: '2025-07-01', chuKyThang: 24 }
  expect(list(supplierSteps, accepted).capnhat).toMatch(/^thieu: .*quá hạn từ 01\/07\/2026/)
  // A reassessment takes the place of the approval date as the start of the year, so 30/06/2026 is
  // recent enough.
  expect(list(supplierSteps, { ...accepted, ngayDanhGiaLai: '2026-06-30' }).capnhat).toMatch(/^xong/)
  expect(supplierSteps.theoDoi!({ loai: 'pt' } as Supplier)).toBe(false)
})

test('the corrective action of a complaint is looked up in the shared register', () => {
  // The lookup has three outcomes: an object is a form that was found, null means that no form has
  // the number, and undefined, as for '?', means that the answer is still awaited.
  const found: Record<string, object | null> = {
    'KPH-1': { labKind: 'nonconforming' },
    'HĐKP-1': { ncrCode: 'HĐKP-1', labKind: 'car', labStatus: 'in_progress', status: 'corrective_action' },
    'NCR-1': { ncrCode: 'NCR-1', status: 'verifying' },
    'X-1': null,
  }
  const row: Partial<Complaint> = { thuocTrachNhiem: true, trangThai: 'dong', tep: [] }
  function step(maHDKP: string) {
    const { tt, ghi } = kiemHDKP({ ...row, maHDKP } as Complaint, (number) => found[number] as FoundAction | null)
    return `${tt}: ${text(ghi)}`
  }
  // A number made only of spaces counts as not filled in, so nothing is looked up.
  expect(step(' ')).toMatch(/^thieu: Chưa ghi số phiếu/)
  expect(step('?')).toMatch(/^cho: Đang đối chiếu số \?/)
  expect(step('X-1')).toMatch(/^thieu: Không có phiếu nào mang số X-1/)
  // The form exists but is a record of nonconforming work, which does not stand in for a
  // corrective action.
  expect(step('KPH-1')).toMatch(/^thieu: .*công việc không phù hợp/)
  // The spaces are trimmed before the lookup; with them the number would not be found in the table
  // and the step would stay at 'cho'.
  expect(step(' HĐKP-1 ')).toMatch(/^xong: .*trạng thái: Đang khắc phục/)
  // A form without the laboratory's own kind and status is accepted too, and its general status is
  // shown.
  expect(step('NCR-1')).toMatch(/^xong: .*trạng thái: Chờ xác minh/)
  expect(list(complaintSteps, row).luu).toBe('thieu: Còn thiếu: tệp đính kèm.')
})

test('environment sheets: quarters are checked once for all, a new exceedance asks anew', () => {
  const reading = (ngay: string, nhietDo: number, xuLy = ''): EnvReading =>
    ({ ngay, buoi: '1', nhietDo, doAm: null, xuLy }) as EnvReading
  // By default a sheet allows 25 to 29 °C and holds two exceedances, 31 without handling and 30
  // with it, followed by a normal 27.
  const sheet = (id: string, more: Partial<EnvSheet> = {}): EnvSheet => ({
    id,
    maPhieu: id,
    ngayBatDau: '2026-02-10',
    ts: { khuVucId: 'k', tMin: 25, tMax: 29, thietBiId: 'x', hanHC: '', soLanNgay: 1 } as EnvSheet['ts'],
    dongDo: [reading('2026-03-03', 31), reading('2026-03-15', 30, 'Bật máy lạnh'), reading('2026-03-16', 27)],
    ...more,
  })
  const row = sheet('a')
  // Sheet b differs in three ways: `hanHC` is filled in, it has no readings, and the first quarter
  // is already confirmed on it.
  const ended = sheet('b', { ts: { ...row.ts, hanHC: '2026-05-20' }, dongDo: [], buocTiep: { kt3t_2026Q1: tick } })
  // Both sheets must be in the shared store, because a quarter confirmed on one of them counts for
  // the other.
  refill(envSheets.rows, [row, ended] as typeof envSheets.rows)
  expect(quyDaQua(row).map(({ ma }) => ma)).toEqual(['kt3t_2026Q1', 'kt3t_2026Q2'])
  // The second quarter is asked about although `hanHC` falls on 20/05, in the middle of it.
  expect(quyDaQua(ended).map(({ chu }) => chu)).toEqual(['quý 1/2026', 'quý 2/2026'])
  // The dated codes carry 20260315, the day of the last exceedance, and not 20260316, the day of
  // the last reading. One of the two exceedances lacks its handling, hence 1/2.
  const steps = list(environmentSteps, row)
  expect(steps).toMatchObject({
    nguong: 'xong: Nhiệt độ 25–29 °C · độ ẩm —–— %',
    ghinhan: 'xong: 3 lần ghi · lần cuối 16/03/2026',
    vuot_xuly: 'thieu: 1/2 lần vượt chưa ghi xử lý: 03/03/2026 — xóa dòng, ghi lại kèm ô "Xử lý".',
    vuot_khacphuc_20260315: 'tay: ',
    vuot_anhhuong_20260315: 'tay: ',
    kt3t_2026Q1: 'xong: Đã xác nhận ở phiếu b: Lan · 02/04/2026',
    kt3t_2026Q2: 'tay: ',
  })
  expect(steps).not.toHaveProperty('phieumoi')
  row.buocTiep = { vuot_khacphuc_20260315: tick }
  expect(list(environmentSteps, row).vuot_khacphuc_20260315).toMatch(/^xong/)
  // The confirmation belongs to the code with 20260315. An exceedance on 02/04 yields a new code,
  // so the question is open again and the old tick does not answer it.
  row.dongDo = [...row.dongDo, reading('2026-04-02', 33)]
  expect(list(environmentSteps, row).vuot_khacphuc_20260402).toBe('tay: ')
  // Without readings there are no steps about exceedances, while signing and the new sheet are
  // asked for.
  expect(Object.keys(list(environmentSteps, ended))).toEqual(
    'nguong thietbi ghinhan _cho kt3t_2026Q1 kt3t_2026Q2 ky_luu phieumoi'.split(' '),
  )
  // The old hygrometer was scrapped, and a new one has its number.
  const scrapped = { id: 'x', code: 'NA-1 cũ', status: 'broken' }
  refill(equipment, [scrapped, { id: 'y', code: 'NA-1' }] as typeof equipment)
  expect(list(environmentSteps, sheet('c')).thietbi).toMatch(/^thieu: NA-1 cũ: hỏng/)
  // Sheet b names the same broken device, but with `hanHC` filled in it is not held against it.
  expect(list(environmentSteps, ended).thietbi).toMatch(/^xong/)
  // The register is shared by the tests of the file, so it is emptied again.
  refill(equipment, [])
  // Its area was put right on the first day, and another sheet begun.
  const next = sheet('d', { createdAt: '2026-02-10T09:00:00.000Z' })
  // Both sheets start on 10/02/2026 and only d has a creation time, yet d is accepted as the one
  // that follows a.
  refill(envSheets.rows, [row, next] as typeof envSheets.rows)
  expect(list(environmentSteps, row).phieumoi).toBe('xong: Đã có phiếu d từ 10/02/2026')
})

// The order of the rules matters: 'Độ thu hồi pH' contains pH but is a distillation sheet, and
// 'Polyme' begins with 'Po' without being of that kind. A sample whose name fits nothing falls
// back to 'mauvl', and an empty sheet to 'khac'.
test.each([
  ['Độ thu hồi pH', '', 'chungcat'],
  ['pH 7', 'mau', 'ph'],
  ['Cân 200 g', '', 'can'],
  ['Độ nhớt Mooney', 'mau', 'mooney'],
  ['Po', 'mau', 'po'],
  ['Polyme', 'mau', 'mauvl'],
  ['Nhiệt độ 140', 'khac', 'tusay'],
  ['', '', 'khac'],
])('a sheet for "%s" (%s) is of the kind %s', (name, type, kind) => expect(controlKind(name, type)).toBe(kind))

test('control sheets: after a violation only a good reading lets the device back to work', () => {
  // Three months from 31/01 end on 30/04, since April has no 31st; this expiry is thus the latest
  // one allowed.
  const sample = { id: 'm', maMau: 'MKS', loai: 'mau', mean: 60, S: 1, ngayTao: '2026-01-31', hanDung: '2026-04-30' }
  // The readings fall on 1, 2 and 3 February. With a mean of 60 and S of 1, the 65 is the
  // violation, and the 61,5 after it is not yet good enough to end it.
  const readings = [60, 65, 61.5].map(
    (giaTri, at) => ({ ngay: `2026-02-0${at + 1}`, giaTri, xuLy: '' }) as ControlReading,
  )
  // The sheet carries its own copy of the sample with a different expiry, 31/12/2026. The expected
  // note shows 30/04/2026, so the date comes from the sample in the store.
  const sheet = {
    id: 'a',
    thietBiId: 'MN',
    ngayBatDau: '2026-02-01',
    ts: { ...sample, mauId: 'm', chiTieuTen: 'Mooney', buoc: 0.1, hanDung: '2026-12-31' },
    dongDo: readings,
  } as unknown as ControlSheet
  // The other sheet of the same device holds the confirmation, and the first one is expected to
  // refer to it by its number.
  const other = { ...sheet, id: 'b', maPhieu: 'KS-2', buocTiep: { dochech: tick } }
  refill(controlSamples.rows, [sample] as unknown as typeof controlSamples.rows)
  refill(controlSheets.rows, [sheet, other] as typeof controlSheets.rows)
  expect(list(controlSteps, sheet)).toMatchObject({
    chuan: expect.stringMatching(/^thieu: .*chưa đính kèm biên bản tạo mẫu/),
    hanmau: 'xong: Tạo 31/01/2026 · hạn 30/04/2026',
    dochech: 'xong: Đã xác nhận ở phiếu KS-2: Lan · 02/04/2026',
    vp_xuly: expect.stringMatching(/^thieu: 1\/1 lần chưa ghi xử lý: 02\/02\/2026 \(65,0: NGỪNG SỬ DỤNG/),
    vp_hieuchinh_20260202: 'tay: ',
    vp_datlai: expect.stringMatching(/^thieu/),
  })
  // One day past 30/04 exceeds the three months. The change is made on the stored sample, because
  // that is where the step reads it.
  controlSamples.rows[0]!.hanDung = '2026-05-01'
  // The 60,5 lies within 0,5 of the mean, closer than the 61,5 that was refused, and so it closes
  // the violation.
  sheet.dongDo = [...readings, { ...readings[0]!, ngay: '2026-02-04', giaTri: 60.5 }]
  expect(list(controlSteps, sheet)).toMatchObject({
    hanmau: expect.stringMatching(/^thieu: .*vượt 3 tháng/),
    vp_datlai: 'xong: Đạt lại ngày 04/02/2026 (60,5).',
  })
  // A weight has no sample expiry; its standard is a device in the register, and a conclusion of
  // KPH there makes the step fail.
  const weight = { ...sheet, ts: { ...sheet.ts, chiTieuTen: 'Khối lượng', hanDung: '', tbTheoDoiId: 'qc' } }
  refill(equipment, [{ id: 'qc', code: 'QC-01', conclusion: 'KPH' }] as typeof equipment)
  expect(list(controlSteps, weight).chuan).toMatch(/^thieu: QC-01: KPH/)
  refill(equipment, [])
})

test('management reviews: decisions are followed until they are done or taken over', () => {
  const decision = (noiDung: string, hanHoanThanh = '2026-06-01') =>
    ({ noiDung, loai: 'caitien', nguoiThucHien: 'Lan', hanHoanThanh, trangThai: 'chua' }) as const
  // Leaving out the first two inputs gives '2/15: a, b'. Of the decisions, the blank one is
  // ignored, 'Mua máy' was due on 01/06 and is late, and 'Đào tạo' is open but has time until
  // 31/12: two open, one overdue.
  const row: Partial<ManagementReview> = {
    id: 'a',
    nam: 2025,
    ngayHop: '2025-03-10',
    chuTri: 'Lan',
    thanhPhan: [{ hoTen: 'Bình', chucDanh: '' }],
    dauVao: Object.fromEntries(REVIEW_INPUTS.slice(2).map(([letter]) => [letter, { daXet: true, ghi: '' }])),
    quyetDinh: [decision('Mua máy'), decision(' '), decision('Đào tạo', '2026-12-31')] as never,
  }
  const held = (...all: Partial<ManagementReview>[]) => refill(reviews.rows, all as typeof reviews.rows)
  held(row)
  expect(list(reviewSteps, row)).toMatchObject({
    dauvao: 'thieu: Còn 2/15 nội dung chưa xem xét: a, b. Mở kỳ xem xét, tích mục đã xem xét ở mục 3.',
    hop: 'xong: Họp 10/03/2025 · chủ trì Lan · 1 người dự',
    phancong: 'xong: Mọi quyết định đều có người thực hiện và hạn.',
    arl_12thang: expect.stringMatching(/^thieu: Đã quá 12 tháng \(hạn 10\/03\/2026\)/),
    theodoi:
      'thieu: Còn 2 việc chưa hoàn thành, 1 quá hạn: Mua máy (Lan, hạn 01/06/2026). Cập nhật trạng thái khi làm xong.',
  })
  // A meeting exactly twelve months later is in time, and one day more is late. The open decisions
  // count as handed over in both cases, because this only needs a later review.
  for (const [ngayHop, state] of [
    ['2026-03-10', 'xong'],
    ['2026-03-11', 'thieu'],
  ] as const) {
    held(row, { id: 'b', nam: 2026, ngayHop })
    const { arl_12thang, theodoi } = list(reviewSteps, row)
    expect(arl_12thang).toMatch(new RegExp(`^${state}`))
    expect(theodoi).toMatch(/^xong: 2 việc chưa xong đã chuyển sang theo dõi ở kỳ 2026/)
  }
  // Twelve months from 29/02/2028 run on to 01/03/2029 and are not cut back to 28/02. A single
  // blank decision is no outcome, so `daura` fails and there is nothing to follow.
  const leap = list(reviewSteps, { ...row, ngayHop: '2028-02-29', quyetDinh: [decision(' ')] as never })
  expect(leap.arl_12thang).toBe('xong: Kỳ xem xét tiếp theo phải họp trước 01/03/2029.')
  expect(leap.daura).toMatch(/^thieu/)
  expect(leap).not.toHaveProperty('theodoi')
})

test('risk rounds: a later approved round takes the place of those it covers', () => {
  // The scope doubles as the id, so the later round needs an id of its own to count as another
  // round.
  const round = (phamVi: string, more: Partial<RiskRound> = {}) =>
    ({ id: phamVi, phamVi, nam: 2026, ngayThucHien: '2026-01-10', trangThai: 'daduyet', ...more }) as RiskRound
  const later = { id: 'z', ngayThucHien: '2026-02-10' }
  // 'caihai' covers 'hoatdong' and itself, but a narrower round does not replace it, and 'khac'
  // stays outside. The round is in the list itself and must not be taken for its own successor.
  for (const [scope, by, gone] of [
    ['hoatdong', 'caihai', true],
    ['caihai', 'caihai', true],
    ['caihai', 'hoatdong', false],
    ['khac', 'caihai', false],
  ] as const)
    expect(isReplaced(round(scope), [round(scope), round(by, later)])).toBe(gone)
  // A later round that is still in progress replaces nothing; only approval does that.
  expect(isReplaced(round('hoatdong'), [round('caihai', { ...later, trangThai: 'dangthuchien' })])).toBe(false)

  // Reads the step definitions directly, keeping the manual ones whose condition holds, since here
  // the choice of steps matters and not their state.
  const steps = (soRuiRo: number | null, soCoHoi: number | null) => {
    const row = round('caihai', { soRuiRo, soCoHoi })
    return riskSteps
      .buoc(row)
      .filter(({ tay, chiKhi }) => tay && (!chiKhi || chiKhi(row)))
      .map(({ ma }) => ma)
  }
  // Counts that are not filled in ask for all four steps. Zero risks with three opportunities drop
  // only `muccao`, and two zeros leave nothing to confirm.
  expect(steps(null, null)).toEqual(['chamdiem', 'muccao', 'chuongtrinh', 'hieuluc'])
  expect(steps(0, 3)).toEqual(['chamdiem', 'chuongtrinh', 'hieuluc'])
  expect(steps(0, 0)).toEqual([])
  // Undefined stands for reviews that are not there yet, so the step waits instead of failing.
  expect(reviewResult(round('caihai'), undefined).tt).toBe('cho')
  const review = (daXet: boolean) => ({ nam: 2026, ngayHop: '2026-03-01', dauVao: { m: { daXet, ghi: '' } } })
  expect(reviewResult(round('caihai'), [review(true) as unknown as ManagementReview]).tt).toBe('xong')
  expect(reviewResult(round('caihai'), [review(false) as unknown as ManagementReview]).tt).toBe('thieu')
})

test('a failed evaluation asks for a corrective action and a passed one after it', () => {
  const one = (id: string, more: Partial<Evaluation> = {}) =>
    ({ id, indicator: 'PRI', performerId: 'lan', evalDate: '2026-05-01', overallResult: 'pass', ...more }) as Evaluation
  const failed = one('a', { overallResult: 'fail' })
  // Three near misses that must not count as a passed repeat: another indicator, a day before the
  // failure, and a deleted record.
  const others = [one('b', { indicator: 'CB' }), one('c', { evalDate: '2026-04-30' }), one('d', { deleted: true })]
  refill(evaluations.rows, [failed, ...others] as typeof evaluations.rows)
  expect(list(evaluationSteps, failed)).toMatchObject({
    hdkp: expect.stringMatching(/^thieu/),
    danhgialai: expect.stringMatching(/^thieu/),
  })
  // A pass on the same day as the failure is enough, as long as it is for the same indicator and
  // person.
  evaluations.rows.push(one('e') as (typeof evaluations.rows)[0])
  // The form is tied to the evaluation by `source` and `sourceId`; being submitted is enough for
  // the step.
  const raised = { id: 'x', carCode: 'HĐKP-2026-001', source: 'PL4', sourceId: 'a', status: 'submitted' }
  refill(corrections.rows, [raised] as typeof corrections.rows)
  expect(list(evaluationSteps, failed)).toMatchObject({
    hdkp: 'xong: Phiếu HĐKP-2026-001 (chờ xác nhận)',
    danhgialai: 'xong: Đánh giá lại đạt ngày 01/05/2026.',
  })
  expect(list(evaluationSteps, one('e'))).not.toHaveProperty('hdkp')
})

test('proficiency tests: poor results have their steps, the uncertainty comes from the latest round', () => {
  // The z of 3.2 is the same throughout, yet the steps below differ: the symbol decides. The names
  // cover two indicators, so at most two symbols can be given.
  const round = (nam: number, dot: number, symbols: (string | null)[]) =>
    ({
      id: `${nam}-${dot}`,
      nam,
      dot,
      chiTieu: symbols.map((kyHieu, at) => ({ ma: ['PRI', 'CB'][at], kyHieu, z: 3.2 })),
    }) as unknown as PtRound
  // Skips the first seven steps, leaving those that depend on the results.
  const codes = (...symbols: (string | null)[]) => Object.keys(list(proficiencySteps, round(2026, 1, symbols))).slice(7)
  expect(codes(null, 'Đạt')).toEqual(['_cho', 'luu'])
  expect(codes('Đạt', 'Đạt')).toEqual(['luu'])
  expect(codes('1*', 'Đạt')).toEqual(['ghinhan', 'luu'])
  // The doubly serious symbol asks for a corrective action named after its indicator, even while
  // the other result is still missing.
  expect(codes('2*', null)).toEqual(['hdkp_PRI', 'boa', 'luu'])
  // For a method in force since 29/02/2024, round 2024-3 has no result yet and 2025-1 is of a
  // later year, which leaves 2024-2. The confirmation three years on falls on 28/02/2027, as that
  // year has no 29th.
  const rounds = [round(2024, 1, ['Đạt']), round(2024, 2, ['Đạt']), round(2024, 3, [null]), round(2025, 1, ['Đạt'])]
  expect(ptGanNhat({ effectiveDate: '2024-02-29' }, rounds)?.id).toBe('2024-2')
  expect(list(validationSteps, { effectiveDate: '2024-02-29' }).xacnhanlai).toBe('xong: Xác nhận lại trước 28/02/2027.')
})

test('trainings: the conclusion decides who gets the work', () => {
  // 'Không đạt' contains 'đạt', so a plain search would take a failure for a pass. Case does not
  // matter, and a text that says both, or neither, stays undecided.
  for (const [conclusion, kind] of [
    ['Đạt yêu cầu', 'DAT'],
    ['KHÔNG ĐẠT', 'KD'],
    ['Lý thuyết đạt, thực hành không đạt', '?'],
    ['Tốt', '?'],
    ['', '?'],
  ] as const)
    expect(klDaoTao(conclusion)).toBe(kind)
  const course = (id: string, ketLuan: string, more: Partial<Training> = {}): Training => ({
    id,
    userId: 'lan',
    type: 'completed',
    tuNgay: '2026-03-01',
    denNgay: '2026-03-03',
    noiDung: 'VFA',
    coSoDaoTao: '',
    hinhThuc: '',
    ketQua: ketLuan,
    danhGiaHieuQua: { nguoiDanhGia: 'Bình', ngay: '2026-03-10', ketLuan, ghiChu: '' },
    ...more,
  })
  const failed = course('a', 'Không đạt')
  // Neither pass helps the one who failed: b belongs to another person, and c began on 02/03,
  // before the failed course ended on 03/03.
  const courses = [
    failed,
    course('b', 'Đạt', { userId: 'binh', tuNgay: '2026-04-01' }),
    course('c', 'Đạt', { tuNgay: '2026-03-02' }),
  ]
  refill(trainings.rows, courses as typeof trainings.rows)
  expect(list(trainingSteps, failed).kd_daotaolai).toMatch(/^thieu: .*sau ngày 03\/03\/2026/)
  // Starting on the very day the failed course ended is late enough.
  trainings.rows.push(course('d', 'Đạt', { tuNgay: '2026-03-03' }) as (typeof trainings.rows)[0])
  expect(list(trainingSteps, failed).kd_daotaolai).toMatch(/^xong/)
  // 'Tốt' is accepted as a result, but the assessment must say pass or fail, so what follows
  // waits.
  expect(list(trainingSteps, course('e', 'Tốt'))).toEqual({
    ketqua: 'xong: Kết quả: Tốt',
    danhgia: 'thieu: Kết luận "Tốt" chưa nói rõ Đạt hay Không đạt.',
    _cho: 'cho: ',
  })
  // The certificate may be named in the result instead of the content, whereas a course that is
  // only planned proves nothing.
  expect(coDaoTao17025([], [{ noiDung: '', ketQua: 'Chứng chỉ ISO 17025' }])).toBe(true)
  expect(coDaoTao17025([course('f', '', { type: 'planned', noiDung: 'ISO 17025' })])).toBe(false)
})

test('an assessment that was signed again is filed again', () => {
  const signed = (ngayKy: string) => ({ status: 'signed', kyTPQLCL: { ten: 'Bình', ngayKy } }) as Partial<Assessment>
  // The filing step has the day of signing in its code. Signing again on 04/07 makes
  // `luu_20260704`, which the tick for 02/07 does not cover.
  const row = { ...signed('2026-07-02'), buocTiep: { luu_20260702: tick } }
  expect(list(assessmentSteps, row).luu_20260702).toMatch(/^xong/)
  expect(list(assessmentSteps, { ...row, ...signed('2026-07-04') }).luu_20260704).toBe('tay: ')
})

test('indicators that are controlled too rarely', () => {
  const evaluation = (indicator: string, ...days: string[]) => days.map((evalDate) => ({ indicator, evalDate }))
  // CB has four quarters and a recent last day, so it is not reported. TRO was last done on 05/04,
  // three months ago to the day, and is late; its entry of 01/08/2026 lies ahead and is ignored.
  const found = tooRare({
    evaluations: [
      ...evaluation('CB', '2025-08-01', '2025-11-01', '2026-02-01', '2026-05-05'),
      ...evaluation('TRO', '2025-08-01', '2025-11-01', '2026-02-01', '2026-04-05', '2026-08-01'),
    ],
    rounds: [{ tuNgay: '2026-06-01', denNgay: '', chiTieu: [{ ma: 'PRI' }] as never }],
    sheets: [
      { ts: { chiTieu: 'ML' } as never, dongDo: [1, 2, 3, 4].map((day) => ({ ngay: `2026-06-0${day}` })) as never },
    ],
  })
  const of = (key: string) => found.find((one) => one.key === key)
  expect(found).toHaveLength(16)
  expect(of('CB')).toBeUndefined()
  expect(of('TRO')).toMatchObject({ last: '2026-04-05', late: true, quarters: 4 })
  // A round without an end date is counted by its start.
  expect(of('PRI')).toMatchObject({ last: '2026-06-01', late: false, quarters: 1 })
  // Four readings in the same June make one quarter, so the indicator is reported although it is
  // not late.
  expect(of('ML')).toMatchObject({ late: false, quarters: 1 })
  // An indicator without any control is reported too, with an empty last day.
  expect(of('pH')).toMatchObject({ last: '', quarters: 0 })
})
