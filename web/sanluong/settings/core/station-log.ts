// Changed and deleted slips of the weighing stations and of the purchase stations, in one form.
import type { PurchaseLogEntry, StationLogEntry } from '#records/stations'
import { doiName, toName } from '#sanluong/core/names'
import { readNumber } from '#utils/numbers'

/**
 * One shape for both logs, filled by `stationRow` and `purchaseRow`. The searched columns
 * `sodangky`, `idnhanvien` and `ten` must be strings, since `filterLog` lowercases them without a
 * check.
 */
export interface LogRow {
  editedAt: string
  /** Day of the slip, and its number. */
  ngay: string
  sodangky: string
  /** Worker; at a purchase station the vehicle and the customer. */
  idnhanvien: string
  ten: string
  /**
   * `filterLog` compares the team by this id; `doi` is only its name for display.
   */
  doiId: string
  /**
   * Empty in rows of a purchase station, as is `to`.
   */
  toId: string
  doi: string
  to: string
  action: 'edit' | 'delete'
  change: string
  by: string
  machine: string
}

/** What the stations call their fields and tables; others are shown as they are. */
const fields: Record<string, string> = {
  ngay: 'Ngày',
  nuoc: 'Mủ nước',
  nuoc_tsc: 'TSC mủ nước',
  chen: 'Mủ chén',
  dong: 'Mủ đông',
  day: 'Mủ dây',
  idnhanvien: 'Công nhân',
  idbophan: 'Điểm tiếp nhận',
  idvc_phancao: 'Phần cạo',
  idvc_danhmuc_lo: 'Lô',
  idphiencao: 'Phiên cạo',
  nguon: 'Nguồn mủ',
}
const TM_BANG: Record<string, string> = {
  weighings: 'Phiếu cân',
  tsc: 'Phiếu TSC',
  encodings: 'Mã hóa mẫu',
  payments: 'Thanh toán',
}
const TM_TRUONG: Record<string, string> = {
  netWeight: 'KL tịnh',
  slVao: 'KL vào',
  weight: 'Khối lượng',
  kg: 'Khối lượng',
  tsc: 'TSC',
  drc: 'DRC',
  price: 'Đơn giá',
  customer: 'Khách hàng',
  vehicle: 'Xe',
  nuoc: 'Mủ nước',
  chen: 'Mủ chén',
  dong: 'Mủ đông',
  day: 'Mủ dây',
}
/**
 * Own keys only: a field called "constructor" would otherwise find the one every object inherits.
 * An unknown key is its own label, a missing one gives ''.
 */
const labelOf = (labels: Record<string, string>, key = '') => (Object.hasOwn(labels, key) ? labels[key]! : key)

const text = (value: unknown) => String(value ?? '')
/**
 * Works on the text, so the number 0 is shown as "0" and only null, undefined and '' count as
 * empty.
 */
const shown = (value: unknown) => text(value) || '(trống)'

/** The deleted slip; undefined for damaged JSON. */
function slipOf(oldValue: unknown): Record<string, string | number | undefined> | undefined {
  try {
    // A missing value becomes '', which does not parse and so ends in the catch like damaged JSON.
    const slip: unknown = JSON.parse(text(oldValue))
    // The text "null" parses without an error and has the type "object", hence the check for a
    // value first.
    return slip && typeof slip === 'object' ? (slip as Record<string, string | number>) : undefined
  } catch {
    return undefined
  }
}

