// What access rules, and what follows a write, ask of large collections: they cannot wait for an index, and everybody would
// wait with them for the first answer. An update that brings such a question finds its index made.
import type { Condition, Operator } from '#backend/documents/admin'
import { OF_WORKERS } from '#backend/sanluong/rules/worker-codes'
import type { Backend } from '#backend/services'
import { BLENDING } from '#records/blending'
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { FARMING_PLANS } from '#records/farming-calendar'
import { FERTILISER_PLANS } from '#records/fertiliser'
import { FINISHED_LOTS } from '#records/finished-lots'
import { HANDOVERS } from '#records/handovers'
import { HARVEST } from '#records/harvest'
import { LATEX_SAMPLES, SAMPLES, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { LINE_RECORDS } from '#records/line-records'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { SUPPLY_NOTICES } from '#records/supplies'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { WEIGHINGS } from '#records/weighings'
import { WORKER_DAYS } from '#records/yield-tables'
import { daily } from './index'

const lists: readonly string[] = ['blendingRefs', 'sourceLineRecordIds']
const asked = {
  [LINE_RECORDS]: ['date', 'taodongDate', 'storageCompartment'],
  [PRODUCTION_BATCHES]: ['date', 'sourceTankId'],
  [FINISHED_LOTS]: ['code', 'batchNM', 'isRange', 'productionDate', ...lists],
  [BLENDING]: ['date', 'factory'],
  [SAMPLES]: ['batchPKN', 'batchNM', 'sampleDate'],
  [LATEX_SAMPLES]: ['batchPKN', 'batchNM'],
  [TESTS_SVR]: ['testDate'],
  [TESTS_LATEX]: ['testDate'],
  [WEIGHINGS]: ['ngay'],
  [HARVEST]: ['importDate'],
  [FACTORY_RECEIPTS]: ['date'],
  [FARMING_PLANS]: ['loKey'],
  [FERTILISER_PLANS]: ['loKey'],
}
/** By corrections of shift plans, hand-overs and weighings, and by decisions on orders. */
const followed = {
  [FACTORY_RECEIPTS]: ['ticket'],
  [LINE_RECORDS]: ['shiftStartDate'],
  [BLENDING]: ['lastInputDate'],
  [HANDOVERS]: ['ngay'],
  [SUPPLY_NOTICES]: ['orderId'],
}

/** By the days of one team, and by lists of several people in a worker's place. */
const ofReports: [collection: string, where: Condition[]][] = [
  [
    WORKER_DAYS,
    [
      ['doiId', '==', ''],
      ['ngay', '>=', ''],
    ],
  ],
  [TAPPING_PLANS, [['idnhanvien_caochoang', '>=', '[']]],
]

type Question = readonly [collection: string, field: string]
const questionsIn = (fields: Record<string, string[]>) =>
  Object.entries(fields).flatMap(([collection, own]) => own.map((field): Question => [collection, field]))
const prepare = async ({ documents }: Backend, questions: readonly Question[]) => {
  for (const [collection, field] of questions) {
    const operator: Operator = lists.includes(field) ? 'array-contains' : '=='
    await documents.ready(collection, { where: [[field, operator, '']] })
  }
}

daily('indexes', '00:05', (backend) => prepare(backend, questionsIn(asked)))
// A job that is new runs right after the update that brings it; a further question of an old one waits for the night.
daily('indexes of workers', '00:05', (backend) => prepare(backend, OF_WORKERS))
daily('indexes of corrections', '00:05', (backend) => prepare(backend, questionsIn(followed)))
daily('indexes of reports', '00:05', async ({ documents }) => {
  for (const [collection, where] of ofReports) await documents.ready(collection, { where })
})
