// The people of the laboratory, along the steps of the personnel procedure.
import { html } from 'lit-html'
import { type EducationRow, LAB_PROFILES, type Training } from '#records/laboratory-people'
import type { FollowedRecord } from '#records/next-steps'
import { positionLabel } from '#chatluong/frame/core/levels'
import { done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { checkAccuracyTestCompliance } from '#chatluong/people/core/people'
import {
  assignmentOf,
  buocPhanCong,
  HEAD_OF_DEPARTMENT,
  openAssessment,
  peopleActions,
  peopleButtons,
  PEOPLE_PROCEDURE,
} from './people-steps'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { personName } from '#chatluong/frame/organisation'
import { showDay, today } from '#utils/dates'
import { computeProfileStatus, profiles, trainings, worksHere } from './people-books'

interface Person extends FollowedRecord {
  userId: string
  supervisedFrom?: string
}

/**
 * A profile is found by its userId field or by its own id. With no match the result is undefined,
 * and the callers below allow for that.
 */
const profileOf = ({ userId }: Person) => profiles.rows.find((one) => one.userId === userId || one.id === userId)
/**
 * The flags hoSo, daoTao, phanQuyen and danhGia that the steps test come from here. Callers use ?.
 * because there may be no status for the person.
 */
const come = ({ userId }: Person) => computeProfileStatus(userId)

/** Has the person learned the standard? */
export function coDaoTao17025(
  trainings: readonly Pick<Training, 'type' | 'noiDung' | 'coSoDaoTao'>[],
  history: readonly Pick<EducationRow, 'noiDung' | 'ketQua'>[] = [],
) {
  // Any text containing the digits counts, so "ISO/IEC 17025:2017" matches as well as "17025". A
  // training counts only when completed, by its content or by the place that gave it; a row of the
  // profile's own history has no such condition. The parameter trainings hides the imported book
  // of that name inside this function.
  const names = (...texts: (string | undefined)[]) => texts.some((text) => text?.includes('17025'))
  return (
    trainings.some(({ type, noiDung, coSoDaoTao }) => type === 'completed' && names(noiDung, coSoDaoTao)) ||
    history.some(({ noiDung, ketQua }) => names(noiDung, ketQua))
  )
}

export const staffSteps: Registration<Person> = {
  thuTuc: PEOPLE_PROCEDURE,
  bang: LAB_PROFILES,
  tieuDe: ({ userId }) => personName(userId),
  // The position comes from the profile, not from the followed row, so a person without a profile
  // gets the warning that no position is declared.
  phu(row) {
    const position = positionLabel(profileOf(row)?.chucDanhHienTai)
    return html`<b>${personName(row.userId)}</b> ·
      ${position || html`<span class="text-warning-emphasis">chưa khai chức danh</span>`}${
        row.supervisedFrom ? ` · nhân viên mới, giám sát từ ${showDay(row.supervisedFrom)}` : ''
      }`
  },
  // Someone for whom worksHere is false isn't followed, even if a profile is still there.
  theoDoi: ({ userId }) => worksHere(userId),
  buoc: () => [
    {
      ma: 'hoso',
      ten: 'Lập hồ sơ cá nhân (PL1), khai đủ và chuyển sang chính thức',
      ai: HEAD_OF_DEPARTMENT,
      canCu: `${PEOPLE_PROCEDURE} bước 1`,
      // Two cases lead to the same button with different words: a profile that isn't official yet,
      // and none at all.
      kiem: (row) =>
        come(row)?.hoSo
          ? done('Hồ sơ chính thức')
          : missing('hoso', profileOf(row) ? 'Hồ sơ còn là bản nháp.' : 'Chưa lập hồ sơ.'),
    },
    {
      ma: 'daotao',
      ten: 'Đào tạo theo yêu cầu của chức danh',
      ai: HEAD_OF_DEPARTMENT,
      canCu: `${PEOPLE_PROCEDURE} bước 2`,
      kiem: (row) =>
        come(row)?.daoTao
          ? done('Đã có khóa đào tạo hoàn thành')
          : missing('daotaoMoi', 'Chưa có khóa đào tạo nào hoàn thành.'),
    },
    {
      ma: 'iso17025',
      ten: 'Đào tạo về ISO/IEC 17025',
      ai: HEAD_OF_DEPARTMENT,
      canCu: 'ISO/IEC 17025 §6.2',
      kiem(row) {
        // Only this person's trainings are handed on. Without a profile the history is undefined,
        // and the default in coDaoTao17025 makes it an empty list.
        const own = trainings.rows.filter(({ userId }) => userId === row.userId)
        return coDaoTao17025(own, profileOf(row)?.quaTrinhDaoTao)
          ? done('Đã đào tạo')
          : missing('daotaoMoi', 'Chưa thấy khóa đào tạo nào về ISO/IEC 17025.')
      },
    },
    buocPhanCong<Person>(`${PEOPLE_PROCEDURE} bước 3`),
    {
      ma: 'phanquyen',
      ten: 'Phân quyền nhập liệu, sửa hoặc phê duyệt theo công việc được giao',
      ai: HEAD_OF_DEPARTMENT,
      canCu: `${PEOPLE_PROCEDURE} bước 4`,
      kiem(row) {
        // Rights belong to an assignment. Without one this step only waits and offers no button,
        // as the assignment step before it already asks for that; the button to add rights appears
        // once there is an assignment.
        if (!assignmentOf(row.userId)) return { tt: 'cho', ghi: 'Chờ phân công.' }
        return come(row)?.phanQuyen ? done('Đã phân quyền') : missing('phancong', 'Phân công chưa cho quyền nào.')
      },
    },
    {
      ma: 'dochinhxac',
      ten: 'Nhân viên mới: có kết quả thử độ chính xác đạt trong thời gian giám sát',
      ai: HEAD_OF_DEPARTMENT,
      canCu: 'ARL 05 §6.2',
      // The day itself is the condition: people without supervisedFrom don't get the accuracy
      // step.
      chiKhi: ({ supervisedFrom }) => supervisedFrom,
      kiem(row) {
        // One passed result is enough as far as this step can tell: it follows hasPassed and shows
        // the number only as information.
        const { passed, hasPassed } = checkAccuracyTestCompliance(profileOf(row))
        return hasPassed ? done(`${passed} kết quả đạt`) : missing('hoso', 'Chưa có kết quả thử độ chính xác nào đạt.')
      },
    },
    {
      ma: 'danhgia',
      // A getter works out the year each time the title is read. Copying this step with a spread
      // would read it once and fix the year.
      get ten() {
        return `Đánh giá năng lực năm ${today().slice(0, 4)} (PL5), ký phê duyệt` // pages stay open over New Year
      },
      ai: HEAD_OF_DEPARTMENT,
      canCu: `${PEOPLE_PROCEDURE} bước 5`,
      // The status decides whether this year's sheet is signed; a draft still counts as missing.
      kiem: (row) =>
        come(row)?.danhGia ? done('Đã ký') : missing('danhgia', 'Chưa có phiếu đánh giá năm nay được ký.'),
    },
  ],
  hanhDong: {
    ...peopleActions,
    // Comes after the spread of peopleActions, so this entry and the next win over shared ones of
    // the same name.
    hoso: async ({ userId }) => (await import('./people-profile')).openProfile(userId),
    // The year is taken at the click: "2025-03-14" gives "2025".
    danhgia: ({ userId }) => openAssessment(userId, today().slice(0, 4)),
  },
  nhanNut: { ...peopleButtons, hoso: '📂 Mở hồ sơ', danhgia: '⭐ Mở phiếu đánh giá' },
}
registerSteps('nhansu', staffSteps)
