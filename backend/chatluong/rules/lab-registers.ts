// What the laboratory's registers rest on stays: rooms and control samples with their sheets, files that a record names.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import type { FileAsk, FileRule, FileRules } from '#backend/files/contract'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { LAB_EQUIPMENT } from '#records/laboratory'
import type { LabDevice } from '#records/laboratory-devices'
import {
  type Complaint,
  COMPLAINTS,
  COMPLAINTS_HELD,
  CONTROL_SAMPLES,
  CONTROL_SAMPLES_HELD,
  type ControlSample,
  CONTROL_SHEETS,
  CONTROL_SHEETS_HELD,
  type ControlSheet,
  ENV_AREAS,
  ENV_AREAS_HELD,
  type EnvArea,
  ENV_SHEETS,
  ENV_SHEETS_HELD,
  type EnvSheet,
} from '#records/laboratory-registers'
import { complaintLacks, placeOfNumber } from '#chatluong/registers/complaints/core/complaints-rules'
import {
  copyOfArea,
  corrected,
  hasEnded,
  isFollowed,
  isOutdated,
  quantities,
  refusalOf,
} from '#chatluong/registers/environment/core/environment-rules'
import {
  controlEnded,
  controlFollowed,
  controlOutdated,
  controlRefusal,
  correctedValue,
  snapshotOf,
} from '#chatluong/registers/stability/core/stability-rules'
import { today } from '#utils/dates'
import { documentId } from '#utils/text'
import { approvesHimself } from '#backend/rules/authors'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { keeps, tellsWho } from './laboratory'
import { changed, isAdmin, isJustNow, mayWrite, opens, staff } from '#backend/rules/people'
import { LABORATORY_FOLDERS } from '#backend/rules/own-files'
import { insist, noted } from '#backend/rules/refusal'
import { isOnlyOne, type NumberBook, runsOn } from '#backend/rules/running-numbers'

/** A record goes only when no sheet names it in this field. */
const namedBy = (sheets: string, field: string): Rule => ({
  read: keeps.read,
  write: (ask) => keeps.write(ask) && (!!ask.next || !ask.find(sheets, field, '==', ask.id).length),
})

interface Register<Sheet extends EnvSheet | ControlSheet> {
  subject: (sheet: Sheet) => string
  /** `next`: the one that begins. */
  ended: (sheet: Sheet, day: string, next: Sheet) => boolean
  /** Has one of the others taken its place? */
  followed: (sheet: Sheet, others: readonly Sheet[]) => boolean
  /** What the sheet copies when it begins, and judges all its readings by. */
  terms: (ask: Ask, sheet: Sheet) => Sheet['ts'] | undefined
  /** Why the reading cannot go on the sheet; with the others it was compared where it was typed. */
  fault: (sheet: Sheet, reading: Sheet['dongDo'][number]) => string | undefined
}

