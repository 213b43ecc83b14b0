// Whose a worker's code is. Weighings, panels, days at work, files and faces know a person by it alone: whoever got the code of
// somebody who is gone would have all of them.
import { ASSIGNMENTS, TRANSFERS } from '#records/assignments'
import { ATTENDANCE_MONTHS } from '#records/attendance-months'
import { FACES } from '#records/faces'
import { COL } from '#records/garden'
import { COL_HR, PII_DOC, PII_SUB } from '#records/personnel-files'
import { SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { FORMER_CODES } from '#records/workers'
import { WORKER_DAYS, WORKER_YIELD } from '#records/yield-tables'
import type { WorkerRecordCounts } from '#sanluong/workforce/worker-history'
import { personnelFileId } from '#sanluong/workforce/core/worker-codes'
import { isDocumentId, spellings } from '#utils/text'
import type { Ask } from '#backend/rules/index'

/** Fields that hold a worker's code. */
export const WORKER_FIELDS: readonly [kind: keyof WorkerRecordCounts, collection: string, field: string][] = [
  ['weighings', COL.weighings, 'idnhanvien'],
  ['weighings', COL.weighings, 'idnhanvien_caochoang'],
  ['plans', TAPPING_PLANS, 'idnhanvien'],
  ['plans', TAPPING_PLANS, 'idnhanvien_caochoang'],
  ['panels', COL.phancao, 'idnhanvien'],
  ['assignments', ASSIGNMENTS, 'idnhanvien'],
  ['assignments', TRANSFERS, 'idnhanvien'],
  ['others', WORKER_DAYS, 'idnhanvien'],
  ['others', WORKER_YIELD, 'idnhanvien'],
  ['others', SUPERVISION_ENTRIES, 'congNhanId'],
  ['others', FACES, 'maNV'],
]

/** Where that is looked up which a worker has done, or was given. */
export const OF_WORKERS = [
  ...WORKER_FIELDS.map(([, collection, field]) => [collection, field] as const),
  [ATTENDANCE_MONTHS, 'idnhanvien'] as const,
]
export const hasRecords = ({ find }: Pick<Ask, 'find'>, code: string) =>
  OF_WORKERS.some(([collection, field]) => find(collection, field, '==', code).length > 0)

/**
 * What stands in the way of somebody new under a code, in any of these spellings: a worker who has it, or had it before; records,
 * or at least the personnel file, of one whom the register has lost. Nothing: it is free. `own`: the code of a worker who may have
 * his former one again.
 */
export function codeUse(
  { get, find }: Pick<Ask, 'get' | 'find'>,
  codes: readonly string[],
  own?: string,
): 'worker' | 'records' | 'file' | undefined {
  const ids = codes.flatMap((code) => [code, personnelFileId(code)]).filter(isDocumentId)
  const isWorker =
    ids.some((id) => get(`${COL.workers}/${id}`)) ||
    codes.some((code) => find(COL.workers, 'idnhanvien', '==', code).length) ||
    codes.some((code) => find(FORMER_CODES, 'idnhanvien', '==', code).some(({ maMoi }) => !own || maMoi !== own))
  if (isWorker) return 'worker'
  if (codes.some((code) => hasRecords({ find }, code))) return 'records'
  const files = ids.map((id) => `${COL_HR.nhansu}/${id}`)
  return files.some((file) => get(file) || get(`${file}/${PII_SUB}/${PII_DOC}`)) ? 'file' : undefined
}

/** Faces and files lie under the code in capital letters: "cn00003" would reach those of CN00003. */
export const spelt = (code: string) => spellings(code).filter(Boolean)
