// Personnel files of the sample workers and of the offices, who may see them, and what latex pays. All personal data are made up.
import { COL, type HrAccess } from '#records/garden'
import { COL_HR, type HrUnit, PII_DOC, PII_SUB, type PersonnelFile, type PrivatePart } from '#records/personnel-files'
import { ALL_TEAMS, FUND_PRICES, type FundPrices, UNIT_PRICES, type UnitPrices } from '#records/pay-prices'
import type { Weighing } from '#records/weighings'
import type { Worker } from '#records/workers'
import { personnelFileId } from '#sanluong/workforce/core/worker-codes'
import { addDays, today } from '#utils/dates'
import { makeGardens, smallCompany, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'

/** People of departments that are no unit of the garden's catalog. */
const offices: [department: string, section: string, names: string[]][] = [
  ['Phòng Tổ chức hành chính', 'Bộ phận Tiền lương', ['Đỗ Thị Văn', 'Hà Minh Tuệ', 'Phan Thị Lụa']],
  ['Phòng Tổ chức hành chính', 'Tổ Bảo vệ', ['Rơ Châm Thế', 'Lương Văn Tĩnh', 'Siu Hải']],
  ['Phòng Kỹ thuật', 'Bộ phận Nông nghiệp', ['Đinh Văn Khải', 'Ngô Thị Bảo Trâm']],
  ['Phòng Kỹ thuật', '', ['Huỳnh Minh Đăng']],
  ['Trạm Y tế', '', ['Bác sĩ Mai Thị Hòa', 'Y tá Rah Lan Nhi']],
]

/**
 * Makes a number of fixed length from a row: digits(100, 2, 3) is 100 + 15,838 = 15,938, cut to
 * '938'. As 7,919 shares no factor with 10, three digits repeat only after 1,000 rows.
 */
const digits = (start: number, row: number, length: number) =>
  String(start + row * 7_919)
    .padStart(length, '0')
    .slice(-length)

/**
 * Gathers garden workers and office staff in one list and gives both the same kind of personnel
 * file, with the private part beside it. Then come the rinsing accounts with their weighings, the
 * prices, and the catalog of departments and sections. `small` picks the smaller company and
 * shortens the rinsing history.
 */
export function sample(_backend: unknown, small: boolean): SampleRecords {
  const day = today()
  const updatedAt = `${addDays(day, -200)}T02:00:00.000Z`
  const { units, points, workers } = makeGardens(small ? smallCompany : wholeCompany, day)
  const unitName = new Map(units.map(({ idphongban, ten_doi }) => [idphongban, ten_doi]))
  const pointName = new Map(points.map(({ idbophan, ten_to }) => [idbophan, ten_to]))
  // The grant gives `vanphong` the scope '*' and the private data as well.
  const records: SampleRecords = {
    [`${COL.rights}/hr_access`]: {
      grants: { vanphong: { scope: '*', pii: true, by: 'admin', at: updatedAt } },
      updatedAt,
    } satisfies HrAccess,
  }

  // Files carry the names of unit and point beside their ids, so the ids are looked up here; an id
  // without a match gives an empty name.
  const people: [Worker, department: string, section: string][] = workers.map((worker) => [
    worker,
    unitName.get(worker.idphongban!) ?? '',
    pointName.get(worker.idbophan!) ?? '',
  ])
  // Runs on across the offices, so codes stay distinct: NS00001 to NS00011 for the eleven names.
  // It also spreads the starting dates; in 2026 the first began in 2024 and the last in 2014.
  let count = 0
  for (const [department, section, names] of offices)
    for (const ten_nhanvien of names) {
      const idnhanvien = `NS${String(++count).padStart(5, '0')}`
      const worker: Worker = {
        idnhanvien,
        ten_nhanvien,
        idphongban: '',
        idbophan: '',
        loai_cn: 'ns',
        ngay_vao_lam: `${Number(day.slice(0, 4)) - 1 - count}-06-01`,
        updatedAt,
        source: 'import-nhansu',
      }
      // Office staff are stored as workers here, while for the garden's workers this function
      // writes only the files. Their unit ids stay empty, so department and section travel along
      // as names.
      records[`${COL.workers}/${idnhanvien}`] = worker
      people.push([worker, department, section])
    }

  // The row seeds the made-up numbers, so the order of the list decides them: row 0 gets the
  // telephone 0900 100 500, row 1 gets 0900 019 419.
  for (const [row, [worker, phongBan, boPhan]] of people.entries()) {
    const maNV = worker.idnhanvien
    const path = `${COL_HR.nhansu}/${personnelFileId(maNV)}`
    records[path] = {
      maNV,
      hoTen: worker.ten_nhanvien,
      phongBan,
      boPhan,
      idphongban: worker.idphongban,
      idbophan: worker.idbophan,
      chucVu: worker.chuc_vu ?? 'Nhân viên',
      gioiTinh: worker.gioi_tinh ?? '',
      ngaySinh: worker.ngay_sinh ?? '',
      ngayChinhThuc: worker.ngay_vao_lam ?? '',
      ngayNghi: worker.ngay_nghi_viec ?? '',
      dienThoai: `0900 ${digits(100, row, 3)} ${digits(500, row, 3)}`,
      source: 'import',
      updatedAt,
    } satisfies PersonnelFile & Record<string, unknown>
    // Identity, bank and insurance numbers go into a document below the file, not into the file
    // itself, which keeps them apart from the general data.
    records[`${path}/${PII_SUB}/${PII_DOC}`] = {
      maNV,
      cccd: `000${digits(100_000_000, row, 9)}`,
      soTaiKhoan: `0000${digits(1_000_000, row, 8)}`,
      nganHang: 'Ngân hàng Mẫu',
      soBHXH: `00${digits(10_000_000, row, 8)}`,
    } satisfies PrivatePart
  }

  // Each team rinses its buckets at one point, under an account of the group.
  const first = units.flatMap((unit) => points.find(({ idphongban }) => idphongban === unit.idphongban) ?? [])
  // A unit without a point has dropped out of `first`, so it gets no account and leaves no gap in
  // the DD codes.
  for (const [row, { idbophan, idphongban, ten_to = '' }] of first.entries()) {
    const idnhanvien = `DD${String(row + 1).padStart(5, '0')}`
    const ten_nhanvien = `Đại diện ${ten_to}`
    const place = { idphongban, idbophan }
    records[`${COL.workers}/${idnhanvien}`] = {
      idnhanvien,
      ten_nhanvien,
      ...place,
      loai_cn: 'daidien',
      la_daidien: true,
      updatedAt,
      source: 'them-tay',
    } satisfies Worker
    // Counts back from two days ago in steps of four: 15 weighings up to 58 days back, or a single
    // one for the small company.
    for (let back = 2; back < (small ? 6 : 60); back += 4) {
      const date = addDays(day, -back)
      const at = `${date}T05:00:00.000Z`
      // Varies without dice: row 1 two days back gives 14 + 7 = 21 of latex at a TSC of 17 + 2 =
      // 19. The amounts stay within 14 to 22 and 17 to 19.
      const rinsed = { nuoc: 14 + ((row * 5 + back) % 9), nuoc_tsc: 17 + (back % 3), nguon: 'trangthung' }
      const stamps = { createdAt: at, updatedAt: at }
      const weighing: Weighing = { ngay: date, ...place, idnhanvien, ten_nvns: ten_nhanvien, ...rinsed, ...stamps }
      records[`${COL.weighings}/${date}-${idnhanvien}`] = weighing
    }
  }
  const prices = { nuoc: 11_500, chen: 9_800, dong: 9_200, day: 7_500 }
  records[`${COL.config}/${UNIT_PRICES}`] = { ...prices, updatedAt, updatedBy: 'admin' } satisfies UnitPrices
  records[`${COL.config}/${FUND_PRICES}`] = {
    dongia: { muvet: { [ALL_TEAMS]: { nuoc: 9_000, chen: 8_000, dong: 8_000, day: 6_500 } } },
    updatedAt,
  } satisfies FundPrices

  // The offices name some departments twice. The set keeps the first mention of each, which gives
  // three, in the order of the list.
  const departments = [...new Set(offices.map(([department]) => department))]
  const unit = (ten: string, place: number, letters: string) => ({
    ma: `${letters}${String(place + 1).padStart(2, '0')}`,
    ten,
    stt: String(place + 1),
    updatedAt,
  })
  for (const [place, name] of departments.entries()) {
    const department: HrUnit = { ...unit(name, place, 'PB'), donViTrucThuoc: 'Văn phòng công ty' }
    records[`${COL_HR.phongban}/${department.ma}`] = department
  }
  // Filtered before it is numbered, so offices without a section leave no gap and the codes run
  // from BP01 to BP03. A section points to its department by name, not by code.
  for (const [place, [phongBan, name]] of offices.filter(([, section]) => section).entries()) {
    const section: HrUnit = { ...unit(name, place, 'BP'), phongBan }
    records[`${COL_HR.bophan}/${section.ma}`] = section
  }
  return records
}
