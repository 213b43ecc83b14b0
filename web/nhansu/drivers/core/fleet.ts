// Drivers and their vehicles from the fleet sheet, and the addresses of new accounts.
import type { ReadSheet } from '#utils/excel'
import { fold } from '#utils/text'

const GROUP = 'Vận chuyển'
const SHEET = 'Đội xe'

export const codeOf = (typed: unknown) =>
  String(typed ?? '')
    .trim()
    .toUpperCase()

/** By the driver's name, the codes of his vehicles in the order of the rows. Only transport counts. */
export function driversOf(sheets: readonly ReadSheet[]): Map<string, string[]> {
  const rows = (sheets.find(({ name }) => name.trim() === SHEET) ?? sheets[0])?.rows ?? []
  const column = (row: readonly unknown[], head: string) => row.findIndex((cell) => fold(cell).includes(fold(head)))
  const start = rows.findIndex((row) => ['Đội xe', 'Số xe', 'Tên tài xế'].every((head) => column(row, head) >= 0))
  const drivers = new Map<string, string[]>()
  if (start < 0) return drivers
  const [group, code, name] = ['Đội xe', 'Số xe', 'Tên tài xế'].map((head) => column(rows[start]!, head)) as [
    number,
    number,
    number,
  ]
  for (const row of rows.slice(start + 1)) {
    const [vehicle, driver] = [codeOf(row[code]), String(row[name] ?? '').trim()]
    if (String(row[group] ?? '').trim() !== GROUP || !vehicle || !driver) continue
    drivers.set(driver, [...(drivers.get(driver) ?? []), vehicle])
  }
  return drivers
}

/** A free address for a new account; undefined for a name without a letter or digit. `used`: in small letters. */
export function newAddress(name: string, used: ReadonlySet<string>, domain: string): string | undefined {
  const letters = fold(name).replace(/[^a-z0-9]/g, '')
  if (!letters) return undefined
  for (let number = 1; ; number++) {
    const address = `taixe.${letters}${number > 1 ? number : ''}@${domain}`
    if (!used.has(address)) return address
  }
}
