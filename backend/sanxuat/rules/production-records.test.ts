import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { COAGULUM_STORAGE } from '#records/coagulum-storage'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRights } from '#records/factory-rights'
import { LINE_RECORDS } from '#records/line-records'
import { OVEN_DAYS } from '#records/oven-days'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { SHIFT_SCHEDULES } from '#records/shift-schedules'
import { flagsOf } from '#sanxuat/core/rights'
import { db, doc, setDoc, updateDoc, writeBatch } from '#utils/db'

afterEach(() => vi.restoreAllMocks())

const change = (collection: string, id: string, fields: object) => () =>
  updateDoc(doc(db, collection, id), { ...fields, updatedBy: 'an' })
const batch = (id: string, fields: object) => change(PRODUCTION_BATCHES, id, fields)
const sheet = (id: string, fields: object) => change(LINE_RECORDS, id, fields)
const begin = (collection: string, id: string, fields: object) => () => setDoc(doc(db, collection, id), fields)

const waiting = { trolleyNo: 3, muongNos: [2] }
const dried = { trolleyNo: 1, timeIn: '07:00', muongNos: [1] }
const wrong = { ...dried, timeIn: '09:00' }
const ovenList = 'stageData.say.trolleyDrying'

const writes = {
  'corrects the treatment': batch('a', { 'stageData.xulymu.params.paramPHSauPL': 7 }),
  'mistypes a DRC': batch('a', { 'stageData.xulymu.params.paramDRCSau': 400 }),
  'takes latex out of a trough': batch('a', { 'stageData.taodong.params.channels': [{ muong: 1, klTuoi: -5 }] }),
  'mistypes a trough where older batches have them': batch('a', { 'techParams.channels': [{ muong: 1e9 }] }),
  'mistypes the trolleys of a trough': sheet('a', {
    'stageData.taohat.params.muongThung': [{ muong: 1, soThung: 1e9 }],
  }),
  'measures a trough': batch('a', { 'stageData.taodong.params.paramSoMuong': 7 }),
  'weighs off the froth': async () => {
    const both = writeBatch(db)
    both.update(doc(db, PRODUCTION_BATCHES, 'a'), { 'stageData.taodong.params.paramKLBotDayHo': 120, updatedBy: 'an' })
    both.update(doc(db, COAGULUM_STORAGE, 'A1_muNuoc'), { totalKl: 620, updatedBy: 'an' })
    await both.commit()
  },
  'empties the froth into no batch': change(COAGULUM_STORAGE, 'A1_muNuoc', { totalKl: 0 }),
  'deletes a batch': batch('a', { deletedAt: 'now' }),
  'takes one out of the bin': batch('old', { deletedAt: null }),
  'counts bales': batch('a', { 'soBanhByCa.x': 3 }),
  'counts bales of a compartment': sheet('campaign', { soBanhByCa: { x: 3 } }),
  'closes the bales of a shift': begin(SHIFT_SCHEDULES, 'A1_1', { factory: 'A1', date: '1', banhChot: {} }),
  'begins a sheet of rolling': begin(LINE_RECORDS, 'new', {
    factory: 'A1',
    currentStage: 'canmu',
    stageData: { canmu: { params: {} } },
  }),
  'begins a sheet of no factory': begin(LINE_RECORDS, 'nowhere', { currentStage: 'canmu', stageData: {} }),
  'rolls a trough': sheet('a', { 'stageData.canmu.params.canmuChannels': [{ muong: 2 }], muongNumbers: [1, 2] }),
  'hands the oven over to a sheet of the next day': begin(LINE_RECORDS, 'next', {
    factory: 'A1',
    currentStage: 'say',
    muongNumbers: [],
    linkedBatches: [{ batchId: 'a', muongs: [1] }],
    stageData: { say: { trolleyDrying: [dried] } },
  }),
  'fills a trolley': sheet('a', { 'stageData.taohat.params.trolleys': [waiting], [ovenList]: [dried, waiting] }),
  'changes what the oven saw': sheet('a', { 'stageData.taohat.params.x': 1, [ovenList]: [wrong] }),
  'corrects the oven of an older sheet': sheet('older', {
    'stageData.say.params.trolleyDrying': null,
    [ovenList]: [wrong],
  }),
  'hands a dried trolley to another sheet': async () => {
    const both = writeBatch(db)
    both.update(doc(db, LINE_RECORDS, 'b'), { [ovenList]: [] })
    both.update(doc(db, LINE_RECORDS, 'c'), { [ovenList]: [{ ...dried, muongNos: [1, 2] }] })
    await both.commit()
  },
  'moves a sheet on to drying': sheet('a', { currentStage: 'say', 'stageData.taohat.completedBy': 'an' }),
  'runs the oven': begin(OVEN_DAYS, 'LO1_2026-03-07', {
    factoryId: 'A1',
    ovenId: 'LO1',
    date: '2026-03-07',
    tempLog: [],
  }),
  'works on a campaign': sheet('campaign', { 'stageData.taohat.params.x': 1, 'stageData.say.exitInterval': 5 }),
  'plans the crates of what was pressed': sheet('a', { 'stageData.baogoi.cratePack': {} }),
  'gives a sheet of rolling another day': sheet('rolling', { date: '2026-03-07' }),
  'puts it before its latex': sheet('rolling', { date: '2026-03-04' }),
  'deletes a sheet': sheet('a', { deletedAt: 'now' }),
  'works at another factory': sheet('elsewhere', { 'stageData.canmu.params.x': 1, 'stageData.say.x': 1 }),
  'takes a sheet to another factory': sheet('a', { factory: 'A3' }),
  'takes a sheet to no factory of the company': sheet('a', { factory: 'A1 ' }),
}
type Write = keyof typeof writes
const all = Object.keys(writes) as Write[]

