// Drivers and their vehicles from the fleet sheet, and the addresses of new accounts.
import type { Driver } from '#records/drivers'
import { belowHeading, isFailed, type ReadSheet } from '#utils/papers/excel'
import { unaccented, plainCode } from '#utils/text'

const GROUP = 'Vận chuyển'
const SHEET = 'Đội xe'

export const codeOf = (typed: unknown) =>
  String(typed ?? '')
    .trim()
    .toUpperCase()

/** Who else drives a vehicle that one driver gives back: several may share it, and one of them signs. */
export const otherDriver = (code: string, email: string, drivers: readonly Driver[]) =>
  drivers.find(
    (one) => one.authCreated && one.email !== email && one.vehicles?.some((other) => codeOf(other) === codeOf(code)),
  )

/** "VŨ VĂN LÁI" and "Vũ  Văn Lái" are one driver. */
export const sameDriver = (one: unknown, other: unknown) =>
  plainCode(one).toLowerCase() === plainCode(other).toLowerCase()

/**
 * By the driver's name, the codes of his vehicles in the order of the rows. Only transport counts. `idle` gets the drivers
 * of transport who have no vehicle in the sheet.
 */
export function driversOf(sheets: readonly ReadSheet[], idle: string[] = []): Map<string, string[]> {
  const rows = (sheets.find(({ name }) => unaccented(name) === unaccented(SHEET)) ?? sheets[0])?.rows ?? []
  const column = (row: readonly unknown[], head: string) =>
    row.findIndex((cell) => unaccented(cell).includes(unaccented(head)))
  const start = rows.findIndex((row) => ['Đội xe', 'Số xe', 'Tên tài xế'].every((head) => column(row, head) >= 0))
  const drivers = new Map<string, string[]>()
  if (start < 0) return drivers
  const [group, code, name] = ['Đội xe', 'Số xe', 'Tên tài xế'].map((head) => column(rows[start]!, head)) as [
    number,
    number,
    number,
  ]
  const first = belowHeading(rows, start)
  for (const [at, row] of rows.slice(first).entries()) {
    const failed = [row[group], row[code], row[name]].find(isFailed)
    if (failed && (unaccented(row[group]) === unaccented(GROUP) || isFailed(row[group])))
      throw new Error(`Dòng ${first + at + 1}: ô "${failed}" không đọc được. Sửa trong file rồi nhập lại.`)
    const [vehicle, driver] = [codeOf(row[code]), plainCode(row[name])]
    if (unaccented(row[group]) !== unaccented(GROUP) || !driver) continue
    if (!vehicle) {
      idle.push(driver)
      continue
    }
    const known = [...drivers.keys()].find((other) => sameDriver(other, driver)) ?? driver
    drivers.set(known, [...(drivers.get(known) ?? []), vehicle])
  }
  return drivers
}

/** A free address for a new account; undefined for a name without a letter or digit. `used`: in small letters. */
export function newAddress(name: string, used: ReadonlySet<string>, domain: string): string | undefined {
  const letters = unaccented(name).replace(/[^a-z0-9]/g, '')
  if (!letters) return undefined
  for (let number = 1; ; number++) {
    const address = `taixe.${letters}${number > 1 ? number : ''}@${domain}`
    if (!used.has(address)) return address
  }
}
