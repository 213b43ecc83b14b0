// Commitments to confidentiality, while they are in force.
import { type Commitment, COMMITMENTS } from '#records/laboratory-registers'
import { isLapsed } from '#chatluong/registers/commitments/core/commitments-rules'
import { done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { showDay } from '#utils/dates'

/**
 * Describes the two steps that follow a commitment, explaining the rules and filing the signed
 * copy, and registers them under 'baomat'. The first is marked `tay` and has no test; the second
 * is read from the attached files. The commitments module is imported only when its button is
 * used.
 */
export const commitmentSteps: Registration<Commitment> = {
  thuTuc: 'TT-QLCL-10',
  bang: COMMITMENTS,
  tieuDe: ({ hoTen }) => `cam kết bảo mật của ${hoTen}`,
  phu: ({ chucDanh, toChuc, ngayKy }) => joinedByDots(chucDanh, toChuc, `ký ${showDay(ngayKy)}`),
  // A commitment drops out the day after its last day; one without an end date stays followed.
  theoDoi: (row) => !isLapsed(row),
  buoc: () => [
    {
      ma: 'phobien',
      ten: 'Phổ biến quy định bảo mật thông tin khách hàng cho người cam kết',
      ai: 'LĐP',
      canCu: 'ISO/IEC 17025 §4.2.4',
      tay: true,
    },
    {
      ma: 'banky',
      ten: 'Lưu bản cam kết đã ký',
      ai: 'Nhân viên KSTL',
      // A missing file array counts the same as an empty one.
      kiem: ({ tepCamKet }) =>
        tepCamKet?.length ? done(`${tepCamKet.length} tệp`) : missing('mo', 'Chưa tải bản cam kết có chữ ký lên.'),
    },
  ],
  hanhDong: { mo: async ({ id }) => (await import('./commitments')).QlclBaoMat.mo(id) },
  nhanNut: { mo: '✏️ Mở cam kết' },
}
registerSteps('baomat', commitmentSteps)
