// Calibration certificates as they are read from a scanned bundle: joined where a batch cut them, and matched to devices.
import type { LabDevice } from '#records/laboratory-devices'
import { daysBetween, isDay } from '#utils/dates'
import { readNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { cycleOf } from './control-plan'

export interface CalibrationPoint {
  channel?: string
  standard?: string | number
  indicated?: string | number
  error?: string | number
  unit?: string
}
export interface ReadCertificate {
  certNo?: string
  /** From 1, over the whole file. */
  pageStart?: number
  pageEnd?: number
  deviceName?: string
  brand?: string
  model?: string
  serial?: string
  idCode?: string
  range?: string
  min?: string
  max?: string
  unit?: string
  d?: string
  resolution?: string
  e?: string
  scaleUnit?: string
  calibRange?: string
  sealNo?: string
  sealNo2?: string
  certOrg?: string
  calibratedAt?: string
  calibDueAt?: string
  cycleMonths?: number
  results?: CalibrationPoint[]
  uncertainty?: string
  correction?: string
  calibResult?: 'dat' | 'khongdat' | 'khongketluan' | ''
  note?: string
  /** Names of fields that the reader is not sure of. */
  uncertainFields?: string[]
}

/** Names, models and serial numbers as they are compared. */
export const textForm = (text = '') => unaccented(text)
/** Codes: without what stands in brackets, and only letters and digits. */
export const codeForm = (text = '') => unaccented(text.replace(/\([^)]*\)|\[[^\]]*\]/g, '')).replace(/[^a-z0-9]/g, '')

// ---- joining

const later = [
  'results',
  'uncertainty',
  'correction',
  'calibResult',
  'calibRange',
  'sealNo',
  'sealNo2',
  'note',
] as const
const ofHead = [
  'deviceName', 'brand', 'model', 'serial', 'idCode', 'range', 'max', 'min', 'unit', 'scaleUnit', 'resolution', 'e', 'd',
  'certOrg', 'calibratedAt', 'calibDueAt', 'cycleMonths',
] as const // prettier-ignore

const isEmpty = (value: unknown) => !value || (Array.isArray(value) && !value.length)
/** Only pages of results: the head lies in another batch. */
const isFragment = ({ deviceName, calibratedAt }: ReadCertificate) => !deviceName && !calibratedAt
export const firstPage = ({ pageStart = 1 }: ReadCertificate) => pageStart
export const lastPage = (one: ReadCertificate) => one.pageEnd ?? firstPage(one)

/** `replies`: the certificates of each batch, in the order of the file. */
export function joinCertificates(replies: readonly (readonly ReadCertificate[])[]): ReadCertificate[] {
  const rows: ReadCertificate[] = []
  const known = new Map<string, ReadCertificate>()
  for (const one of replies.flat()) {
    const number = textForm(one.certNo)
    const before = number ? known.get(number) : undefined
    const joins = before && (firstPage(one) <= lastPage(before) + 1 || isFragment(one) || isFragment(before))
    if (!joins) {
      const row = { ...one }
      rows.push(row)
      if (number) known.set(number, row)
      continue
    }
    const all = before as Record<string, unknown>
    const headless = isFragment(before) && !isFragment(one)
    const [from, to] = [Math.min(firstPage(before), firstPage(one)), Math.max(lastPage(before), lastPage(one))]
    Object.assign(before, { pageStart: from, pageEnd: to })
    for (const field of later) if (isEmpty(all[field]) && !isEmpty(one[field])) all[field] = one[field]
    if (headless) for (const field of ofHead) if (!isEmpty(one[field])) all[field] = one[field]
  }
  return rows
}

/** The certificate's pages, from 0. */
export function pagesOf(one: ReadCertificate, count: number): number[] {
  const from = Math.max(1, firstPage(one))
  const to = Math.min(count, lastPage(one))
  return Array.from({ length: Math.max(0, to - from + 1) }, (_, at) => from - 1 + at)
}

// ---- matching

