// What a review by the management goes through, and what it takes over from the one before.
import type { ManagementReview, ReviewDecision } from '#records/laboratory-registers'
import { merge } from '#utils/together/merge'

export const REVIEW_INPUTS: readonly (readonly [letter: string, label: string])[] = [
  ['a', 'Thay đổi các vấn đề nội bộ và bên ngoài liên quan đến phòng thử nghiệm'],
  ['b', 'Mức độ đạt mục tiêu'],
  ['c', 'Sự phù hợp của chính sách và thủ tục'],
  ['d', 'Tình trạng các hành động từ lần xem xét trước'],
  ['e', 'Kết quả đánh giá nội bộ gần đây'],
  ['f', 'Hành động khắc phục'],
  ['g', 'Đánh giá của tổ chức bên ngoài'],
  ['h', 'Thay đổi khối lượng, loại công việc hoặc phạm vi hoạt động'],
  ['i', 'Phản hồi của khách hàng và nhân viên'],
  ['j', 'Khiếu nại'],
  ['k', 'Hiệu lực của các cải tiến đã thực hiện'],
  ['l', 'Sự đầy đủ của nguồn lực'],
  ['m', 'Kết quả nhận diện rủi ro'],
  ['n', 'Kết quả đảm bảo giá trị sử dụng của kết quả thử nghiệm'],
  ['o', 'Yếu tố khác: hoạt động giám sát, đào tạo'],
]

export const DECISION_GROUPS = [
  ['hieuluc', 'Hiệu lực hệ thống quản lý'],
  ['caitien', 'Cải tiến'],
  ['nguonluc', 'Nguồn lực'],
  ['thaydoi', 'Nhu cầu thay đổi'],
] as const

export const DECISION_STATES = [
  ['chua', 'Chưa thực hiện'],
  ['dang', 'Đang thực hiện'],
  ['xong', 'Hoàn thành'],
] as const

export const emptyDecision = (): ReviewDecision => ({
  noiDung: '',
  loai: 'hieuluc',
  nguoiThucHien: '',
  hanHoanThanh: '',
  trangThai: 'chua',
  ghiChu: '',
})

type Inputs = ManagementReview['dauVao']

/** Several people fill in a review before the meeting: those inputs that one has changed, over what is stored by now. */
export const mergedInputs = (shown: Inputs = {}, mine: Inputs, stored: Inputs = {}): Inputs =>
  merge({ shown, mine, stored }, { part: true })

/** Decisions of the last review that are not done, and the input that tells of them. */
export function carriedOver(reviews: readonly ManagementReview[]): Pick<ManagementReview, 'dauVao' | 'quyetDinh'> {
  const last = reviews.reduce<ManagementReview | undefined>(
    (latest, one) => (latest && (latest.ngayHop || '') >= (one.ngayHop || '') ? latest : one),
    undefined,
  )
  if (!last) return { dauVao: {}, quyetDinh: [] }
  const left = (last.quyetDinh ?? []).filter(({ trangThai }) => trangThai !== 'xong')
  return {
    dauVao: {
      d: { daXet: true, ghi: `Theo dõi ${left.length} quyết định chưa hoàn thành của kỳ ${last.nam ?? ''}` },
    },
    quyetDinh: left.map(({ noiDung, loai, nguoiThucHien, hanHoanThanh, trangThai }) => ({
      noiDung: noiDung || '',
      loai: loai || 'hieuluc',
      nguoiThucHien: nguoiThucHien || '',
      hanHoanThanh: hanHoanThanh || '',
      trangThai: trangThai || 'chua',
      ghiChu: `Chuyển tiếp từ kỳ ${last.nam ?? ''}`,
    })),
  }
}
