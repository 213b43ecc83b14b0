// The laboratory's registers: who may write in each, and what a record keeps. Files that a record names stay with it.
import type { FileAsk, FileRule, FileRules } from '#backend/files/contract'
import { TRASH_COLLECTION } from '#records/lab-trash'
import {
  CHEMICALS,
  CHEMICALS_FIELDS,
  COMMITMENTS,
  COMMITMENTS_FIELDS,
  COMPLAINTS,
  COMPLAINTS_FIELDS,
  CONTROL_SAMPLES,
  CONTROL_SAMPLES_FIELDS,
  CONTROL_SHEETS,
  CONTROL_SHEETS_FIELDS,
  type ControlSheet,
  ENV_AREAS,
  ENV_AREAS_FIELDS,
  ENV_SHEETS,
  ENV_SHEETS_FIELDS,
  type EnvSheet,
  REVIEWS,
  REVIEWS_FIELDS,
  RISK_ROUNDS,
  RISK_ROUNDS_FIELDS,
  type RiskRound,
  SUPPLIERS,
  SUPPLIERS_FIELDS,
} from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import { placeOfSheet } from '#chatluong/assurance/core/corrections-rules'
import { placeOfNumber } from '#chatluong/registers/complaints/core/complaints-rules'
import { hasEnded, isFollowed, isOutdated } from '#chatluong/registers/environment/core/environment-rules'
import { placeOfRound } from '#chatluong/registers/risks/core/risks-rules'
import { controlEnded, controlFollowed, controlOutdated } from '#chatluong/registers/stability/core/stability-rules'
import { today } from '#utils/dates'
import { documentId } from '#utils/text'
import type { Ask, Rules } from '#backend/rules/index'
import { closedBy, DAILY, LEADING, labRegister } from './laboratory'
import { colleagues, isAdmin, isJustNow } from '#backend/rules/people'
import { LABORATORY_FOLDERS } from '#backend/rules/own-files'
import { insist } from '#backend/rules/refusal'
import { isOnlyOne, type NumberBook, runsOn } from '#backend/rules/running-numbers'

/** Complaints and nonconforming work: "KHN-2026-008". */
export const numberedIn = (name: string): NumberBook => ({
  name,
  placeOf: placeOfNumber,
  ofSeries: (series) => ['so', '>=', series],
})
/** Corrective actions: "HĐKP-2026-004", "SC-2026-001". */
export const sheetNumbers: NumberBook = {
  name: ISO_NCRS,
  placeOf: placeOfSheet,
  ofSeries: (series) => ['carCode', '>=', series],
}
/**
 * Pages file a new record under its number. One from a time without a network has another id, and is not refused, for its
 * writer has gone on: it takes the next number when it arrives (`jobs/late-numbers`).
 */
export function keepsNumbers(ask: Ask, name: string) {
  const { doc, next, id } = ask
  const number = String(next?.so ?? '')
  const isLate = !doc && (!number || id !== documentId(number))
  return runsOn(ask, numberedIn(name)) && (isLate || isOnlyOne(ask, numberedIn(name), number))
}

const riskRounds: NumberBook = {
  name: RISK_ROUNDS,
  placeOf: (one) => placeOfRound(one as unknown as RiskRound),
  ofSeries: (year) => ['nam', '==', Number(year)],
}

/** A room or a control sample goes only when no sheet names it in this field. */
const isUnused = (sheets: string, field: string) => (ask: Ask) =>
  insist(ask.next || !ask.find(sheets, field, '==', ask.id).length, 'Đã có phiếu theo dõi dùng mục này: giữ lại.')

/** Whoever begins a sheet finds no other open one of the same; from the trash and from backups they come as they were. */
const isOnlyOpen =
  <Sheet extends EnvSheet | ControlSheet>(
    name: string,
    subjectOf: (sheet: Sheet) => string,
    isOver: (sheet: Sheet, next: Sheet, all: readonly Sheet[]) => boolean,
  ) =>
  ({ id, doc, next, find }: Ask) => {
    if (doc || !next || !isJustNow(new Date(String(next.createdAt)))) return true
    const sheet = next as unknown as Sheet
    const others = (find(name, 'maPhieu', '>', '') as unknown as Sheet[]).filter(
      (one) => one.id !== id && !!one.ts && subjectOf(one) === subjectOf(sheet),
    )
    const isFirst = others.every((one) => isOver(one, sheet, others))
    return insist(isFirst, 'Vừa có người mở phiếu này trên máy khác: tải lại trang rồi ghi tiếp vào phiếu đó.')
  }

export const rules: Rules = {
  [COMPLAINTS]: { holds: COMPLAINTS_FIELDS, ...labRegister(DAILY, (ask) => keepsNumbers(ask, COMPLAINTS)) },
  [CHEMICALS]: { holds: CHEMICALS_FIELDS, ...labRegister(DAILY) },
  [ENV_AREAS]: { holds: ENV_AREAS_FIELDS, ...labRegister(DAILY, isUnused(ENV_SHEETS, 'ts.khuVucId')) },
  [ENV_SHEETS]: {
    holds: ENV_SHEETS_FIELDS,
    ...labRegister(
      DAILY,
      isOnlyOpen<EnvSheet>(
        ENV_SHEETS,
        ({ ts }) => ts.khuVucId,
        (one, next, all) => hasEnded(one, today()) || isOutdated(one, next.ts) || isFollowed(one, all),
      ),
    ),
  },
  [CONTROL_SAMPLES]: { holds: CONTROL_SAMPLES_FIELDS, ...labRegister(DAILY, isUnused(CONTROL_SHEETS, 'ts.mauId')) },
  [CONTROL_SHEETS]: {
    holds: CONTROL_SHEETS_FIELDS,
    ...labRegister(
      DAILY,
      isOnlyOpen<ControlSheet>(
        CONTROL_SHEETS,
        ({ thietBiId, ts }) => `${thietBiId} ${ts.mauId}`,
        (one, next, all) => controlEnded(one, today()) || controlOutdated(one, next.ts) || controlFollowed(one, all),
      ),
    ),
  },
  [COMMITMENTS]: { holds: COMMITMENTS_FIELDS, ...labRegister(LEADING) },
  [RISK_ROUNDS]: { holds: RISK_ROUNDS_FIELDS, ...labRegister(LEADING, (ask) => runsOn(ask, riskRounds)) },
  [REVIEWS]: { holds: REVIEWS_FIELDS, ...labRegister(LEADING, closedBy('tepBienBan')) },
  [SUPPLIERS]: { holds: SUPPLIERS_FIELDS, ...labRegister(LEADING) },
}

/** The factories see the laboratory's page; who has a task there keeps its papers. */
const mayStore = (ask: FileAsk) => ask.may('open.chatluong') && ask.may('laboratory.work')

/** As pages take them, and a little more. */
const LARGEST_FILE = 26 * 1024 ** 2

/** A file that its record names is neither replaced nor deleted: the page takes it out of the record first. */
const filesOf = ([folder, collection]: readonly [string, string]): [string, FileRule] => [
  folder,
  {
    read: colleagues,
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
    read: colleagues,
    write: (ask) => (ask.next ? !ask.file && mayStore(ask) : isAdmin(ask)),
    limit: LARGEST_FILE,
  },
}