/** Letters that were left out, put in, replaced, or exchanged with their neighbour. */
function codeDistance(one: string, other: string): number {
  const rows: number[][] = Array.from({ length: one.length + 1 }, (_, i) => [i])
  for (let j = 1; j <= other.length; j++) rows[0]![j] = j
  for (let i = 1; i <= one.length; i++)
    for (let j = 1; j <= other.length; j++) {
      const cost = one[i - 1] === other[j - 1] ? 0 : 1
      let least = Math.min(rows[i - 1]![j]! + 1, rows[i]![j - 1]! + 1, rows[i - 1]![j - 1]! + cost)
      if (i > 1 && j > 1 && one[i - 1] === other[j - 2] && one[i - 2] === other[j - 1])
        least = Math.min(least, rows[i - 2]![j - 2]! + 1)
      rows[i]![j] = least
    }
  return rows[one.length]![other.length]!
}

const parts = /(upper|lower|top|bottom|tren|duoi)$/
type Device = Pick<LabDevice, 'id' | 'code' | 'name' | 'serial'>

/** Devices whose code is nearly that on the certificate: offered, never taken by themselves. */
export function nearDevices<One extends Device>(idCode: string | undefined, devices: readonly One[]) {
  const full = codeForm(idCode)
  if (full.length < 3) return []
  const base = full.replace(parts, '')
  return devices
    .flatMap((device) => {
      const code = codeForm(device.code)
      if (code.length < 3) return []
      const away = Math.min(codeDistance(code, base), codeDistance(code, full))
      return away <= 2 ? [{ device, away }] : []
    })
    .sort((a, b) => a.away - b.away)
    .slice(0, 2)
}

/**
 * The device that carries the certificate's own code, or its serial number and no other does. Where these are two devices, the
 * code has gone to another one since: the serial number stays.
 */
export function deviceOf<One extends Device>({ idCode, serial }: ReadCertificate, devices: readonly One[]) {
  const full = codeForm(idCode)
  const byCode = full && devices.find(({ code }) => [full, full.replace(parts, '')].includes(codeForm(code)))
  const own = textForm(serial)
  const bySerial = own.length > 3 ? devices.filter((one) => textForm(one.serial) === own) : []
  const [device] = bySerial.length === 1 ? bySerial : []
  if (!byCode || !device || device === byCode)
    return byCode ? { device: byCode, how: 'khớp mã trên giấy' } : device && { device, how: 'khớp số sê-ri' }
  return { device, how: `khớp số sê-ri; mã ${idCode} nay là của máy khác` }
}

/** What somebody typed to find a device: its label, its code, its name, or a part that only one label has. */
export function deviceByText<One extends Device>(
  text: string,
  devices: readonly One[],
  labelOf: (device: One) => string,
) {
  const wanted = textForm(text)
  const found = devices.filter((device) => textForm(labelOf(device)).includes(wanted))
  return (
    devices.find((device) => labelOf(device) === text) ??
    devices.find(({ code }) => codeForm(code) && codeForm(code) === codeForm(text)) ??
    devices.find(({ name }) => textForm(name) === wanted) ??
    (found.length === 1 ? found[0] : undefined)
  )
}

const factor = /\b(k|p|t|s)\s*[=≈]\s*[\d.,]+\s*%?/gi
/** U and its unit out of what certificates say: "U = ± 0,3 mg (k = 2; P = 95 %)". No value where it is a formula. */
export function uncertaintyIn(text = ''): { uValue: number | null; unit: string } {
  const [, figure = '', rest = ''] =
    /^(?:.*[=±])?\s*([\d.,]*\d)\s*(.*)$/.exec(text.replace(/\([^)]*\)/g, ' ').replace(factor, ' ')) ?? []
  const [unit = '', more = ''] = rest.split(/[\s;,]+/)
  const isFormula = /^[x×*·+^e]|^10/i.test(unit) || /^[x×*·+]/.test(more)
  return isFormula ? { uValue: null, unit: '' } : { uValue: readNumber(figure), unit }
}

/** Months between calibrations: as the certificate says, else as the device has it; never guessed. */
export function cycleBy(
  { cycleMonths, calibratedAt = '', calibDueAt = '' }: ReadCertificate,
  device?: Pick<LabDevice, 'plan'>,
) {
  if (typeof cycleMonths === 'number' && cycleMonths > 0) return Math.round(cycleMonths)
  if (isDay(calibratedAt) && isDay(calibDueAt) && daysBetween(calibratedAt, calibDueAt) > 0)
    return cycleOf(calibratedAt, calibDueAt)
  return device?.plan?.hieuchuan?.chuKy || device?.plan?.kiemdinh?.chuKy || 0
}
