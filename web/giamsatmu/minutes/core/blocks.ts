// What the minutes ask for, item by item, and the groups that supervise: values that the company may change.
import { settings } from '#utils/settings'
// Keys of blocks, fields and values are stored; change labels only.

/** Label, and whether the leader is asked before minutes without it are confirmed. */
export const BB_KHOI: Record<string, readonly [label: string, required: boolean]> = {
  m1: ['1. Giờ giấc tại điểm tiếp nhận', true],
  m2: ['2. Thời tiết và vườn cây', false],
  m3: ['3. Lao động', true],
  m4: ['4. Kỹ thuật cạo', true],
  m5: ['5. Dụng cụ, vật tư và vệ sinh', false],
  m6: ['6. Cân mủ và lấy mẫu', true],
  m7: ['7. Sản lượng của công nhân', true],
  m8: ['8. Mủ tạp và mủ tận thu', false],
  m9: ['9. Vận chuyển, giao nhận', false],
  m10: ['10. An toàn và bảo vệ vườn cây', false],
  m11: ['11. Kiến nghị của tổ giám sát', false],
  m12: ['12. Kết luận', true],
}
/**
 * In BLOCK_FIELDS this block lists only the two remarks. Whatever else is entered under it has no
 * Field, so laidOver takes it over as it stands, without comparing it with the stored value or
 * writing a note.
 */
export const PRODUCTION = 'm7'

/** The field in which the production team answers. */
export const COMMENT_FIELD = 'yKienDSX'

/**
 * The value is what gets stored, the label what people read. A value must not contain "|", because
 * ticked values are split at that sign.
 */
type Options = readonly (readonly [value: string, label: string])[]
/**
 * The kind also decides what happens when two people fill the same field, in laidOver: texts of
 * kind 'area' are joined, ticks with `several` are merged, and for the rest one value stands while
 * the other is noted in the remarks.
 */
export type Field =
  | { name: string; label: string; kind: 'time' | 'text' | 'number' | 'percent' | 'area' }
  /** One value, or with `several` any number of them. */
  | { name: string; label: string; kind: 'tick'; values: Options; several?: boolean }

const time = (name: string, label: string): Field => ({ name, label, kind: 'time' })
const text = (name: string, label: string): Field => ({ name, label, kind: 'text' })
const number = (name: string, label: string): Field => ({ name, label, kind: 'number' })
const percent = (name: string, label: string): Field => ({ name, label, kind: 'percent' })
const area = (name: string, label: string): Field => ({ name, label, kind: 'area' })
/**
 * A stored value that is no longer among these options is shown as its bare key, since wordsOf
 * finds no label for it. Adding an option is therefore harmless, while dropping one leaves old
 * minutes with the key in place of words.
 */
const one = (name: string, label: string, ...values: Options): Field => ({ name, label, kind: 'tick', values })
/**
 * All ticks share one string, "sach|co" for two of them, so an empty string means that nothing is
 * ticked.
 */
const some = (name: string, label: string, ...values: Options): Field =>
  ({ ...one(name, label, ...values), several: true }) as Field

/**
 * Must stand before `comment` in a block: laidOver writes its notes about differing values into
 * the first field of kind 'area'. With the two swapped, those notes would land in the answer of
 * the production team.
 */
const finding = area('nhanXet', 'Nhận xét của tổ giám sát')
const comment = area(COMMENT_FIELD, 'Ý kiến của đội sản xuất')
/**
 * One value only, so of two different verdicts one gives way and is kept as a note such as "Đánh
 * giá: Chưa đạt (An)".
 */
const verdict = one('ketQua', 'Đánh giá', ['dat', 'Đạt'], ['chua', 'Chưa đạt'])

/**
 * Keys are those of BB_KHOI. A name must be unique within its block, because blank blocks and the
 * lookup in laidOver are built by name and a second field would replace the first; across blocks
 * names may repeat, as nhanXet does. Names starting with "_" are left to bookkeeping such as _luc
 * and _boi: isFilled passes over them. In m11 and m12, which have no `finding`, the notes on
 * differing values go to kienNghi and ketLuan.
 */
