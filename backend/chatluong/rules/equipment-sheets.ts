// Forms of the equipment procedure, and the yearly versions of the register.
import { isDeepStrictEqual } from 'node:util'
import { EQUIPMENT_PLANS, EQUIPMENT_SHEETS, equipmentSheets } from '#records/equipment-sheets'
import { LAB_EQUIPMENT } from '#records/laboratory'
import type { LabDevice } from '#records/laboratory-devices'
import { signsNow } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { intoTrash, WITH_LISTS, worksInLab } from './laboratory'
import { isAdmin, staff } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'

const sheet: Rule = { holds: EQUIPMENT_SHEETS, read: (ask) => !!staff(ask), write: worksInLab }

/** Who draws a version up, and who approves it, stands there by his own hand. */
function signsVersion(ask: Ask) {
  const { doc, next } = ask
  const own = (by: string, day: string) => {
    const signature = [by, `${by}Ten`, day] as const
    if (!next || signature.every((field) => (doc?.[field] ?? null) === (next[field] ?? null))) return true
    return signsNow(ask, next[signature[0]], next[signature[1]], next[day])
  }
  return own('nguoiLap', 'ngayLap') && own('nguoiDuyet', 'ngayDuyet')
}

/** What a version says of a device, and approvers go by. */
const listed = ['code', 'name', 'uValue', 'reqValue', 'conclusion', 'khongDat', 'plan'] as const
/** A new version holds the register as it stands: who approves it sees how many devices there are, not each of them. */
function isOfRegister(ask: Ask) {
  const { doc, next } = ask
  if (doc || !next || isAdmin(ask)) return true
  const devices = (next.thietBi ?? []) as LabDevice[]
  const known = ask.find(LAB_EQUIPMENT, '__name__', '>', '!') as unknown as LabDevice[]
  const byId = new Map(devices.map((one) => [one.id, one]))
  const isSame = known.every((one) =>
    listed.every((field) => isDeepStrictEqual(one[field] ?? null, byId.get(one.id)?.[field] ?? null)),
  )
  return insist(
    isSame && devices.length === known.length && byId.size === known.length,
    'Danh mục thiết bị vừa thay đổi: tải lại trang rồi chốt lại.',
  )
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
      isOfRegister(ask) &&
      (!ask.doc || !ask.next || isDeepStrictEqual(ask.doc.thietBi, ask.next.thietBi)) &&
      ([ask.doc, ask.next].every((one) => !one || one.trangThai === 'draft') || ask.may('quality.approve')),
  },
}
