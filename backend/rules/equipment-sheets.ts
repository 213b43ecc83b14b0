// Forms of the equipment procedure, and the yearly versions of the register.
import { isDeepStrictEqual } from 'node:util'
import { EQUIPMENT_PLANS, EQUIPMENT_SHEETS, equipmentSheets } from '#records/equipment-sheets'
import { signs } from './authors'
import type { Ask, Rule, Rules } from './index'
import { intoTrash, WITH_LISTS, worksInLab } from './laboratory'
import { staff } from './people'
import { isNamed } from './quality-reports'
import { type NumberBook, runsOn } from './running-numbers'

const sheet: Rule = { holds: EQUIPMENT_SHEETS, read: (ask) => !!staff(ask), write: worksInLab }

/** Who draws a version up, and who approves it, stands there by his own hand. */
function signsVersion(ask: Ask) {
  const { doc, next } = ask
  const own = (by: string) => {
    const signature = [by, `${by}Ten`] as const
    if (!next || signature.every((field) => (doc?.[field] ?? null) === (next[field] ?? null))) return true
    return signs(ask, next[signature[0]], next[signature[1]])
  }
  return own('nguoiLap') && own('nguoiDuyet')
}

const versions: NumberBook = {
  name: EQUIPMENT_PLANS,
  placeOf: ({ nam, lan }) => [String(nam), Number(lan)],
  ofSeries: (year) => ['nam', '==', Number(year)],
}

export const rules: Rules = {
  ...Object.fromEntries(Object.values(equipmentSheets).map((name) => [name, intoTrash(name, sheet)])),
  // The devices of a version stay as they were. Approvers issue it, put another in its place, and take it away.
  [EQUIPMENT_PLANS]: {
    read: sheet.read,
    write: (ask) =>
      worksInLab(ask, WITH_LISTS) &&
      signsVersion(ask) &&
      runsOn(ask, versions) &&
      (!ask.doc || !ask.next || isDeepStrictEqual(ask.doc.thietBi, ask.next.thietBi)) &&
      ([ask.doc, ask.next].every((one) => !one || one.trangThai === 'draft') || isNamed(ask, 'tpknUids')),
  },
}
