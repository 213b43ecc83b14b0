// The laboratory's registers: whom it buys from, and what stands in its cupboards.
import type { Backend } from '#backend/services'
import { COMPANY_PROFILE } from '#records/laboratory-assurance'
import {
  CHEMICALS,
  type Chemical,
  type Commitment,
  COMMITMENTS,
  type Complaint,
  COMPLAINTS,
  type ManagementReview,
  type NonconformingWork,
  REVIEWS,
  RISK_ROUNDS,
  type RiskRound,
  SUPPLIERS,
  type Supplier,
} from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import { sharedWork } from '#chatluong/registers/complaints/core/complaints-rules'
import { REVIEW_INPUTS } from '#chatluong/registers/reviews/core/reviews-rules'
import { addDays, addMonths, showDay, today, thisYear } from '#utils/dates'
import type { SampleRecords } from '#backend/seed/index'
import { attachPaper, confirmedSteps, testerName } from '#backend/seed/papers'

/**
 * Fills the registers of suppliers, chemicals, confidentiality commitments, risk rounds,
 * management reviews, complaints and nonconforming work. Each builder returns plain records keyed
 * by collection and id, with dates mostly counted from today so that some are in order, some near
 * their end and some past it. The merged set then goes through finish, which attaches papers and
 * confirmed steps to chosen records by their path. That last stage depends on the ids the builders
 * give, so ids and the list in finish must change together.
 */
const head = 'Cao Thị Hiền'

/**
 * Needs a real date, since an empty day would give a malformed timestamp.
 */
const made = (day: string) => ({ createdAt: `${day}T02:00:00.000Z`, updatedAt: `${day}T02:00:00.000Z` })

/**
 * Null in approvedMonthsAgo marks a supplier not yet approved; a missing cycle means 12 months.
 * The second supplier was approved 13 months ago on such a cycle, so its approval is a month past
 * it, while the fourth has 24 months and is well within.
 */
function suppliers(now: string): SampleRecords {
  const all: [ten: string, loai: string, phamVi: string, approvedMonthsAgo: number | null, cycle?: number][] = [
    ['Trung tâm Đo lường Miền Đông (mẫu)', 'hieuchuan', 'Hiệu chuẩn cân phân tích, quả cân, nhiệt kế, tủ sấy', 5],
    ['Viện Kỹ thuật Hiệu chuẩn Phương Nam (mẫu)', 'hieuchuan', 'Hiệu chuẩn máy đo độ nhớt Mooney, máy đo độ dẻo', 13],
    ['Công ty Hóa chất Tân Thành (mẫu)', 'hoachat', 'Hóa chất tinh khiết phân tích, dung dịch chuẩn', 8],
    ['Công ty Thiết bị Khoa học Ánh Dương (mẫu)', 'vattu', 'Dụng cụ thủy tinh, chén nung, giấy lọc', 3, 24],
    ['Phòng thử nghiệm Cao su Bình An (mẫu)', 'thunghiem', 'Hàm lượng chất bay hơi, độ nhớt ML(1+4)', 2],
    ['Chương trình So sánh liên phòng Á Châu (mẫu)', 'pt', 'Thử nghiệm thành thạo cao su SVR hằng năm', 6],
    ['Cơ sở In ấn Hoa Mai (mẫu)', 'khac', 'Tem nhãn mẫu', null],
  ]
  return Object.fromEntries(
    all.map(([ten, loai, phamVi, ago, chuKyThang = 12], at) => {
      // The same null test drives the date, the result, the flag and the approver, so an
      // unapproved supplier has none of them. Its timestamps then fall back to today, because made
      // cannot take the empty date.
      const ngayPheDuyet = ago === null ? '' : addMonths(now, -ago)
      const record: Supplier = {
        ten,
        loai,
        phamVi,
        diaChi: '',
        lienHe: '',
        dienThoai: '',
        email: '',
        tieuChi: 'Năng lực kỹ thuật, thời gian, giá',
        ketQuaDanhGia: ago === null ? '' : 'Đạt',
        daPheDuyet: ago !== null,
        ngayPheDuyet,
        nguoiPheDuyet: ago === null ? '' : head,
        chuKyThang,
        ngayDanhGiaLai: '',
        ghiChu: '',
        tepNangLuc: [],
        ...made(ngayPheDuyet || now),
      }
      // Numbered by position, and finish names 1, 2, 3 and 6, so new suppliers go at the end.
      return [`${SUPPLIERS}/ncc-${at + 1}`, record]
    }),
  )
}

