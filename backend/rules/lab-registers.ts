// What the laboratory's registers rest on stays: rooms and control samples with their sheets, files that a record names.
import type { Data } from '#backend/contract'
import type { FileRule, FileRules } from '#backend/files/contract'
import type { Attachment } from '#records/attachments'
import {
  CHEMICALS,
  COMMITMENTS,
  type Complaint,
  COMPLAINTS,
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  type ControlSheet,
  ENV_AREAS,
  ENV_SHEETS,
  type EnvSheet,
  REVIEWS,
  RISK_ROUNDS,
  SUPPLIERS,
} from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import { complaintLacks } from '#src/chatluong/registers/complaints/core/complaints-rules'
import { hasEnded } from '#src/chatluong/registers/environment/core/environment-rules'
import { controlEnded } from '#src/chatluong/registers/stability/core/stability-rules'
import { today } from '#utils/dates'
import type { Ask, Rule, Rules } from './index'
import { keeps } from './laboratory'
import { isJustNow, mayWrite, opens, staff } from './people'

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
    const others = find(name, 'maPhieu', '>', '') as unknown as Sheet[]
    return !others.some((other) => other.id !== id && subject(other) === subject(sheet) && !ended(other, today()))
  }
  return { read: keeps.read, write: (ask) => keeps.write(ask) && isFirst(ask) }
}

/** What closed work rests on stays, also for who had it open before it was closed. */
export function staysWhole({ doc, next }: Ask, lacks: (record: Data) => readonly string[]) {
  if (!doc || next?.trangThai !== 'dong') return true
  const before = doc.trangThai === 'dong' ? lacks(doc) : []
  return lacks(next).every((one) => before.includes(one))
}
const lacksOf = (complaint: Data) => complaintLacks(complaint as unknown as Complaint)

export const rules: Rules = {
  [COMPLAINTS]: { read: keeps.read, write: (ask) => keeps.write(ask) && staysWhole(ask, lacksOf) },
  [ENV_AREAS]: namedBy(ENV_SHEETS, 'ts.khuVucId'),
  [ENV_SHEETS]: oneOpen<EnvSheet>(ENV_SHEETS, ({ ts }) => ts.khuVucId, hasEnded),
  [CONTROL_SAMPLES]: namedBy(CONTROL_SHEETS, 'ts.mauId'),
  [CONTROL_SHEETS]: oneOpen<ControlSheet>(
    CONTROL_SHEETS,
    ({ thietBiId, ts }) => `${thietBiId} ${ts.mauId}`,
    controlEnded,
  ),
}

/** A file that its record names is neither replaced nor deleted: the page takes it out of the record first. */
const filesOf = (folder: string, collection: string, field: string): [string, FileRule] => [
  folder,
  {
    read: (ask) => !!staff(ask),
    write(ask) {
      const files = () => (ask.get(`${collection}/${ask.rest[0]}`)?.[field] ?? []) as Attachment[]
      const isNamed = () => files().some(({ duong }) => duong === [folder, ...ask.rest].join('/'))
      return mayWrite(ask) && opens(ask, 'chatluong') && !(ask.file && isNamed())
    },
  },
]

export const registerFiles: FileRules = Object.fromEntries([
  filesOf('qlcl/suppliers', SUPPLIERS, 'tepNangLuc'),
  filesOf('qlcl/chemicals', CHEMICALS, 'tepCoA'),
  filesOf('qlcl/qcSamples', CONTROL_SAMPLES, 'tepBienBan'),
  filesOf('qlcl/confidentiality', COMMITMENTS, 'tepCamKet'),
  filesOf('qlcl/riskRecords', RISK_ROUNDS, 'tep'),
  filesOf('qlcl/mgmtReview', REVIEWS, 'tepBienBan'),
  filesOf('qlcl/complaintRecords/kn', COMPLAINTS, 'tep'),
  filesOf('qlcl/complaintRecords/kp', ISO_NCRS, 'tep'),
])
