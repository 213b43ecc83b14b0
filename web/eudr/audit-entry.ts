// An entry of the traceability change log: what changed, in values so short that the list itself tells it.
import type { StoredDate } from '#records/values'
import { thisMoment } from '#utils/dates'

export type AuditAction = 'create' | 'update' | 'delete'
type Fields = Record<string, unknown>

/**
 * `from` and `to` are texts for display, already shortened by `summarised`; the full values cannot
 * be restored from them.
 */
export interface AuditChange {
  field: string
  label: string
  from: string
  to: string
}

export interface AuditEntry {
  action: AuditAction
  collection: string
  /** What the collection's records are called. */
  entity: string
  docId: string
  code: string
  factory: string
  tollPartnerId: string
  userId: string
  userName: string
  userEmail: string
  /** The mode of the traceability page; other pages have none. */
  mode: string
  /** Done from a processing partner's account. */
  byPartner: boolean
  /**
   * The partner of the account or, when that has none, the `tollPartnerId` of the record. It can
   * therefore be filled while `byPartner` is false.
   */
  partnerId: string
  /**
   * Not set by `auditEntry`; `EudrAudit.log` adds the server's timestamp when it saves the entry.
   */
  at?: StoredDate
  /** Time of the device, in ms. */
  ts: number
  /**
   * Present on updates only; creations and deletions carry `summary` instead.
   */
  changes?: AuditChange[]
  summary?: Record<string, string>
}

/**
 * The name is copied into each entry when it is written, so a changed name here shows in new
 * entries only. A collection that is not listed goes by its own name.
 */
const ENTITIES: Record<string, string> = {
  eudrFinishedLots: 'Lô thành phẩm',
  eudrBales: 'Kiện',
  eudrBlending: 'Hồ / ngăn phối trộn',
  eudrContainers: 'Container',
  eudrOrders: 'Hợp đồng',
  eudrDeliveryInstructions: 'Chỉ thị giao hàng',
  eudrDDS: 'Tuyên bố DDS',
  eudrDocuments: 'Tài liệu',
  eudrPlotOverrides: 'Lô vườn',
  eudrTollDeliveries: 'Phiếu nhập đối tác',
  eudrTollShipments: 'Chuyến xe đối tác',
  eudrTollTransship: 'Trung chuyển đối tác',
  eudrTollPartners: 'Đối tác gia công',
  eudrBuyers: 'Khách hàng',
}

/**
 * Labels of changes are stored with the entry, while those of a summary are looked up when the
 * list is drawn. A field without a label appears under its own name.
 */
const LABELS: Record<string, string> = {
  code: 'Mã',
  name: 'Tên',
  factory: 'Nhà máy',
  materialType: 'Loại nguyên liệu',
  status: 'Trạng thái',
  grade: 'Cấp hạng',
  product: 'Cấp hạng',
  date: 'Ngày',
  ngay: 'Ngày',
  productionDate: 'Ngày sản xuất',
  totalWeight: 'Tổng khối lượng (kg)',
  totalBales: 'Tổng số bành',
  soBanh: 'Số bành',
  weightKg: 'Khối lượng (kg)',
  baleWeight: 'Khối lượng bành (kg)',
  batchNM: 'Số lô nhà máy',
  lotCode: 'Mã lô',
  shipments: 'Các lần xuất',
  shippedBales: 'Số bành đã xuất',
  shippedWeight: 'Khối lượng đã xuất (kg)',
  lotEntries: 'Lô trong container',
  lotIds: 'Lô trong container',
  blendingRefs: 'Hồ / ngăn nguồn',
  receptionDate: 'Ngày tiếp nhận',
  packDate: 'Ngày đóng gói',
  materialSource: 'Nguồn nguyên liệu',
  tollPartnerId: 'Đối tác',
  containerNo: 'Số container',
  containerCode: 'Mã container',
  sealCode: 'Số seal',
  billNo: 'Số vận đơn',
  destination: 'Nơi đến',
  binNumber: 'Số ngăn',
  binCycle: 'Lần chứa',
  binCategory: 'Loại ngăn',
  allocations: 'Mủ lấy từ',
  vehicleRefs: 'Xe',
  fills: 'Đợt nhập',
  startDate: 'Ngày bắt đầu',
  lastInputDate: 'Ngày nhập cuối',
  sourceType: 'Nguồn nguyên liệu',
  origin: 'Của công ty / đối tác',
  noTrace: 'Chưa truy xuất',
  tankNo: 'Số hồ',
  drc: 'DRC (%)',
  inputDryKg: 'Quy khô (kg)',
  freshKg: 'Khối lượng tươi (kg)',
  plotCodes: 'Lô vườn',
  declaredSource: 'Nguồn gốc khai báo',
  coc: 'Chuỗi hành trình',
  note: 'Ghi chú',
  notes: 'Ghi chú',
  orderCode: 'Số hợp đồng',
  buyerName: 'Khách hàng',
  diCode: 'Số chỉ thị',
  tons: 'Số lượng (tấn)',
  isPart: 'Một phần hợp đồng',
  deliveryDate: 'Ngày giao',
  vehicleNo: 'Số xe',
  receiptNo: 'Số phiếu',
  phase: 'Phiên cạo',
  receiptRefs: 'Phiếu nhập',
  inputShipmentIds: 'Xe đầu vào',
  category: 'Chủng loại',
  subtype: 'Loại mủ',
  receptionPointName: 'Điểm tiếp nhận',
  receptionPointId: 'Mã điểm tiếp nhận',
  outputs: 'Xe về công ty',
  team: 'Đội',
  area: 'Diện tích (ha)',
  year: 'Năm trồng',
  certificate: 'Chứng chỉ',
  compliance: 'Điều kiện EUDR',
  publicTraceGeo: 'Công bố tọa độ vườn',
  submittedAt: 'Nộp lúc',
  deletedAt: 'Xóa lúc',
  deletedBy: 'Người xóa',
}
export const labelOf = (field: string) => LABELS[field] ?? field

