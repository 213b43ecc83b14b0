// The clauses of ISO/IEC 17025: how far the system covers each, and on which screens it is managed.
export const COVERAGE_LEVELS = {
  full: { label: 'Đầy đủ', look: 'k-st ok' },
  part: { label: 'Một phần', look: 'k-st warn' },
}
/**
 * Two kinds of place share this type. With the app 'Chất lượng' the address is built from tab, k
 * and s; with any other, go is needed. The compiler does not tie these fields to the app, so
 * places are best made with the two helpers below.
 */
export interface Place {
  /** "Chất lượng" for the laboratory's page; any other stands for a tab of this one. */
  app: string
  label: string
  tab?: number
  /**
   * Name of the second query parameter, with s as its value: 'kt' and 1 give &kt=1. If k is set, s
   * has to be set too, or the text "undefined" lands in the address.
   */
  k?: 'kt' | 'ht'
  s?: number
  /**
   * Handed to goToTab as it is; placeLink takes for granted that it is there when the app is not
   * 'Chất lượng'.
   */
  go?: string
}
export interface CoverageRow {
  clause: string
  title: string
  level: keyof typeof COVERAGE_LEVELS
  /**
   * Shown in this order, in the dialog as well as in the spreadsheet.
   */
  where: Place[]
}

/**
 * The app's text is compared letter by letter in placeLink, so it is a key as much as a label.
 * Without k the address ends after the tab: tab 1 alone gives app-chatluong?tab=1.
 */
const lab = (label: string, tab: number, k?: 'kt' | 'ht', s?: number): Place => ({
  app: 'Chất lượng',
  label,
  tab,
  k,
  s,
})
/**
 * The app's name is seen only in the spreadsheet, where the place reads "Hồ sơ (app Hồ sơ ISO)";
 * on the screen the link becomes a button that changes the tab.
 */
const here = (label: string, go: string): Place => ({ app: 'Hồ sơ ISO', label, go })

/**
 * Places named by several clauses are held once, so that a new label or number reaches all their
 * rows. Section 0 is a real section: addressOf tests k and not s, and so keeps &kt=0.
 */
const people = lab('Nhân sự & năng lực', 5, 'kt', 0)
const devices = lab('Thiết bị đo', 5, 'kt', 1)
const assurance = lab('Đảm bảo KQ thử nghiệm', 5, 'kt', 2)
const chemicals = lab('Hóa chất & chất chuẩn', 5, 'kt', 4)
const complaints = lab('Khiếu nại & CV không phù hợp', 5, 'kt', 6)
const corrections = lab('Hành động khắc phục', 8, 'ht', 4)
const samples = lab('Sổ nhận mẫu thử nghiệm', 0)
const svr = lab('Kết quả SVR', 1)
const latex = lab('Kết quả Latex', 2)
const documents = here('Tài liệu hiệu lực', 'active')
const records = here('Hồ sơ', 'records')
const audits = here('Đánh giá & KPH', 'audit')

/**
 * The levels are set by hand and do not follow from the registers. Clauses are texts because as
 * numbers 7.10 and 7.1 would be the same. Each call makes new rows, but the places held above are
 * shared between them and should not be changed by a caller. 'Rủi ro & cơ hội' is written out
 * twice, under 4.1 and 8.5.
 */
export const lab17025CoverageRows = (): CoverageRow[] => [
  { clause: '4.1', title: 'Tính khách quan', level: 'part', where: [lab('Rủi ro & cơ hội', 8, 'ht', 0)] },
  { clause: '4.2', title: 'Bảo mật', level: 'full', where: [lab('Cam kết bảo mật', 8, 'ht', 1)] },
  { clause: '5', title: 'Yêu cầu về cơ cấu', level: 'part', where: [documents, people] },
  { clause: '6.2', title: 'Nhân sự', level: 'full', where: [people] },
  {
    clause: '6.3',
    title: 'Cơ sở vật chất và điều kiện môi trường',
    level: 'full',
    where: [lab('Điều kiện môi trường', 5, 'kt', 3)],
  },
  { clause: '6.4', title: 'Thiết bị', level: 'full', where: [devices, chemicals] },
  { clause: '6.5', title: 'Liên kết chuẩn đo lường', level: 'full', where: [devices, chemicals] },
  {
    clause: '6.6',
    title: 'Sản phẩm và dịch vụ do bên ngoài cung cấp',
    level: 'full',
    where: [lab('Nhà cung cấp bên ngoài', 5, 'kt', 5)],
  },
  { clause: '7.1', title: 'Xem xét yêu cầu, đề nghị thầu và hợp đồng', level: 'part', where: [samples, records] },
  { clause: '7.2', title: 'Lựa chọn, kiểm tra xác nhận phương pháp', level: 'full', where: [documents, assurance] },
  { clause: '7.3', title: 'Lấy mẫu', level: 'full', where: [samples] },
  { clause: '7.4', title: 'Xử lý đối tượng thử nghiệm', level: 'full', where: [samples] },
  { clause: '7.5', title: 'Hồ sơ kỹ thuật', level: 'full', where: [svr, latex] },
  { clause: '7.6', title: 'Đánh giá độ không đảm bảo đo', level: 'full', where: [assurance] },
  {
    clause: '7.7',
    title: 'Đảm bảo giá trị sử dụng của kết quả',
    level: 'full',
    where: [assurance, lab('Độ ổn định thiết bị', 5, 'kt', 7)],
  },
  {
    clause: '7.8',
    title: 'Báo cáo kết quả',
    level: 'full',
    where: [lab('Xuất hàng & chứng chỉ', 3), lab('Báo cáo công bố', 7)],
  },
  { clause: '7.9', title: 'Khiếu nại', level: 'full', where: [complaints] },
  { clause: '7.10', title: 'Công việc không phù hợp', level: 'full', where: [complaints, audits] },
  { clause: '7.11', title: 'Kiểm soát dữ liệu và quản lý thông tin', level: 'part', where: [svr, latex] },
  { clause: '8.2', title: 'Tài liệu hệ thống quản lý', level: 'full', where: [documents] },
  {
    clause: '8.3',
    title: 'Kiểm soát tài liệu hệ thống quản lý',
    level: 'full',
    where: [here('Soạn thảo & duyệt', 'workflow'), documents],
  },
  { clause: '8.4', title: 'Kiểm soát hồ sơ', level: 'full', where: [records] },
  {
    clause: '8.5',
    title: 'Hành động giải quyết rủi ro và cơ hội',
    level: 'full',
    where: [lab('Rủi ro & cơ hội', 8, 'ht', 0)],
  },
  { clause: '8.6', title: 'Cải tiến', level: 'part', where: [corrections] },
  { clause: '8.7', title: 'Hành động khắc phục', level: 'full', where: [corrections, audits] },
  { clause: '8.8', title: 'Đánh giá nội bộ', level: 'full', where: [lab('Đánh giá nội bộ', 8, 'ht', 3), audits] },
  { clause: '8.9', title: 'Xem xét của lãnh đạo', level: 'full', where: [lab('Xem xét của lãnh đạo', 8, 'ht', 2)] },
]

/** The screen of the laboratory's page. */
export const addressOf = ({ tab, k, s }: Place) => `app-chatluong?tab=${tab}${k ? `&${k}=${s}` : ''}`