/** Null for a TSC that was measured for the first time: that is no change. */
export function stationRow(entry: StationLogEntry): LogRow | null {
  const { fieldName = '', oldValue, newValue, idphongban: doiId = '', idbophan: toId = '' } = entry
  if (fieldName === 'nuoc_tsc' && !readNumber(oldValue)) return null
  const gone = fieldName === 'DELETE'
  const slip = gone ? slipOf(oldValue) : undefined
  // Kinds that are missing count as 0: {"nuoc":12.5,"day":1} gives "N:12.5 C:0 Đ:0 D:1". Stays
  // undefined without a readable slip, and `change` then falls back to "(đã xóa)".
  const weights = slip && `N:${slip.nuoc || 0} C:${slip.chen || 0} Đ:${slip.dong || 0} D:${slip.day || 0}`
  return {
    editedAt: text(entry.editedAt),
    ngay: entry.ngay,
    sodangky: text(entry.sodangky),
    idnhanvien: text(entry.idnhanvien),
    ten: text(entry.ten_nvns),
    doiId,
    toId,
    doi: doiName(doiId),
    to: toName(toId),
    action: gone ? 'delete' : 'edit',
    change: gone ? (weights ?? '(đã xóa)') : `${labelOf(fields, fieldName)}: ${shown(oldValue)} → ${shown(newValue)}`,
    by: entry.editedByFullname || entry.editedByUsername || '',
    machine: text(entry.machine_name),
  }
}

/**
 * The order here is the order in the text. `weight` and `kg` share one label.
 */
const purchaseWeights: [key: string, write: (value: string | number) => string][] = [
  ['netWeight', (value) => `KL tịnh ${value}`],
  ['slVao', (value) => `KL vào ${value}`],
  ['weight', (value) => `KL ${value}`],
  ['kg', (value) => `KL ${value}`],
  ['nuoc', (value) => `N:${value}`],
  ['chen', (value) => `C:${value}`],
  ['dong', (value) => `Đ:${value}`],
  ['day', (value) => `D:${value}`],
]

/**
 * `gone` comes from `purchaseRow`, so the text and the row's `action` rest on the same decision.
 */
function purchaseChange({ fieldName = '', oldValue, newValue, bang }: PurchaseLogEntry, gone: boolean) {
  const table = labelOf(TM_BANG, bang)
  if (!gone) return `${table} · ${labelOf(TM_TRUONG, fieldName)}: ${shown(oldValue)} → ${shown(newValue)}`
  const slip = slipOf(oldValue)
  if (!slip) return '(đã xóa)'
  // Unlike in `stationRow`, weights that are missing, zero or not numeric are left out:
  // {"netWeight":412,"kg":0} gives only "KL tịnh 412".
  const weights = purchaseWeights.flatMap(([key, write]) => (Number(slip[key]) ? [write(slip[key]!)] : []))
  // Empty parts are dropped first, so no separator stands alone when the table or all weights are
  // missing.
  return [table, weights.join(' ')].filter(Boolean).join(' · ')
}

/**
 * Vehicle and customer take the columns of the worker, so one search covers both logs. Every entry
 * gives a row; there is no null as in `stationRow`.
 */
export function purchaseRow(entry: PurchaseLogEntry): LogRow {
  // A prefix is enough here: "DELETE_SLIP" counts as well as "DELETE".
  const gone = !!entry.fieldName?.startsWith('DELETE')
  const doiId = text(entry.doi)
  return {
    editedAt: text(entry.editedAt),
    ngay: entry.ngay,
    sodangky: text(entry.soPhieu),
    idnhanvien: text(entry.xe),
    ten: text(entry.khach),
    doiId,
    toId: '',
    doi: doiName(doiId) || text(entry.nhaMay),
    to: '',
    action: gone ? 'delete' : 'edit',
    change: purchaseChange(entry, gone) + (entry.lyDo ? ` — ${entry.lyDo}` : ''),
    by: text(entry.nguoiSua),
    machine: entry.tenMay || entry.may || '',
  }
}

export interface LogFilter {
  team: string
  action: string
  by: string
  search: string
}

/**
 * All conditions must hold, and an empty one lets every row pass. The order of the rows is kept.
 */
export function filterLog(rows: readonly LogRow[], { team, action, by, search }: LogFilter) {
  // Blank input becomes '', which every string includes, so it filters nothing.
  const wanted = search.trim().toLowerCase()
  return rows.filter(
    (row) =>
      (!team || row.doiId === team) &&
      (!action || row.action === action) &&
      (!by || row.by === by) &&
      [row.sodangky, row.idnhanvien, row.ten].some((one) => one.toLowerCase().includes(wanted)),
  )
}
