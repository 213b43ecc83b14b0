// Reference standards: what is known of them, and whether they may still be used.
import { CHEMICALS, type Chemical } from '#records/laboratory-registers'
import { expiryOf } from '#chatluong/laboratory-expiry'
import { INTERVALS_SOURCE } from '#chatluong/equipment/core/control-intervals'
import { congThang } from '#chatluong/frame/core/month-rule'
import { complete, done, missing, type Step } from '#chatluong/next-steps/core/next-steps-rules'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'
import { unaccented } from '#utils/text'

/**
 * Describes what is to be done for a reference standard: identify it, state how long it is valid,
 * check it at intervals, store it properly and stop using it in time. `chuKyKiem` settles the
 * interval and its basis, and `hanThat` the use-by day; the steps turn these into done or missing
 * with a text for the user. `CHUNG` holds the steps that apply to a disposed standard as well,
 * `DANG_DUNG` those for one in use. Importing the module registers them.
 */
const THU_TUC = 'TT-QLCL-07/07'
const KNV = 'NVBT / KNV'
const HALF_YEAR = 6

/** What does not expire is only checked again. */
export const hanThat = (row: Chemical) => (row.khongHan ? undefined : expiryOf(row))

/** Months between two checks: as declared, up to the longest that is allowed. */
export function chuKyKiem({ ten, khongHan, chuKyKiemThang }: Partial<Chemical>) {
  // Accents are removed so that "quả cân" in a name is found as "qua can". The name has an effect
  // only together with `khongHan`; a standard that expires keeps the limit of 6 months whatever it
  // is called.
  const name = unaccented(ten)
  let most = HALF_YEAR
  let basis = `${THU_TUC} bước 2 (6 tháng)`
  if (khongHan && name.includes('qua can')) {
    most = 36
    basis = `${INTERVALS_SOURCE} — quả cân thép không gỉ / Ni-Cr: hiệu chuẩn tối đa 3 năm (hợp kim khác 1 năm)`
  } else if (khongHan && name.includes('nhiet ke'))
    basis = `${INTERVALS_SOURCE} — nhiệt kế chuẩn: kiểm tra 6 tháng (điểm băng)`
  else if (khongHan) basis = `ARL 05 không nêu loại chuẩn này → theo ${basis}`
  // Null, empty, negative or unreadable input becomes 0, which means not declared, and fractions
  // are rounded up. With a limit of 6, a declared 4 gives `thang` 4; 0 gives 6; 12 also gives 6
  // but sets `qua`, and 6.5 becomes 7 and does the same. `khai` keeps the declared number for the
  // message.
  const declared = Math.max(0, Math.ceil(Number(chuKyKiemThang) || 0))
  return {
    thang: declared && declared <= most ? declared : most,
    toiDa: most,
    khai: declared,
    canCu: basis,
    qua: declared > most,
  }
}

const CHUNG: Step<Chemical>[] = [
  {
    ma: 'dinhdanh',
    ten: 'Ghi đủ thông tin nhận dạng của chất chuẩn: nhà sản xuất, số lô, nồng độ / quy cách, ngày nhận',
    ai: KNV,
    kiem: ({ nhaSanXuat, soLo, nongDo, ngayNhan }) =>
      complete(
        'sua',
        [
          [nhaSanXuat, 'nhà sản xuất'],
          [soLo, 'số lô'],
          [nongDo, 'nồng độ / quy cách (đặc tính kỹ thuật)'],
          [ngayNhan, 'ngày nhận'],
        ],
        `${nhaSanXuat} · lô ${soLo} · ${nongDo}`,
      ),
  },
  {
    ma: 'han',
    ten: 'Ghi thời hạn sử dụng, hoặc căn cứ khai không có hạn',
    ai: KNV,
    // The declaration of no expiry has to be handled first, because `hanThat` returns nothing for
    // such a standard and it would otherwise be reported as lacking a date.
    kiem(row) {
      const { khongHan, canCuKhongHan } = row
      if (khongHan)
        return canCuKhongHan?.trim()
          ? done(`Không có hạn — ${canCuKhongHan}`)
          : missing('sua', 'Khai "không có hạn" nhưng chưa ghi căn cứ.')
      const end = hanThat(row)
      return end ? done(`Hạn hiệu lực ${showDay(end.day)} (${end.reason})`) : missing('sua', 'Chưa khai hạn sử dụng.')
    },
  },
]