/** Whoever begins a sheet finds no open one of the same. A backup brings its sheets as they were. */
function oneOpen<Sheet extends EnvSheet | ControlSheet>(
  name: string,
  { subject, ended, followed, terms, fault }: Register<Sheet>,
): Rule {
  const begins = ({ doc, next }: Ask) => !doc && !!next?.createdAt && isJustNow(new Date(String(next.createdAt)))
  function isFirst(ask: Ask) {
    const { id, next, find } = ask
    const sheet = next as Sheet | null
    if (!sheet || !begins(ask)) return true
    const others = (find(name, 'maPhieu', '>', '') as unknown as Sheet[]).filter(
      (other) => !!other.ts && other.id !== id && subject(other) === subject(sheet),
    )
    // An instrument that was lent away comes back: the sheet that it had then ended when the other one's began.
    return !others.some((other) => !ended(other, today(), sheet) && !followed(other, others))
  }
  /** What it is about, and by which limits it is judged: without them no sheet of the register could be shown. */
  const isWhole = ({ doc, next }: Ask) =>
    noted(
      !next || ['ts', 'dongDo'].every((name) => !!next[name] || (!!doc && !doc[name])),
      'a sheet without its limits',
    )
  /** Wider limits, or a later day of calibration, would make its readings good ones. */
  function keepsTerms(ask: Ask) {
    const sheet = ask.next as Sheet | null
    if (!sheet || isAdmin(ask)) return true
    const known = ((ask.doc ? ask.doc.ts : (terms(ask, sheet) ?? sheet.ts)) ?? {}) as Data
    const now = (sheet.ts ?? {}) as unknown as Data
    // What an older record lacks is not stored.
    const isSame = [...Object.keys(known), ...Object.keys(now)].every((name) =>
      isDeepStrictEqual(known[name] ?? null, now[name] ?? null),
    )
    return noted(isSame, 'a sheet that is judged by other limits')
  }
  /** Whatever was measured, the corrected value decides. */
  function areRead(ask: Ask) {
    const sheet = ask.next as Sheet | null
    if (!sheet || isAdmin(ask)) return true
    const [before, now] = [ask.doc, ask.next].map((one) => readings(one) as Sheet['dongDo'])
    const fresh = now!.filter((one) => !before!.some((other) => isDeepStrictEqual(one, other)))
    const [why] = fresh.flatMap((one) => fault({ ...sheet, dongDo: [] }, one) ?? [])
    return insist(!why, why ?? '')
  }
  const readings = (sheet: Data | null) => (Array.isArray(sheet?.dongDo) ? (sheet.dongDo as unknown[]) : [])
  const isOnlyLonger = (ask: Ask) =>
    changed(ask).every((field) => ['dongDo', 'updatedAt'].includes(field)) &&
    readings(ask.doc).every((one) => readings(ask.next).some((other) => isDeepStrictEqual(one, other)))
  return {
    read: keeps.read,
    write: (ask) =>
      keeps.write(ask) &&
      isWhole(ask) &&
      isFirst(ask) &&
      (isOnlyLonger(ask) || tellsWho(ask)) &&
      keepsTerms(ask) &&
      areRead(ask),
  }
}

/** Complaints and nonconforming work: "KHN-2026-008". */
export const numberedIn = (name: string): NumberBook => ({
  name,
  placeOf: placeOfNumber,
  ofSeries: (series) => ['so', '>=', series],
})
/**
 * Pages file a new record under its number. One from a time without a line has another id, and is not refused, for its
 * writer has gone on: it takes the next number when it arrives (`jobs/late-numbers`).
 */
export function keepsNumbers(ask: Ask, name: string) {
  const { doc, next, id } = ask
  const number = String(next?.so ?? '')
  const isLate = !doc && (!number || id !== documentId(number))
  return runsOn(ask, numberedIn(name)) && (isLate || isOnlyOne(ask, numberedIn(name), number))
}

/** What closed work rests on stays, also for who had it open before it was closed. */
export function staysWhole({ doc, next }: Ask, lacks: (record: Data) => readonly string[]) {
  if (!doc || next?.trangThai !== 'dong') return true
  const before = doc.trangThai === 'dong' ? lacks(doc) : []
  return lacks(next).every((one) => before.includes(one))
}
const lacksOf = (complaint: Data) => complaintLacks(complaint as unknown as Complaint)

const OTHER_VALUE = 'Giá trị sau hiệu chính không khớp số đọc'
const isNear = (one: number | null | undefined, other: number | null) =>
  (one ?? null) === null || other === null ? (one ?? null) === other : Math.abs(one! - other) < 1e-3

