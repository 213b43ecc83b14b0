// Personnel records of the laboratory: its head, a tester of long standing, and a new colleague under supervision.
import {
  type AccuracyRow,
  type Assessment,
  LAB_ASSESSMENTS,
  LAB_PROFILES,
  LAB_TRAININGS,
  type LabProfile,
  type LabSalary,
  type Training,
} from '#records/laboratory-people'
import { ASSESSED_SKILLS } from '#chatluong/people/core/competence'
import { addDays, addMonths, today } from '#utils/dates'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Makes profiles, training courses and one signed assessment for the same few people, linked by
 * userId. Each builder returns records keyed by their path, and sample merges the three sets.
 * Dates of the long-serving staff are partly fixed, while those of the newcomer are counted from
 * today, so the supervision stays recent. The stamps are taken once, when the module loads, and
 * are shared by all these records.
 */
const stamps = { createdAt: new Date(), updatedAt: new Date() }

function profiles(now: string): SampleRecords {
  const year = +now.slice(0, 4)
  // Accuracy check taken the given number of months ago. It passes by default; a failed one is
  // made by overriding dat on the result, as for nv0018.
  const passed = (months: number, chiTieu: string, maMau: string): AccuracyRow => ({
    ngay: addMonths(now, -months),
    chiTieu,
    maMau,
    ketQua: 'R=0,0021',
    nguoiKiemTra: 'Cao Thị Hiền',
    dat: true,
  })
  // Defaults are spread first in each person, so whatever the person states afterwards wins. An
  // empty supervisedUntil leaves the newcomer's supervision without an end date.
  const usual = {
    gioiTinh: 'Nữ',
    queQuan: 'Tây Ninh',
    trinhDoVanHoa: '12/12',
    khenThuongKyLuat: [],
    supervisedFrom: '',
    supervisedUntil: '',
    accuracyTestRecords: [],
  }
  // Salary steps sit in the same objects as the profile, hence the joined type. The newcomer
  // joined 345 days ago, which must stay earlier than the course of ten months ago and the check
  // of two months ago.
  const all: (LabProfile & LabSalary)[] = [
    {
      ...usual,
      userId: 'nv0017',
      employeeCode: 'NV0017',
      hoTen: 'Cao Thị Hiền',
      namSinh: '1980',
      trinhDoChuyenMon: {
        bang: 'Kỹ sư',
        chuyenNganh: 'Công nghệ hóa học',
        truong: 'Đại học Bách khoa',
        namTotNghiep: '2003',
      },
      ngayVaoCongTy: '2004-03-01',
      ngayVaoQLCL: '2004-03-01',
      chucDanhHienTai: 'truongPhong',
      status: 'active',
      quaTrinhCongTac: [
        { tuNgay: '2004-03-01', denNgay: '2015-06-30', donVi: 'Phòng QLCL', chucVu: 'Kiểm nghiệm viên' },
        { tuNgay: '2015-07-01', denNgay: '', donVi: 'Phòng QLCL', chucVu: 'Trưởng phòng' },
      ],
      quaTrinhDaoTao: [
        {
          tuNgay: '2018-05-07',
          denNgay: '2018-05-11',
          coSo: 'Trung tâm Kỹ thuật 3 (mẫu)',
          noiDung: 'Nhận thức và đánh giá nội bộ ISO/IEC 17025:2017',
          ketQua: 'Đạt',
        },
      ],
      khenThuongKyLuat: [{ nam: year - 1, loai: 'KT', xepLoai: 'Lao động tiên tiến', noiDung: 'QĐ 112/QĐ-DV' }],
      heSoLuong: [{ tuNgay: `${year - 2}-01-01`, heSo: 4.98, bacLuong: '6/8', quyetDinh: 'QĐ 08/QĐ-DV' }],
    },
    {
      ...usual,
      userId: 'kiemnghiem',
      employeeCode: 'NV0005',
      hoTen: 'Võ Thị Nghiệm',
      namSinh: '1990',
      trinhDoChuyenMon: {
        bang: 'Cao đẳng',
        chuyenNganh: 'Hóa phân tích',
        truong: 'Cao đẳng Cao su',
        namTotNghiep: '2012',
      },
      ngayVaoCongTy: '2013-02-01',
      ngayVaoQLCL: '2013-02-01',
      chucDanhHienTai: 'knvSVR',
      status: 'active',
      quaTrinhCongTac: [{ tuNgay: '2013-02-01', denNgay: '', donVi: 'Phòng QLCL', chucVu: 'Thử nghiệm cao su SVR' }],
      quaTrinhDaoTao: [],
      heSoLuong: [{ tuNgay: `${year - 1}-01-01`, heSo: 3.27, bacLuong: '4/10', quyetDinh: 'QĐ 15/QĐ-DV' }],
      accuracyTestRecords: [passed(5, 'TRO', 'SVR 3L/118')],
    },
    {
      ...usual,
      userId: 'nv0018',
      employeeCode: 'NV0018',
      hoTen: 'Mai Xuân Lộc',
      namSinh: '2001',
      gioiTinh: 'Nam',
      trinhDoChuyenMon: {
        bang: 'Cao đẳng',
        chuyenNganh: 'Công nghệ cao su',
        truong: 'Cao đẳng Cao su',
        namTotNghiep: '2023',
      },
      ngayVaoCongTy: addDays(now, -345),
      ngayVaoQLCL: addDays(now, -345),
      chucDanhHienTai: 'knvLatex',
      status: 'active',
      quaTrinhCongTac: [],
      quaTrinhDaoTao: [],
      heSoLuong: [],
      supervisedFrom: addDays(now, -345),
      accuracyTestRecords: [{ ...passed(2, 'VFA', 'LTX-058'), dat: false }],
    },
  ]
  // The userId forms the key, so a repeated one would silently replace the earlier person.
  return Object.fromEntries(all.map((one) => [`${LAB_PROFILES}/${one.userId}`, { ...one, ...stamps }]))
}

