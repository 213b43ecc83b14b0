// Versions of the method validations.
import { html } from 'lit-html'
import { METHOD_VALIDATIONS, type MethodValidation, type PtRound } from '#records/laboratory-assurance'
import { congNam } from '#chatluong/frame/core/month-rule'
import { done, missing, type Step } from '#chatluong/next-steps/core/next-steps-rules'
import { groupOf } from '#chatluong/assurance/core/proficiency'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'
import { proficiencyRounds } from './assurance-books'

const THU_TUC = 'TT-QLCL-21/03'
const HEAD = 'Trưởng phòng QLCL'

/** The latest round with results up to the version's year: the uncertainty is estimated from it. */
export function ptGanNhat({ effectiveDate }: Partial<MethodValidation>, rounds: readonly PtRound[]) {
  // A version effective from 2024-05-01 takes rounds up to and including 2024, so a later round
  // does not change the basis of an older version. Without an effective date the current year is
  // the limit.
  const year = +(effectiveDate || today()).slice(0, 4)
  // A round needs at least one judged indicator to count. The later year wins, and when the years
  // are equal their difference is 0 and the number of the round decides: 2024/2 beats 2024/1, and
  // 2024/1 beats 2023/4. The plus signs turn the values into numbers, so that 10 comes after 9
  // even if they are stored as text.
  return rounds
    .filter(({ deleted, nam, chiTieu }) => !deleted && +nam <= year && chiTieu?.some(({ kyHieu }) => kyHieu))
    .reduce<PtRound | undefined>(
      (last, one) => (last && (+last.nam - +one.nam || +last.dot - +one.dot) >= 0 ? last : one),
      undefined,
    )
}

/**
 * `ma` is both the key of the step and the key in `tepHoSo` under which its files are kept, so
 * renaming it would detach the files already stored.
 */
const files = (ma: string, ten: string, what: string, basis: string): Step<MethodValidation> => ({
  ma,
  ten,
  ai: HEAD,
  canCu: `${THU_TUC} ${basis}`,
  // An empty list has a count of 0 and is treated like no list at all.
  kiem({ tepHoSo }) {
    const count = tepHoSo?.[ma]?.length
    return count ? done(`${count} tệp`) : missing('mo', `Chưa đính kèm ${what}.`)
  },
})

function steps(row: MethodValidation): Step<MethodValidation>[] {
  const latest = ptGanNhat(row, proficiencyRounds.rows)
  // The round is part of the key, as in `dkdbd_2025_2`. When a newer round gets results the key
  // changes, so what was recorded for the former round does not pass for the new estimate. Without
  // any round there is nothing to tick, and the step reports itself as missing.
  const uncertainty: Pick<Step<MethodValidation>, 'ma' | 'tay' | 'kiem' | 'goiY'> = latest
    ? {
        ma: `dkdbd_${latest.nam}_${latest.dot}`,
        tay: true,
        goiY: () => `Đợt thử nghiệm thành thạo gần nhất: ${groupOf(latest)} đợt ${latest.dot}/${latest.nam}.`,
      }
    : { ma: 'dkdbd', kiem: () => missing(undefined, 'Chưa có đợt thử nghiệm thành thạo nào có kết quả để ước lượng.') }
  return [
    files('kehoach', 'Lập kế hoạch xác nhận giá trị sử dụng', 'kế hoạch', 'A.2'),
    files(
      'dieukien',
      'Kiểm tra điều kiện cơ bản: người, thiết bị, hóa chất, môi trường',
      'hồ sơ điều kiện cơ bản',
      'A.2',
    ),
    files('tinhtoan', 'Tổng hợp, tính toán số liệu (Phụ lục 3)', 'bảng tính toán', 'A.2'),
    {
      ten: 'Ước lượng độ không đảm bảo đo từ kết quả thử nghiệm thành thạo mới nhất',
      ai: HEAD,
      canCu: `${THU_TUC} B.I`,
      ...uncertainty,
    },
    files('quyetdinh', 'Quyết định áp dụng phương pháp', 'quyết định', 'A.2'),
    {
      ma: 'xacnhanlai',
      ten: 'Xác nhận lại giá trị sử dụng sau 3 năm',
      ai: HEAD,
      canCu: `${THU_TUC} A.2`,
      // The comparison is strict: when `due` is 2026-05-10, the step is still done on that day and
      // overdue from 2026-05-11. Without an effective date no due day can be worked out, and the
      // user is sent to this version rather than to a new one.
      kiem({ effectiveDate }) {
        const due = congNam(effectiveDate, 3)
        if (!due) return missing('mo', 'Bản này chưa có ngày hiệu lực.')
        return due < today()
          ? missing('moi', `Đã quá hạn xác nhận lại từ ${showDay(due)}.`)
          : done(`Xác nhận lại trước ${showDay(due)}.`)
      },
    },
  ]
}

export const validationSteps: Registration<MethodValidation> = {
  thuTuc: THU_TUC,
  bang: METHOD_VALIDATIONS,
  tieuDe: ({ version }) => `bản MV ${version}`,
  phu: ({ version, effectiveDate, decisionRef }) =>
    joinedByDots(html`<b>Bản ${version}</b>`, effectiveDate && `hiệu lực từ ${showDay(effectiveDate)}`, decisionRef),
  // A superseded version asks for no more work, so its open steps are not followed up.
  theoDoi: ({ status }) => status !== 'superseded',
  buoc: steps,
  hanhDong: {
    mo: async ({ id }) => (await import('./validation-form')).openCreateMV(id),
    // Called without an id, unlike `mo`, because revalidating makes a new version.
    moi: async () => (await import('./validation-form')).openCreateMV(),
  },
  nhanNut: { mo: '✏️ Mở bản MV', moi: '+ Bản MV mới' },
}
registerSteps('mv', validationSteps)