function chemicals(now: string): SampleRecords {
  // Every field of a chemical with a neutral or common value, so that the entries below need to
  // state only what sets them apart.
  const empty: Chemical = {
    loai: 'hoachat',
    ten: '',
    ma: '',
    maNSX: '',
    nhaSanXuat: 'Hóa chất Tân Thành (mẫu)',
    nhaCungCap: 'Công ty Hóa chất Tân Thành (mẫu)',
    soLo: '',
    nongDo: '',
    ngayNhan: addMonths(now, -4),
    hanNSX: '',
    ngayMo: '',
    thangSauMo: null,
    khongHan: false,
    canCuKhongHan: '',
    chuKyKiemThang: null,
    ngayKiemGanNhat: '',
    ngayPha: '',
    hanTuPha: '',
    nguoiPha: 'Mai Xuân Lộc',
    noiBaoQuan: 'Tủ hóa chất 1',
    dieuKienBaoQuan: '15–25 °C, tránh sáng',
    ghiChu: '',
    daHuy: false,
    ngayHuy: '',
    tepCoA: [],
  }
  // The dates cover different states. The sulfuric acid was opened 3 months ago with 12 allowed,
  // leaving 9; the boric acid was opened 7 months ago with 6 allowed, so that time ran out a month
  // ago although the maker's date is 9 months off. The 200 g weight has no expiry but was checked
  // 11 months ago on a 12-month cycle, so a check falls due in a month.
  const all: Partial<Chemical>[] = [
    {
      ten: 'Axit sunfuric',
      nongDo: '98 %',
      soLo: 'TT-2207',
      hanNSX: addMonths(now, 20),
      ngayMo: addMonths(now, -3),
      thangSauMo: 12,
    },
    { ten: 'Natri hydroxit', nongDo: 'PA', soLo: 'TT-1180', hanNSX: addDays(now, 18) },
    {
      ten: 'Axit boric',
      nongDo: 'PA',
      soLo: 'TT-0931',
      hanNSX: addMonths(now, 9),
      ngayNhan: addMonths(now, -8),
      ngayMo: addMonths(now, -7),
      thangSauMo: 6,
    },
    {
      ten: 'Dung dịch axit sunfuric chuẩn độ',
      loai: 'dungdich',
      nongDo: '0,01 N',
      ngayPha: addDays(now, -20),
      hanTuPha: addDays(now, 10),
    },
    {
      ten: 'Dung dịch natri hydroxit',
      loai: 'dungdich',
      nongDo: '60 %',
      ngayPha: addDays(now, -5),
      hanTuPha: addDays(now, 85),
    },
    {
      ten: 'Cao su chuẩn Mooney',
      loai: 'chatchuan',
      ma: 'CC-02',
      soLo: 'RM-60-14',
      nongDo: 'ML 60,2 ± 0,5',
      hanNSX: addMonths(now, 14),
      ngayKiemGanNhat: addMonths(now, -3),
    },
    {
      ten: 'Quả cân chuẩn 200 g',
      loai: 'chatchuan',
      ma: 'CC-05',
      khongHan: true,
      canCuKhongHan: 'Chuẩn vật lý, kiểm tra lại bằng hiệu chuẩn định kỳ',
      chuKyKiemThang: 12,
      ngayKiemGanNhat: addMonths(now, -11),
      dieuKienBaoQuan: 'Hộp kín, khô',
    },
    { ten: 'Túi PE ép mẫu', loai: 'vattu', dieuKienBaoQuan: '' },
    { ten: 'Axit clohydric', soLo: 'TT-0412', hanNSX: addMonths(now, -2), daHuy: true, ngayHuy: addMonths(now, -2) },
  ]
  // The spread order matters: the generated code replaces the empty one, and an entry's own code
  // replaces the generated one. The sixth entry therefore keeps CC-02, no HC-06 exists, and the
  // eighth becomes HC-08.
  return Object.fromEntries(
    all.map((one, at) => [
      `${CHEMICALS}/hoachat-${at + 1}`,
      { ...empty, ma: `HC-${String(at + 1).padStart(2, '0')}`, ...one, ...made(addMonths(now, -4)) },
    ]),
  )
}

