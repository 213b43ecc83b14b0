// Rows of a spreadsheet as documents of the register, still without their files.
import { TYPE_LEVEL } from '#iso/constants'
import { codeOf } from '#iso/documents/core/codes'
import { parseIsoClauses, parseStandardsCSV } from '#iso/core/standards'
import type { IsoDocument } from '#records/iso-documents'
import { dayOf } from '#utils/dates'

export type Row = Record<string, unknown>
export const text = (cell: unknown) => String(cell ?? '').trim()

/** By the heads in the first row; rows without anything are left out. */
export function rowsOf([heads = [], ...lines]: readonly (readonly unknown[])[]): Row[] {
  return lines
    .filter((line) => line.some((cell) => text(cell)))
    .map((line) => Object.fromEntries(heads.flatMap((head, at) => (text(head) ? [[text(head), line[at] ?? '']] : []))))
}

/** A date cell holds a serial number; what is no date stays as it was written. */
export const dayIn = ({ NgayBanHanh, NgayHL }: Row) => {
  const cell = text(NgayBanHanh) ? NgayBanHanh : NgayHL
  return dayOf(cell as string) || text(cell)
}

export const isKnownType = (type: string) => Object.hasOwn(TYPE_LEVEL, type)

/** Undefined for a row without a code, a standard or a known type. */
export function documentIn(row: Row): Omit<IsoDocument, 'id'> | undefined {
  const standards = parseStandardsCSV(row.Standards || row.Standard)
  const docCode = codeOf(row.Ma)
  const type = text(row.Loai) || 'dept_procedure'
  if (!standards.length || !docCode || !isKnownType(type)) return undefined
  return {
    standards,
    standard: standards[0]!,
    docCode,
    title: text(row.Ten) || docCode,
    type,
    level: TYPE_LEVEL[type]!,
    department: text(row.PhongBan),
    owner: text(row.Owner),
    currentVersion: text(row.PhienBan) || '0',
    effectiveDate: dayIn(row),
    description: text(row.MoTa),
    labIndicators: parseIsoClauses(row.ChiTieu),
    status: 'pending_upload',
  }
}
