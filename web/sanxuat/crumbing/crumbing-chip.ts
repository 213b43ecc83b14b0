// The shift that rolled a trough, which is the shift of its trolleys.
import { shiftChip } from '#sanxuat/processing/entry-table'
import { coagulationDay, rollingWindowsOf } from '#sanxuat/processing/shift-windows'
import type { CrumbingRow } from './crumbing-rows'

export function rowChip(row: CrumbingRow | undefined, id: string) {
  if (!row) return shiftChip({ id, code: null, reason: 'Mương chưa Cán → chưa xác định ca' })
  const { shift, crew } = row.sheet
  const planned = rollingWindowsOf(row.line, coagulationDay())?.find(({ code }) => code === shift)
  return shiftChip({ id, code: shift || null, crew: crew || planned?.crew, reason: 'Phiếu cán chưa có ca' })
}
