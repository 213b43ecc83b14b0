// Yearly assessments of people.
import { type Assessment, LAB_ASSESSMENTS } from '#records/laboratory-people'
import { assessmentLacks, failedItems } from '#chatluong/people/core/competence'
import { done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { HEAD_OF_DEPARTMENT, openAssessment, PEOPLE_PROCEDURE } from './people-steps'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { personName } from '#chatluong/frame/organisation'
import { showDay } from '#utils/dates'

const STEP = `${PEOPLE_PROCEDURE} bước 5`
const isSigned = ({ status }: Assessment) => status === 'signed'

/**
 * The steps close over the row given to buoc. The first two check the record; the paper and the
 * remedies carry tay instead of a check. The id of the paper step includes the day of signing:
 * 2025-03-14 gives luu_20250314, and without a signature it is plain luu.
 */
export const assessmentSteps: Registration<Assessment> = {
  thuTuc: PEOPLE_PROCEDURE,
  bang: LAB_ASSESSMENTS,
  tieuDe: ({ userId, nam }) => `đánh giá năng lực ${nam} của ${personName(userId)}`,
  phu: ({ ngayDanhGia, ketLuan }) => joinedByDots(ngayDanhGia && `đánh giá ngày ${showDay(ngayDanhGia)}`, ketLuan),
  buoc: (row) => [
    {
      ma: 'ketluan',
      ten: 'Đánh giá đủ các nội dung và ghi kết luận',
      ai: HEAD_OF_DEPARTMENT,
      canCu: STEP,
      kiem() {
        // A signed sheet counts as complete without asking assessmentLacks, so its list of lacks
        // matters only for drafts.
        const lacks = isSigned(row) ? [] : assessmentLacks(row)
        return lacks.length ? missing('phieu', `Còn thiếu: ${lacks.join(', ')}.`) : done(row.ketLuan)
      },
    },
    {
      ma: 'ky',
      ten: 'Trưởng phòng QLCL ký phê duyệt',
      ai: HEAD_OF_DEPARTMENT,
      canCu: STEP,
      // Name and day are filtered before joining, so a missing name leaves no stray dot.
      kiem: ({ kyTPQLCL }) =>
        isSigned(row)
          ? done([kyTPQLCL?.ten, showDay(kyTPQLCL?.ngayKy)].filter(Boolean).join(' · '))
          : missing('phieu', 'Phiếu còn là bản nháp.'),
    },
    {
      // Signed again after a correction, it is another paper.
      ma: ['luu', row.kyTPQLCL?.ngayKy?.replaceAll('-', '')].filter(Boolean).join('_'),
      ten: 'In phiếu (PL5), lấy chữ ký trên giấy và lưu hồ sơ nhân sự',
      ai: 'Nhân viên KSTL',
      canCu: STEP,
      ...(isSigned(row) ? { tay: true } : { kiem: () => ({ tt: 'cho', ghi: 'Chờ ký phê duyệt.' }) as const }),
    },
    {
      ma: 'bienphap',
      ten: 'Thực hiện biện pháp cho những nội dung đánh giá không đạt',
      ai: HEAD_OF_DEPARTMENT,
      canCu: STEP,
      // The count serves as the condition: 0 is false, so a sheet without failed items has no such
      // step.
      chiKhi: () => failedItems(row).length,
      tay: true,
      // Failed items A and B with the proposal C read "A, B · Đề xuất: C"; without a proposal the
      // second part drops out.
      goiY: () =>
        [
          failedItems(row)
            .map(([, name]) => name)
            .join(', '),
          row.deXuat && `Đề xuất: ${row.deXuat}`,
        ]
          .filter(Boolean)
          .join(' · '),
    },
  ],
  hanhDong: {
    // The key phieu has to match the one given to missing above and the button label below.
    phieu: ({ userId, nam }) => openAssessment(userId, nam),
  },
  nhanNut: { phieu: '✏️ Mở phiếu đánh giá' },
}
registerSteps('danhgianam', assessmentSteps)
