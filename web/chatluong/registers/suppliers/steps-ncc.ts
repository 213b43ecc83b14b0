// Subcontractors for tests and calibrations. What is asked for at each dispatch has no record of its own.
import { html } from 'lit-html'
import { SUPPLIERS, type Supplier } from '#records/laboratory-registers'
import { congThang } from '#chatluong/frame/core/month-rule'
import { done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { dayOf, showDay, today } from '#utils/dates'

const THU_TUC = 'TT-QLCL-11/05'
/**
 * Returned by `nhanh` and marked on the yearly steps; both must be the same text for those steps
 * to apply.
 */
const ACCEPTED = 'đã chấp nhận'
const YEAR = 12

const tests = ({ loai }: Supplier) => loai === 'thunghiem'
const form = (row: Supplier) =>
  tests(row) ? '"Phiếu hỏi phòng thí nghiệm" (PL 1A)' : '"Phiếu hỏi dịch vụ Hiệu chuẩn, kiểm định" (PL 1B)'
/**
 * Compares days as text, year first. '' sorts before every day, so a missing date loses and '' can
 * serve as a starting value.
 */
const later = (a: string, b: string) => (a > b ? a : b)

export const supplierSteps: Registration<Supplier> = {
  thuTuc: THU_TUC,
  tenThuTuc: 'Thủ tục hợp đồng phụ',
  bang: SUPPLIERS,
  tieuDe: ({ ten }) => `nhà thầu phụ ${ten}`,
  phu: (row) =>
    html`<b>${row.ten}</b> ·
      ${tests(row) ? 'dịch vụ thử nghiệm' : 'dịch vụ hiệu chuẩn, kiểm định'}${row.phamVi ? ` · ${row.phamVi}` : ''}
      <div class="text-secondary">
        Mỗi lần gửi mẫu / thiết bị còn phải: gửi phiếu yêu cầu
        ${tests(row) ? '(PL 3A) có chữ ký LĐP kèm mẫu' : '(PL 3B)'}, nhận kết quả chuyển LĐP xem xét, chuyển khách hàng
        1 bản, lưu 1 bản (${THU_TUC} A.4–A.6, B) — app chưa có sổ theo dõi từng lần gửi.
      </div>`,
  // Until the approval no branch is chosen, and the yearly steps are not yet asked for.
  nhanh: ({ daPheDuyet }) => (daPheDuyet ? ACCEPTED : ''),
  choNhanh: 'Sau khi phê duyệt: cập nhật năng lực nhà thầu phụ hằng năm, lưu hồ sơ năng lực bản cập nhật',
  // Only the two kinds that have a questionnaire are followed; providers of any other kind, and
  // deleted ones, are left out.
  theoDoi: ({ loai, deleted }) => !deleted && (loai === 'thunghiem' || loai === 'hieuchuan'),
  buoc(row) {
    const { daPheDuyet, ngayPheDuyet, nguoiPheDuyet, ngayDanhGiaLai, chuKyThang, tepNangLuc } = row
    const files = tepNangLuc ?? []
    return [
      { ma: 'phieuhoi', ten: `Gửi ${form(row)} cho nhà thầu phụ`, ai: 'NVBT', canCu: `${THU_TUC} A.1`, tay: true },
      {
        ma: 'traloi',
        ten: 'Nhận phiếu trả lời và hồ sơ năng lực của nhà thầu phụ',
        ai: 'NVBT',
        canCu: `${THU_TUC} A.2`,
        kiem: () =>
          files.length
            ? done(`${files.length} tệp hồ sơ năng lực`)
            : missing('sua', 'Chưa đính kèm phiếu trả lời / hồ sơ năng lực.'),
      },
      {
        ma: 'duyet',
        ten: 'LĐP xem xét, phê duyệt; đưa vào Danh sách nhà thầu phụ được chấp nhận (Phụ lục 2)',
        ai: 'LĐP',
        canCu: `${THU_TUC} A.3`,
        // A day or name that is missing is dropped from the line; the approval alone decides.
        kiem: () =>
          daPheDuyet
            ? done(['Đã phê duyệt', showDay(ngayPheDuyet), nguoiPheDuyet].filter(Boolean).join(' · '))
            : missing('sua', 'Nhà thầu phụ chưa được phê duyệt.'),
      },
      {
        ma: 'capnhat',
        ten: 'Cập nhật, đánh giá lại năng lực nhà thầu phụ hằng năm',
        ai: 'NVBT',
        canCu: `${THU_TUC} C.1`,
        nhanh: ACCEPTED,
        kiem() {
          const last = later(ngayDanhGiaLai ?? '', ngayPheDuyet ?? '')
          // Counts from the later of approval and reassessment. The provider's own cycle may
          // shorten the year but not stretch it: 6 stays 6, while 24, 0 or nothing give 12. Last
          // assessed on 2026-01-10 with a cycle of 24, it is due on 2027-01-10 and reported from
          // the day after.
          const due = congThang(last, Math.min(chuKyThang || YEAR, YEAR))
          // With neither date noted there is nothing to count from, which is told apart from being
          // overdue.
          if (!due) return missing('sua', 'Chưa ghi ngày phê duyệt hoặc ngày đánh giá lại.')
          return due < today()
            ? missing('sua', `Lần đánh giá gần nhất ${showDay(last)} — đã quá hạn từ ${showDay(due)}.`)
            : done(`Đánh giá gần nhất ${showDay(last)} · lần kế tiếp trước ${showDay(due)}`)
        },
      },
      {
        ma: 'luucapnhat',
        ten: 'Lưu hồ sơ năng lực bản cập nhật',
        ai: 'NVBT',
        canCu: `${THU_TUC} C.1`,
        nhanh: ACCEPTED,
        kiem() {
          // The newest file decides, whatever the order of the list. Starting from '' keeps
          // `reduce` from throwing on an empty list and leads to the message below.
          const newest = files.map(({ ngay }) => dayOf(ngay)).reduce(later, '')
          if (!newest) return missing('sua', 'Chưa đính kèm hồ sơ năng lực.')
          // Measured by the day of the file alone: a reassessment without a new file does not
          // satisfy this step.
          return congThang(newest, YEAR) < today()
            ? missing('sua', `Hồ sơ năng lực mới nhất lưu từ ${showDay(newest)} — chưa có bản cập nhật.`)
            : done(`Bản mới nhất lưu ngày ${showDay(newest)}`)
        },
      },
    ]
  },
  hanhDong: { sua: async ({ id }) => (await import('./suppliers')).QlclNCC.mo(id) },
  nhanNut: { sua: '✏️ Mở nhà thầu phụ' },
}
// Runs on import, so loading the module is what adds these steps.
registerSteps('ncc', supplierSteps)
