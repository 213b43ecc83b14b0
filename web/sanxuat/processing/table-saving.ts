// What the saves of the entry tables have in common: the stage as it is stored, and what a save had to leave undone.
import { redraw } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import type { LineStage, StageParams } from '#records/production-stages'
import { userName } from '#utils/current-user'
import { modules } from '#utils/modules'
import { type MessageType, notify } from '#utils/notify'
import type { EntrySheet } from './entry-table'

/** The stage of a sheet with these parameters over the stored ones; null takes one away. */
export function stageWith(record: LineRecord | undefined, stage: LineStage, changes: StageParams) {
  const stored = record?.stageData?.[stage]
  const params: StageParams = { ...stored?.params, ...changes }
  for (const [key, value] of Object.entries(changes)) if (value === null) delete params[key]
  const updatedAt = new Date().toISOString()
  return { ...stored, params, updatedAt, updatedBy: modules.currentUser?.id ?? null, updatedByName: userName() }
}

/** What the last save of a day left undone stays beside its button: the page shows one message at a time. */
export function saveReport(typed: () => EntrySheet) {
  const left = new WeakMap<EntrySheet, readonly string[]>()
  const troubles = () => left.get(typed()) ?? []
  return {
    troubles,
    leave: (what: readonly string[]) => void left.set(typed(), what),
    say: (message: string, type: MessageType) => {
      const partly = message ? 'warning' : 'error' // saving again would only repeat what is done
      notify([message, ...troubles()].filter(Boolean).join('\n'), troubles().length ? partly : type)
      redraw()
    },
  }
}
