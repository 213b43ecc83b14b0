// Reviews by the management, up to the next one.
import { html } from 'lit-html'
import { type ManagementReview, REVIEWS } from '#records/laboratory-registers'
import { complete, done, missing, type Step, type StepResult } from '#chatluong/next-steps/core/next-steps-rules'
import { REVIEW_INPUTS } from '#chatluong/registers/reviews/core/reviews-rules'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'
import { reviews } from './review-store'

/**
 * Turns one review by the management into a list of follow-up steps and registers that list under
 * 'xemxet'. For a given row, steps gathers the decisions that have text and looks up the next
 * review in the shared store; the checks then judge these values and answer done or missing. Steps
 * marked tay have no check in the code. Nothing is written here: the one action, mo, loads the
 * reviews module on demand and opens the record there.
 */
const THU_TUC = 'TT-QLCL-18/05'
const HEAD = 'Trưởng phòng QLCL'
/**
 * The keys are compared with loai of each decision, and the names are what the reader sees when a
 * group has no decision.
 */
const groups = [
  ['hieuluc', 'hiệu lực hệ thống quản lý'],
  ['caitien', 'cải tiến'],
  ['nguonluc', 'nguồn lực'],
  ['thaydoi', 'nhu cầu thay đổi'],
] as const

/**
 * A missing list gives an empty array, and entries whose text is blank are dropped. The steps and
 * the heading both count through here, so their numbers agree.
 */
const decisionsOf = ({ quyetDinh }: ManagementReview) => (quyetDinh ?? []).filter(({ noiDung }) => noiDung?.trim())

/** The review that followed. */
export const kySau = (row: ManagementReview, all: readonly ManagementReview[]) =>
  all
    .filter((one) => one.id !== row.id && !one.deleted && one.ngayHop > row.ngayHop)
    .reduce<ManagementReview | undefined>(
      (first, one) => (first && first.ngayHop <= one.ngayHop ? first : one),
      undefined,
    )

/** The same day a year later; after 29 February that is 1 March. */
const yearAfter = (day: string) => `${+day.slice(0, 4) + 1}${day.slice(4, 10).replace('-02-29', '-03-01')}`

/**
 * Days are compared as ISO text, so the order of the strings is the order of the days. A review
 * held on 2025-03-10 has the deadline 2026-03-10, and a next one on that very day still passes.
 */
function withinYear({ ngayHop }: ManagementReview, next: ManagementReview | undefined): StepResult {
  const deadline = yearAfter(ngayHop)
  // held has a meaning just where next exists, and only that branch reads it.
  const [limit, held] = [showDay(deadline), showDay(next?.ngayHop)]
  // No action is named for a late review, because the gap lies between two meetings and not in a
  // field still to be filled in.
  if (next)
    return next.ngayHop <= deadline
      ? done(`Kỳ sau họp ${held} — trong 12 tháng.`)
      : missing(undefined, `Kỳ sau họp ${held} — quá 12 tháng (hạn ${limit}). Ghi nhận khi đánh giá.`)
  // While no later review exists, the answer depends on the current day: the step is done up to
  // and including the deadline and turns to missing the day after, without any edit of the record.
  return today() > deadline
    ? missing(undefined, `Đã quá 12 tháng (hạn ${limit}) mà chưa có kỳ xem xét mới — lập kỳ mới.`)
    : done(`Kỳ xem xét tiếp theo phải họp trước ${limit}.`)
}

/**
 * The order of the outcomes matters: everything finished comes first, then a later review that
 * takes over the rest, and only then the open decisions count as missing.
 */
function followed(row: ManagementReview, next: ManagementReview | undefined): StepResult {
  const decisions = decisionsOf(row)
  // Any state other than 'xong' counts as open, an unset one too.
  const left = decisions.filter(({ trangThai }) => trangThai !== 'xong')
  if (!left.length) return done(`Tất cả ${decisions.length} quyết định đã hoàn thành.`)
  // Once a later review exists, open decisions no longer hold this one back, even when they are
  // past their deadline.
  if (next)
    return done(
      `${left.length} việc chưa xong đã chuyển sang theo dõi ở kỳ ${next.nam} (họp ${showDay(next.ngayHop)}).`,
    )
  // A decision due today is not late yet, and one without a deadline is never late. Such decisions
  // still count in left.
  const late = left.filter(({ hanHoanThanh }) => hanHoanThanh && hanHoanThanh < today())
  // slice can rely on noiDung, since decisionsOf kept only entries with text.
  const names = late.map(
    ({ noiDung, nguoiThucHien, hanHoanThanh }) =>
      `${noiDung.slice(0, 60)} (${nguoiThucHien || '?'}, hạn ${showDay(hanHoanThanh)})`,
  )
  // Signed minutes lock the record, so the hint about taking them out first appears only when such
  // a file is attached.
  return missing(
    'mo',
    html`Còn ${left.length} việc chưa hoàn
    thành${late.length ? html`, <b class="text-danger">${late.length} quá hạn</b>: ${names.join('; ')}` : ''}. Cập nhật
    trạng thái khi làm
    xong${row.tepBienBan?.length ? ' (hồ sơ đã khoá — gỡ biên bản ký ra mới sửa được, sửa xong tải lại)' : ''}.`,
  )
}

