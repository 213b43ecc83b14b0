// The way of a line record's rubber: which troughs a trolley or a lot came from, where its trolleys went, and the order of its
// history.
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { LINE_STAGES, type LineStage, type StageEntry, type TimelineEntry } from '#records/production-stages'
import { firstTime } from '#sanxuat/crumbing/core/filled-trolleys'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'

/** Oldest first; entries without a time before all others. */
export const timelineInOrder = (timeline: readonly TimelineEntry[] = []) =>
  timeline
    .map((entry) => ({ ...entry, time: entry.timestamp ?? entry.at ?? '' }))
    .sort((one, other) => (one.time < other.time ? -1 : one.time > other.time ? 1 : 0))

/** Trolleys of the record that another line took over. */
export const handedOver = (record: Pick<LineRecord, 'id'>, others: readonly LineRecord[]) =>
  others
    .filter(({ id }) => id !== record.id)
    .flatMap((other) =>
      dryingTrolleys(other)
        .filter(({ transferred, fromRecordId }) => transferred && fromRecordId === record.id)
        .map(({ trolleyNo }) => ({ trolleyNo, line: other.productionLine || '?' })),
    )

export interface TracedStage {
  stage: LineStage
  state: 'completed' | 'active' | 'pending'
  time: string
  /** The line on which its trolleys are dried. */
  elsewhere: string
}

export function tracedStages(record: LineRecord, others: readonly LineRecord[]): TracedStage[] {
  const current = LINE_STAGES.indexOf(record.currentStage!)
  const [away] = handedOver(record, others)
  return LINE_STAGES.map((stage, place) => {
    const entry = record.stageData?.[stage] as StageEntry | undefined
    const gone = stage === 'say' && away ? away.line : ''
    const reached = current < 0 || place > current ? 'pending' : place < current ? 'completed' : 'active'
    const state = reached === 'pending' && gone && !entry ? 'completed' : reached
    return { stage, state, time: entry ? startOf(entry) : '', elsewhere: gone }
  })
}

function startOf({ stageTimeStart, params }: StageEntry): string {
  const rolled = (params?.canmuChannels ?? []) as { tgBatDau?: string }[]
  return stageTimeStart || firstTime(rolled.map(({ tgBatDau }) => tgBatDau))
}

/** Only these trolleys; nothing: all of the record. */
export const trolleysByNumber = (record: LineRecord, numbers?: readonly (string | number)[]): DryingTrolley[] => {
  // A lot names a trolley of an earlier day with that day: "73~0213".
  const wanted = numbers && new Set(numbers.map((number) => String(number).split('~')[0]))
  return dryingTrolleys(record).filter(({ trolleyNo }) => !wanted || wanted.has(String(trolleyNo)))
}

/** The troughs in the trolleys by the record that rolled them: a trolley may come from another line. */
export function troughsByRecord(record: LineRecord, trolleys: readonly DryingTrolley[]) {
  const found = new Map<string, Set<number>>()
  for (const { muongNos = [], transferred, fromRecordId } of trolleys) {
    const id = (transferred && fromRecordId) || record.id
    const troughs = found.get(id) ?? new Set()
    for (const trough of muongNos) troughs.add(Number(trough))
    found.set(id, troughs)
  }
  return found
}
