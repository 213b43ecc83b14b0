// Rounds in which risks and opportunities are looked for. What was found stands in the attached table.
import { html } from 'lit-html'
import { type ManagementReview, RISK_ROUNDS, type RiskRound } from '#records/laboratory-registers'
import { congThang } from '#chatluong/frame/core/month-rule'
import { complete, done, missing, type Step, type StepResult } from '#chatluong/next-steps/core/next-steps-rules'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { registerRecords } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'
import { reviews } from '#chatluong/registers/reviews/review-store'
import { riskRounds as book } from './risk-store'

/**
 * Defines what is still to be done after a round of risk assessment and registers it under 'risk'.
 * The steps are one fixed list, and each check or condition gets the round as its argument. Two
 * checks look further: inScope reads the other rounds of the same year, and reviewResult reads the
 * reviews by the management. A round is followed until it is deleted or replaced by a later
 * approved one with at least the same scope. The actions load the register only when used.
 */
const THU_TUC = 'TT-QLCL-28/01'
const HEAD = 'Trưởng phòng QLCL'

/**
 * Only these two parts are required. 'caihai' covers both of them and 'khac' covers neither.
 */
const scopes = { hoatdong: 'hoạt động thử nghiệm (§8.5)', khachquan: 'tính khách quan (§4.1)' } as const
type Part = keyof typeof scopes
const parts = Object.keys(scopes) as Part[]
const covers = ({ phamVi }: RiskRound, part: Part) => phamVi === part || phamVi === 'caihai'
/**
 * Empty for 'khac'. isReplaced tests the length for this reason: every is true on an empty array,
 * so any later approved round would otherwise replace such a round.
 */
const coveredParts = (row: RiskRound) => parts.filter((part) => covers(row, part))

/**
 * Imported on demand, so the steps can be worked out from risk-store without loading the form and
 * print code.
 */
const register = async () => (await import('./risks')).QlclRisk

/**
 * The cast allows deleted to be read without relying on the type to declare it.
 */
const isGone = (row: RiskRound) => (row as { deleted?: boolean }).deleted
const rounds = () => book.rows.filter((one) => !isGone(one))

/** A later round that was approved and covers as much takes its place. */
export const isReplaced = (row: RiskRound, all: readonly RiskRound[]) =>
  coveredParts(row).length > 0 &&
  all.some(
    (one) =>
      one.id !== row.id &&
      one.trangThai === 'daduyet' &&
      one.ngayThucHien > row.ngayThucHien &&
      coveredParts(row).every((part) => covers(one, part)),
  )

/** None were found; not told yet is another thing. */
const isNone = (count: unknown) => count === 0 || count === '0'
/**
 * Zero is an answer here; only null, undefined and the empty string mean that nobody has filled in
 * the count.
 */
const isTold = (count: unknown) => count !== null && count !== undefined && count !== ''
/**
 * A count not told yet is treated as if there were risks, so the steps on them go away only when 0
 * is written down.
 */
const hasRisks = ({ soRuiRo }: RiskRound) => !isNone(soRuiRo)
/**
 * With 0 risks and 2 opportunities this is true while hasRisks is false: scoring and the action
 * programme remain, and the step on high risks does not apply.
 */
const hasAny = (row: RiskRound) => hasRisks(row) || !isNone(row.soCoHoi)

function inScope(row: RiskRound): StepResult {
  const { phamVi, phamViChiTiet, nam } = row
  // Another scope is judged by its description alone and is not measured against the two parts of
  // the year.
  if (phamVi === 'khac') return complete('mo', [[phamViChiTiet, 'chi tiết phạm vi']], phamViChiTiet)
  // Compared as text, so 2026 and "2026" are the same year.
  const ofYear = rounds().filter((one) => String(one.nam) === String(nam))
  // The round itself is put in front, so it counts even when the book does not hold it. Other
  // rounds need not be approved: if this one is 'hoatdong' and another of the year is 'khachquan',
  // nothing is left.
  const left = parts.filter((part) => ![row, ...ofYear].some((one) => covers(one, part)))
  return left.length
    ? missing('mo', `Năm ${nam} chưa đánh giá ${left.map((part) => scopes[part]).join(', ')}.`)
    : done(
        `Đợt này: ${coveredParts(row)
          .map((part) => scopes[part])
          .join(', ')}`,
      )
}

const readReviews = registerRecords(
  async () => (await import('#chatluong/registers/reviews/reviews')).QlclXemXet,
  () => reviews.rows,
)

/** The results belong to what the next review by the management looks at. */
export function reviewResult(
  { ngayThucHien }: RiskRound,
  reviews: readonly ManagementReview[] | undefined,
): StepResult {
  // Undefined means that the reviews are not at hand yet, unlike an empty list. Without this line
  // the round could be called overdue before they were read.
  if (!reviews) return { tt: 'cho', ghi: 'Đang đối chiếu với các kỳ xem xét của lãnh đạo…' }
  // A review on the same day as the assessment counts as a later one.
  const later = reviews.filter(({ ngayHop, deleted }) => !deleted && ngayHop >= ngayThucHien)
  // One later review with content m ticked is enough, even if others after the round left it
  // unticked.
  const found = later.find(({ dauVao }) => dauVao?.m?.daXet)
  if (found) return done(`Đã xem xét ở kỳ ${found.nam} (họp ${showDay(found.ngayHop)}).`)
  if (later.length)
    return missing(undefined, `Kỳ xem xét ${later.map(({ nam }) => nam).join(', ')} chưa tích nội dung m (rủi ro).`)
  // Reached only when no review followed. The due day itself is still in time; the step turns to
  // missing the day after.
  const due = congThang(ngayThucHien, 12)
  return due < today()
    ? missing(undefined, `Đã quá 12 tháng (hạn ${showDay(due)}) mà chưa có kỳ xem xét nào sau đợt này.`)
    : done(`Đưa vào kỳ xem xét tiếp theo, trước ${showDay(due)}.`)
}

