// The AI's reading of a signed copy: what it is told about the package, and its answer in the form that is stored.
import { CONTRACTOR_LABELS } from '#hosomuasam/constants'
import type { Contractor, ProcurementPackage, PlanCell, SignedReading } from '#records/procurement'
import { isDay } from '#utils/dates'
import { oneLine } from '#utils/text'
import { duLieuVanBan } from './document-data'
import type { PackageDocument } from './document-sets'
import { dinhDangSo, asNumber } from './numbers'

/**
 * Only the goods in the prompt are cut to this number; the answer may bring more lines, and
 * `chuanHoaDaKy` keeps each that has a name.
 */
const MAX_LINES = 40
const APP_TEXT = 60_000

/** `appText`: the words of the document as the app prints it now, to compare the wording. */
export function thongTinDaKy(pack: ProcurementPackage, paper: PackageDocument, appText = ''): string {
  const { ncc_ten_thuong, ncc_ten, dt_tc, hd_gia } = duLieuVanBan(pack)
  const goods = (pack.items ?? [])
    .slice(0, MAX_LINES)
    .map(({ ten, sl, dvt }, at) => `${at + 1}. ${ten} — ${dinhDangSo(sl)} ${dvt}`)
  // `khopLoaiVb` in signed-status.ts grants a similar latitude in code, should the AI still answer
  // false for such a paper.
  const kind =
    paper.dayCode === 'dn'
      ? '\nLƯU Ý LOẠI: ở hồ sơ cũ các phòng chưa thống nhất tên — TỜ TRÌNH / PHIẾU ĐỀ XUẤT / GIẤY ĐỀ NGHỊ xin chủ trương thực hiện đều là ĐÚNG loại này (khop_loai = true; "loai" vẫn chép đúng chữ in trên bản ký).'
      : ''
  return [
    `Văn bản người dùng tải lên: "${paper.name}" (mã ${paper.number}) của gói thầu "${pack.ten_goi}".${kind}`,
    `Dữ liệu app (CHỈ để nhận diện — không chép sang kết quả): nhà thầu ${ncc_ten_thuong || ncc_ten || '(chưa chọn)'}; giá dự toán ${dt_tc} đ; giá hợp đồng ${hd_gia} đ.`,
    'Danh mục hàng:',
    ...(goods.length ? goods : ['(chưa có)']),
    'Đọc bản đã ký đính kèm.',
    ...(appText
      ? [
          '',
          '===== BẢN APP XUẤT (Word app đang sinh cho văn bản này — CHỈ để so câu chữ ra "sua_doi"; mọi trường khác vẫn chép từ bản ký) =====',
          appText.slice(0, APP_TEXT),
          '===== HẾT BẢN APP XUẤT =====',
        ]
      : []),
  ].join('\n')
}

type Answer = Record<string, unknown>
const isRecord = (value: unknown): value is Answer => !!value && typeof value === 'object' && !Array.isArray(value)
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const recordsOf = (value: unknown) => listOf(value).filter(isRecord)
/**
 * The AI may give a number where text is asked, such as 15 for `so`: it becomes '15'. Objects,
 * booleans and null become ''.
 */
const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '')
const line = (value: unknown) => oneLine(text(value))
/**
 * Null means not stated. A 0 is something else: as text it is '0', which is truthy, so it goes on
 * to `asNumber`.
 */
const number = (value: unknown) => (text(value) ? asNumber(value) : null)
const day = (value: unknown) => (isDay(text(value)) ? text(value) : null)
const texts = (value: unknown) => listOf(value).map(text).filter(Boolean)
/**
 * A pair without its old text is dropped; one without its new text stays, with '' for `moi`.
 */
const pairs = (value: unknown) =>
  recordsOf(value).flatMap(({ cu, moi }) => (text(cu) ? [{ cu: text(cu), moi: text(moi) }] : []))

export const CONTRACTOR_FIELDS = ['ten', ...Object.keys(CONTRACTOR_LABELS)] as (keyof Contractor)[]
export const PLAN_FIELDS: PlanCell[] = ['ht', 'pt', 'tg_tc', 'bat_dau', 'loai_hd', 'tg_goi', 'tuy_chon']

/**
 * An object with nothing but blanks counts as no contractor, hence null rather than a record of
 * empty strings. Once one field is filled, the others are kept as ''.
 */
function contractor(value: unknown): SignedReading['ncc'] {
  if (!isRecord(value)) return null
  const read = Object.fromEntries(CONTRACTOR_FIELDS.map((key) => [key, line(value[key])]))
  return Object.values(read).some(Boolean) ? read : null
}

/** Takes an answer of any shape; of an empty one it gives the defaults. */
export function chuanHoaDaKy(answer: unknown): SignedReading {
  const a: Answer = isRecord(answer) ? answer : {}
  // Without a plan table `khlcnt` is null. Within one, a cell that is missing or null stays null,
  // while a blank one becomes ''.
  const plan = a.khlcnt
  return {
    khop_loai: a.khop_loai !== false,
    loai: line(a.loai),
    so: line(a.so),
    ngay: day(a.ngay),
    co_chu_ky: a.co_chu_ky !== false,
    co_dau: a.co_dau !== false,
    nguoi_ky: recordsOf(a.nguoi_ky)
      .map(({ chuc_danh, ten }) => ({ chuc_danh: line(chuc_danh), ten: line(ten) }))
      .filter(({ ten }) => ten),
    tong_tien: number(a.tong_tien),
    items: recordsOf(a.items)
      .map((row) => ({
        ten: line(row.ten),
        dvt: line(row.dvt),
        sl: asNumber(row.sl),
        dg: number(row.don_gia),
        tt: number(row.thanh_tien),
      }))
      .filter(({ ten }) => ten),
    ncc: contractor(a.ncc),
    tg: number(a.tg_thuc_hien_ngay),
    bh: number(a.bh_thang),
    khlcnt: isRecord(plan)
      ? (Object.fromEntries(PLAN_FIELDS.map((key) => [key, plan[key] == null ? null : line(plan[key])])) as Record<
          PlanCell,
          string | null
        >)
      : null,
    han: day(a.han_nhan),
    han_gio: text(a.han_gio),
    sua_tay: texts(a.sua_tay),
    ...(Array.isArray(a.sua_doi) && { sua_doi: pairs(a.sua_doi) }),
    ...(Array.isArray(a.sua_doi_xem) && { sua_doi_xem: pairs(a.sua_doi_xem) }),
    ...(a.thieu_trang === true && { thieu_trang: true }),
    o_ky_trong: texts(a.o_ky_trong),
    ghi_chu: text(a.ghi_chu),
  }
}