const only = (stage: string, flags = 'VCE'): FactoryRights => ({
  tabs: { mes: flagsOf('V') },
  stages: { [stage]: flagsOf(flags) },
  factories: ['A1', 'A4'],
})

test.each<[who: string, rights: FactoryRights, may: Write[]]>([
  ['who coagulates', only('taodong', 'CRUD'), ['measures a trough', 'weighs off the froth', 'deletes a batch']],
  [
    'who rolls',
    only('canmu', 'CRUD'),
    ['begins a sheet of rolling', 'rolls a trough', 'gives a sheet of rolling another day', 'deletes a sheet'],
  ],
  [
    'who crumbs',
    only('taohat'),
    ['fills a trolley', 'hands a dried trolley to another sheet', 'moves a sheet on to drying'],
  ],
  [
    'who dries',
    only('say'),
    [
      'hands the oven over to a sheet of the next day',
      'corrects the oven of an older sheet',
      'hands a dried trolley to another sheet',
      'runs the oven',
      'works on a campaign',
    ],
  ],
  [
    'who presses',
    only('epbanh'),
    [
      'counts bales',
      'counts bales of a compartment',
      'closes the bales of a shift',
      'plans the crates of what was pressed',
    ],
  ],
  ['who packs lots', { tabs: { donggoi: flagsOf('CRUD') }, factories: ['A1'] }, []],
  [
    'a shift leader',
    { tabs: { mes: flagsOf('VCE') }, factories: ['A1', 'A4'] },
    all.filter((name) => !/delete|bin|another factory|no factory|no batch|before|mistypes|out of a trough/.test(name)),
  ],
  [
    'a shift leader without a factory, who works at A3',
    { tabs: { mes: flagsOf('VCE') } },
    ['works at another factory'],
  ],
])('%s changes what belongs to his stages and factories', async (_, rights, may) => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  const made = { factory: 'A1', lineGroup: 'muNuoc', processStage: 'taodong', stageData: { xulymu: { params: {} } } }
  const rolled = { factory: 'A1', product: 'SVR3L', taodongDate: '2026-03-05', currentStage: 'taohat' }
  const withTrolleys = (...trolleyDrying: object[]) => ({ ...rolled, stageData: { say: { trolleyDrying } } })
  const documents = {
    [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: { an: rights } },
    [`${PRODUCTION_BATCHES}/a`]: made,
    [`${PRODUCTION_BATCHES}/old`]: { ...made, deletedAt: 'then' },
    [`${COAGULUM_STORAGE}/A1_muNuoc`]: { factory: 'A1', lineGroup: 'muNuoc', totalKl: 500 },
    [`${LINE_RECORDS}/a`]: withTrolleys(dried),
    [`${LINE_RECORDS}/older`]: { ...rolled, stageData: { say: { params: { trolleyDrying: [dried] } } } },
    [`${LINE_RECORDS}/rolling`]: { ...rolled, date: '2026-03-06', stageData: { canmu: { params: {} } } },
    [`${LINE_RECORDS}/b`]: withTrolleys(dried),
    [`${LINE_RECORDS}/c`]: withTrolleys(),
    [`${LINE_RECORDS}/campaign`]: { factory: 'A4', product: 'SVR10', currentStage: 'say', stageData: {} },
    [`${LINE_RECORDS}/elsewhere`]: { ...rolled, factory: 'A3' },
  }
  const { documents: store } = await withBackend(documents, { as: { uid: 'an', role: 'user' } })
  const done: string[] = []
  for (const [name, write] of Object.entries(writes)) {
    await write().then(
      () => done.push(name),
      () => {},
    )
    store.commit(Object.entries(documents).map(([path, data]) => ({ set: path, data })))
  }
  expect(done).toEqual(may)
})

