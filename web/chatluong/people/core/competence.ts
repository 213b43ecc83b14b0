// What each position of the laboratory asks of who holds it, as the form begins. The texts are the laboratory's to confirm.
import type { Assessment, Requirements } from '#records/laboratory-people'
import { POSITION_LABELS } from '#chatluong/frame/core/levels'

/** The form's columns, in their order. */
export const REQUIREMENTS: readonly (readonly [keyof Requirements, string])[] = [
  ['trinhDo', 'Trình độ'],
  ['kinhNghiem', 'Kinh nghiệm'],
  ['daoTaoBB', 'Đào tạo bắt buộc'],
  ['kyNang', 'Kỹ năng'],
  ['khac', 'Khác'],
]

/**
 * Several positions list this under their required training. It is named once so that they keep
 * the same wording; a change here changes the seeded text of each position that uses it.
 */
const standard = 'ISO/IEC 17025'
const safety = 'An toàn phòng thử nghiệm'

/**
 * The two lists become one text each, with an entry per line, because entries may contain commas
 * themselves: for nvMau the skills are "Cán, cắt, cân mẫu", a line break, then "Mã hóa và ghi nhãn
 * mẫu". The other three arguments are plain strings told apart by position alone, so two of them
 * swapped would still pass the type check.
 */
const seed = (
  trinhDo: string,
  kinhNghiem: string,
  daoTaoBB: string[],
  skills: string[],
  khac: string,
): Requirements => ({ trinhDo, kinhNghiem, daoTaoBB: daoTaoBB.join('\n'), kyNang: skills.join('\n'), khac })

/** By the position's key. */
const COMPETENCE_SEED: Record<string, Requirements> = {
  truongPhong: seed(
    'Đại học trở lên, ngành hóa, cao su hoặc công nghệ vật liệu',
    'Ít nhất 5 năm trong lĩnh vực kiểm nghiệm cao su',
    [standard, 'Đánh giá nội bộ', 'Quản lý phòng thử nghiệm'],
    ['Tổ chức, điều hành công việc', 'Xem xét và phê duyệt kết quả'],
    'Được Tổng Giám đốc bổ nhiệm',
  ),
  phoPhong: seed(
    'Đại học trở lên, ngành hóa, cao su hoặc công nghệ vật liệu',
    'Ít nhất 3 năm trong lĩnh vực kiểm nghiệm cao su',
    [standard, 'Đánh giá nội bộ'],
    ['Điều hành công việc khi được ủy quyền', 'Xem xét kết quả thử nghiệm'],
    'Được Tổng Giám đốc bổ nhiệm',
  ),
  quanLyChatLuong: seed(
    'Đại học trở lên',
    'Ít nhất 3 năm làm việc trong phòng thử nghiệm',
    [standard, 'Đánh giá nội bộ', 'Kiểm soát tài liệu, hồ sơ'],
    ['Duy trì hệ thống quản lý', 'Theo dõi hành động khắc phục'],
    'Trung thực, khách quan',
  ),
  quanLyKyThuat: seed(
    'Đại học trở lên, ngành hóa hoặc công nghệ vật liệu',
    'Ít nhất 3 năm trực tiếp thử nghiệm cao su',
    [standard, 'Độ không đảm bảo đo', 'Xác nhận giá trị sử dụng của phương pháp'],
    ['Thành thạo các phương pháp thử của phòng', 'Đánh giá kết quả hiệu chuẩn thiết bị'],
    'Trung thực, khách quan',
  ),
  toTruong: seed(
    'Cao đẳng trở lên, ngành hóa hoặc cao su',
    'Ít nhất 3 năm làm kiểm nghiệm viên',
    [standard, 'Phương pháp thử được phân công', safety],
    ['Phân công và giám sát kiểm nghiệm viên', 'Kiểm tra số liệu gốc'],
    'Sức khỏe tốt, không mù màu',
  ),
  knvSVR: seed(
    'Trung cấp trở lên, ngành hóa hoặc cao su',
    'Qua 2 tháng đào tạo và làm việc dưới giám sát đến đủ 1 năm',
    [standard, 'Phương pháp thử cao su SVR được phân công', safety],
    ['Vận hành thiết bị đo', 'Ghi chép, tính toán kết quả'],
    'Sức khỏe tốt, không mù màu',
  ),
  knvLatex: seed(
    'Trung cấp trở lên, ngành hóa hoặc cao su',
    'Qua 2 tháng đào tạo và làm việc dưới giám sát đến đủ 1 năm',
    [standard, 'Phương pháp thử latex được phân công', safety],
    ['Chuẩn độ, pha dung dịch', 'Ghi chép, tính toán kết quả'],
    'Sức khỏe tốt, không mù màu',
  ),
  nvMau: seed(
    'Tốt nghiệp trung học phổ thông trở lên',
    'Qua đào tạo tại phòng',
    ['Nhận, soạn, lưu và thanh lý mẫu', safety],
    ['Cán, cắt, cân mẫu', 'Mã hóa và ghi nhãn mẫu'],
    'Cẩn thận, sức khỏe tốt',
  ),
  nvNghiemThu: seed(
    'Tốt nghiệp trung học phổ thông trở lên',
    'Qua đào tạo tại phòng',
    ['Lấy mẫu và nghiệm thu mủ nguyên liệu', safety],
    ['Đo TSC, DRC tại nhà máy', 'Nhận biết tạp chất'],
    'Trung thực, sức khỏe tốt',
  ),
  nvHoSo: seed(
    'Trung cấp trở lên',
    'Ít nhất 1 năm làm công việc văn phòng',
    ['Kiểm soát tài liệu, hồ sơ', 'Bảo mật thông tin khách hàng'],
    ['Lập phiếu kết quả, chứng chỉ', 'Sử dụng phần mềm văn phòng'],
    '',
  ),
}

