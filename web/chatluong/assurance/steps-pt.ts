// Rounds of proficiency tests.
import { html } from 'lit-html'
import { PT_ROUNDS, type PtRound, type PtRow } from '#records/laboratory-assurance'
import { assuredIndicator, INDICATORS } from '#chatluong/assurance/core/assured'
import { complete, done, missing, type Step } from '#chatluong/next-steps/core/next-steps-rules'
import { groupOf } from '#chatluong/assurance/core/proficiency'
import { moTaCAR, timCAR } from './raised-corrections'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'

const THU_TUC = 'TT-QLCL-08/12'
/**
 * One branch for both kinds of poor result; `chiKhi` on the steps then tells 1* from 2*.
 */
const POOR = 'có kết quả cần xử lý'
const HEAD = 'Trưởng phòng QLCL'
const clause = (step: number) => `${THU_TUC} C.${step}`

/**
 * A code that is not among the assured indicators is shown as it is.
 */
const label = ({ ma }: PtRow) => assuredIndicator(ma)?.label ?? ma
const names = (rows: readonly PtRow[]) => rows.map(label).join(', ')
const scored = (row: PtRow) => `${label(row)} (z = ${showNumber(row.z, 2) || '?'})`

/** All of its indicators have it: "Còn thiếu …: Tro, PRI". */
function each(rows: readonly PtRow[], has: (row: PtRow) => unknown, what: string, found: string) {
  // This has to come first: with no rows, nothing would be left over below and the step would
  // count as done.
  if (!rows.length) return missing('mo', 'Đợt chưa có chỉ tiêu nào.')
  const left = rows.filter((row) => !has(row))
  return left.length ? missing('mo', `Còn thiếu ${what}: ${names(left)}.`) : done(found)
}

/**
 * The list is built anew from the round, since each 2* result adds a step of its own. The checks
 * mostly close over the values taken here instead of reading the row they are passed.
 */
function steps({ id, chiTieu, denNgay, tepDangKy, tepBaoCao }: PtRound): Step<PtRound>[] {
  const rows = chiTieu ?? []
  const questionable = rows.filter(({ kyHieu }) => kyHieu === '1*')
  const poor = rows.filter(({ kyHieu }) => kyHieu === '2*')
  return [
    {
      ma: 'yeucau',
      ten: 'Xem xét yêu cầu của chương trình, đăng ký tham gia',
      ai: HEAD,
      canCu: clause(1),
      // The length of the file list is handed over, not the list itself, because an empty array is
      // truthy and would look like an attached file.
      kiem: ({ chuongTrinh, nhaCungCap }) =>
        complete(
          'mo',
          [
            [chuongTrinh, 'chương trình'],
            [nhaCungCap, 'nhà cung cấp'],
            [tepDangKy?.length, 'tệp đăng ký tham gia'],
          ],
          `${chuongTrinh} · ${nhaCungCap}`,
        ),
    },
    {
      ma: 'phancong',
      ten: 'Phân công kiểm nghiệm viên cho từng chỉ tiêu',
      ai: HEAD,
      canCu: clause(2),
      kiem: () => each(rows, ({ nguoiThucHien }) => nguoiThucHien, 'người thực hiện', `${rows.length} chỉ tiêu`),
    },
    {
      ma: 'chuanbi',
      ten: 'Chuẩn bị mẫu, thiết bị, hóa chất theo hướng dẫn của chương trình',
      ai: 'KNV',
      canCu: clause(3),
      tay: true,
    },
    {
      ma: 'thunghiem',
      ten: 'Thử nghiệm, xem xét và ghi kết quả của phòng',
      ai: 'KNV',
      canCu: clause(4),
      // Compared with null and undefined rather than tested for truth, as 0 is a result too.
      kiem: () =>
        each(rows, ({ kqPhong }) => kqPhong !== null && kqPhong !== undefined, 'kết quả', `${rows.length} kết quả`),
    },
    {
      ma: 'gui',
      ten: `Gửi kết quả cho nhà cung cấp chương trình${denNgay ? ` (đợt kết thúc ${showDay(denNgay)})` : ''}`,
      ai: 'NVBT',
      canCu: clause(5),
      tay: true,
    },
    {
      ma: 'nhan',
      ten: 'Nhận báo cáo kết quả của nhà cung cấp, đính kèm vào hồ sơ đợt',
      ai: 'NVBT',
      canCu: clause(6),
      kiem: () =>
        tepBaoCao?.length ? done(`${tepBaoCao.length} tệp`) : missing('mo', 'Chưa đính kèm báo cáo của nhà cung cấp.'),
    },
    {
      ma: 'zscore',
      ten: 'Xem xét kết quả theo z-score',
      ai: HEAD,
      canCu: clause(7),
      // Done as soon as every row has a mark, also when some are poor. With 8 rows, one of them 1*
      // and one 2*, it reads "6/8 chỉ tiêu đạt"; the poor ones are dealt with in the steps below.
      kiem: () =>
        each(
          rows,
          ({ kyHieu }) => kyHieu,
          'z-score',
          `${rows.length - questionable.length - poor.length}/${rows.length} chỉ tiêu đạt`,
        ),
    },
    {
      ma: 'ghinhan',
      ten: 'Kết quả nghi ngờ (1*): ghi vào hồ sơ và theo dõi ở đợt sau',
      ai: HEAD,
      canCu: clause(8),
      nhanh: POOR,
      // Left out only when there are 2* results and no 1*. With neither, the step stays in the
      // list.
      chiKhi: () => questionable.length || !poor.length,
      tay: true,
      goiY: () => questionable.map(scored).join(' · '),
    },
    ...poor.map((row): Step<PtRound> => ({
      ma: `hdkp_${row.ma}`,
      ten: `${scored(row)}: tìm nguyên nhân, đưa vào phiếu hành động khắc phục (HĐKP)`,
      ai: HEAD,
      canCu: clause(8),
      nhanh: POOR,
      kiem() {
        // The indicator is part of the search, because one round can lead to several sheets and
        // they share the round's id.
        const found = timCAR(row.correctiveActionId, 'PT', id, row.ma)
        if (!found)
          return row.correctiveActionId
            ? done('Đã lập phiếu HĐKP.')
            : missing('mo', 'Chưa lập phiếu HĐKP — mở hồ sơ đợt, bấm "Lập phiếu HĐKP" ở dòng chỉ tiêu.')
        // A sheet alone does not complete the step: it also needs a root cause, and one made of
        // blanks counts as none. The button then leads to the sheet, whereas without a sheet it
        // leads to the round, where one is raised.
        return found.rootCauseAnalysis?.trim()
          ? done(`Phiếu ${moTaCAR(found)}`)
          : missing(`hdkp_${row.ma}`, `Phiếu ${moTaCAR(found)} chưa ghi nguyên nhân.`)
      },
    })),
    {
      ma: 'boa',
      ten: 'Kết quả không đạt (2*): gửi bản sao phiếu HĐKP cho Văn phòng Công nhận Chất lượng (BoA)',
      ai: HEAD,
      canCu: clause(9),
      nhanh: POOR,
      // Unlike the 1* step, this one appears only once there is a 2* result.
      chiKhi: () => poor.length,
      tay: true,
    },
    {
      ma: 'luu',
      ten: 'Lưu hồ sơ đợt cùng Phiếu theo dõi thử nghiệm thành thạo (Phụ lục 2)',
      ai: 'Nhân viên KSTL',
      canCu: clause(10),
      tay: true,
    },
  ]
}

