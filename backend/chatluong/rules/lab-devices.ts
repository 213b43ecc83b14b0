// The laboratory's devices with their certificates and sheets, the list by which they are calibrated, and the yearly versions of
// the register. What stood there before somebody changed it is in the log of actions.
import { isDeepStrictEqual } from 'node:util'
import { EQUIPMENT_PLANS, EQUIPMENT_SHEET_FIELDS, equipmentSheets } from '#records/equipment-sheets'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { CALIBRATION_ITEM_FIELDS, CALIBRATION_LIST } from '#records/laboratory-calibration'
import { DEVICE_RECORD_FIELDS, DEVICE_FIELDS, EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { signsNow } from '#backend/rules/authors'
import { twins } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { insist } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { intoTrash, labRecord, worksInLab } from './laboratory'

/** Sheets and the yearly list name a device by its code. */
const hasOwnCode = (ask: Ask) =>
  insist(!twins(ask, LAB_EQUIPMENT, 'code', true).length, `Mã ${String(ask.next?.code)} đã có thiết bị khác.`)

/** Who draws a version up, and who approves it, stands there by his own hand. */
const signsVersion = (ask: Ask) =>
  [
    ['nguoiLap', 'ngayLap'],
    ['nguoiDuyet', 'ngayDuyet'],
  ].every(([by, day]) => {
    const [before, now] = [ask.doc, ask.next].map((one) => [one?.[by!], one?.[`${by}Ten`], one?.[day!]])
    return !ask.next || isDeepStrictEqual(before, now) || !now![0] || signsNow(ask, now![0], now![1], now![2])
  })

const versions: NumberBook = {
  name: EQUIPMENT_PLANS,
  placeOf: ({ nam, lan }) => [String(nam), Number(lan)],
  ofSeries: (year) => ['nam', '==', Number(year)],
}

export const rules: Rules = {
  [LAB_EQUIPMENT]: {
    holds: DEVICE_FIELDS,
    ...intoTrash(LAB_EQUIPMENT, { ...labRecord, write: (ask) => worksInLab(ask) && hasOwnCode(ask) }),
  },
  [EQUIPMENT_RECORDS]: { holds: DEVICE_RECORD_FIELDS, ...intoTrash(EQUIPMENT_RECORDS, labRecord) },
  [CALIBRATION_LIST]: { holds: CALIBRATION_ITEM_FIELDS, ...intoTrash(CALIBRATION_LIST, labRecord) },
  ...Object.fromEntries(
    Object.values(equipmentSheets).map((name) => [
      name,
      { holds: EQUIPMENT_SHEET_FIELDS, ...intoTrash(name, labRecord) },
    ]),
  ),
  // The devices of a version stay as they were. Approvers issue it, put another in its place, and take it away.
  [EQUIPMENT_PLANS]: {
    read: labRecord.read,
    write: (ask) =>
      worksInLab(ask) &&
      (!ask.doc || !ask.next || isDeepStrictEqual(ask.doc.thietBi, ask.next.thietBi)) &&
      ([ask.doc, ask.next].every((one) => !one || one.trangThai === 'draft') || ask.may('quality.approve')) &&
      runsOn(ask, versions) &&
      signsVersion(ask),
  },
}
