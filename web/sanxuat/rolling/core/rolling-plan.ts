// What becomes of the sheets when times of rolling are entered: a sheet holds the troughs of one line and batch day that
// one shift rolled on one day. Only troughs that were typed move; all others stay where they are stored.
import type { LineRecord, RolledTrough } from '#records/line-records'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { minuteOnSheet, rolledTroughs } from './rolling-order'
import type { RollingWindow } from './rolling-windows'
import { laterStep, recordTroughs, troughOf } from './troughs'

export interface TypedRolling {
  line: string
  /** Day of coagulation. */
  coagulated: string
  muong: number
  /** `HH:MM`; '' takes the rolling back. */
  time: string
  /** Day of rolling. */
  day: string
  shift: string
  crew?: string
  /** On which the shift begins. */
  startDate?: string
}

export interface SheetPlan extends Omit<TypedRolling, 'muong' | 'time'> {
  /** None: the sheet is new. */
  record?: LineRecord
  rolled: RolledTrough[]
  muongNumbers: number[]
}

/** A trough that trolleys were filled from stays on the sheet that holds them. */
export interface HeldTrough {
  typed: TypedRolling
  step: 'Sấy' | 'Băm tinh'
  record: LineRecord
}

interface Draft extends Omit<SheetPlan, 'rolled' | 'muongNumbers'> {
  rolled: Map<number, RolledTrough>
  troughs: Set<number>
  changed: boolean
}

const draftOf = (record: LineRecord): Draft => ({
  record,
  line: record.productionLine ?? '',
  coagulated: record.taodongDate ?? '',
  day: productionDay(record),
  shift: record.shift ?? '',
  rolled: new Map(rolledTroughs(record).map((rolled, at) => [troughOf(rolled, at), rolled])),
  troughs: new Set(recordTroughs(record)),
  changed: false,
})

/** It only dries what was inside over night, and names the batches of that: those of other troughs would take their place. */
const onlyDries = ({ record }: Draft) => !!record?.stageData?.say?.overnightFrom

/**
 * The sheets as they are to be written. `refused`: nothing was changed for these; `kept`: the new time was taken, but the
 * trough did not go to the sheet of its new day or shift.
 */
export function planRolling(
  typed: readonly TypedRolling[],
  records: readonly LineRecord[],
  windowsOf: (line: string) => readonly RollingWindow[] | undefined,
) {
  const drafts = records.filter(({ deletedAt }) => !deletedAt).map(draftOf)
  const refused: HeldTrough[] = []
  const kept: HeldTrough[] = []
  const release = (draft: Draft, trough: number) => {
    draft.rolled.delete(trough)
    draft.troughs.delete(trough)
    draft.changed = true
  }

  for (const one of [...typed].sort((a, b) => Number(!!a.time) - Number(!!b.time))) {
    const { line, coagulated, muong, time, day, shift } = one
    const holders = drafts.filter(
      (draft) => draft.coagulated === coagulated && (draft.troughs.has(muong) || draft.rolled.has(muong)),
    )
    const used = holders.flatMap((draft) => {
      const step = draft.record && laterStep(draft.record, muong)
      return step ? [{ draft, held: { typed: one, step, record: draft.record! } }] : []
    })[0]
    if (used && (!time || used.draft.line !== line)) {
      refused.push(used.held)
      continue
    }
    if (!time) {
      for (const draft of holders) if (draft.line === line) release(draft, muong)
      continue
    }
    let target =
      used?.draft ??
      drafts.find(
        (draft) =>
          draft.line === line &&
          draft.coagulated === coagulated &&
          draft.day === day &&
          draft.shift === shift &&
          (!onlyDries(draft) || draft.troughs.has(muong)),
      )
    if (!target) {
      const { crew, startDate } = one
      target = { line, coagulated, day, shift, crew, startDate, rolled: new Map(), troughs: new Set(), changed: true }
      drafts.push(target)
    }
    if (used && (target.day !== day || target.shift !== shift)) kept.push(used.held)
    for (const draft of holders) if (draft !== target) release(draft, muong)
    const before = target.rolled.get(muong)
    const canDate = used ? (before?.canDate ?? target.day) : day
    target.rolled.set(muong, { ...before, muong, tgBatDau: time, canDate })
    target.troughs.add(muong)
    target.changed = true
  }

  const sheets = drafts
    .filter(({ changed }) => changed)
    .map(({ record, line, coagulated, day, shift, crew, startDate, rolled, troughs }): SheetPlan => {
      const muongNumbers = [...troughs].sort((a, b) => a - b)
      const channels = [...rolled].map(([muong, entry]) => ({ ...entry, muong }))
      const inTime = rollingsInOrder(channels, muongNumbers, shift, windowsOf(line))
      return { record, line, coagulated, day, shift, crew, startDate, muongNumbers, rolled: inTime }
    })
  return { sheets, refused, kept }
}

/** By the clock across midnight; a trough is done when the next one begins. */
export function rollingsInOrder(
  channels: (RolledTrough & { muong: number })[],
  numbers: readonly number[],
  shift: string,
  windows?: readonly RollingWindow[],
): RolledTrough[] {
  const minute = minuteOnSheet({ shift, stageData: { canmu: { params: { canmuChannels: channels } } } }, windows)
  const order = new Map(channels.map((channel) => [channel, minute(channel.tgBatDau) ?? 0]))
  const sorted = [...channels].sort((a, b) => order.get(a)! - order.get(b)! || a.muong - b.muong)
  return sorted.map((channel, at) => {
    const place = numbers.indexOf(channel.muong)
    // Older sheets do not name all troughs that they rolled.
    return { ...channel, idx: place < 0 ? at : place, tgKetThuc: sorted[at + 1]?.tgBatDau ?? null }
  })
}
