// The weighing stations of the sample company: accounts of their operators, and slips that were changed or deleted in
// the last days up to today.
import { sampleTeams } from '#backend/seed/organisation'
import { randomUUID } from 'node:crypto'
import bcrypt from 'bcryptjs'
import type { Backend } from '#backend/services'
import { type FactoryCode, factories } from '#records/factories'
import { COL } from '#records/garden'
import {
  PERMISSION_CATALOG,
  type PermissionDocument,
  type PermissionGroup,
  PURCHASE_ACCOUNTS,
  PURCHASE_FACTORIES,
  PURCHASE_LOG,
  PURCHASE_STATIONS,
  type PurchaseAccount,
  type PurchaseFactory,
  type PurchaseLogEntry,
  type PurchaseStation,
  STATION_ACCOUNTS,
  STATION_LOG,
  type StationAccount,
  type StationLogEntry,
} from '#records/stations'
import type { Worker } from '#records/workers'
import { ThuMuaConfig } from '#thumua/config'
import { addDays, today } from '#utils/dates'
import { dice } from '#backend/seed/dice'
import { unitId } from '#backend/sanluong/seed/garden'
import type { SampleRecords } from '#backend/seed/index'

/**
 * The position counts. `accounts` gives the name at a team's row to that team's operator, and
 * `logs` takes the one at the slip's number, 1 to 4, so the names at 0 and 5 change no slip.
 */
const operators = ['Nguyễn Văn Tín', 'Trần Thị Mận', 'Lê Hữu Phước', 'Điểu Sơn', 'Phạm Thị Lài', 'Võ Minh Tâm']

/**
 * The keys bound what a role can be given: `purchaseCatalogs` drops from the role presets every
 * key that stands in no group here. The whole list is stored as JSON text.
 */
const permissions: PermissionGroup[] = [
  {
    key: 'can',
    label: 'Cân mủ',
    color: '#0b6b3a',
    permissions: [
      { key: 'weigh', label: 'Cân xe vào, xe ra' },
      { key: 'view_daily', label: 'Xem phiếu trong ngày' },
      { key: 'edit_daily', label: 'Sửa phiếu trong ngày' },
    ],
  },
  {
    key: 'tsc',
    label: 'Mã hóa và TSC',
    color: '#0b4f8f',
    permissions: [
      { key: 'encode', label: 'Mã hóa mẫu' },
      { key: 'view_encoding', label: 'Xem mã mẫu' },
      { key: 'tsc_qlcl', label: 'Nhập TSC của phòng chất lượng' },
      { key: 'tsc_nm', label: 'Nhập TSC của nhà máy' },
      { key: 'view_tsc', label: 'Xem TSC' },
    ],
  },
  {
    key: 'tien',
    label: 'Giá và thanh toán',
    color: '#7a4400',
    permissions: [
      { key: 'view_reports', label: 'Xem báo cáo' },
      { key: 'set_price', label: 'Đặt đơn giá' },
      { key: 'payment', label: 'Thanh toán' },
    ],
  },
]

function accounts(password_hash: string): SampleRecords {
  // Where these are spread decides who wins: a station account sets `active` after them, so its
  // own value holds; a purchase account spreads them last, so nothing in `more` can change them.
  const stamps = {
    password_hash,
    active: 1,
    deleted: 0,
    updatedAt: new Date().toISOString(),
    updatedBy: 'admin',
  } as const
  const records: SampleRecords = {}
  // The row spreads the cases over the teams: row 0 is the admin, with manual input and editing;
  // row 3 has manual input (3 % 3 is 0) but no editing (3 % 2 is 1); row 5 is switched off.
  for (const [row, prefix] of sampleTeams.entries()) {
    const username = `can.${prefix.toLowerCase()}`
    records[`${STATION_ACCOUNTS}/${username}`] = {
      username,
      fullName: operators[row],
      role: row ? 'user' : 'admin',
      defaultDoi: unitId(prefix),
      defaultTo: `${unitId(prefix)}.BP.1`,
      allowManualInput: row % 3 ? 0 : 1,
      allowEdit: row % 2 ? 0 : 1,
      allowHaoHut: 0,
      ...stamps,
      active: row === 5 ? 0 : 1,
    } satisfies StationAccount
  }
  // The third part overrides the defaults set in the loop below: the second buyer turns
  // `quyenTheoVaiTro` from 1 to 0 and brings a list of permissions of his own.
  const buyers: [username: string, fullName: string, more: Partial<PurchaseAccount>][] = [
    ['tm.can1', 'Hồ Văn Lực', { role: 'tm_weigher', factoryCode: 'A1', stationCode: 'VELOA' }],
    [
      'tm.can2',
      'Bùi Thị Nhàn',
      { role: 'tm_weigher', quyenTheoVaiTro: 0, permissions: ['weigh', 'view_daily', 'view_tsc'] },
    ],
    ['tm.mahoa', 'Đặng Quốc Huy', { role: 'tm_encoder' }],
    ['tm.phoban', 'Lâm Thị Thu Cúc', { role: 'tm_deputy' }],
  ]
  for (const [username, fullName, more] of buyers)
    records[`${PURCHASE_ACCOUNTS}/${username}`] = {
      username,
      fullName,
      quyenTheoVaiTro: 1,
      nguon: 'web',
      ...more,
      ...stamps,
    } satisfies PurchaseAccount
  return records
}