/**
 * One list serves every round, so a check must take what it needs from its argument and keep
 * nothing between calls.
 */
const steps: Step<RiskRound>[] = [
  {
    ma: 'phamvi',
    ten: 'Đánh giá cả hoạt động thử nghiệm và tính khách quan',
    ai: HEAD,
    kiem: inScope,
  },
  {
    ma: 'bang',
    ten: 'Nhận diện rủi ro và cơ hội, đính kèm Bảng nhận diện rủi ro (Phụ lục 2)',
    ai: HEAD,
    kiem: ({ tep }) =>
      tep?.length ? done(`${tep.length} tệp đính kèm`) : missing('mo', 'Chưa đính kèm bảng nhận diện rủi ro.'),
  },
  {
    ma: 'soluong',
    ten: 'Ghi số rủi ro, số cơ hội đã nhận diện (không có thì ghi 0)',
    ai: HEAD,
    // isTold is passed instead of the count, because a bare 0 is falsy although it is a valid
    // answer.
    kiem: ({ soRuiRo, soCoHoi }) =>
      complete(
        'mo',
        [
          [isTold(soRuiRo), 'số rủi ro'],
          [isTold(soCoHoi), 'số cơ hội'],
        ],
        `${soRuiRo} rủi ro · ${soCoHoi} cơ hội`,
      ),
  },
  {
    ma: 'chamdiem',
    ten: 'Chấm điểm từng rủi ro, cơ hội: mức ảnh hưởng (1–5) + khả năng xảy ra (1–5). Tổng đến 4: theo dõi; 5–9: có kế hoạch kiểm soát; từ 10: mức cao, ứng phó ngay',
    ai: HEAD,
    canCu: `${THU_TUC} mục 5.3.3`,
    chiKhi: hasAny,
    tay: true,
  },
  {
    ma: 'muccao',
    ten: 'Rủi ro mức cao (từ 10 điểm): có biện pháp ứng phó ngay',
    ai: HEAD,
    canCu: `${THU_TUC} mục 5.3.3`,
    chiKhi: hasRisks,
    tay: true,
  },
  {
    ma: 'chuongtrinh',
    ten: 'Lập chương trình hành động: biện pháp, người chịu trách nhiệm, thời hạn',
    ai: HEAD,
    chiKhi: hasAny,
    tay: true,
  },
  {
    ma: 'pheduyet',
    ten: 'Phê duyệt đợt đánh giá',
    ai: HEAD,
    // An approved round with no date or approver still passes; the empty parts are just left out
    // of the text.
    kiem: ({ trangThai, ngayPheDuyet, nguoiPheDuyet }) =>
      trangThai === 'daduyet'
        ? done(['Đã duyệt', showDay(ngayPheDuyet), nguoiPheDuyet].filter(Boolean).join(' · '))
        : missing('duyet', 'Đợt đánh giá chưa được phê duyệt.'),
  },
  {
    ma: 'hieuluc',
    ten: 'Theo dõi thực hiện, đánh giá hiệu lực của các biện pháp',
    ai: HEAD,
    chiKhi: hasAny,
    tay: true,
  },
  {
    ma: 'xemxet',
    ten: 'Đưa kết quả nhận diện rủi ro vào kỳ xem xét của lãnh đạo (nội dung m)',
    ai: HEAD,
    canCu: 'ISO/IEC 17025 §8.9.2',
    kiem: (row) => reviewResult(row, readReviews()),
  },
]

export const riskSteps: Registration<RiskRound> = {
  thuTuc: THU_TUC,
  tenThuTuc: 'Thủ tục xác định bối cảnh và quản lý rủi ro',
  bang: RISK_ROUNDS,
  tieuDe: ({ maDot, ngayThucHien }) =>
    `đợt đánh giá rủi ro ${maDot}${ngayThucHien ? ` (${showDay(ngayThucHien)})` : ''}`,
  phu: ({ maDot, nam, nguoiThucHien, soRuiRo, soCoHoi }) =>
    html`<b>${maDot}</b> · năm
      ${nam}${nguoiThucHien ? ` · ${nguoiThucHien}` : ''}${
        isTold(soRuiRo) ? ` · ${soRuiRo} rủi ro` : ''
      }${isTold(soCoHoi) ? `, ${soCoHoi} cơ hội` : ''}`,
  // A 'hoatdong' round drops out once a later approved round covers 'hoatdong' or 'caihai', even
  // if some of its own steps are still open.
  theoDoi: (row) => !isGone(row) && !isReplaced(row, rounds()),
  buoc: () => steps,
  hanhDong: {
    mo: async ({ id }) => (await register()).mo(id),
    // Uses the same pheDuyet as the button in the form, with the same checks.
    duyet: async ({ id }) => (await register()).pheDuyet(id!),
  },
  nhanNut: { mo: '✏️ Mở đợt đánh giá', duyet: '✅ Phê duyệt' },
}
// Runs on load, under the key that the register returns from followed.
registerSteps('risk', riskSteps)