function steps(row: ManagementReview): Step<ManagementReview>[] {
  const { ngayHop, chuTri, thanhPhan, dauVao, tepBienBan } = row
  const decisions = decisionsOf(row)
  // A review on the same day or a deleted one is never the next. The value is undefined for the
  // latest review, and both withinYear and followed handle that.
  const next = kySau(row, reviews.rows)
  return [
    {
      ma: 'dauvao',
      ten: 'Báo cáo xem xét đủ 15 nội dung đầu vào (a→o): thay đổi nội bộ/bên ngoài, mục tiêu, chính sách-thủ tục, hành động kỳ trước, đánh giá nội bộ, khắc phục, đánh giá bên ngoài, khối lượng công việc, phản hồi, khiếu nại, cải tiến, nguồn lực, rủi ro, đảm bảo giá trị kết quả, giám sát-đào tạo',
      ai: 'Trưởng / Phó phòng QLCL',
      canCu: `${THU_TUC} mục 5 bước 2`,
      kiem() {
        // An input with no entry in dauVao counts as not considered. With only c and k unticked
        // the message begins "Còn 2/15" and lists "c, k". The 15 is written out in the texts, so a
        // change to REVIEW_INPUTS means changing them as well.
        const left = REVIEW_INPUTS.map(([letter]) => letter).filter((letter) => !dauVao?.[letter]?.daXet)
        return left.length
          ? missing(
              'mo',
              `Còn ${left.length}/15 nội dung chưa xem xét: ${left.join(', ')}. Mở kỳ xem xét, tích mục đã xem xét ở mục 3.`,
            )
          : done('Đủ 15/15 nội dung.')
      },
    },
    {
      ma: 'hop',
      ten: 'Chủ trì cuộc họp, xem xét từng nội dung, ghi nhận kết quả đánh giá (ngày họp, chủ trì, thành phần)',
      ai: HEAD,
      canCu: `${THU_TUC} mục 5 bước 3`,
      // At least one attendee must have a name that is not blank. The closing summary is built
      // before complete runs, hence the optional chaining on thanhPhan there too.
      kiem: () =>
        complete(
          'mo',
          [
            [ngayHop, 'ngày họp'],
            [chuTri, 'người chủ trì'],
            [thanhPhan?.some(({ hoTen }) => hoTen?.trim()), 'thành phần tham dự'],
          ],
          `Họp ${showDay(ngayHop)} · chủ trì ${chuTri} · ${thanhPhan?.length} người dự`,
        ),
    },
    {
      ma: 'daura',
      ten: 'Đầu ra ghi nhận các quyết định và hành động về: hiệu lực hệ thống quản lý, cải tiến, cung cấp nguồn lực, nhu cầu thay đổi',
      ai: HEAD,
      canCu: `${THU_TUC} mục 5 bước 2 (đầu ra xem xét)`,
      kiem() {
        if (!decisions.length)
          return missing(
            'mo',
            'Chưa ghi quyết định / hành động nào — cuộc họp chưa có đầu ra. Mở kỳ xem xét, thêm ở mục 4.',
          )
        // A group without decisions does not fail the step; it only adds a warning to a done
        // result. Decisions of just 'hieuluc' and 'caitien' leave "nguồn lực, nhu cầu thay đổi" in
        // the warning.
        const without = groups.filter(([key]) => !decisions.some(({ loai }) => loai === key)).map(([, name]) => name)
        return done(
          html`${decisions.length} quyết định
          ${
            without.length
              ? html`·
                  <span class="text-warning-emphasis"
                    >chưa có quyết định nhóm: ${without.join(', ')} — nếu kỳ này không có thì kết luận chung phải nêu
                    rõ.</span
                  >`
              : '· đủ 4 nhóm.'
          }`,
        )
      },
    },
    {
      ma: 'phancong',
      ten: 'Phân công người thực hiện và quy định thời hạn hoàn thành cho từng điểm tồn tại / hành động',
      ai: HEAD,
      canCu: `${THU_TUC} mục 5 bước 4`,
      // With no decisions left would be empty and the check would report that all of them are
      // assigned, so the step depends on there being some.
      chiKhi: () => decisions.length,
      kiem() {
        // The number is the position in decisions, counted from 1. If the second one has a person
        // but no deadline, the entry reads "#2 thiếu hạn"; complete ones add nothing.
        const left = decisions.flatMap(({ nguoiThucHien, hanHoanThanh }, at) => {
          const lacks = [!nguoiThucHien?.trim() && 'người thực hiện', !hanHoanThanh && 'hạn'].filter(Boolean)
          return lacks.length ? [`#${at + 1} thiếu ${lacks.join(' + ')}`] : []
        })
        return left.length
          ? missing('mo', `${left.join('; ')}.`)
          : done('Mọi quyết định đều có người thực hiện và hạn.')
      },
    },
    {
      ma: 'bienban',
      ten: 'Biên bản xem xét của lãnh đạo đã ký, lưu hồ sơ (bản chính, 5 năm) làm cơ sở cho lần đánh giá tiếp theo',
      ai: HEAD,
      canCu: `${THU_TUC} mục 5 bước 6`,
      // Only the presence of a file is checked, not what it contains.
      kiem: () =>
        tepBienBan?.length
          ? done('Đã tải biên bản có chữ ký — hồ sơ đã khoá.')
          : missing('mo', 'Chưa tải biên bản đã ký lên (mục 5 trong kỳ xem xét).'),
    },
    {
      ma: 'guimr',
      ten: 'Gửi báo cáo xem xét (biên bản) về Đại diện lãnh đạo (MR)',
      ai: HEAD,
      canCu: `${THU_TUC} mục 5 bước 2; Hồ sơ lưu mục 1`,
      tay: true,
    },
    {
      ma: 'tgd',
      ten: 'Báo cáo, xin ý kiến Tổng Giám đốc những vấn đề mới, phát sinh ngoài kế hoạch, phạm vi, quyền hạn được phân công (không phát sinh thì xác nhận và ghi "không phát sinh")',
      ai: HEAD,
      canCu: `${THU_TUC} mục 5 bước 5`,
      tay: true,
    },
    {
      ma: 'arl_12thang',
      ten: 'Kỳ xem xét tiếp theo không quá 12 tháng sau kỳ này',
      ai: HEAD,
      canCu: 'ARL 05 v5.25 mục 8.9(1)',
      // withinYear needs a meeting day: from an empty one yearAfter would make "1", which sorts
      // before today, and the step would read as overdue.
      chiKhi: () => ngayHop,
      kiem: () => withinYear(row, next),
    },
    {
      ma: 'theodoi',
      ten: 'Theo dõi thực hiện các quyết định / hành động đến khi hoàn thành trong thời hạn đã định',
      ai: HEAD,
      canCu: `${THU_TUC} mục 5 bước 4`,
      // Without decisions followed would answer that all 0 of them are finished.
      chiKhi: () => decisions.length,
      kiem: () => followed(row, next),
    },
  ]
}