test('a trolley is dried in one oven, whichever line enters it first', async () => {
  const own = [27, 28].map((trolleyNo) => ({ trolleyNo, muongNos: [14], timeIn: `15:${trolleyNo}` }))
  const taken = { ...own[0]!, timeIn: '16:05', transferred: true, fromRecordId: 'a' }
  const trolleys = own.map(({ trolleyNo }) => ({ trolleyNo, muongNo: 14 }))
  const day = { factory: 'A1', date: '2027-01-01', taodongDate: '2026-12-31' }
  await withBackend({
    [`${LINE_RECORDS}/a`]: {
      ...day,
      productionLine: 'MN1',
      muongNumbers: [14],
      stageData: { taohat: { params: { trolleys } }, say: { trolleyDrying: own.slice(1) } },
    },
    [`${LINE_RECORDS}/b`]: {
      ...day,
      productionLine: 'MN2',
      muongNumbers: [],
      stageData: { say: { trolleyDrying: [] } },
    },
  })
  const dry = (id: string, list: object[]) => updateDoc(doc(db, LINE_RECORDS, id), { [ovenList]: list })
  await dry('b', [taken])
  await expect(dry('a', own)).rejects.toThrow('mỗi thùng chỉ sấy ở một lò')
  await dry('b', [{ ...taken, timeOut: '19:40' }])

  // Deleted, its trolley is free for the other oven; then it cannot come back.
  const bin = (deletedAt: string | null) => updateDoc(doc(db, LINE_RECORDS, 'b'), { deletedAt })
  await bin('now')
  await dry('a', own)
  await expect(bin(null)).rejects.toThrow('mỗi thùng chỉ sấy ở một lò')
  await dry('a', own.slice(1))
  await bin(null)

  const back = writeBatch(db)
  back.update(doc(db, LINE_RECORDS, 'b'), { [ovenList]: [] })
  back.update(doc(db, LINE_RECORDS, 'a'), { [ovenList]: own })
  await back.commit()
  await expect(dry('b', [taken])).rejects.toThrow('mỗi thùng chỉ sấy ở một lò')
})