const DANG_DUNG: Step<Chemical>[] = [
  {
    ma: 'kiemtra',
    ten: 'Kiểm tra chất chuẩn định kỳ, ghi Phiếu PL2',
    ai: KNV,
    canCu: `${THU_TUC} bước 2`,
    // The order of the tests decides which message appears. An interval above the limit is
    // reported even if the standard was checked yesterday, then a missing check date, and only
    // then is the next check worked out.
    kiem(row) {
      const { thang, toiDa, khai, canCu, qua } = chuKyKiem(row)
      const last = row.ngayKiemGanNhat
      if (qua)
        return missing(
          'sua',
          `Mục đang khai chu kỳ ${khai} tháng — dài hơn tối đa ${toiDa} tháng (${canCu}). Sửa chu kỳ trên mục; app đang tính theo ${toiDa} tháng.`,
        )
      if (!last)
        return missing(
          'sua',
          `Chưa ghi ngày kiểm tra chất chuẩn — kiểm tra, ghi Phiếu PL2 rồi khai "Ngày kiểm tra gần nhất" trên mục. Chu kỳ áp dụng: ${canCu}.`,
        )
      // `thang` is within the limit by now. A check on 15 January with 6 months falls due on 15
      // July; that day is still in time, and the step turns to missing on 16 July.
      const due = congThang(last, thang)
      return due < today()
        ? missing(
            'sua',
            `Lần kiểm tra gần nhất ${showDay(last)} — đã quá hạn chu kỳ ${thang} tháng (từ ${showDay(due)}). Căn cứ: ${canCu}.`,
          )
        : done(
            `Kiểm tra gần nhất ${showDay(last)} · lần kế tiếp trước ${showDay(due)} (chu kỳ ${thang} tháng — ${canCu})`,
          )
    },
  },
  {
    ma: 'baoquan',
    ten: 'Bảo quản đúng nơi, đúng điều kiện',
    ai: KNV,
    kiem: ({ noiBaoQuan, dieuKienBaoQuan }) =>
      complete(
        'sua',
        [
          [noiBaoQuan, 'nơi bảo quản'],
          [dieuKienBaoQuan, 'điều kiện bảo quản'],
        ],
        `${noiBaoQuan} · ${dieuKienBaoQuan}`,
        'Chưa khai ',
      ),
  },
  {
    ma: 'conhan',
    ten: 'Còn hạn sử dụng — hết hạn thì ngừng dùng',
    ai: 'Người dùng',
    // No known end counts as done here, because the step 'han' already reports a missing date and
    // the same gap would otherwise show twice. The last day itself still counts as valid.
    kiem(row) {
      const end = hanThat(row)
      if (!end)
        return done(
          row.khongHan
            ? 'Chuẩn không có hạn — theo dõi bằng kiểm tra định kỳ.'
            : 'Chưa khai hạn (xem bước ghi thời hạn).',
        )
      return end.day < today()
        ? missing(
            'sua',
            `Đã hết hạn từ ${showDay(end.day)} (${end.reason}) — ngừng dùng, chuyển tình trạng "Đã hủy / loại bỏ" và lập biên bản thanh lý.`,
          )
        : done(`Còn hạn đến ${showDay(end.day)}`)
    },
  },
]

export const chemicalSteps: Registration<Chemical> = {
  thuTuc: THU_TUC,
  bang: CHEMICALS,
  tieuDe: ({ ten }) => `chất chuẩn ${ten}`,
  phu: ({ ma, soLo, daHuy }) => joinedByDots(ma, soLo && `lô ${soLo}`, daHuy && 'đã hủy'),
  // Disposal is not asked about, so a disposed standard is still followed, unlike a disposed
  // solution.
  theoDoi: ({ loai }) => loai === 'chatchuan',
  // For a disposed standard the identification and validity steps remain, while checking, storage
  // and the use-by test fall away.
  buoc: ({ daHuy }) => (daHuy ? CHUNG : [...CHUNG, ...DANG_DUNG]),
  hanhDong: { sua: async ({ id }) => (await import('./chemicals')).QlclHoaChat.mo(id) },
  nhanNut: { sua: '✏️ Mở chất chuẩn' },
}
// The key is 'hoachat' although the records followed are of the kind 'chatchuan'. `stepsOf` in
// chemicals.ts makes the same translation, so the two must be changed together.
registerSteps('hoachat', chemicalSteps)