const environment: Register<EnvSheet> = {
  subject: ({ ts }) => ts.khuVucId,
  ended: (sheet, day, next) => hasEnded(sheet, day) || isOutdated(sheet, next.ts),
  followed: isFollowed,
  terms({ get }, { ts }) {
    const area = get(`${ENV_AREAS}/${ts.khuVucId}`) as EnvArea | null
    const device = area?.thietBiId ? (get(`${LAB_EQUIPMENT}/${area.thietBiId}`) as LabDevice | null) : null
    return area ? copyOfArea({ ...area, id: ts.khuVucId }, device?.nextCalibDate ?? '', ts.nguoiTheoDoi) : undefined
  },
  fault: (sheet, reading) =>
    quantities.every((one) => isNear(reading[one.key], corrected(reading[one.read] ?? null, one, sheet.ts)))
      ? refusalOf(sheet, reading)?.[0]
      : OTHER_VALUE,
}
const stability: Register<ControlSheet> = {
  subject: ({ thietBiId, ts }) => `${thietBiId} ${ts.mauId}`,
  ended: (sheet, day, next) => controlEnded(sheet, day) || controlOutdated(sheet, next.ts),
  followed: controlFollowed,
  terms({ get }, { ts }) {
    const sample = get(`${CONTROL_SAMPLES}/${ts.mauId}`) as ControlSample | null
    return sample ? snapshotOf({ ...sample, id: ts.mauId }) : undefined
  },
  fault: (sheet, reading) =>
    isNear(reading.giaTri, correctedValue(reading.soDoc, sheet.ts)) ? controlRefusal(sheet, reading)?.[0] : OTHER_VALUE,
}

export const rules: Rules = {
  [COMPLAINTS]: {
    holds: COMPLAINTS_HELD,
    read: keeps.read,
    write: (ask) =>
      keeps.write(ask) &&
      keepsNumbers(ask, COMPLAINTS) &&
      staysWhole(ask, lacksOf) &&
      approvesHimself(ask, COMPLAINTS, 'nguoiPheDuyet', ask.may('laboratory.canApprove')),
  },
  [ENV_AREAS]: { holds: ENV_AREAS_HELD, ...namedBy(ENV_SHEETS, 'ts.khuVucId') },
  [ENV_SHEETS]: { holds: ENV_SHEETS_HELD, ...oneOpen<EnvSheet>(ENV_SHEETS, environment) },
  [CONTROL_SAMPLES]: { holds: CONTROL_SAMPLES_HELD, ...namedBy(CONTROL_SHEETS, 'ts.mauId') },
  [CONTROL_SHEETS]: {
    holds: CONTROL_SHEETS_HELD,
    ...oneOpen<ControlSheet>(CONTROL_SHEETS, stability),
  },
}

/** The factories see the laboratory's page; who has a task there keeps its papers. */
const mayStore = (ask: FileAsk) =>
  mayWrite(ask) && opens(ask, 'chatluong') && (isAdmin(ask) || !!ask.may?.('laboratory.work'))

/** As pages take them, and a little more. */
const LARGEST_FILE = 26 * 1024 ** 2

/** A file that its record names is neither replaced nor deleted: the page takes it out of the record first. */
const filesOf = ([folder, collection]: readonly [string, string]): [string, FileRule] => [
  folder,
  {
    read: (ask) => !!staff(ask),
    write(ask) {
      const path = JSON.stringify([folder, ...ask.rest].join('/'))
      const [id = ''] = ask.rest
      const inBin = () =>
        ask.find(TRASH_COLLECTION, 'originalId', '==', id).filter((one) => one.originalCollection === collection)
      // From the bin it comes back with its files.
      const isNamed = () => JSON.stringify(ask.get(`${collection}/${id}`) ?? inBin()).includes(path)
      return mayStore(ask) && !(ask.file && isNamed())
    },
    limit: LARGEST_FILE,
  },
]

export const registerFiles: FileRules = {
  ...Object.fromEntries(LABORATORY_FOLDERS.map(filesOf)),
  /** Certificates and sheets of devices stay when their entry goes. */
  'qlcl/equipmentRecords': {
    read: (ask) => !!staff(ask),
    write: (ask) => (ask.next ? !ask.file && mayStore(ask) : isAdmin(ask)),
    limit: LARGEST_FILE,
  },
}