export const BLOCK_FIELDS: Record<string, readonly Field[]> = {
  m1: [
    time('gioCao', 'Giờ bắt đầu cạo'),
    time('gioTrut', 'Giờ trút mủ'),
    time('gioCan', 'Giờ bắt đầu cân'),
    time('gioXeDen', 'Giờ xe đến'),
    time('gioXeDi', 'Giờ xe rời điểm'),
    finding,
    comment,
  ],
  m2: [
    one('thoiTiet', 'Thời tiết', ['nang', 'Nắng'], ['ram', 'Râm mát'], ['muaNho', 'Mưa nhỏ'], ['muaTo', 'Mưa to']),
    some('vuon', 'Vườn cây', ['sach', 'Sạch cỏ'], ['co', 'Nhiều cỏ'], ['benh', 'Có bệnh lá'], ['gay', 'Cây gãy đổ']),
    finding,
    comment,
  ],
  m3: [
    number('keHoach', 'Công nhân theo phân công'),
    number('coMat', 'Có mặt'),
    number('vang', 'Vắng'),
    number('caoChoang', 'Cạo choàng'),
    finding,
    comment,
  ],
  m4: [
    some(
      'loi',
      'Lỗi gặp nhiều',
      ['khong', 'Không có'],
      ['pham', 'Cạo phạm'],
      ['can', 'Cạo cạn'],
      ['dayDam', 'Dày dăm'],
      ['saiDoc', 'Sai độ dốc'],
      ['boCay', 'Bỏ cây'],
    ),
    number('soCay', 'Số cây đã xem'),
    verdict,
    finding,
    comment,
  ],
  m5: [
    some(
      'du',
      'Đầy đủ, đúng quy định',
      ['chen', 'Chén, kiềng, máng'],
      ['thung', 'Thùng trút'],
      ['dao', 'Dao cạo'],
      ['mangMua', 'Máng che mưa'],
      ['thuoc', 'Thuốc và dụng cụ bôi'],
    ),
    verdict,
    finding,
    comment,
  ],
  m6: [
    one('can', 'Cân đã kiểm tra', ['dung', 'Đúng'], ['sai', 'Sai lệch']),
    one('mau', 'Lấy mẫu TSC', ['dung', 'Đúng quy trình'], ['sai', 'Chưa đúng'], ['khong', 'Không lấy']),
    percent('tsc', 'TSC đo tại chỗ (%)'),
    one('khang', 'Chống đông', ['du', 'Đủ'], ['thieu', 'Thiếu'], ['khong', 'Không dùng']),
    finding,
    comment,
  ],
  m7: [finding, comment],
  m8: [
    some(
      'tap',
      'Tình trạng mủ tạp',
      ['sach', 'Sạch, ráo nước'],
      ['lan', 'Lẫn tạp chất'],
      ['sot', 'Còn sót trên lô'],
      ['day', 'Đã thu mủ dây'],
    ),
    finding,
    comment,
  ],
  m9: [
    text('bienSo', 'Biển số xe'),
    one('niemPhong', 'Niêm phong', ['co', 'Có'], ['khong', 'Không']),
    one('soSach', 'Sổ sách, phiếu giao', ['du', 'Đầy đủ'], ['thieu', 'Còn thiếu']),
    finding,
    comment,
  ],
  m10: [
    some('baoHo', 'Có trang bị', ['ung', 'Ủng'], ['den', 'Đèn'], ['gang', 'Găng tay'], ['soCuu', 'Túi sơ cứu']),
    one('matMu', 'Mất mủ', ['khong', 'Không'], ['co', 'Có']),
    finding,
    comment,
  ],
  m11: [area('kienNghi', 'Kiến nghị'), comment],
  m12: [
    one('xepLoai', 'Xếp loại điểm tiếp nhận', ['tot', 'Tốt'], ['kha', 'Khá'], ['tb', 'Trung bình'], ['yeu', 'Yếu']),
    area('ketLuan', 'Kết luận'),
    comment,
  ],
}

/** The digits of the id stand in the code of the minutes. */
export const BB_TO_GS = [
  { id: 'tgs1', ten: 'Tổ giám sát 1' },
  { id: 'tgs2', ten: 'Tổ giám sát 2' },
  { id: 'tgs3', ten: 'Tổ giám sát 3' },
  { id: 'tgs4', ten: 'Tổ giám sát 4' },
]

/** In the head of the printed minutes. */
export const PRINTED_HEAD = {
  company: settings.companyName.toUpperCase(),
  title: 'BIÊN BẢN GIÁM SÁT KHAI THÁC MỦ',
}