/**
 * Read once at load and shared by risks, reviews and finish, so the years in their record paths
 * agree.
 */
const year = thisYear()

/**
 * One commitment of each kind: the staff member's has no end date, the contractor's runs 7 more
 * months and the outsider's ended a month ago. Only the first entry belongs to the department; the
 * position decides the organisation.
 */
const commitments = (): SampleRecords =>
  Object.fromEntries(
    [
      [testerName, 'nhansu', 'Chuyên viên', ''],
      ['Trần Hữu Tài (mẫu)', 'nhathau', 'Kỹ thuật viên hiệu chuẩn', addMonths(today(), 7)],
      ['Đỗ Quang Minh (mẫu)', 'benngoai', 'Chuyên gia đánh giá', addMonths(today(), -1)],
    ].map(([hoTen = '', doiTuong = '', chucDanh = '', hieuLucDen = ''], at) => {
      const one: Commitment = {
        doiTuong,
        userId: '',
        hoTen,
        chucDanh,
        toChuc: at ? 'Trung tâm Đo lường Miền Đông (mẫu)' : 'Phòng Quản lý chất lượng',
        ngayKy: addMonths(today(), -13),
        hieuLucDen,
        phamVi: 'Thông tin khách hàng, kết quả thử nghiệm',
        ghiChu: '',
        tepCamKet: [],
        ...made(addMonths(today(), -13)),
      }
      return [`${COMMITMENTS}/camket-${at + 1}`, one]
    }),
  )

/**
 * The position doubles as the state: 0 is last year's round, approved with 6 risks, and 1 is this
 * year's, still under way with 5 and without approval date or approver. The inner year hides the
 * module's constant.
 */
const risks = (): SampleRecords =>
  Object.fromEntries(
    [year - 1, year].map((year, at) => {
      const one: RiskRound = {
        nam: year,
        maDot: `RR-01/${year}`,
        ngayThucHien: `${year}-02-20`,
        phamVi: 'caihai',
        phamViChiTiet: '',
        nguoiThucHien: head,
        thanhPhan: 'Toàn phòng',
        soRuiRo: 6 - at,
        soCoHoi: 2,
        ketLuan: 'Các rủi ro ở mức chấp nhận được sau biện pháp xử lý.',
        ghiChu: '',
        trangThai: at ? 'dangthuchien' : 'daduyet',
        ngayPheDuyet: at ? '' : `${year}-03-02`,
        nguoiPheDuyet: at ? '' : 'Lê Minh Quản',
        tep: [],
        ...made(`${year}-02-20`),
      }
      // Keyed by year rather than position, because finish looks up last year's round that way.
      return [`${RISK_ROUNDS}/ruiro-${year}`, one]
    }),
  )

/** What a review found, by the letters of its inputs. */
const findings: Record<string, string> = {
  a: 'Thêm một khách hàng lốp xe; tiêu chuẩn SVR không thay đổi trong kỳ.',
  b: 'Đạt 5/6 mục tiêu; thời gian trả kết quả trung bình 1,8 ngày (mục tiêu 1,5).',
  c: 'Chính sách và thủ tục còn phù hợp.',
  e: 'Một điểm không phù hợp loại 2, hai khuyến nghị; đã lập phiếu khắc phục.',
  f: 'Các phiếu trong kỳ đều đúng hạn.',
  g: 'Đoàn giám sát ghi một khuyến nghị.',
  h: 'Số mẫu tăng khoảng 8 %, chủ yếu là latex.',
  i: 'Khách hàng hài lòng; kiểm nghiệm viên đề nghị thêm máy đo độ dẻo.',
  j: 'Một khiếu nại về chỉ số PRI, đã trả lời khách hàng.',
  l: 'Thiếu một máy đo độ dẻo dự phòng vào mùa cao điểm.',
  n: 'Các đợt thử nghiệm thành thạo đều đạt.',
}

