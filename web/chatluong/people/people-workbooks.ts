// The personnel forms as workbooks.
import { showToast } from '#components/toast'
import type { LabProfile, SalaryRow } from '#records/laboratory-people'
import { ASSESSED_SKILLS, REQUIREMENTS } from '#chatluong/people/core/competence'
import { positionLabel } from '#chatluong/frame/core/levels'
import { asStoredNow } from '#chatluong/frame/lists'
import { loadLibrary } from '#chatluong/frame/libraries'
import { employeeNumber } from '#records/personnel'
import { showDay } from '#utils/dates'
import type { Cell } from '#utils/papers/excel'
import { BaoCaoExcel, type ReportColumn, type ReportSheet } from '#utils/papers/excel-report'
import { fileName } from '#utils/text'
import { findPerson, allBooks, assessedAs, assessments, profileOf, profiles, requirements } from './people-books'
import { FORMS } from './people-print'
import { salaryOf } from './salary'

/**
 * Builds the personnel forms as workbook sheets and saves them as Excel files. Each export
 * refreshes its stored lists first, then describes its sheets as columns and rows and passes them
 * to `save`. That one loads the Excel library when it is needed, writes the file and tells how it
 * went. Days are reformatted for reading here, while the paper forms print them as stored.
 */
async function save(name: string, trang: readonly ReportSheet[]) {
  try {
    await loadLibrary('excel')
  } catch {
    return // has been told
  }
  // A falsy result counts as not written, so success is told only after a real one. An error that
  // is thrown goes on to the caller.
  if (!(await BaoCaoExcel.xuatNhieu({ tenTep: fileName(name), trang }))) return showToast('XLSX chưa load', 'error')
  showToast('Đã xuất Excel!', 'success')
}

/** Other texts stay as they are. */
const dayIn = (stored: string | undefined) =>
  /^\d{4}-\d{2}-\d{2}/.test(stored ?? '') ? showDay(stored) : (stored ?? '')
/**
 * Each end is formatted first and empty ones are then dropped, so a single day stands without an
 * arrow.
 */
const span = ({ tuNgay, denNgay }: { tuNgay: string; denNgay: string }) =>
  [tuNgay, denNgay].map(dayIn).filter(Boolean).join(' → ')

/**
 * Describes the column only. The rows have to bring the number themselves as their first cell.
 */
const number = (ten = 'STT'): ReportColumn => ({ ten, rong: 5, kieu: 'stt' })
/**
 * `more` is spread last, so it can override even the width and the kind.
 */
const text = (ten: string, rong: number, more: Partial<ReportColumn> = {}): ReportColumn => ({
  ten,
  rong,
  kieu: 'chu',
  ...more,
})
const code = (ten: string, rong: number): ReportColumn => ({ ten, rong, kieu: 'ma' })

/**
 * There is no message for an empty list: the workbook is then saved with its headings alone. The
 * rows are copied before sorting to keep the book's order, and one without an order sorts as 0.
 */
export async function exportPL4Excel() {
  await asStoredNow(requirements)
  const rows = [...requirements.rows].sort((a, b) => (a.order || 0) - (b.order || 0))
  // Matched by position to REQUIREMENTS. A requirement added there needs a width here too, because
  // the `!` below keeps the type check from noticing that one is absent.
  const widths = [20, 18, 22, 20, 14]
  await save('TTQLCL20_PL4_Yeucau_Nangluc.xlsx', [
    {
      sheet: 'PL4',
      huong: 'ngang',
      maBM: FORMS.PL4,
      tieuDe: 'YÊU CẦU VỀ NĂNG LỰC CỦA NHÂN SỰ CHO HOẠT ĐỘNG KIỂM NGHIỆM',
      cot: [
        number(),
        text('Chức danh', 18, { xuong: true }),
        ...REQUIREMENTS.map(([, label], at) => text(label, widths[at]!, { xuong: true, nhom: 'YÊU CẦU VỀ NĂNG LỰC' })),
      ],
      dong: rows.map(({ order, positionLabel: label, requirements: texts }) => [
        order,
        label,
        ...REQUIREMENTS.map(([key]) => texts?.[key]),
      ]),
      ky: [],
    },
  ])
}

/** The workbook has less room than the paper. */
const shortLabels: Record<string, string> = { n4_xuLyPhatSinh: 'Xử lý phát sinh' }

/**
 * The person is looked up only for the file name, which falls back to the user id if there is no
 * employee number. Name and position on the sheet come from the assessment through `assessedAs`.
 */
