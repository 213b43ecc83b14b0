// Certificates, checks and readings are the laboratory's evidence: what stood there before somebody changed it stays in the
// log, with his name.
import { isDeepStrictEqual } from 'node:util'
import { newId } from '#backend/documents/admin'
import type { Backend, Data } from '#backend/services'
import { equipmentSheets } from '#records/equipment-sheets'
import { AUDIT_LOG_COLLECTION, type LabAction, TRASH_COLLECTION } from '#records/lab-trash'
import { AUDIT_ROUNDS, EVALUATIONS, METHOD_VALIDATIONS, PT_ROUNDS } from '#records/laboratory-assurance'
import { LAB_EQUIPMENT, LATEX_SAMPLES, SAMPLES, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { CALIBRATION_LIST } from '#records/laboratory-calibration'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { LAB_ASSESSMENTS, LAB_PROFILES, LAB_TRAININGS } from '#records/laboratory-people'
import {
  CHEMICALS,
  COMMITMENTS,
  COMPLAINTS,
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  ENV_AREAS,
  ENV_SHEETS,
  REVIEWS,
  RISK_ROUNDS,
  SUPPLIERS,
} from '#records/laboratory-registers'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { ISO_NCRS } from '#records/shared-register'
import { addDays, today } from '#utils/dates'
import { onWrite, type Written } from '#backend/jobs/index'

/** They say when and by whom, or are proof of their own. */
const beside = new Set(['createdAt', 'updatedAt', 'updatedBy', 'buocTiep', '_syncAt'])

/** What a record said and does not say any more. Of readings and the like those that are gone. */
export function lostOf(before: Data, after: Data): Data {
  const lost = Object.entries(before).flatMap(([name, was]): [string, unknown][] => {
    const is = after[name]
    if (beside.has(name) || was === '' || was === null || isDeepStrictEqual(was, is)) return []
    if (!Array.isArray(was)) return [[name, was]]
    const gone = was.filter((one) => !(Array.isArray(is) && is.some((other) => isDeepStrictEqual(one, other))))
    return gone.length ? [[name, gone]] : []
  })
  return Object.fromEntries(lost)
}

/** The bin says who put it there. */
const isBinned = ({ documents }: Backend, name: string, id: string, before: Data) =>
  documents
    .list(TRASH_COLLECTION, { where: [['originalId', '==', id]] })
    .some(({ data }) => data.originalCollection === name && isDeepStrictEqual(data.originalData, before))

/** `only`: of what the record said. */
function keep({ backend, id, before, after, by: writer }: Written, name: string, only = /./) {
  const { documents } = backend
  if (!before) return
  const all = after ? lostOf(before, after) : before
  const lost = Object.fromEntries(Object.entries(all).filter(([field]) => only.test(field)))
  if (!Object.keys(lost).length || (!after && isBinned(backend, name, id, before))) return
  // After a power cut only the record tells: some registers name the person, others his account.
  const by = writer || String(after?.updatedBy ?? '')
  const person = by && !by.includes('/') ? documents.get<Personnel>(`${PERSONNEL}/${by}`) : null
  documents.set(`${AUDIT_LOG_COLLECTION}/${newId()}`, {
    action: after ? 'update' : 'delete',
    collection: name,
    docId: id,
    timestamp: new Date().toISOString(),
    userId: person ? by : null,
    userName: (person && nameOfPerson(person)) || by,
    reason: '',
    metadata: { before: lost },
  } satisfies LabAction)
}

const registers = [
  LAB_EQUIPMENT,
  EQUIPMENT_RECORDS,
  CALIBRATION_LIST,
  ENV_AREAS,
  ENV_SHEETS,
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  EVALUATIONS,
  METHOD_VALIDATIONS,
  PT_ROUNDS,
  AUDIT_ROUNDS,
  REVIEWS,
  CHEMICALS,
  COMMITMENTS,
  COMPLAINTS,
  ISO_NCRS,
  LAB_ASSESSMENTS,
  LAB_TRAININGS,
  RISK_ROUNDS,
  SUPPLIERS,
  ...Object.values(equipmentSheets),
]
for (const name of registers)
  onWrite(name, (written) => {
    if (written.judged) keep(written, name)
  })

/** By these tests a new colleague may go on to work alone. */
onWrite(LAB_PROFILES, (written) => {
  if (written.judged) keep(written, LAB_PROFILES, /^accuracyTestRecords$/)
})

/** Whose results they are, and how many there had to be. */
for (const name of [SAMPLES, LATEX_SAMPLES])
  onWrite(name, (written) => {
    if (written.judged && written.after)
      keep(written, name, /^(batchNM|factory|materialSuffix|materialSource|sampleDate|prepDate|qtyAdjustLog)$/)
  })

/** Days in which a sheet is mostly filled in. */
const WORKED_ON = 3
/** With which instruments lots were tested, buyers' auditors read; of changed readings the testers' own log tells. */
for (const name of [TESTS_SVR, TESTS_LATEX])
  onWrite(name, (written) => {
    if (!written.judged) return
    const isOld = String(written.before?.testDate) < addDays(today(), -WORKED_ON)
    if (isOld) keep(written, name, /^(equipAssignments|nungSessions)$/)
  })