function reviews(): SampleRecords {
  // A review of one year is held in January of the next: the one for 2024 meets on 2025-01-16.
  // Every input in REVIEW_INPUTS gets an entry, and a letter absent from findings is recorded as
  // having no problem.
  const review = (year: number, ...decisions: [text: string, group: string, state: string, due: string][]) => {
    const one: ManagementReview = {
      nam: year,
      ngayHop: `${year + 1}-01-16`,
      diaDiem: 'Phòng họp A',
      chuTri: 'Lê Minh Quản',
      thuKy: 'Mai Xuân Lộc',
      thanhPhan: [
        { hoTen: 'Lê Minh Quản', chucDanh: 'Chủ trì' },
        { hoTen: head, chucDanh: 'Trưởng phòng' },
        { hoTen: testerName, chucDanh: 'Kiểm nghiệm viên' },
      ],
      dauVao: Object.fromEntries(
        REVIEW_INPUTS.map(([letter]) => [letter, { daXet: true, ghi: findings[letter] ?? 'Không có vấn đề.' }]),
      ),
      quyetDinh: decisions.map(([noiDung, loai, trangThai, hanHoanThanh]) => {
        return { noiDung, loai, nguoiThucHien: head, hanHoanThanh, trangThai, ghiChu: '' }
      }),
      ketLuan: 'Hệ thống quản lý phù hợp và có hiệu lực.',
      tepBienBan: [],
      ...made(`${year + 1}-01-16`),
    }
    // Returned as an object with a single key so the caller can spread several reviews into one
    // set.
    return { [`${REVIEWS}/xemxet-${year}`]: one }
  }
  // The older review has its only decision done; the newer one keeps one decision open until the
  // end of this year.
  return {
    ...review(year - 2, ['Thay cân phân tích của phòng latex', 'nguonluc', 'xong', `${year - 1}-06-30`]),
    ...review(
      year - 1,
      ['Mua thêm một máy đo độ dẻo dự phòng', 'nguonluc', 'dang', `${year}-12-31`],
      ['Đào tạo lại phương pháp xác định chất bẩn', 'caitien', 'xong', `${year}-04-30`],
    ),
  }
}

function complaints(): SampleRecords {
  // The number takes its year from the date of receipt, not from today: on 2025-01-20 the
  // complaint was received on 2024-12-11 and is numbered KHN-2024-001.
  const received = addDays(today(), -40)
  // Stopped in the middle of the investigation: an investigator is named, but findings, cause,
  // measure and reply are still empty.
  const one: Complaint = {
    so: `KHN-${received.slice(0, 4)}-001`,
    ngayNhan: received,
    nguoiKhieuNai: 'Công ty Vỏ xe Hòa Phát Đạt (mẫu)',
    lienHe: '0900 000 000',
    kenh: 'email',
    noiDung: 'Chỉ số PRI của lô trên chứng chỉ cao hơn kết quả khách hàng thử lại 4 đơn vị.',
    hoSoLienQuan: '',
    nguoiThucHien: 'Mai Xuân Lộc',
    thuocTrachNhiem: true,
    lyDoKhongThuoc: '',
    nguoiDieuTra: testerName,
    ketQuaDieuTra: '',
    nguyenNhan: '',
    bienPhap: '',
    maHDKP: '',
    ngayThongBao: '',
    hinhThucThongBao: '',
    nguoiPheDuyet: '',
    trangThai: 'dieutra',
    tep: [],
    ...made(received),
  }
  const day = addDays(today(), -12)
  // Null in thuHoi, thongBaoKhachHang and canHDKP means not decided yet, which differs from the
  // plain false of daPhatHanh.
  const work: NonconformingWork = {
    so: `KPH-${day.slice(0, 4)}-001`,
    ngayPhatHien: day,
    nguoiPhatHien: 'Mai Xuân Lộc',
    congDoan: 'thietbi',
    moTa: 'Tủ sấy 02 lệch 3 °C trong ca sáng, 6 mẫu bay hơi đã sấy.',
    hoSoLienQuan: '',
    danhGiaMucDo: 'Ảnh hưởng tới kết quả bay hơi của 6 mẫu, chưa phát hành.',
    mucDo: 'nhe',
    hanhDongTucThoi: 'Ngừng tủ, thử lại 6 mẫu bằng tủ sấy 01.',
    nguyenNhan: '',
    bienPhap: '',
    daPhatHanh: false,
    thuHoi: null,
    thongBaoKhachHang: null,
    nguoiChoPhep: '',
    ngayChoPhep: '',
    canHDKP: null,
    maHDKP: '',
    trangThai: 'xuly',
    tep: [],
    ...made(day),
  }
  // Fields for the shared register are derived from the work itself by sharedWork. They are spread
  // after it in the record, so they win where names coincide.
  const shared = { domain: 'lab17025', labKind: 'nonconforming', standard: '17025', ...sharedWork(work) }
  return { [`${COMPLAINTS}/khieunai-1`]: one, [`${ISO_NCRS}/kph-1`]: { ...work, ...shared } }
}

