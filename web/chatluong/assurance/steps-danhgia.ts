// Evaluations of analysts.
import { html } from 'lit-html'
import { type Evaluation, EVALUATIONS } from '#records/laboratory-assurance'
import { indicatorLabel } from '#chatluong/assurance/core/assured'
import { complete, done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { moTaCAR, timCAR } from './raised-corrections'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { personName } from '#chatluong/frame/organisation'
import { showDay } from '#utils/dates'
import { evaluations } from './assurance-books'
import { askToRaiseFromEvaluation } from './corrections'

const THU_TUC = 'TT-QLCL-08/12'
/**
 * Ties the branch together: `nhanh` of the registration returns this text for a failed evaluation,
 * and the steps for correction, retraining and re-evaluation carry the same text. Both sides have
 * to use this constant to match.
 */
const FAILED = 'không đạt'
const HEAD = 'Trưởng phòng QLCL'

/** The first evaluation after this one that the analyst passed. */
export const dgLai = (row: Evaluation, all: readonly Evaluation[]) =>
  all
    .filter(
      (one) =>
        one.id !== row.id &&
        !one.deleted &&
        !!row.performerId &&
        one.performerId === row.performerId &&
        one.indicator === row.indicator &&
        one.evalDate >= row.evalDate &&
        one.overallResult === 'pass',
    )
    .reduce<Evaluation | undefined>((first, one) => (first && first.evalDate <= one.evalDate ? first : one), undefined)

/**
 * Each `kiem` judges one step from the stored evaluation and answers done or missing. The first
 * argument of missing is a key of `hanhDong`, which holds what the step's button does, and of
 * `nhanNut`, which holds its label; a new key has to be added to both. Steps with `tay` have no
 * `kiem`, as nothing in the record can prove them.
 */
export const evaluationSteps: Registration<Evaluation> = {
  thuTuc: THU_TUC,
  bang: EVALUATIONS,
  tieuDe: ({ indicator, evalDate }) => `phiên đánh giá ${indicatorLabel(indicator)} (${showDay(evalDate)})`,
  phu: ({ indicator, grade, performerId, evaluatorId, overallResult }) =>
    html`<b>${indicatorLabel(indicator)}</b>${grade ? ` · ${grade}` : ''} · KNV: ${personName(performerId) || '—'} ·
      người đánh giá: ${personName(evaluatorId) || '—'} · kết luận:
      ${
        overallResult === 'pass'
          ? html`<b class="text-success">Đạt</b>`
          : overallResult === 'fail'
            ? html`<b class="text-danger">Không đạt</b>`
            : '—'
      }`,
  // Without a conclusion the answer is an empty text, so neither branch is chosen yet.
  nhanh: ({ overallResult }) => (overallResult === 'fail' ? FAILED : overallResult === 'pass' ? 'đạt' : ''),
  choNhanh: 'Nếu không đạt: lập phiếu HĐKP, đào tạo lại và đánh giá lại đạt trước khi giao việc',
  theoDoi: ({ deleted }) => !deleted,
  buoc: () => [
    {
      ma: 'khachquan',
      ten: 'Đánh giá độc lập, khách quan: người đánh giá không phải người được đánh giá',
      ai: HEAD,
      canCu: `${THU_TUC} B.1`,
      // The performer must be filled in before the two are compared; otherwise two absent ids
      // would be equal and a blank draft would be told that it evaluates itself. Whatever is still
      // absent is then named by complete.
      kiem: ({ performerId, evaluatorId }) =>
        performerId && performerId === evaluatorId
          ? missing('mo', 'Người đánh giá cũng là người được đánh giá.')
          : complete(
              'mo',
              [
                [performerId, 'người thực hiện'],
                [evaluatorId, 'người đánh giá'],
              ],
              `${personName(evaluatorId)} đánh giá ${personName(performerId)}`,
            ),
    },
    {
      ma: 'ketqua',
      ten: 'So độ lệch với độ tái lập R của bản xác nhận giá trị sử dụng đang hiệu lực, kết luận',
      ai: HEAD,
      canCu: `${THU_TUC} B.2`,
      // Checked from the general to the particular: no conclusion, then no validation version or a
      // row whose limit is null, then done. A failed evaluation is done here too, because the step
      // asks for a conclusion and not for a good one.
      kiem({ overallResult, mvVersion, rows }) {
        if (!overallResult) return missing('mo', 'Chưa có kết quả để kết luận.')
        if (!mvVersion || rows?.some(({ allowedR }) => allowedR === null))
          return missing('mo', 'Có dòng chưa so được: thiếu độ tái lập R của chỉ tiêu.')
        return done(`${overallResult === 'pass' ? 'Đạt' : 'Không đạt'} theo bản MV ${mvVersion}`)
      },
    },
    {
      ma: 'ky',
      ten: 'Trưởng phòng QLCL ký phê duyệt phiên đánh giá',
      ai: HEAD,
      // Only the signature counts. The name and the day are joined with a dot, and whichever is
      // absent is dropped together with its dot.
      kiem: ({ status, signedByName, signedAt }) =>
        status === 'signed'
          ? done([signedByName, showDay(signedAt)].filter(Boolean).join(' · '))
          : missing('mo', 'Phiên đánh giá còn là bản nháp.'),
    },
    {
      ma: 'thongbao',
      ten: 'Thông báo kết quả cho tất cả kiểm nghiệm viên',
      ai: HEAD,
      canCu: `${THU_TUC} B.3`,
      tay: true,
    },
    {
      ma: 'hdkp',
      ten: 'Lập phiếu hành động khắc phục (HĐKP)',
      ai: HEAD,
      canCu: `${THU_TUC} B.4`,
      nhanh: FAILED,
      // The sheet is found by its id, or else by having been raised from this evaluation, so a
      // sheet that was never linked back still counts. When the evaluation has an id but no such
      // sheet is among the loaded rows, the step is still done, only without the sheet's code and
      // state.
      kiem({ id, correctiveActionId }) {
        const found = timCAR(correctiveActionId, 'PL4', id)
        if (found) return done(`Phiếu ${moTaCAR(found)}`)
        return correctiveActionId ? done('Đã lập phiếu HĐKP.') : missing('hdkp', 'Chưa lập phiếu HĐKP cho phiên này.')
      },
    },
    {
      ma: 'daotaolai',
      ten: 'Lập kế hoạch và đào tạo lại kiểm nghiệm viên',
      ai: HEAD,
      canCu: `${THU_TUC} B.4`,
      nhanh: FAILED,
      tay: true,
    },
    {
      ma: 'danhgialai',
      ten: 'Đánh giá lại đạt trước khi giao lại việc cho kiểm nghiệm viên',
      ai: HEAD,
      canCu: `${THU_TUC} B.4`,
      nhanh: FAILED,
      kiem(row) {
        // A retake on the same day counts, since dgLai compares the days with >=: failed on
        // 2026-03-05 and passed in another evaluation of 2026-03-05 fulfils this step. With
        // several passes the earliest one is named.
        const again = dgLai(row, evaluations.rows)
        return again
          ? done(`Đánh giá lại đạt ngày ${showDay(again.evalDate)}.`)
          : missing('danhgialai', 'Chưa có phiên đánh giá lại nào đạt — chưa giao lại phép thử này.')
      },
    },
  ],
  hanhDong: {
    // The form is imported only when a button is pressed. With an id it opens this evaluation;
    // `danhgialai` passes none, as the retake is an evaluation of its own.
    mo: async ({ id }) => (await import('./evaluation-form')).openEval(id),
    hdkp: ({ id }) => askToRaiseFromEvaluation(id!),
    danhgialai: async () => (await import('./evaluation-form')).openEval(),
  },
  nhanNut: { mo: '✏️ Mở phiên đánh giá', hdkp: 'Lập phiếu HĐKP', danhgialai: '+ Phiên đánh giá' },
}
// Registration is a side effect of importing this module; nothing is exported for calling it
// later.
registerSteps('danhgia', evaluationSteps)