/**
 * The keys of hanhDong and nhanNut must match the action named in missing and complete, here 'mo'.
 */
export const reviewSteps: Registration<ManagementReview> = {
  thuTuc: THU_TUC,
  tenThuTuc: 'Thủ tục xem xét của lãnh đạo PTN',
  bang: REVIEWS,
  tieuDe: ({ nam, ngayHop }) => `xem xét của lãnh đạo kỳ ${nam}${ngayHop ? ` (họp ${showDay(ngayHop)})` : ''}`,
  phu: (row) =>
    joinedByDots(
      html`<b>Kỳ ${row.nam}</b>`,
      row.chuTri && `chủ trì: ${row.chuTri}`,
      `${decisionsOf(row).length} quyết định`,
      row.tepBienBan?.length ? '🔏 đã có biên bản ký' : 'bản nháp',
    ),
  // Only deletion ends the following of a review; a later review does not.
  theoDoi: ({ deleted }) => !deleted,
  buoc: steps,
  hanhDong: { mo: async ({ id }) => (await import('./reviews')).QlclXemXet.mo(id) },
  nhanNut: { mo: '✏️ Mở kỳ xem xét' },
}
// Registration happens when this module is loaded, so it has to be imported somewhere for the
// steps to exist.
registerSteps('xemxet', reviewSteps)