/** What pages count for themselves says nothing to those who read the log. */
const STAMPS = new Set(
  'id createdAt createdBy updatedAt updatedBy packVersion noteUpdatedAt noteBy noteByName'.split(' '),
)
/**
 * The order decides which field names the record: with an empty `code`, `containerCode` 'C7' and
 * `name` 'N', the entry's code is 'C7'.
 */
const CODES = [
  'code',
  'containerCode',
  'orderCode',
  'diCode',
  'receiptNo',
  'containerNo',
  'binNumber',
  'vehicleNo',
  'name',
]
/** A first correction of a garden plot is a new record: what it says of the land is all there is to tell. */
const IDENTIFYING = [
  ...'code factory materialType status grade date totalWeight tollPartnerId containerNo binNumber'.split(' '),
  ...'name team area year certificate'.split(' '),
]

/** Times become dates; so does the mark for the server's own time, and the mark for a deleted field nothing. */
function plain(value: unknown): unknown {
  // `Object(value)` turns null and undefined into an empty object, so that taking the two
  // properties out of them does not throw.
  const { toDate, _methodName: mark } = Object(value) as { toDate?: () => Date; _methodName?: string }
  if (mark === 'serverTimestamp') return thisMoment()
  // Undefined counts as nothing, so a deleted field reads as changed to '(trống)', and deleting
  // one that was not there is no change.
  if (mark === 'deleteField') return undefined
  // `toDate` was taken off its object, so it needs `call` to get its `this` back.
  return toDate ? toDate.call(value) : value
}

const MAX_LENGTH = 120
/**
 * A text of exactly 120 characters stays whole; one of 300 becomes its first 120 and an ellipsis.
 */
