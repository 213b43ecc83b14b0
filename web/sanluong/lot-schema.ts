// `SL_SCHEMA` and `SchemaRender`: the fields of a garden lot by which people ask, list and colour lots, and how their
// values read.
import type { Lot } from '#records/lots'
import { publish } from '#utils/modules'
import { doiName, toName } from './core/names'

export interface SchemaField {
  /**
   * Must be a key of `Lot`, so a misspelt field does not compile.
   */
  k: keyof Lot
  /**
   * The label that people see, as column head and as criterion.
   */
  n: string
  /** "num" and "year" are numeric. */
  t: 'text' | 'num' | 'year' | 'ref'
  /** Names of the stored codes. */
  codes?: Record<string, string>
  /** What a reference names. */
  ref?: (code: string) => string
  /** May colour the map. */
  theme?: true
}

/**
 * `as const` keeps the literal `true` that `SchemaField` asks for; a plain object would widen it
 * to boolean and not fit when spread below.
 */
const theme = { theme: true } as const

/**
 * The order here is the order in which `themes` lists the fields. A field without `theme` can be
 * asked for its text but is not offered as a theme.
 */
const lo: readonly SchemaField[] = [
  { k: 'idvc_danhmuc_lo', n: 'Mã lô', t: 'text' },
  { k: 'ten_lo', n: 'Tên lô', t: 'text' },
  { k: 'idphongban', n: 'Đội', t: 'ref', ref: doiName, ...theme },
  { k: 'idbophan', n: 'Điểm tiếp nhận', t: 'ref', ref: toName, ...theme },
  { k: 'dienTich', n: 'Diện tích (ha)', t: 'num' },
  { k: 'namTrong', n: 'Năm trồng', t: 'year', ...theme },
  { k: 'giong', n: 'Giống', t: 'text', ...theme },
  { k: 'hangDat', n: 'Hạng đất', t: 'text', ...theme },
  { k: 'loaiDat', n: 'Loại đất', t: 'text', ...theme },
  { k: 'cheDoCao', n: 'Chế độ cạo', t: 'text', ...theme },
  {
    k: 'loaiVuon',
    n: 'Loại vườn',
    t: 'text',
    codes: { KD: 'KD — Kinh doanh', KTCB: 'KTCB — Kiến thiết cơ bản', TL: 'TL — Thanh lý' },
    ...theme,
  },
  { k: 'nhomVuon', n: 'Nhóm vườn', t: 'text', ...theme },
  { k: 'chung_chi', n: 'Chứng chỉ', t: 'text', ...theme },
  { k: 'namCaoThucTe', n: 'Năm mở cạo', t: 'year', ...theme },
  { k: 'namCaoUp', n: 'Năm bắt đầu cạo úp', t: 'year', ...theme },
  { k: 'namCaoTanThu', n: 'Năm bắt đầu cạo tận thu', t: 'year', ...theme },
  { k: 'namDKMoCao', n: 'Năm dự kiến mở cạo', t: 'year', ...theme },
  { k: 'loaiHinhCaoSu', n: 'Loại hình cao su', t: 'text', ...theme },
  { k: 'phuongPhapTrong', n: 'Phương pháp trồng', t: 'text', ...theme },
  { k: 'kcTrong', n: 'Khoảng cách trồng', t: 'text', ...theme },
  { k: 'huongTrong', n: 'Hướng trồng', t: 'text', ...theme },
  { k: 'moHinh', n: 'Mô hình', t: 'text', ...theme },
  { k: 'matDoHo', n: 'Mật độ (cây/ha)', t: 'num', ...theme },
  { k: 'slcc', n: 'Số cây cạo', t: 'num' },
  { k: 'qhbc', n: 'Quy hoạch (QHBC)', t: 'text', ...theme },
]
const entities: Record<string, readonly SchemaField[]> = { lo }

export const SL_SCHEMA = {
  // Undefined for an unknown entity as well as for an unknown key, so callers have to check.
  field: (entity: string, key: string): SchemaField | undefined => entities[entity]?.find(({ k }) => k === key),
}

export const SchemaRender = {
  /** A value as people read it; '' for none. */
  fmt({ codes, ref }: SchemaField, value: unknown): string {
    // Only null and undefined become ''; a stored 0 reads as `0`.
    const text = String(value ?? '')
    // `codes` goes before `ref`, and the stored text is the last resort: `KD` reads as `KD — Kinh
    // doanh`, while a code that is not in the table is shown as it stands. `hasOwn` keeps a text
    // like `constructor` from reaching what every object inherits.
    return (codes && Object.hasOwn(codes, text) ? codes[text] : ref?.(text)) || text
  },
  // An unknown entity gives an empty list, not an error.
  themes: (entity: string) => (entities[entity] ?? []).filter((field) => field.theme),
}

publish({ SL_SCHEMA, SchemaRender })
/**
 * Adds both objects to the shared `Modules` type, so the names here must match those given to
 * `publish`.
 */
declare module '#utils/modules' {
  interface Modules {
    SL_SCHEMA: typeof SL_SCHEMA
    SchemaRender: typeof SchemaRender
  }
}