/** Opens the corrective action of one indicator. */
const openAction = (code: string) => async (round: PtRound) => {
  // The id is read from the round when the button is pressed. If the row has none, timCAR falls
  // back to the sheet raised from this round for the same indicator.
  const id = round.chiTieu.find((row) => row.ma === code)?.correctiveActionId
  const { openCAR } = await import('./correction-form')
  openCAR(timCAR(id, 'PT', round.id, code)?.id)
}
/**
 * The registration is made once, before any round is known, so it gets an entry for each assured
 * indicator. The prefix must stay the same as in the `hdkp_` keys that the steps pass to missing.
 */
const forEach = <Value>(value: (ma: string) => Value) =>
  Object.fromEntries(INDICATORS.map(({ key }) => [`hdkp_${key}`, value(key)]))

/**
 * `every` is true for an empty list, hence the check of the length: a round without indicators is
 * not judged.
 */
const isJudged = (rows: readonly PtRow[]) => rows.length > 0 && rows.every(({ kyHieu }) => kyHieu)

export const proficiencySteps: Registration<PtRound> = {
  thuTuc: THU_TUC,
  bang: PT_ROUNDS,
  tieuDe: (row) => `đợt thử nghiệm thành thạo ${groupOf(row)} ${row.dot}/${row.nam}`,
  phu: ({ chuongTrinh, nhaCungCap, chiTieu }) =>
    joinedByDots(html`<b>${chuongTrinh || 'Chưa ghi chương trình'}</b>`, nhaCungCap, names(chiTieu ?? [])),
  nhanh: ({ chiTieu }) => {
    const rows = chiTieu ?? []
    // A poor result asks for its steps at once, also before the others are there.
    if (rows.some(({ kyHieu }) => kyHieu === '1*' || kyHieu === '2*')) return POOR
    // Good only when the whole round is judged. With three rows, two of them marked and neither
    // poor, the answer is still empty and no branch is chosen.
    return isJudged(rows) ? 'đạt' : ''
  },
  choNhanh: 'Nếu có kết quả 1*: ghi nhận, theo dõi · 2*: tìm nguyên nhân, lập HĐKP, gửi bản sao cho BoA',
  theoDoi: ({ deleted }) => !deleted,
  buoc: steps,
  hanhDong: { mo: async ({ id }) => (await import('./tabs/pt')).openRound(id), ...forEach(openAction) },
  nhanNut: { mo: '✏️ Mở hồ sơ đợt', ...forEach(() => '✏️ Mở phiếu HĐKP') },
}
// Runs on import, so the module has to be loaded before rounds can show their steps.
registerSteps('pt', proficiencySteps)
