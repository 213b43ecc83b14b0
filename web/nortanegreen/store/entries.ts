// Ids, times and log entries as all editions store them: for the page's store and the server's functions.
import type { CarbonLogEntry } from '#records/carbon'
import { thisMoment } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'

let last = 0
/** A whole number that desktop databases can keep as a key. Microseconds: two people do not meet, and one never does. */
export const maMoi = () => (last = Math.max(last + 1, rightNow() * 1000 + Math.floor(Math.random() * 1000)))

/** The same number for the same text, on every device: the id of what may exist once. */
export function idOf(text: string) {
  let [high, low] = [0xdeadbeef, 0x41c6ce57]
  for (const sign of text.normalize('NFC')) {
    const code = sign.codePointAt(0)!
    high = Math.imul(high ^ code, 2654435761)
    low = Math.imul(low ^ code, 1597334677)
  }
  return 2 ** 32 * (0x1fffff & low) + (high >>> 0)
}

/** The number that a document's id stands for. */
export const maId = (id: string | number) => (/^\d+$/.test(String(id)) ? Number(id) : id) as number

/** With numbers as ids, in the order in which they were made. Documents come in that of their texts: 1, 10, 2. */
export const numbered = <Stored extends { id: string }>(records: readonly Stored[]) =>
  records.map((record) => ({ ...record, id: maId(record.id) })).sort((one, other) => one.id - other.id || 0)

/** Names of sites as people type them. */
export const siteKey = (name: string) => name.normalize('NFC').replace(/\s+/g, ' ').trim().toLowerCase()

/** UTC, "2025-12-31 23:59:59". */
export const timeText = (at = thisMoment()) => at.toISOString().slice(0, 19).replace('T', ' ')

/** Desktop databases keep a list as its JSON text, and yes and no as 1 and 0. */
function plain(value: unknown): string {
  if (typeof value === 'boolean') return value ? '1' : '0'
  if (typeof value !== 'string' || !value.startsWith('[')) return JSON.stringify(value === '' ? null : (value ?? null))
  try {
    return JSON.stringify(JSON.parse(value))
  } catch {
    return JSON.stringify(value)
  }
}
/** Nothing is the same as an empty text; lists are compared by what is in them. */
export const same = (one: unknown, other: unknown) => plain(one) === plain(other)

const json = (values: object | null | undefined) => (values ? JSON.stringify(values) : null)

/** What an entry holds of a record; nothing where it cannot be read. */
export function storedJson(text: unknown): Record<string, unknown> {
  try {
    return (JSON.parse(String(text)) ?? {}) as Record<string, unknown>
  } catch {
    return {}
  }
}

interface Change {
  bang: string
  id: number | string | null
  hanh_dong: CarbonLogEntry['hanh_dong']
  truoc?: object | null
  sau?: object | null
  nguoi?: string | null
  ghi_chu?: string | null
}

/** The entry with the id of its document. */
export function logEntry({ bang, id, hanh_dong, truoc, sau, nguoi, ghi_chu }: Change): [string, CarbonLogEntry] {
  const now = thisMoment()
  const random = Math.floor(Math.random() * 36 ** 6)
  const entry: CarbonLogEntry = {
    bang,
    ban_ghi_id: id === null ? null : String(id),
    hanh_dong,
    truoc: json(truoc),
    sau: json(sau),
    nguoi: nguoi || null,
    ghi_chu: ghi_chu || null,
    luc: timeText(now),
  }
  return [`${now.getTime()}-${random.toString(36).padStart(6, '0')}`, entry]
}

/** The tables of a period, as people call them. */
export const TABLE_LABELS = {
  dia_diem: 'Địa điểm',
  san_pham: 'Sản phẩm',
  dong_lci: 'Dòng LCI',
  bang_chung: 'Bằng chứng',
  mo_dun: 'Mô-đun ranh giới',
  cong_doan: 'Công đoạn',
  cham_chat_luong: 'Chấm chất lượng',
  bieu_mau: 'Biểu mẫu thu thập',
  ra_soat: 'Sổ rà soát',
  he_so_dan_xuat: 'Hệ số dẫn xuất',
  tep_dinh_kem: 'Tệp đính kèm',
  lan_tinh: 'Lần tính',
}