export async function exportPL5Excel(userId: string, year: number | string) {
  await asStoredNow(allBooks)
  const one = assessments.byId(`${userId}_${year}`)
  if (!one) return showToast('Chưa có phiếu', 'warning')
  const person = findPerson(userId)
  const { name, position } = assessedAs(one)
  const day = dayIn(one.ngayDanhGia)
  await save(`TTQLCL20_PL5_${employeeNumber(person) || userId}_${year}.xlsx`, [
    {
      sheet: 'PL5',
      huong: 'doc',
      maBM: FORMS.PL5,
      tieuDe: `PHIẾU KIỂM TRA/GIÁM SÁT NĂNG LỰC NĂM ${one.nam || year}`,
      phuDe: [`Họ và tên: ${name}`, position && `Chức danh: ${position}`, day && `Ngày đánh giá: ${day}`]
        .filter(Boolean)
        .join(' · '),
      cot: [
        number(),
        text('Nội dung kiểm tra/giám sát (1)', 34, { xuong: true }),
        code('Đạt', 8),
        code('Không đạt', 9),
        text('Giải thích', 30, { xuong: true }),
      ],
      dong: ASSESSED_SKILLS.map(([key, label], at) => {
        // A skill without an entry gives undefined for both. Since only a strict true or false
        // sets an X, its two columns then stay empty.
        const { dat, giaiThich } = one.noiDung?.[key] ?? {}
        return [at + 1, shortLabels[key] ?? label, dat === true ? 'X' : '', dat === false ? 'X' : '', giaiThich]
      }),
      ghiChu: [
        one.giaiThichKhongDat && `Giải thích những vấn đề đánh giá không đạt: ${one.giaiThichKhongDat}`,
        `KẾT LUẬN: ${one.ketLuan ?? ''}`,
        one.deXuat && `Đề xuất: ${one.deXuat}`,
        '(1) Tham khảo Phụ lục 4, TT-QLCL-20',
      ].filter(Boolean),
      ky: ['TRƯỞNG PHÒNG QLCL'],
    },
  ])
}

/**
 * Gives five sheets for one person. Undefined salaries become an empty list, so the salary sheet
 * is still there with its headings.
 */
function sheetsPL1(profile: LabProfile, salaries: SalaryRow[] = []): ReportSheet[] {
  const { bang, chuyenNganh, truong, namTotNghiep } = profile.trinhDoChuyenMon ?? {}
  // Puts the number column and the row number in front, so the columns and rows passed in go
  // without them but must match each other in order. The first row, ['Họ và tên', name], becomes
  // [1, 'Họ và tên', name].
  const sheet = (name: string, tieuDe: string, columns: ReportColumn[], rows: readonly Cell[][]): ReportSheet => ({
    sheet: name,
    huong: 'doc',
    maBM: FORMS.PL1,
    tieuDe,
    phuDe: `Họ và tên: ${profile.hoTen ?? ''}`,
    cot: [number(), ...columns],
    dong: rows.map((cells, at) => [at + 1, ...cells]),
    ky: [],
  })
  // In the rewards sheet only the kind 'KL' puts its text under discipline; any other kind, or
  // none, goes under commendation, as on paper.
  return [
    sheet(
      'Thông tin',
      'HỒ SƠ CÁ NHÂN',
      [text('Nội dung', 26), text('Thông tin', 56)],
      [
        ['Họ và tên', profile.hoTen],
        ['Năm sinh', profile.namSinh],
        ['Trình độ văn hóa', profile.trinhDoVanHoa],
        ['Bằng cấp', bang],
        ['Chuyên ngành', chuyenNganh],
        ['Trường', truong],
        ['Năm tốt nghiệp', namTotNghiep],
        ['Ngày vào công ty', dayIn(profile.ngayVaoCongTy)],
        ['Ngày vào phòng QLCL', dayIn(profile.ngayVaoQLCL)],
        ['Chức danh', positionLabel(profile.chucDanhHienTai)],
      ],
    ),
    sheet(
      'Công tác',
      'QUÁ TRÌNH CÔNG TÁC',
      [code('Thời gian', 22), text('Nơi công tác', 30), text('Công việc được giao', 30)],
      (profile.quaTrinhCongTac ?? []).map((one) => [span(one), one.donVi, one.chucVu]),
    ),
    sheet(
      'Đào tạo',
      'QUÁ TRÌNH ĐÀO TẠO',
      [code('Thời gian', 22), text('Cơ sở đào tạo', 28), text('Nội dung đào tạo', 32)],
      (profile.quaTrinhDaoTao ?? []).map((one) => [span(one), one.coSo, one.noiDung]),
    ),
    sheet(
      'KT-KL',
      'QUÁ TRÌNH KHEN THƯỞNG, KỶ LUẬT',
      [code('Năm', 8), code('Xếp loại', 14), text('Khen thưởng', 30), text('Kỷ luật', 30)],
      (profile.khenThuongKyLuat ?? []).map(({ nam, loai, xepLoai, noiDung }) => [
        nam,
        xepLoai,
        loai === 'KL' ? '' : noiDung,
        loai === 'KL' ? noiDung : '',
      ]),
    ),
    sheet(
      'Lương',
      'HỆ SỐ LƯƠNG QUA CÁC NĂM',
      [code('Từ ngày', 14), code('Hệ số', 10), code('Bậc lương', 12), text('Quyết định', 40)],
      salaries.map(({ tuNgay, heSo, bacLuong, quyetDinh }) => [dayIn(tuNgay), heSo, bacLuong, quyetDinh]),
    ),
  ]
}

export async function exportPL1Excel(userId: string) {
  // Comes before the lookup, so that the profile is the one stored now and not the one loaded
  // earlier.
  await asStoredNow(profiles)
  const profile = profileOf(userId)
  if (!profile) return showToast('Chưa có hồ sơ', 'warning')
  // Salaries are read only once a profile is there. If that read fails, the error goes to the
  // caller and no file is saved.
  await save(`TTQLCL20_PL1_${profile.employeeCode || userId}.xlsx`, sheetsPL1(profile, await salaryOf(userId)))
}