function purchaseCatalogs(): SampleRecords {
  const known = new Set(permissions.flatMap((group) => group.permissions.map(({ key }) => key)))
  const preset = Object.entries(ThuMuaConfig.TM_ROLES).map(([role, { permissions: keys }]) => [
    role,
    keys.filter((key) => known.has(key)),
  ])
  // This document lies in the collection of the accounts, under an id of its own, but has not the
  // shape of an account: whoever lists that collection meets it, too.
  const records: SampleRecords = {
    [`${PURCHASE_ACCOUNTS}/${PERMISSION_CATALOG}`]: {
      nhom: JSON.stringify(permissions),
      preset: JSON.stringify(Object.fromEntries(preset)),
    } satisfies PermissionDocument,
  }
  for (const code of Object.keys(factories) as FactoryCode[])
    records[`${PURCHASE_FACTORIES}/${code}`] = { code, name: factories[code].name, active: 1 } satisfies PurchaseFactory
  for (const { id: code, name, factory } of ThuMuaConfig.PURCHASE_POINTS)
    records[`${PURCHASE_STATIONS}/${code}`] = { code, name, factories: factory, active: 1 } satisfies PurchaseStation
  return records
}

/**
 * Reads the workers from the backend, so they must be stored before this runs: a number without a
 * worker gives no slip, and with none stored only the purchase log is filled.
 */
function logs({ documents }: Backend): SampleRecords {
  const chance = dice(77)
  const records: SampleRecords = {}
  const now = today()
  for (let back = 0; back < 12; back++) {
    const ngay = addDays(now, -back)
    // 2026-03-05 becomes 260305, the start of the day's ids and slip numbers.
    const slip = ngay.slice(2).replaceAll('-', '')
    /** Shortly after five in the morning there. */
    const at = (minute: number) => `${addDays(ngay, -1)}T22:${String(minute).padStart(2, '0')}:00.000Z`
    for (let number = 1; number <= 4; number++) {
      const idnhanvien = `CN${String(1 + Math.floor(chance() * 1200)).padStart(5, '0')}`
      const worker = documents.get<Worker>(`${COL.workers}/${idnhanvien}`)
      if (!worker) continue
      // Rounded in tenths: a draw of 0.5 gives 280, so 28 kg; the range is 18 to 38.
      const kg = Math.round(180 + 200 * chance()) / 10
      // Slip 4 was deleted, with the old record as JSON and nothing new; slip 3 has another TSC;
      // slips 1 and 2 gain 2 kg, 28 becoming 30, rounded again so that no long fraction is
      // written.
      const [fieldName, oldValue, newValue] =
        number === 4
          ? ['DELETE', JSON.stringify({ nuoc: kg, chen: 3.5, dong: 0, day: 0.4 }), '']
          : number === 3
            ? ['nuoc_tsc', '29.5', '31.2']
            : ['nuoc', String(kg), String(Math.round(kg * 10 + 20) / 10)]
      records[`${STATION_LOG}/${slip}-${number}`] = {
        ngay,
        editedAt: at(number * 9),
        sodangky: `${slip}-${100 + number}`,
        idnhanvien,
        ten_nvns: worker.ten_nhanvien,
        idphongban: worker.idphongban,
        idbophan: worker.idbophan,
        fieldName,
        oldValue,
        newValue,
        editedByFullname: operators[number],
        machine_name: `CAN-${number}`,
      } satisfies StationLogEntry
    }
    // Every other day, six in all: for 0, 4 and 8 days back a corrected weight, for 2, 6 and 10 a
    // deletion. There is at most one a day, so the date alone is id enough.
    if (back % 2 === 0)
      records[`${PURCHASE_LOG}/${slip}`] = {
        ngay,
        editedAt: at(50),
        soPhieu: `TM${slip}01`,
        xe: '93C-112.08',
        khach: 'Nguyễn Văn Sáu',
        nhaMay: 'A1',
        bang: 'weighings',
        fieldName: back % 4 ? 'DELETE' : 'netWeight',
        oldValue: back % 4 ? JSON.stringify({ netWeight: 412 }) : '412',
        newValue: back % 4 ? '' : '421',
        lyDo: back % 4 ? 'Cân trùng phiếu' : 'Ghi nhầm số',
        nguoiSua: 'Hồ Văn Lực',
        tenMay: 'CAN-VELOA',
      } satisfies PurchaseLogEntry
  }
  return records
}

/** Nobody knows the passwords: an administrator sets new ones. */
export const sample = async (backend: Backend): Promise<SampleRecords> => ({
  ...accounts(await bcrypt.hash(randomUUID(), 10)),
  ...purchaseCatalogs(),
  ...logs(backend),
})