const codes = {
  docCodes: { unitSuffix: '/QLCL', assuranceProc: 'TT-QLCL-08', mvProc: 'TT-QLCL-06', mvInstruction: 'HD-QLCL-06' },
}

/** Some records are whole: their papers are there, and what follows from them is done. Others still wait. */
async function finish(backend: Backend, records: SampleRecords) {
  const now = today()
  // Whatever follows the day in a row is a step to confirm; rows without any get only the paper.
  // Each path must exist in records, or reading its name in the loop fails.
  const whole: [path: string, field: string, folder: string, title: string, day: string, ...steps: string[]][] = [
    [`${SUPPLIERS}/ncc-1`, 'tepNangLuc', 'suppliers', 'Phạm vi công nhận', addMonths(now, -5), 'phieuhoi'],
    [`${SUPPLIERS}/ncc-2`, 'tepNangLuc', 'suppliers', 'Phạm vi công nhận', addMonths(now, -13), 'phieuhoi'],
    [`${SUPPLIERS}/ncc-3`, 'tepNangLuc', 'suppliers', 'Hồ sơ năng lực', addMonths(now, -8)],
    [`${SUPPLIERS}/ncc-6`, 'tepNangLuc', 'suppliers', 'Quyết định công nhận', addMonths(now, -6)],
    [`${CHEMICALS}/hoachat-1`, 'tepCoA', 'chemicals', 'Phiếu kiểm nghiệm', addMonths(now, -4)],
    [`${CHEMICALS}/hoachat-6`, 'tepCoA', 'chemicals', 'Giấy chứng nhận chất chuẩn', addMonths(now, -4)],
    [`${COMMITMENTS}/camket-1`, 'tepCamKet', 'confidentiality', 'Bản cam kết', addMonths(now, -13), 'phobien'],
    [
      `${RISK_ROUNDS}/ruiro-${year - 1}`,
      'tep',
      'riskRecords',
      'Bảng nhận diện rủi ro',
      `${year - 1}-02-20`,
      'chamdiem',
      'muccao',
      'chuongtrinh',
      'hieuluc',
    ],
    [
      `${REVIEWS}/xemxet-${year - 2}`,
      'tepBienBan',
      'mgmtReview',
      'Biên bản đã ký',
      `${year - 1}-01-20`,
      'guimr',
      'tgd',
    ],
  ]
  for (const [path, field, folder, title, day, ...steps] of whole) {
    const record = records[path] as { ten?: string; hoTen?: string; maDot?: string; nam?: number }
    // Names the record on its paper. Reviews have no name or round code, so they fall through to
    // the year, as in Kỳ 2023.
    const of = record.ten ?? record.hoTen ?? record.maDot ?? `Kỳ ${record.nam}`
    // The second segment of the path serves as the record's folder, which is its id as long as
    // collection names hold no slash.
    const paper = await attachPaper(backend, `qlcl/${folder}/${path.split('/')[1]}`, day, [title, of, showDay(day)])
    // Changes the record in place, so the set returned below already has the paper. Without steps,
    // buocTiep is left out altogether.
    Object.assign(record, { [field]: [paper], ...(steps.length && { buocTiep: confirmedSteps(day, ...steps) }) })
  }
  return records
}

export const sample = (backend: Backend) =>
  finish(backend, {
    [COMPANY_PROFILE]: codes,
    ...commitments(),
    ...complaints(),
    ...risks(),
    ...reviews(),
    ...suppliers(today()),
    ...chemicals(today()),
  })
