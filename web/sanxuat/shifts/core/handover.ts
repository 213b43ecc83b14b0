// One drying sheet serves several shifts: who ended, who took over, and what goes on in the next day's sheet.
import type { DryingTrolley, LineRecord, ShiftHandover } from '#records/line-records'
import { dryingTrolleys, runDay } from '#sanxuat/lines/core/line-days'

export interface HandoverState {
  /** The person's shift; people without one act for any. */
  myShift: string | null
  isAdmin: boolean
  lastEndAction: ShiftHandover | null
  lastAcceptAction: ShiftHandover | null
  /** A shift has ended, and nobody has taken over since. */
  needsAcceptance: boolean
  isMyShiftEnded: boolean
}

export function handoverState(entries: readonly ShiftHandover[], myShift: string | null): HandoverState {
  const latest = (action: ShiftHandover['action']) =>
    [...entries].reverse().find((entry) => entry.action === action) ?? null
  const [end, accept] = [latest('end_shift'), latest('accept_shift')]
  const needsAcceptance = !!end && (!accept || Date.parse(accept.at) < Date.parse(end.at))
  return {
    myShift,
    isAdmin: myShift === null,
    lastEndAction: end,
    lastAcceptAction: accept,
    needsAcceptance,
    isMyShiftEnded: needsAcceptance && myShift !== null && end.shiftCode === myShift,
  }
}

/** The next day's sheet of the trolleys that are still in the oven. They keep their troughs, and with them their origin. */
export function carriedOver(
  record: LineRecord,
  numbers: readonly number[],
  next: { date: string; shift: string; crew?: string; recordCode: string },
): Omit<LineRecord, 'id'> {
  const trolleys = dryingTrolleys(record)
    .filter(({ trolleyNo, timeOut }) => numbers.includes(Number(trolleyNo)) && !timeOut)
    .map(({ exitedByShift: _by, ...trolley }): DryingTrolley => {
      return { ...trolley, dateIn: trolley.dateIn || runDay(record), overnight: true }
    })
  const troughs = new Set(trolleys.flatMap(({ muongNos = [] }) => muongNos))
  const { factory, productionLine, lineGroup, taodongDate, product, linkedBatches = [] } = record
  const { storageCompartment, storageBinLabel, storageInfo } = record
  const optional = { lineGroup, taodongDate, product, storageCompartment, storageBinLabel, storageInfo }
  return {
    factory,
    productionLine,
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined)),
    ...next,
    shiftStartDate: next.date,
    // The troughs stay with the sheet that rolled them.
    muongNumbers: [],
    linkedBatches: linkedBatches
      .map((link) => ({ ...link, muongs: link.muongs.filter((trough) => troughs.has(trough)) }))
      .filter(({ muongs }) => muongs.length),
    currentStage: 'say',
    status: 'processing',
    stageData: {
      say: {
        ovenId: record.stageData?.say?.ovenId ?? '',
        overnightFrom: { recordId: record.id, recordCode: record.recordCode ?? '', date: record.date ?? '' },
        trolleyDrying: trolleys,
      },
    },
  }
}
