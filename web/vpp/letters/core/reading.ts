// What the AI is asked about a signed letter, and how its answer is read.
import type { SupplyOrder } from '#records/supplies'
import { dayOf, isDay } from '#utils/dates'
import { oneLine } from '#utils/text'

/**
 * The keys named here must match the ones chuanHoaKetQuaAI reads. A key renamed on one side only
 * raises no error: the field simply comes out empty or at its default.
 */
export const LETTER_PROMPT = `Bạn đọc một GIẤY ĐỀ NGHỊ của một đơn vị trong công ty, xin cấp hoặc mua văn phòng phẩm. Bản gửi kèm có thể là bản ký số từ hệ thống eOffice, bản quét có chữ ký tay, hoặc tệp PDF bị lỗi phông chữ.

Trả về ĐÚNG MỘT đối tượng JSON với đúng các trường sau, không giải thích gì thêm:
{
  "ma_dk": "mã đăng ký dạng VPP-yymm-XXXX nếu giấy có in (thường ở cuối trang); không có thì để trống",
  "don_vi": "đơn vị đề nghị: dòng dưới tên công ty ở góc trên bên trái, hoặc đơn vị nêu trong nội dung; không bao giờ là nơi nhận",
  "so_van_ban": "số văn bản như in trên giấy; không có thì để trống",
  "ngay_van_ban": "dd/mm/yyyy",
  "trich_yeu": "dòng trích yếu, bắt đầu bằng V/v",
  "ky_han": "kỳ đề nghị như giấy ghi (6 tháng, quý…)",
  "loai_de_nghi": "mua_vpp (văn phòng phẩm) | photo_in_an (photo, in ấn) | khac",
  "co_duyet_lanh_dao": true nếu có chữ ký tay hoặc ký số của Tổng Giám đốc, hoặc của Phó Tổng Giám đốc ký thay; nếu không thì false,
  "nguoi_lap": "họ tên ở ô người lập / người đề nghị, nếu giấy có ô đó; không lấy người ký của phòng Lao động tiền lương, trưởng đơn vị hay lãnh đạo; không có thì để trống",
  "nguoi_ky": [{ "chuc_danh": "chức danh", "ho_ten": "họ tên", "co_chu_ky": true }],
  "mat_hang": [{ "stt": "1", "ten_hang": "tên hàng nguyên văn", "dvt": "đơn vị tính nguyên văn", "so_luong": 5, "ghi_chu": "ghi chú của dòng" }],
  "ghi_chu_ai": "những chỗ đọc chưa chắc; không có thì để trống"
}

Quy tắc:
- Tên hàng và đơn vị tính chép nguyên văn; chỉ sửa lỗi quét rõ ràng trong một từ. Giấy của công ty ghi "gram" cho một ram giấy: giữ nguyên "gram".
- so_luong là SỐ, không phải chữ. Dấu chấm giữa các nhóm ba chữ số là phân cách hàng nghìn, không phải dấu thập phân. Bảng có nhiều cột số lượng thì lấy cột của kỳ đang đề nghị và nói rõ trong ghi_chu_ai.
- Ghi chú thuộc về dòng hàng nằm cùng hàng với nó.
- Đề nghị photo, in ấn viết thành câu, không có bảng, vẫn là một dòng hàng: nội dung cần photo hay in, đơn vị tính, số lượng.
- Không được bịa. Chỗ nào không đọc được thì ghi vào ghi_chu_ai.`

/** Everything else that the AI learns of a letter stands in its file. */
export const READ_LETTER = 'Đọc văn bản đính kèm, trả về JSON đúng mẫu.'

/**
 * The cleaned answer, as chuanHoaKetQuaAI builds it. Every field is present: a text that was not
 * found is '', a missing list is [].
 */
export interface Reading {
  ma_dk: string
  don_vi: string
  so_van_ban: string
  /** dd/mm/yyyy, as read. */
  ngay_van_ban: string
  trich_yeu: string
  ky_han: string
  nguoi_lap: string
  ghi_chu_ai: string
  loai_de_nghi: 'mua_vpp' | 'photo_in_an' | 'khac'
  co_duyet_lanh_dao: boolean
  nguoi_ky: { chuc_danh: string; ho_ten: string; co_chu_ky: boolean }[]
  /**
   * These keys differ from the prompt's: ten_hang becomes ten, so_luong becomes sl, ghi_chu
   * becomes ghiChu. keptOf passes the list on in this form.
   */
  mat_hang: { ten: string; dvt: string; sl: number; ghiChu: string }[]
}

const AGAIN = 'bấm "Đọc lại"'

/** The object in the answer's text, whatever was written around it. */
export function jsonInText({ text, finishReason }: { text: string; finishReason?: string }): unknown {
  // This check has to come first. A truncated answer may still hold the closing brace of some
  // inner line, and would then fail in JSON.parse with a message that hides the real cause.
  if (finishReason === 'MAX_TOKENS') throw new Error(`AI trả lời bị cắt giữa chừng — ${AGAIN}`)
  // First opening to last closing brace, so a sentence or code fence around the object does no
  // harm.
  const [from, to] = [text.indexOf('{'), text.lastIndexOf('}')]
  // A missing closing brace gives to = -1, which the second test catches.
  if (from < 0 || to < from) throw new Error(`AI không trả về dữ liệu đúng dạng — ${AGAIN}`)
  return JSON.parse(text.slice(from, to + 1))
}