function trainings(now: string): SampleRecords {
  // The passed flag sets type, result and evaluation together, so a planned course never carries a
  // result. A course covers three days, counting both ends, and is evaluated 30 days after it
  // starts; a passed one should therefore begin at least 30 days back.
  const course = (userId: string, at: string, noiDung: string, passed: boolean): Training => ({
    userId,
    type: passed ? 'completed' : 'planned',
    tuNgay: at,
    denNgay: addDays(at, 2),
    coSoDaoTao: 'Phòng QLCL',
    noiDung,
    hinhThuc: 'internal',
    ketQua: passed ? 'Đạt' : '',
    danhGiaHieuQua: passed ? { nguoiDanhGia: 'Cao Thị Hiền', ngay: addDays(at, 30), ketLuan: 'Đạt', ghiChu: '' } : null,
  })
  const all = [
    course('kiemnghiem', addMonths(now, -9), 'ISO/IEC 17025:2017 cho kiểm nghiệm viên', true),
    course('nv0018', addMonths(now, -10), 'Phương pháp thử VFA, MST, KOH của latex', true),
    course('nv0018', addMonths(now, 1), 'Độ không đảm bảo đo', false),
  ]
  // Ids follow the position in the list, so a new course belongs at the end.
  return Object.fromEntries(all.map((one, at) => [`${LAB_TRAININGS}/dt-${at + 1}`, { ...one, ...stamps }]))
}

/**
 * In 2025 this gives the assessment for 2024, dated 15 December and signed three days later by the
 * head, whose userId and name must match the profile above.
 */
function assessments(now: string): SampleRecords {
  const last = +now.slice(0, 4) - 1
  const signed: Assessment = {
    userId: 'kiemnghiem',
    nam: last,
    ngayDanhGia: `${last}-12-15`,
    noiDung: Object.fromEntries(ASSESSED_SKILLS.map(([key]) => [key, { dat: true, giaiThich: '' }])),
    giaiThichKhongDat: '',
    ketLuan: 'Đủ năng lực thực hiện các phép thử được phân công.',
    deXuat: 'Đào tạo thêm về độ nhớt Mooney.',
    status: 'signed',
    kyTPQLCL: { userId: 'nv0017', ten: 'Cao Thị Hiền', ngayKy: `${last}-12-18` },
  }
  return { [`${LAB_ASSESSMENTS}/${signed.userId}_${last}`]: { ...signed, ...stamps } }
}

/**
 * Today is read once and handed on, so the three sets agree even when the run crosses midnight.
 */
export function sample(): SampleRecords {
  const now = today()
  return { ...profiles(now), ...trainings(now), ...assessments(now) }
}
