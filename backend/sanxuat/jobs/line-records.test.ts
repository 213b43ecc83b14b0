/*
 * Runs saves made without a network through the job that merges them, and checks what ends up
 * stored. A case holds the record as the device read it, the record as others have left it
 * meanwhile, the fields that the device sends, and what must come out. The test stores the second,
 * lets changesTo compare the first with the third, and writes the outcome with madeFrom, which
 * sets off the merge on arrival.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { flagsOf } from '#sanxuat/core/rights'
import { changesTo } from '#sanxuat/lines/core/late-changes'
import { db, doc, updateDoc } from '#utils/db'

const path = `${LINE_RECORDS}/a`
/**
 * Names the troughs in both places that a record keeps them: as plain numbers, and as channels
 * with their starts. The cases take only the canmu half from it and spell out muongNumbers
 * themselves.
 */
const rolling = (...troughs: [muong: number, tgBatDau: string][]) => ({
  muongNumbers: troughs.map(([trough]) => trough),
  canmu: { params: { canmuChannels: troughs.map(([muong, tgBatDau]) => ({ muong, tgBatDau })) } },
})
const filled = (...numbers: number[]) => ({
  params: { trolleys: numbers.map((no) => ({ trolleyNo: no, muongNo: 1 })) },
})
/**
 * An empty timeIn is a trolley that is filled but not in the oven yet; an empty timeOut is one
 * that has not come out.
 */
const oven = (...trolleys: [trolleyNo: number, timeIn: string, timeOut?: string][]) =>
  trolleys.map(([trolleyNo, timeIn, timeOut = '']) => ({ trolleyNo, timeIn, timeOut }))

type Stages = Record<string, object>
/**
 * Fields in `more` are spread last, so they can replace the defaults, as currentStage does in the
 * trolley case.
 */
const record = (stageData: Stages, more: object = {}) =>
  ({
    factory: 'A3',
    date: '2026-12-02',
    shift: 'SX-1',
    currentStage: 'canmu',
    stageData,
    ...more,
  }) as unknown as LineRecord

// In the first case trough 1 keeps 06:10, since the device did not touch its 06:00, and ends at
// 06:40, when trough 2 starts. In the second, trolley 2 goes with the refilling, but trolley 1 has
// been in the oven since 07:00 and stays, and the stage does not fall back from say. Where both
// sides changed one exit, the later updatedAt wins: 10:30 of 05:00 over 10:10 of 04:00.
test.each<[what: string, read: LineRecord, meanwhile: LineRecord, sent: object, then: object]>([
  [
    'troughs of two machines, with the ends of their rolling',
    record({ canmu: rolling([1, '06:00']).canmu }, { muongNumbers: [1] }),
    record({ canmu: rolling([1, '06:10'], [2, '06:40']).canmu }, { muongNumbers: [1, 2] }),
    { 'stageData.canmu': rolling([1, '06:00'], [3, '07:10']).canmu, muongNumbers: [1, 3] },
    {
      muongNumbers: [1, 2, 3],
      stageData: {
        canmu: {
          params: {
            canmuChannels: [
              { muong: 1, idx: 0, tgBatDau: '06:10', tgKetThuc: '06:40' },
              { muong: 2, idx: 1, tgBatDau: '06:40', tgKetThuc: '07:10' },
              { muong: 3, idx: 2, tgBatDau: '07:10', tgKetThuc: null },
            ],
          },
        },
      },
    },
  ],
  [
    'trolleys that the oven has taken since they were filled',
    record({ taohat: filled(1, 2), say: { trolleyDrying: oven([1, ''], [2, '']) } }),
    record({ taohat: filled(1, 2), say: { trolleyDrying: oven([1, '07:00'], [2, '']) } }, { currentStage: 'say' }),
    {
      currentStage: 'taohat',
      'stageData.taohat': filled(3),
      'stageData.say.trolleyDrying': oven([3, '']),
    },
    {
      currentStage: 'say',
      stageData: {
        taohat: filled(3),
        say: { trolleyDrying: oven([1, '07:00'], [3, '']) },
      },
    },
  ],
  [
    'entries and exits of one trolley',
    record({ say: { trolleyDrying: oven([1, '07:00'], [2, '07:15']) } }),
    record({ say: { trolleyDrying: oven([1, '07:00', '10:00'], [2, '07:15'], [3, '07:30']) } }),
    { 'stageData.say.trolleyDrying': oven([1, '07:05'], [2, '07:15', '10:20']) },
    {
      stageData: { say: { trolleyDrying: oven([1, '07:05', '10:00'], [2, '07:15', '10:20'], [3, '07:30']) } },
    },
  ],
  [
    'an exit that was corrected later, and arrived earlier',
    record({ say: { trolleyDrying: oven([1, '07:00', '10:00']), updatedAt: '2026-03-05T03:00:00Z' } }),
    record({ say: { trolleyDrying: oven([1, '07:00', '10:30']), updatedAt: '2026-03-05T05:00:00Z' } }),
    {
      'stageData.say.trolleyDrying': oven([1, '07:00', '10:10'], [2, '07:15']),
      'stageData.say.updatedAt': '2026-03-05T04:00:00Z',
    },
    { stageData: { say: { trolleyDrying: oven([1, '07:00', '10:30'], [2, '07:15']) } } },
  ],
  [
    'a list that stands there already, with one number on two days',
    record({ say: { trolleyDrying: [] } }),
    record({ say: { trolleyDrying: oven([1, '07:00'], [1, '22:00']) } }),
    { 'stageData.say.trolleyDrying': oven([1, '07:00'], [1, '22:00']) },
    { stageData: { say: { trolleyDrying: oven([1, '07:00'], [1, '22:00']) } } },
  ],
])('what was saved without a network goes beside what came meanwhile: %s', async (_, read, meanwhile, sent, then) => {
  // The case that sends currentStage gets no flags for say, although it also writes trolleys
  // there: whoever fills them must be able to save without the rights of the oven.
  const stages = {
    canmu: flagsOf('VE'),
    taohat: flagsOf('VE'),
    ...('currentStage' in sent ? {} : { say: flagsOf('VE') }),
  }
  const { documents } = await withBackend(
    { [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: { an: { stages } } }, [path]: meanwhile },
    { as: { uid: 'an', role: 'user' } },
  )
  const { fields, madeFrom } = changesTo(read, sent)
  await updateDoc(doc(db, LINE_RECORDS, 'a'), { ...fields, madeFrom })
  const stored = documents.get<LineRecord>(path)!
  expect(stored).toMatchObject(then)
  // A madeFrom left in the record would make the job take the next ordinary write for a late one.
  expect(stored.madeFrom).toBeUndefined()
})
