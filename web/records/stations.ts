// What the weighing applications of the reception points and of the purchase stations share with the suite: the accounts
// of their operators, and their logs of changed and deleted slips. Times are ISO texts.

export const STATION_ACCOUNTS = 'cansanluong_users'
export const PURCHASE_ACCOUNTS = 'thumua_users'
/** The document among the purchase accounts in which their application lists its permissions. */
export const PERMISSION_CATALOG = '_danh_muc_quyen'
export const PURCHASE_FACTORIES = 'thumua_dm_cat_factories'
export const PURCHASE_STATIONS = 'thumua_dm_cat_stations'
export const STATION_LOG = 'cansanluong_edit_history'
export const PURCHASE_LOG = 'thumua_edit_history'

/** 1 or 0, as the stations store it. */
export type StoredFlag = 0 | 1

/** The stations copy the accounts and check passwords themselves; each has an "admin" of its own, who is never here. */
interface Account {
  username: string
  fullName?: string
  /** bcrypt, cost 10. */
  password_hash?: string
  /** 0: locked. Missing: active. */
  active?: StoredFlag
  /** The stations drop, or lock, the account at their next synchronisation. */
  deleted?: StoredFlag
  updatedAt?: string
  updatedBy?: string
}

export interface StationAccount extends Account {
  role?: 'user' | 'admin'
  /** Team and reception point that the station offers first. */
  defaultDoi?: string
  defaultTo?: string
  /** May type a weight, edit recorded slips, record losses. */
  allowManualInput?: StoredFlag
  allowEdit?: StoredFlag
  allowHaoHut?: StoredFlag
}

export interface PurchaseAccount extends Account {
  /** One of the purchase roles; `tm_deputy` may always do everything. */
  role?: string
  /** Empty: every factory, every station. */
  factoryCode?: string
  stationCode?: string
  purchasePoint?: string
  /** 1: what the role may do; 0: `permissions`. */
  quyenTheoVaiTro?: StoredFlag
  permissions?: string[]
  nguon?: string
}

/** `_danh_muc_quyen`: JSON texts of `PermissionGroup[]`, and of the keys that each role has. */
export interface PermissionDocument {
  nhom?: string
  preset?: string
}
export interface PermissionGroup {
  key: string
  label: string
  color?: string
  permissions: { key: string; label: string }[]
}

export interface PurchaseFactory {
  code?: string
  name?: string
  shortName?: string
  active?: StoredFlag | boolean
}
export interface PurchaseStation {
  code?: string
  name?: string
  /** Codes, parted by commas. */
  factories?: string
  active?: StoredFlag | boolean
}

interface LogEntry {
  /** Day of the slip `YYYY-MM-DD`. */
  ngay: string
  /** Text that sorts by time. */
  editedAt?: string
  /** The field, or a text that begins with "DELETE"; then `oldValue` is the whole slip as JSON. */
  fieldName?: string
  oldValue?: string | number | null
  newValue?: string | number | null
}
export interface StationLogEntry extends LogEntry {
  sodangky?: string | number
  idnhanvien?: string
  ten_nvns?: string
  idphongban?: string
  idbophan?: string
  editedByFullname?: string
  editedByUsername?: string
  machine_name?: string
}
export interface PurchaseLogEntry extends LogEntry {
  soPhieu?: string | number
  /** Vehicle and customer. */
  xe?: string
  khach?: string
  /** Team. */
  doi?: string
  nhaMay?: string
  /** The station's table. */
  bang?: string
  lyDo?: string
  nguoiSua?: string
  tenMay?: string
  may?: string
}
