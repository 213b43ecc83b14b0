// Above the drying of a sheet stands who handed it over to whom; the entries are stored with it.
import type { ShiftHandover } from '#records/line-records'
import { registerRows, openedSheet } from '#sanxuat/processing/form-rows'
import { dryingSheet, handoverBar } from '#sanxuat/shifts/shift-handover'

registerRows('say', {
  view: () => (openedSheet.batch ? '' : handoverBar()),
  load(entry) {
    dryingSheet.recordId = openedSheet.record?.id ?? ''
    dryingSheet.ovenId = String(entry?.ovenId ?? '')
    dryingSheet.handovers = [...((entry?.shiftHandovers as ShiftHandover[] | undefined) ?? [])]
  },
  collect: () => (dryingSheet.handovers.length ? { shiftHandovers: [...dryingSheet.handovers] } : {}),
  shared: { shiftHandovers: ({ at, action }: ShiftHandover) => `${at} ${action}` },
})
