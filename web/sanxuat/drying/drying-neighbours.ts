// The other line records whose trolleys count with those of the record in the form: of the same latex, also where a night
// shift has them on the next production day, and of the day in view.
import { redraw } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import type { Numbering } from '#sanxuat/crumbing/core/filled-trolleys'
import { openedSheet } from '#sanxuat/processing/form-rows'
import { fieldText } from '#sanxuat/processing/form-state'
import { recordsOfLatex } from '#sanxuat/lines/line-troughs'
import { lineRecords } from '#sanxuat/processing/processing-state'
import { getDocsFromServer } from '#utils/db'
import { modules } from '#utils/modules'

const latex = { key: '', records: [] as LineRecord[], unread: false }

/** The record in the form, by line and day of coagulation. */
export const numberingOfForm = (): Numbering => ({
  recordId: openedSheet.record?.id,
  factory: modules.currentFactory,
  line: fieldText('lineRecordDCLine'),
  coagulation: fieldText('lineRecordTaodongDate') || fieldText('lineRecordProductionDate'),
})
const keyNow = () => `${modules.currentFactory}|${numberingOfForm().coagulation}`

/** Reads them again; rejects when the server does not answer. */
export async function readBeside() {
  const key = keyNow()
  if (latex.key !== key) latex.records = []
  latex.key = key
  latex.unread = false
  try {
    const records = await recordsOfLatex(numberingOfForm().coagulation, getDocsFromServer)
    if (latex.key === key) latex.records = records
  } catch (error) {
    if (latex.key === key) latex.unread = true
    throw error
  }
}

/** For opening a form: it goes on without them, and says so. */
export async function loadBeside() {
  await readBeside().catch((error: unknown) => console.warn('[thùng sấy]', error))
  redraw()
}

/** At once. After a change of the day in the form they follow. */
export function recordsBeside(): LineRecord[] {
  if (latex.key !== keyNow()) void loadBeside()
  const all = new Map([...lineRecords, ...latex.records].map((record) => [record.id, record]))
  return [...all.values()].filter(({ deletedAt }) => !deletedAt)
}

/** Their numbers are not known: none may be given. */
export const besideUnread = () => latex.unread
