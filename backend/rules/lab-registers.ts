// What the laboratory's registers rest on stays: rooms and control samples with their sheets, files that a record names.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import type { FileAsk, FileRule, FileRules } from '#backend/files/contract'
import {
  type Complaint,
  COMPLAINTS,
  COMPLAINTS_HELD,
  CONTROL_SAMPLES,
  CONTROL_SAMPLES_HELD,
  CONTROL_SHEETS,
  CONTROL_SHEETS_HELD,
  type ControlSheet,
  ENV_AREAS,
  ENV_AREAS_HELD,
  ENV_SHEETS,
  ENV_SHEETS_HELD,
  type EnvSheet,
} from '#records/laboratory-registers'
import { complaintLacks, placeOfNumber } from '#chatluong/registers/complaints/core/complaints-rules'
import { hasEnded } from '#chatluong/registers/environment/core/environment-rules'
import { controlEnded } from '#chatluong/registers/stability/core/stability-rules'
import { today } from '#utils/dates'
import { approvesHimself } from './authors'
import type { Ask, Rule, Rules } from './index'
import { keeps, tellsWho } from './laboratory'
import { changed, isAdmin, isJustNow, mayWrite, opens, staff } from './people'
import { LABORATORY_FOLDERS } from './own-files'
import { noted } from './refusal'
import { type NumberBook, runsOn } from './running-numbers'

/** A record goes only when no sheet names it in this field. */
const namedBy = (sheets: string, field: string): Rule => ({
  read: keeps.read,
  write: (ask) => keeps.write(ask) && (!!ask.next || !ask.find(sheets, field, '==', ask.id).length),
})

/** Whoever begins a sheet finds no open one of the same. A backup brings its sheets as they were. */
function oneOpen<Sheet extends EnvSheet | ControlSheet>(
  name: string,
  subject: (sheet: Sheet) => string,
  ended: (sheet: Sheet, day: string) => boolean,
): Rule {
  function isFirst({ id, doc, next, find }: Ask) {
    const sheet = next as Sheet | null
    if (doc || !sheet?.createdAt || !isJustNow(new Date(String(sheet.createdAt)))) return true
    const others = (find(name, 'maPhieu', '>', '') as unknown as Sheet[]).filter((other) => !!other.ts)
    return !others.some((other) => other.id !== id && subject(other) === subject(sheet) && !ended(other, today()))
  }
  /** What it is about, and by which limits it is judged: without them no sheet of the register could be shown. */
  const isWhole = ({ doc, next }: Ask) =>
    noted(
      !next || ['ts', 'dongDo'].every((name) => !!next[name] || (!!doc && !doc[name])),
      'a sheet without its limits',
    )
  const readings = (sheet: Data | null) => (Array.isArray(sheet?.dongDo) ? (sheet.dongDo as unknown[]) : [])
  const isOnlyLonger = (ask: Ask) =>
    changed(ask).every((field) => ['dongDo', 'updatedAt'].includes(field)) &&
    readings(ask.doc).every((one) => readings(ask.next).some((other) => isDeepStrictEqual(one, other)))
  return {
    read: keeps.read,
    write: (ask) => keeps.write(ask) && isWhole(ask) && isFirst(ask) && (isOnlyLonger(ask) || tellsWho(ask)),
  }
}

/** Complaints and nonconforming work: "KHN-2026-008". */
export const numberedIn = (name: string): NumberBook => ({
  name,
  placeOf: placeOfNumber,
  ofSeries: (series) => ['so', '>=', series],
})

/** What closed work rests on stays, also for who had it open before it was closed. */
export function staysWhole({ doc, next }: Ask, lacks: (record: Data) => readonly string[]) {
  if (!doc || next?.trangThai !== 'dong') return true
  const before = doc.trangThai === 'dong' ? lacks(doc) : []
  return lacks(next).every((one) => before.includes(one))
}
const lacksOf = (complaint: Data) => complaintLacks(complaint as unknown as Complaint)

export const rules: Rules = {
  [COMPLAINTS]: {
    holds: COMPLAINTS_HELD,
    read: keeps.read,
    write: (ask) =>
      keeps.write(ask) &&
      runsOn(ask, numberedIn(COMPLAINTS)) &&
      staysWhole(ask, lacksOf) &&
      approvesHimself(ask, COMPLAINTS, 'nguoiPheDuyet'),
  },
  [ENV_AREAS]: { holds: ENV_AREAS_HELD, ...namedBy(ENV_SHEETS, 'ts.khuVucId') },
  [ENV_SHEETS]: { holds: ENV_SHEETS_HELD, ...oneOpen<EnvSheet>(ENV_SHEETS, ({ ts }) => ts.khuVucId, hasEnded) },
  [CONTROL_SAMPLES]: { holds: CONTROL_SAMPLES_HELD, ...namedBy(CONTROL_SHEETS, 'ts.mauId') },
  [CONTROL_SHEETS]: {
    holds: CONTROL_SHEETS_HELD,
    ...oneOpen<ControlSheet>(CONTROL_SHEETS, ({ thietBiId, ts }) => `${thietBiId} ${ts.mauId}`, controlEnded),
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
      const isNamed = () => JSON.stringify(ask.get(`${collection}/${ask.rest[0]}`) ?? '').includes(path)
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