/** The first registration code in a text, whose lines and hyphens are the letter's. */
const codeIn = (text: unknown) =>
  /VPP ?\p{Pd} ?\d{4} ?\p{Pd} ?[A-Z0-9]{4}(?![A-Z0-9])/iu
    .exec(oneLine(text))?.[0]
    .replace(/ ?\p{Pd} ?/gu, '-')
    .toUpperCase() ?? ''

/** "2.330" is 2330, "1,5" is 1.5; what is no number is 0. */
export function soLuong(value: unknown) {
  // The rule about thousands applies to strings only; a number is taken as it came.
  if (typeof value === 'number') return value
  const text = String(value ?? '').replace(/\s/g, '')
  // Dots are dropped only when each is followed by exactly three digits: "1.234.567" is 1234567,
  // while "12.5" does not fit and stays 12.5. "5 ram" gives NaN, which becomes 0.
  return Number(/^\d{1,3}(\.\d{3})+$/.test(text) ? text.replaceAll('.', '') : text.replace(',', '.')) || 0
}

/**
 * typeof null is 'object' too, so null and nested values become '' instead of the words "null" or
 * "[object Object]".
 */
const text = (value: unknown) => (typeof value === 'object' ? '' : oneLine(value))
/**
 * Anything but an array counts as an empty list, and entries that are no objects are dropped, so
 * the callers can read fields of each entry without checking.
 */
const list = (value: unknown) =>
  (Array.isArray(value) ? value : []).filter((one): one is Record<string, unknown> => !!one && typeof one === 'object')

/**
 * Takes whatever JSON.parse gave. A bare string, an array or null is treated like {}, which yields
 * a Reading of empty texts and lists.
 */
export function chuanHoaKetQuaAI(answer: unknown): Reading {
  const read = answer && typeof answer === 'object' && !Array.isArray(answer) ? (answer as Record<string, unknown>) : {}
  const kind = read.loai_de_nghi
  // If ma_dk holds no code, the whole answer is searched; stringify writes line breaks as a
  // backslash and n, which are turned back so that a code broken over two lines is still found.
  // The defaults differ on purpose of the field: leadership approval needs an explicit true, while
  // a listed signer counts as signed unless told false. An unknown kind becomes mua_vpp, and goods
  // lines without a name are left out.
  return {
    ma_dk: codeIn(read.ma_dk) || codeIn(JSON.stringify(read).replaceAll('\\n', '\n')),
    don_vi: text(read.don_vi),
    so_van_ban: text(read.so_van_ban),
    ngay_van_ban: text(read.ngay_van_ban),
    trich_yeu: text(read.trich_yeu),
    ky_han: text(read.ky_han),
    nguoi_lap: text(read.nguoi_lap),
    ghi_chu_ai: text(read.ghi_chu_ai),
    loai_de_nghi: kind === 'photo_in_an' || kind === 'khac' ? kind : 'mua_vpp',
    co_duyet_lanh_dao: read.co_duyet_lanh_dao === true,
    nguoi_ky: list(read.nguoi_ky).map((one) => ({
      chuc_danh: text(one.chuc_danh),
      ho_ten: text(one.ho_ten),
      co_chu_ky: one.co_chu_ky !== false,
    })),
    mat_hang: list(read.mat_hang)
      .map((one) => ({
        ten: text(one.ten_hang ?? one.ten),
        dvt: text(one.dvt),
        sl: soLuong(one.so_luong ?? one.sl),
        ghiChu: text(one.ghi_chu),
      }))
      .filter(({ ten }) => ten),
  }
}

/** What the order keeps of its letter. */
export const keptOf = (reading: Reading) => ({
  so: reading.so_van_ban,
  ngay: reading.ngay_van_ban,
  trichYeu: reading.trich_yeu,
  kyHan: reading.ky_han,
  nguoiLap: reading.nguoi_lap,
  nguoiKy: reading.nguoi_ky,
  donVi: reading.don_vi,
  matHang: reading.mat_hang,
})

/** "5/3/2026" as a day; '' when it is none. */
export function docNgayVN(written: string) {
  // The pattern is not anchored, so a date inside a longer text is found as well. "5/3/2026" gives
  // 5, 3 and 2026 and then 2026-03-05; without a match the parts stay empty and make "-00-00",
  // which is no day.
  const [, day = '', month = '', year = ''] = /(\d{1,2})\s*[/.-]\s*(\d{1,2})\s*[/.-]\s*(\d{4})/.exec(written) ?? []
  const found = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`
  // The year stands first in the result, and yearOfLetter relies on that when it cuts off four
  // characters.
  return isDay(found) ? found : ''
}

/** Numbers of letters begin again each year: that of the letter which an order holds. */
export const yearOfLetter = ({ vanBanKy, createdAt }: Pick<SupplyOrder, 'vanBanKy' | 'createdAt'>) =>
  (docNgayVN(String(vanBanKy?.ngay ?? '')) || dayOf(createdAt)).slice(0, 4)
