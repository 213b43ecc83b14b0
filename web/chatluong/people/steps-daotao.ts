// Trainings: only who has passed one gets the work.
import { html } from 'lit-html'
import { LAB_TRAININGS, type Training } from '#records/laboratory-people'
import { complete, done, missing, type StepResult } from '#chatluong/next-steps/core/next-steps-rules'
import { buocPhanCong, HEAD_OF_DEPARTMENT, peopleActions, peopleButtons, PEOPLE_PROCEDURE } from './people-steps'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { personName } from '#chatluong/frame/organisation'
import { showDay, today } from '#utils/dates'
import { trainings } from './people-books'
import { unaccented } from '#utils/text'

/** Does a conclusion say "passed" or "not passed"? "?" when it says neither, or both. */
export function klDaoTao(conclusion: string | undefined): 'DAT' | 'KD' | '?' {
  // The patterns below have neither accents nor capitals, so they depend on unaccented giving the
  // text in that form.
  const text = unaccented(conclusion)
  // Negated phrases are cut out before looking for a pass, because "khong dat" contains "dat" as
  // well. "Không đạt" leaves nothing and gives KD; "lần 1 chưa đạt, lần 2 đạt" still has a "dat"
  // left and gives "?". The g flag makes replace remove each negation, and search ignores it, so
  // one pattern serves both.
  const failed = /\b(khong|chua|ko)\s+dat\b/g
  const passed = /\bdat\b/.test(text.replace(failed, ''))
  if (text.search(failed) >= 0) return passed ? '?' : 'KD'
  return passed ? 'DAT' : '?'
}
const conclusionOf = ({ danhGiaHieuQua }: Training) => klDaoTao(danhGiaHieuQua?.ketLuan)

/** A later training that the person has passed. */
export function trainedAgain(row: Training, all: readonly Training[]) {
  // A training without an end day counts from its start. The later one may begin on that very day:
  // after an end on 2025-03-10, a start on 2025-03-10 counts and one on 2025-03-09 doesn't. The
  // days are compared as strings, which needs year-month-day order.
  const mark = row.denNgay || row.tuNgay
  // Gives the first match in the order of the list, which need not be the earliest or the latest.
  return all.find(
    (one) =>
      one.id !== row.id &&
      one.userId === row.userId &&
      one.type === 'completed' &&
      one.tuNgay >= mark &&
      conclusionOf(one) === 'DAT',
  )
}

/**
 * The message for a plan can say that the day has come because theoDoi below lets a plan in only
 * from its first day on.
 */
function held({ type, tuNgay, noiDung, ketQua }: Training): StepResult {
  if (type === 'planned')
    return missing(
      'daotaoSua',
      `Khóa đã tới ngày học (${showDay(tuNgay)}) nhưng hồ sơ còn là "Kế hoạch" — học xong thì chuyển "Hoàn thành" và ghi kết quả.`,
    )
  return complete(
    'daotaoSua',
    [
      [tuNgay, 'ngày'],
      [noiDung, 'nội dung'],
      [ketQua, 'kết quả'],
    ],
    `Kết quả: ${ketQua}`,
  )
}

function judged(row: Training): StepResult {
  const { nguoiDanhGia, ngay, ketLuan } = row.danhGiaHieuQua ?? {}
  const kind = conclusionOf(row)
  // An unclear conclusion gets its own message only once assessor, day and conclusion are all
  // filled in; until then complete names what is missing. Blanks alone count as empty for the two
  // texts.
  if (ketLuan?.trim() && kind === '?' && nguoiDanhGia?.trim() && ngay)
    return missing('daotaoSua', `Kết luận "${ketLuan}" chưa nói rõ Đạt hay Không đạt.`)
  // With all three filled in, kind can only be DAT or KD here, so red stands for a fail.
  return complete(
    'daotaoSua',
    [
      [nguoiDanhGia, 'người đánh giá'],
      [ngay, 'ngày đánh giá'],
      [ketLuan, 'kết luận'],
    ],
    html`${nguoiDanhGia} · ${showDay(ngay)} ·
      <b class=${kind === 'DAT' ? 'text-success' : 'text-danger'}>${ketLuan}</b>`,
    'Mục Đánh giá hiệu quả còn thiếu: ',
  )
}

export const trainingSteps: Registration<Training> = {
  thuTuc: PEOPLE_PROCEDURE,
  bang: LAB_TRAININGS,
  tieuDe: ({ userId, noiDung }) => [personName(userId), noiDung].filter(Boolean).join(' — '),
  // A training with a single day shows that day without an arrow.
  phu: ({ userId, noiDung, tuNgay, denNgay }) =>
    joinedByDots(
      html`<b>${personName(userId)}</b>`,
      noiDung,
      [tuNgay, denNgay].filter(Boolean).map(showDay).join(' → '),
    ),
  // The results equal the nhanh of the last two steps, so a clear conclusion picks one of them:
  // assignment after a pass, training again after a fail. An unclear or absent conclusion gives an
  // empty string and picks neither.
  nhanh(row) {
    const kind = conclusionOf(row)
    return kind === '?' ? '' : kind
  },
  choNhanh: 'Đạt: phân công nhiệm vụ chính thức · Không đạt: đào tạo lại, chưa giao nhiệm vụ',
  // Completed trainings are followed whatever their day, others from the day they start. The test
  // for a day is needed because an empty string sorts before any date and would pass the
  // comparison.
  theoDoi: ({ type, tuNgay }) => type === 'completed' || (!!tuNgay && tuNgay <= today()),
  buoc: () => [
    {
      ma: 'ketqua',
      ten: 'Ghi nhận khóa đào tạo đã hoàn thành: thời gian, nội dung, kết quả',
      ai: HEAD_OF_DEPARTMENT,
      canCu: `${PEOPLE_PROCEDURE} bước 2`,
      kiem: held,
    },
    {
      ma: 'danhgia',
      ten: 'Đánh giá quá trình đào tạo: người đánh giá, ngày, kết luận Đạt / Không đạt',
      ai: HEAD_OF_DEPARTMENT,
      canCu: `${PEOPLE_PROCEDURE} bước 3`,
      kiem: judged,
    },
    { ...buocPhanCong<Training>(`${PEOPLE_PROCEDURE} bước 3`), nhanh: 'DAT' },
    {
      ma: 'kd_daotaolai',
      ten: 'Chưa giao nhiệm vụ chính thức cho phần việc của khóa này; đào tạo lại và đánh giá đạt trước khi giao',
      ai: HEAD_OF_DEPARTMENT,
      canCu: `${PEOPLE_PROCEDURE} bước 2–3 (chỉ phân công khi đào tạo được đánh giá đạt)`,
      nhanh: 'KD',
      kiem(row) {
        // Reads the rows when the check runs, so a training added since then is found at the next
        // check. The day named in the message below is the same end or start day that trainedAgain
        // counts from.
        const again = trainedAgain(row, trainings.rows)
        return again
          ? done(`Đã đào tạo lại, đánh giá Đạt: ${again.noiDung} (${showDay(again.tuNgay)})`)
          : missing(
              'daotaoMoi',
              `Chưa có khóa đào tạo lại nào sau ngày ${showDay(row.denNgay || row.tuNgay)} được đánh giá Đạt.`,
            )
      },
    },
  ],
  hanhDong: peopleActions,
  nhanNut: peopleButtons,
}
registerSteps('daotao', trainingSteps)