const cut = (text: string) => (text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}…` : text)

/**
 * The order of the tests matters: empty values first, then text without quotes, then numbers and
 * booleans, so 0 and false appear as '0' and 'false'. Only lists and objects get past that.
 */
function summarised(stored: unknown): string {
  const value = plain(stored)
  if (isNothing(value)) return '(trống)'
  if (typeof value === 'string') return cut(value)
  if (typeof value !== 'object') return String(value)
  // Only the length is told. A list whose items changed but not their number is still reported,
  // with the same text on both sides.
  if (Array.isArray(value)) return `[${value.length} mục]`
  // `JSON.stringify` throws on a value that contains itself; the entry then gets a placeholder
  // instead of failing.
  try {
    return cut(JSON.stringify(value))
  } catch {
    return '(object)'
  }
}

/** Stored maps come back with their keys in another order. */
function same(one: unknown, other: unknown): boolean {
  const [a, b] = [plain(one), plain(other)]
  // Undefined, null and '' are equal to each other, so writing '' to a field that was missing is
  // no change. 0 and false are values and do differ from them.
  if (a === b || (isNothing(a) && isNothing(b))) return true
  // Dates have no keys of their own, so without this line the comparison by keys below would find
  // any two of them equal.
  if (a instanceof Date || b instanceof Date) return a instanceof Date && b instanceof Date && +a === +b
  if (!a || !b || typeof a !== 'object' || typeof b !== 'object' || Array.isArray(a) !== Array.isArray(b)) return false
  // Keys of both sides are needed: one that only `b` has is compared with undefined, so {x: 1}
  // equals {x: 1, y: null} but not {x: 1, y: 2}. Lists are compared by index, so their order
  // counts.
  const keys = new Set([...Object.keys(a), ...Object.keys(b)])
  return [...keys].every((key) => same((a as Fields)[key], (b as Fields)[key]))
}
const isNothing = (value: unknown) => value === undefined || value === null || value === ''

/**
 * Only the fields of `after` are looked at, because an update passes just what it wrote; a stored
 * field that is absent there was left alone, not removed.
 */
function changesOf(before: Fields, after: Fields): AuditChange[] {
  return Object.keys(after)
    .filter((field) => !STAMPS.has(field) && !same(before[field], after[field]))
    .map((field) => ({
      field,
      label: labelOf(field),
      from: summarised(before[field]),
      to: summarised(after[field]),
    }))
}

/**
 * Keyed by field name, not by label, and without the empty fields. The list adds the labels.
 */
function summaryOf(record: Fields): Record<string, string> {
  const present = IDENTIFYING.filter((field) => !isNothing(record[field]))
  return Object.fromEntries(present.map((field) => [field, summarised(record[field])]))
}

type What = Pick<AuditEntry, 'action' | 'collection' | 'docId'>
type Who = Pick<AuditEntry, 'userId' | 'userName' | 'userEmail' | 'mode' | 'byPartner' | 'partnerId'>

export function auditEntry(what: What, who: Who, before: object | null, after: object | null, now: number): AuditEntry {
  // The new record stands before the old one, so `first` prefers what was just written and falls
  // back on what was stored. A null side becomes an empty record, which leaves a deletion with its
  // old values.
  const records = [after, before].map((record) => (record ?? {}) as Fields)
  const [next, old] = records as [Fields, Fields]
  const first = (...fields: string[]) => {
    // All the given fields of the new record are tried before any of the old one; empty strings
    // and 0 are passed over.
    const found = records.flatMap((record) => fields.map((field) => record[field])).find(Boolean)
    // If the first value found is an object or a list, the result is '', so these columns of the
    // entry are always text.
    return ['string', 'number'].includes(typeof found) ? String(found) : ''
  }
  return {
    ...what,
    entity: ENTITIES[what.collection] ?? what.collection,
    code: first(...CODES),
    factory: first('factory'),
    tollPartnerId: first('tollPartnerId'),
    ...who,
    partnerId: who.partnerId || first('tollPartnerId'),
    ts: now,
    ...(what.action === 'update'
      ? { changes: changesOf(old, next) }
      : { summary: summaryOf(what.action === 'create' ? next : old) }),
  }
}

/**
 * An empty string in any of these sets no limit.
 */
export interface AuditFilter {
  action: string
  collection: string
  /** `YYYY-MM-DD`, both included. */
  from: string
  to: string
  search: string
}

/** `dayOf` gives the calendar day of a time. Entries without any time always pass the days. */
export function matchesAudit(entry: AuditEntry, filter: AuditFilter, dayOf: (time: StoredDate) => string): boolean {
  const { action, collection, from, to, search } = filter
  if ((action && entry.action !== action) || (collection && entry.collection !== collection)) return false
  const day = dayOf(entry.ts || entry.at)
  // Days written as `YYYY-MM-DD` sort as text in the order of the calendar. With `from` and `to`
  // both '2026-03-03', only that day passes.
  if (day && ((from && day < from) || (to && day > to))) return false
  const { userName, userEmail, code, docId, entity, factory, partnerId, byPartner } = entry
  const text = [userName, userEmail, code, docId, entity, factory, partnerId].map((one) => one || '').join(' ')
  // The search is one piece of text, not separate words, and ignores case and outer spaces; an
  // empty one matches everything. The added words let 'partner' or 'đối tác' find what was done
  // from partners' accounts.
  return `${text}${byPartner ? ' đối tác partner' : ''}`.toLowerCase().includes(search.trim().toLowerCase())
}
