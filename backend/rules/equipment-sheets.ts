// Forms of the equipment procedure, and the yearly versions of the register.
import { isDeepStrictEqual } from 'node:util'
import { EQUIPMENT_PLANS, EQUIPMENT_SHEETS, equipmentSheets } from '#records/equipment-sheets'
import type { Rule, Rules } from './index'
import { intoTrash, worksInLab } from './laboratory'
import { staff } from './people'
import { isNamed } from './quality-reports'

const sheet: Rule = { holds: EQUIPMENT_SHEETS, read: (ask) => !!staff(ask), write: worksInLab }

export const rules: Rules = {
  ...Object.fromEntries(Object.values(equipmentSheets).map((name) => [name, intoTrash(name, sheet)])),
  // The devices of a version stay as they were. Approvers issue it, put another in its place, and take it away.
  [EQUIPMENT_PLANS]: {
    read: sheet.read,
    write: (ask) =>
      worksInLab(ask) &&
      (!ask.doc || !ask.next || isDeepStrictEqual(ask.doc.thietBi, ask.next.thietBi)) &&
      ([ask.doc, ask.next].every((one) => !one || one.trangThai === 'draft') || isNamed(ask, 'tpknUids')),
  },
}
