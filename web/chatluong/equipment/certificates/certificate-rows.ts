// The certificates of a bundle as somebody looks them over, and the records that they become.
import { DEVICE_RECORD_FIELDS, type DeviceRecord, type LabDevice } from '#records/laboratory-devices'
import { controlPlanOf, mainOf, planFromRecords } from '#chatluong/equipment/core/control-plan'
import { congThang } from '#chatluong/frame/core/month-rule'
import {
  codeForm,
  cycleBy,
  deviceOf,
  lastPage,
  type ReadCertificate,
  firstPage,
  textForm,
  uncertaintyIn,
} from '#chatluong/equipment/core/scanned-certificates'
import { faultsOf } from '#utils/documents/declared'
import type { Recorded } from './certificate-reading'

export interface ImportRow {
  /** As it was read. */
  read: ReadCertificate
  /** With what somebody has corrected. */
  cert: ReadCertificate
  equipId: string
  /** How the device was found. */
  how: string
  /** What stands in the field of the device when it is not the device's name. */
  typed?: string
  chosen: boolean
  /** The record that has its number. */
  recorded?: Recorded
  /** The page on which the same certificate lies once more, further in front. */
  copyOf?: number
  /** Already written in this run. */
  applied?: boolean
}

export const certificateNumber = ({ cert }: ImportRow) => (cert.certNo ?? '').trim()
/** Without these nobody finds the record again, and no plan follows from it. */
export const missingFields = (row: ImportRow) =>
  [!certificateNumber(row) && 'số giấy', !row.cert.calibratedAt && 'ngày hiệu chuẩn'].filter(Boolean).join(', ')
/** Days that cannot be: a year was misread, or mistyped. */
export const faultsIn = (row: ImportRow) =>
  faultsOf(DEVICE_RECORD_FIELDS, certificateRecord({ ...row, recorded: undefined })).filter(({ unlikely }) => !unlikely)
/** What the reader was not sure of, did not find, or read as days that cannot be, is corrected by the paper. */
export function isOpen(row: ImportRow, field: 'certNo' | 'calibratedAt' | 'calibDueAt') {
  const { read, applied } = row
  if (applied) return false
  const isMissing = field !== 'calibDueAt' && !read[field]
  const isWrong = field !== 'certNo' && !!faultsIn({ ...row, cert: read }).length
  return isMissing || isWrong || !!read.uncertainFields?.includes(field)
}
export const isReady = (row: ImportRow) =>
  row.chosen && !!row.equipId && !row.applied && !missingFields(row) && !faultsIn(row).length

const same = (one: ReadCertificate, other: ReadCertificate) =>
  (['certNo', 'calibratedAt', 'idCode', 'serial'] as const).every((key) => textForm(one[key]) === textForm(other[key]))

/** A row for each certificate. `before`: those of an earlier reading, with what was done to them since. */
export function rowsOf(
  certificates: readonly ReadCertificate[],
  devices: readonly LabDevice[],
  before: readonly ImportRow[] = [],
): ImportRow[] {
  const left = new Set(before)
  return certificates.map((read, at) => {
    const isPart = ({ read: one }: ImportRow) =>
      textForm(one.certNo) === textForm(read.certNo) &&
      firstPage(one) >= firstPage(read) &&
      lastPage(one) <= lastPage(read)
    const old = [...left].find(isPart)
    if (old) left.delete(old)
    if (old && firstPage(old.read) === firstPage(read) && lastPage(old.read) === lastPage(read)) return old
    const found = deviceOf(read, devices)
    const copy = read.certNo ? certificates.slice(0, at).find((one) => same(one, read)) : undefined
    const row: ImportRow = {
      read,
      cert: { ...read },
      equipId: found?.device.id ?? '',
      how: found?.how ?? 'chưa chọn',
      chosen: !copy,
      copyOf: copy && firstPage(copy),
    }
    if (!old) return row
    // Pages of it came later: what is stored already has to be written once more.
    const { equipId, how, chosen, recorded, applied } = old
    return { ...row, ...(equipId && { equipId, how }), chosen: chosen || !!applied, recorded }
  })
}

/** Takes over what is recorded already (`known` by the numbers' `codeForm`), and answers how many rows did not know it: they are not ticked any more. */
export function markRecorded(
  rows: readonly ImportRow[],
  known: ReadonlyMap<string, readonly Recorded[]>,
  devices: readonly LabDevice[],
) {
  let news = 0
  for (const row of rows) {
    const likeness = ({ ngay, equipId }: Recorded) => +(ngay === row.cert.calibratedAt) + +(equipId === row.equipId)
    // Two bodies may have given the same number.
    const [found] = [...(known.get(codeForm(certificateNumber(row))) ?? [])].sort((a, b) => likeness(b) - likeness(a))
    if (found && !row.recorded) {
      row.chosen = false
      // Somebody has moved it to the device that was meant: written over, it stays there.
      const isMoved = found.ngay === row.cert.calibratedAt && found.equipId !== row.equipId
      if (isMoved && devices.some(({ id }) => id === found.equipId))
        Object.assign(row, { equipId: found.equipId, how: 'theo hồ sơ đã có' })
      news++
    }
    row.recorded = found
  }
  return news
}

export const verdictLooks: Record<string, readonly [string, string]> = {
  dat: ['Đạt', 'text-success'],
  khongdat: ['Không đạt', 'text-danger'],
  khongketluan: ['Không kết luận', 'text-secondary'],
}

type Fields = Omit<DeviceRecord, 'id'>

/** The record of a certificate. Over an older one goes only what the certificate says. */
export function certificateRecord({ cert, equipId, recorded }: ImportRow, device?: LabDevice): Partial<Fields> {
  const { calibratedAt: ngay = '', calibDueAt, certOrg = '', certNo = '', calibResult = '' } = cert
  const cycle = cycleBy(cert, device)
  const { uValue, unit } = uncertaintyIn(cert.uncertainty)
  const content = [
    cert.calibRange && `HC: ${cert.calibRange}`,
    (cert.sealNo || cert.sealNo2) && `Tem ${[cert.sealNo, cert.sealNo2].filter(Boolean).join(', ')}`,
    cert.correction && `Hiệu chính ${cert.correction}`,
    cert.note,
  ]
  const fields = {
    equipId,
    ngay,
    donVi: certOrg,
    soGiay: certNo.trim(),
    noiDung: content.filter(Boolean).join(' · '),
    hanKeTiep: calibDueAt || (ngay && cycle ? congThang(ngay, cycle) : ''),
    uValue,
    unit: uValue === null ? '' : unit || cert.unit || device?.unit || '',
    ketQua: calibResult === 'dat' ? 'Đạt' : calibResult === 'khongdat' ? 'Không đạt' : '',
  } satisfies Partial<Fields>
  if (recorded) return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== '' && value !== null))
  return { loai: device?.controlType === 'kiemdinh' ? 'kiemdinh' : 'hieuchuan', ...fields }
}

/** The milestone and the due date that these certificates leave the device with. */
export function planAfter(rows: readonly ImportRow[], device: LabDevice) {
  const records = rows.map(
    (row) => ({ ...certificateRecord({ ...row, recorded: undefined }, device), id: '' }) as DeviceRecord,
  )
  const { calibDate, nextCalibDate } = planFromRecords(device, records)
  const { moc = '' } = mainOf(controlPlanOf(device)) ?? {}
  return moc > calibDate ? { from: moc, due: device.nextCalibDate ?? '' } : { from: calibDate, due: nextCalibDate }
}
