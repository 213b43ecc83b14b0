// `SL_SCHEMA` and `SchemaRender`: the fields of a garden lot by which people ask, list and colour lots, and how their
// values read.
import type { Lot } from '#records/lots'
import { type StoredDate, showDayTime } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { readNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { doiName, toName } from '#sanluong/core/names'

/** What the code of a reference names. */
export type RefKind = 'doi' | 'to' | 'worker' | 'user'

export interface SchemaField {
  k: keyof Lot
  n: string
  /** "num" and "year" are numeric. */
  t: 'text' | 'num' | 'year' | 'ref' | 'time'
  /** The heading under which a lot's record shows it. */
  group: string
  /** Names of the stored codes. */
  codes?: Record<string, string>
  ref?: RefKind
  /** May colour the map. */
  theme?: true
  /** Only in the record of one lot, not in tables. */
  detail?: true
}

/** Tapping cuts by their year: "N1" is the first year of the downward cut. */
const CDC: Record<string, string> = Object.fromEntries(
  (
    [
      ['N', 9, 'Ngửa năm thứ'],
      ['K', 8, 'Úp năm thứ'],
      ['T', 1, 'Tận thu năm thứ'],
      ['H', 4, 'Hủy năm thứ'],
    ] as const
  ).flatMap(([cut, years, words]) =>
    Array.from({ length: years }, (_, at) => [`${cut}${at + 1}`, `${cut}${at + 1} — ${words} ${at + 1}`]),
  ),
)

const theme = { theme: true } as const
const detail = { detail: true } as const
const groups = {
  lot: 'Lô',
  planting: 'Vườn cây',
  tapping: 'Chu kỳ cạo',
  land: 'Đất và vị trí',
  record: 'Ghi chép',
}
type Plain = Omit<SchemaField, 'group'>
const under = (group: string, ...fields: Plain[]): SchemaField[] => fields.map((field) => ({ ...field, group }))

const lo: readonly SchemaField[] = [
  ...under(
    groups.lot,
    { k: 'idvc_danhmuc_lo', n: 'Mã lô', t: 'text' },
    { k: 'ten_lo', n: 'Tên lô', t: 'text' },
    { k: 'idphongban', n: 'Đội', t: 'ref', ref: 'doi', ...theme },
    { k: 'idbophan', n: 'Điểm tiếp nhận', t: 'ref', ref: 'to', ...theme },
    { k: 'dienTich', n: 'Diện tích (ha)', t: 'num' },
    { k: 'chung_chi', n: 'Chứng chỉ', t: 'text', codes: { CS: 'XP' }, ...theme },
  ),
  ...under(
    groups.planting,
    { k: 'namTrong', n: 'Năm trồng', t: 'year', ...theme },
    { k: 'namThu', n: 'Năm thứ', t: 'num', ...detail },
    { k: 'giong', n: 'Giống', t: 'text', ...theme },
    {
      k: 'loaiVuon',
      n: 'Loại vườn',
      t: 'text',
      codes: { KD: 'KD — Kinh doanh', KTCB: 'KTCB — Kiến thiết cơ bản', TL: 'TL — Thanh lý' },
      ...theme,
    },
    { k: 'nhomVuon', n: 'Nhóm vườn', t: 'text', ...theme },
    { k: 'loaiHinhCaoSu', n: 'Loại hình cao su', t: 'text', ...theme },
    { k: 'phuongPhapTrong', n: 'Phương pháp trồng', t: 'text', ...theme },
    { k: 'kcTrong', n: 'Khoảng cách trồng', t: 'text', ...theme },
    { k: 'huongTrong', n: 'Hướng trồng', t: 'text', ...theme },
    { k: 'moHinh', n: 'Mô hình', t: 'text', ...theme },
    { k: 'matDoHo', n: 'Mật độ (cây/ha)', t: 'num', ...theme },
    { k: 'slcc', n: 'Số cây cạo', t: 'num' },
  ),
  ...under(
    groups.tapping,
    { k: 'cheDoCao', n: 'Chế độ cạo', t: 'text', codes: CDC, ...theme },
    { k: 'namDKMoCao', n: 'Năm dự kiến mở cạo', t: 'year', ...theme },
    { k: 'namCaoThucTe', n: 'Năm mở cạo', t: 'year', ...theme },
    { k: 'namCaoUp', n: 'Năm bắt đầu cạo úp', t: 'year', ...theme },
    { k: 'namCaoTanThu', n: 'Năm bắt đầu cạo tận thu', t: 'year', ...theme },
    { k: 'qhbc', n: 'Quy hoạch (QHBC)', t: 'text', ...theme },
    { k: 'qhbcChiTiet', n: 'Chi tiết QHBC', t: 'text', ...detail },
  ),
  ...under(
    groups.land,
    { k: 'hangDat', n: 'Hạng đất', t: 'text', ...theme },
    { k: 'loaiDat', n: 'Loại đất', t: 'text', ...theme },
    { k: 'kinhDo', n: 'Kinh độ tâm lô', t: 'num', ...detail },
    { k: 'viDo', n: 'Vĩ độ tâm lô', t: 'num', ...detail },
  ),
  ...under(
    groups.record,
    { k: 'ghiChu', n: 'Ghi chú', t: 'text', ...detail },
    { k: 'updatedAt', n: 'Cập nhật lúc', t: 'time', ...detail },
    { k: 'updatedBy', n: 'Người cập nhật', t: 'ref', ref: 'user', ...detail },
  ),
]
const entities: Record<string, readonly SchemaField[]> = { lo }
const fieldsOf = (entity: string) => (Object.hasOwn(entities, entity) ? entities[entity]! : [])

export const SL_SCHEMA = {
  CDC,
  fields: fieldsOf,
  field: (entity: string, key: string): SchemaField | undefined => fieldsOf(entity).find(({ k }) => k === key),
}

/** Before a page says more, units read by the catalogs. */
let resolveRef = (kind: RefKind, value: string): string =>
  (kind === 'doi' && doiName(value)) || (kind === 'to' && toName(value)) || (kind === 'user' ? '' : value)

export const SchemaRender = {
  esc: escapeHtml,
  /** How references read; '' leaves the field out. */
  setRefResolver(resolver: typeof resolveRef) {
    resolveRef = resolver
  },
  /** A value as people read it; '' for none. */
  fmt({ codes, ref, t }: SchemaField, value: unknown): string {
    const text = String(value ?? '').trim()
    if (!text) return ''
    if (ref) return resolveRef(ref, text)
    if (t === 'time') return showDayTime(value as StoredDate) || text
    return codes && Object.hasOwn(codes, text) ? codes[text]! : text
  },
  /** What `fmt` makes a name of, from that name or one half of it ("Kinh doanh"); any other text is itself. */
  codeOf(entity: string, key: string, text: string): string {
    const names = Object.entries(SL_SCHEMA.field(entity, key)?.codes ?? {})
    return (
      names.find(([, name]) => [name, ...name.split(' — ')].some((one) => unaccented(one) === unaccented(text)))?.[0] ??
      text
    )
  },
  /** The fields of a record that hold something, by their headings. */
  groups(entity: string, record: object): { name: string; fields: { field: SchemaField; text: string }[] }[] {
    const found = new Map<string, { field: SchemaField; text: string }[]>()
    for (const field of fieldsOf(entity)) {
      const text = SchemaRender.fmt(field, (record as Record<string, unknown>)[field.k])
      if (text) found.set(field.group, [...(found.get(field.group) ?? []), { field, text }])
    }
    return [...found].map(([name, fields]) => ({ name, fields }))
  },
  /** Rows of group, name and value for a sheet; numbers stay numbers. */
  sheetVertical: (entity: string, record: object) =>
    SchemaRender.groups(entity, record).flatMap(({ name, fields }) =>
      fields.map(({ field, text }): [string, string, string | number] => {
        const isNumber = field.t === 'num' || field.t === 'year'
        return [name, field.n, (isNumber && readNumber(text)) || text]
      }),
    ),
  themes: (entity: string) => fieldsOf(entity).filter((field) => field.theme),
  /** The columns of a table. */
  cols: (entity: string) => fieldsOf(entity).filter((field) => !field.detail),
}

publish({ SL_SCHEMA, SchemaRender })