/** The positions in their order, as the empty form is filled. */
export const seededPositions = Object.entries(POSITION_LABELS).map(([positionKey, positionLabel], at) => ({
  positionKey,
  positionLabel,
  order: at + 1,
  requirements: COMPETENCE_SEED[positionKey]!,
}))

/** What the yearly assessment judges. */
export const ASSESSED_SKILLS: readonly (readonly [key: string, label: string])[] = [
  ['n1_trinhDoCM', 'Trình độ chuyên môn'],
  ['n2_kinhNghiem', 'Kinh nghiệm làm việc'],
  ['n3_pheThu', 'Hiểu rõ về phương pháp thử nghiệm'],
  ['n4_xuLyPhatSinh', 'Việc xử lý, giải quyết các công việc phát sinh trong năm'],
  ['n5_khac', 'Vấn đề khác'],
]

/** The items in which somebody failed. */
export const failedItems = ({ noiDung }: Pick<Assessment, 'noiDung'>) =>
  ASSESSED_SKILLS.filter(([key]) => noiDung?.[key]?.dat === false)

/** What an assessment leaves open about a person: whoever signs it is told. */
export function assessmentLacks(
  one: Pick<Assessment, 'noiDung' | 'ketLuan' | 'giaiThichKhongDat'> & Partial<Pick<Assessment, 'nam' | 'ngayDanhGia'>>,
): string[] {
  // The year and the date are optional, and the date check is skipped when either is missing. It
  // compares text, which works for dates written year first: "2025-12-30" sorts before "2026" and
  // is reported, while "2026-01-05" is longer with the same beginning, sorts after it and passes.
  const { nam, ngayDanhGia, noiDung, ketLuan, giaiThichKhongDat } = one
  // Only true or false counts as judged, so a failed item is not left over, but a missing entry or
  // an empty verdict is. With n1 passed, n2 failed and nothing else entered, n3, n4 and n5 remain,
  // in the order of the form.
  const left = ASSESSED_SKILLS.filter(([key]) => typeof noiDung?.[key]?.dat !== 'boolean')
  // One general explanation covers all failures; without it each failed item needs its own, and
  // blanks do not count. If nobody failed, the empty list satisfies the test and nothing is asked.
  // The entry can be read without a check because failedItems returns only keys whose entry
  // exists. If n2 and n5 failed and only n2 is explained, the result is false.
  const explained = giaiThichKhongDat?.trim() || failedItems(one).every(([key]) => noiDung[key]!.giaiThich?.trim())
  // An empty list means nothing is open. Unjudged items are named one by one, but missing
  // explanations give a single line however many items lack them.
  return [
    ...left.map(([, name]) => `đánh giá "${name}"`),
    // Many a year is judged in January, none before it began.
    ...(ngayDanhGia && nam && ngayDanhGia < String(nam) ? [`ngày đánh giá từ năm ${nam}`] : []),
    ...(explained ? [] : ['giải thích nội dung không đạt']),
    ...(ketLuan?.trim() ? [] : ['kết luận']),
  ]
}
