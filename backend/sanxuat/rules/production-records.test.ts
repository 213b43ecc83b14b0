/*
 * Checks which writes to batches, line sheets, stores and oven days the backend accepts from a
 * signed-in user, and with what words it refuses the others. The first test replays one table of
 * named writes for several sets of rights, puts the seeded documents back after each write and
 * compares the names of those that went through. The second signs in one user with broad rights
 * and sends a sequence of writes to a single store that is not reset, so there a later step builds
 * on what earlier ones left behind. Writes are kept as functions, so that none starts before its
 * turn.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { outcomes, withBackend } from '#backend/testing'
import { COAGULUM_STORAGE } from '#records/coagulum-storage'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRights } from '#records/factory-rights'
import { LINE_RECORDS } from '#records/line-records'
import { OVEN_DAYS } from '#records/oven-days'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { SHIFT_SCHEDULES } from '#records/shift-schedules'
import { flagsOf, presetTabs } from '#sanxuat/core/rights'
import { db, deleteField, doc, setDoc, updateDoc, writeBatch } from '#utils/db'

// The console is silenced in both tests; without this the spies of one case would last into the
// next.
afterEach(() => vi.restoreAllMocks())

/**
 * The signature comes after the fields, so no entry can replace it. It is that of the user whom
 * the first test signs in; the second one has its own helper for another user.
 */
const change = (collection: string, id: string, fields: object) => () =>
  updateDoc(doc(db, collection, id), { ...fields, updatedBy: 'an' })
const batch = (id: string, fields: object) => change(PRODUCTION_BATCHES, id, fields)
const sheet = (id: string, fields: object) => change(LINE_RECORDS, id, fields)
/**
 * Adds no signature: an entry that needs createdBy brings it along in its fields.
 */
const begin = (collection: string, id: string, fields: object) => () => setDoc(doc(db, collection, id), fields)

/**
 * The three differ in what the oven knows of them: this one has no timeIn yet, dried went in at
 * 07:00, and wrong is the same trolley 1 with 09:00 instead.
 */
const waiting = { trolleyNo: 3, muongNos: [2] }
const dried = { trolleyNo: 1, timeIn: '07:00', muongNos: [1] }
const wrong = { ...dried, timeIn: '09:00' }
/**
 * A dotted path, so that an update replaces this list alone and leaves the rest of stageData as it
 * is. Sheets that are begun whole spell the same place out as nested objects.
 */
const ovenList = 'stageData.say.trolleyDrying'

/**
 * The keys are more than labels. They are the names that each case expects, in this order, and the
 * shift leader's list is filtered by their words. A write that touches two stages tests both
 * rights at once: 'changes what the oven saw' alters crumbing and drying together, and neither
 * stage alone is enough for it, whereas 'fills a trolley' adds one without timeIn to the oven list
 * and passes with crumbing alone.
 */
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
    // The batch and the store change in one commit, and the sums agree: 500 lie in the store, 120
    // are weighed off, 620 are written.
    const both = writeBatch(db)
    both.update(doc(db, PRODUCTION_BATCHES, 'a'), { 'stageData.taodong.params.paramKLBotDayHo': 120, updatedBy: 'an' })
    both.update(doc(db, COAGULUM_STORAGE, 'A1_muNuoc'), { totalKl: 620, updatedBy: 'an' })
    await both.commit()
  },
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
    // Sheet b gives trolley 1 up in the same commit in which c gets it, so it is never in both
    // ovens or in none. Its time stays 07:00 while its troughs grow from 1 to 1 and 2.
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
/**
 * Keeps the order in which the writes are declared, on which the comparison at the end depends.
 */
const all = Object.keys(writes) as Write[]

/**
 * Rights for a single stage, with the mes tab just to view. The cases that expect a deletion pass
 * CRUD instead of the default. Factory A4 is there for the campaign sheet; the sheet elsewhere
 * belongs to A3 and stays out of reach.
 */
const only = (stage: string, flags = 'VCE'): FactoryRights => ({
  tabs: { mes: flagsOf('V') },
  stages: { [stage]: flagsOf(flags) },
  factories: ['A1', 'A4'],
})

// Each case lists the writes that must pass; whatever is not listed must fail. List them in the
// order of the table, as arrays are compared by position. For the shift leader the expected names
// are those that the pattern does not match, so a new write with a word such as 'before' or 'bin'
// in its name counts as refused for him.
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
    all.filter((name) => !/delete|bin|another factory|no factory|before|mistypes|out of a trough/.test(name)),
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
  // The latex is of 5 March and the sheet of rolling of 6 March. Moving that sheet to the 7th is
  // therefore possible, while the 4th would put it before its latex.
  const rolled = { factory: 'A1', product: 'SVR3L', taodongDate: '2026-03-05', currentStage: 'taohat' }
  const withTrolleys = (...trolleyDrying: object[]) => ({ ...rolled, stageData: { say: { trolleyDrying } } })
  // The sheet called older keeps its trolleys under say.params, where the write that corrects it
  // sets null as it fills the list in the newer place.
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
  // The role is a plain user, so what he may do comes from the rights document seeded above.
  const { documents: store } = await withBackend(documents, { as: { uid: 'an', role: 'user' } })
  const done: string[] = []
  // One after the other, since all share one store.
  for (const [name, write] of Object.entries(writes)) {
    // A refusal is an expected outcome here: the second handler swallows it, and the name is just
    // missing from done.
    await write().then(
      () => done.push(name),
      () => {},
    )
    // Undoes the write before the next one. Only the seeded paths are set again; a document that a
    // write began stays, so each such write needs an id of its own.
    store.commit(Object.entries(documents).map(([path, data]) => ({ set: path, data })))
  }
  expect(done).toEqual(may)
})

// The order of steps matters. The same count of 9 bales is refused while the tank is closed and
// accepted once the step between has opened it.
test('what is rolled, dried or packed keeps its batch, sheet and trolleys, and is there once', async () => {
  for (const way of ['info', 'error'] as const) vi.spyOn(console, way).mockReturnValue()
  const day = '2026-12-01'
  const sheetOf = { factory: 'A1', taodongDate: day, date: day, currentStage: 'say' }
  const batchOf = { factory: 'A1', batchNo: 'H1', processStage: 'taodong', date: new Date(day) }
  // Written by a colleague, not by the user of this test, so that the steps on the timeline can
  // tell whose entry is whose.
  const begun = { action: 'batch_created', userId: 'an' }
  // Seeded as sheet r and sent again as sheet x, which must then fail because r already has trough
  // 1 of batch b.
  const rolling = { ...sheetOf, muongNumbers: [1], linkedBatches: [{ batchId: 'b', muongs: [1] }] }
  const oven = (...trolleys: object[]) => ({ stageData: { say: { trolleyDrying: trolleys } } })
  // The links are what the refusals rest on. Sheet r rolls trough 1 of b and has its crumb in a
  // trolley, the sheet oven holds trolley 3 of lent, and lot 7 names trolley 1 of packed but not
  // trolley 2. The lot writes that number as text, the sheet as a number, and they must still
  // match.
  await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { lan: { tabs: presetTabs('quandoc'), factories: ['A1'] } },
      },
      'eudrBlending/t': { factory: 'A1', date: day, totalWeight: 600 },
      [`${PRODUCTION_BATCHES}/b`]: {
        ...batchOf,
        sourceTankId: 't',
        techParams: { channels: [{ muong: 1 }] },
        timeline: [begun],
      },
      [`${PRODUCTION_BATCHES}/closed`]: { ...batchOf, hoChot: true, soBanhByCa: { x: 5 } },
      [`${LINE_RECORDS}/r`]: {
        ...rolling,
        recordCode: 'MN1',
        stageData: {
          taohat: { params: { trolleys: [{ trolleyNo: 1, muongNo: 1 }] } },
          say: { shiftHandovers: [{ action: 'end_shift', shiftCode: 'SX-1', userId: 'an' }] },
        },
      },
      [`${LINE_RECORDS}/lent`]: sheetOf,
      [`${LINE_RECORDS}/oven`]: {
        ...sheetOf,
        recordCode: 'MN2',
        ...oven({ trolleyNo: 3, transferred: true, fromRecordId: 'lent' }),
      },
      [`${LINE_RECORDS}/packed`]: { ...sheetOf, ...oven({ trolleyNo: 1 }, { trolleyNo: 2 }) },
      'eudrFinishedLots/l': {
        code: '7',
        sourceLineRecordIds: ['packed'],
        packedTrolleys: [{ recId: 'packed', trolleyNo: '1' }],
      },
    },
    { as: { uid: 'lan', role: 'user' } },
  )
  const mine = (collection: string, id: string, fields: object) => () =>
    updateDoc(doc(db, collection, id), { ...fields, updatedBy: 'lan' })
  const ofBatch = (id: string, fields: object) => mine(PRODUCTION_BATCHES, id, fields)
  const ofSheet = (id: string, fields: object) => mine(LINE_RECORDS, id, fields)
  const bin = { deletedAt: new Date(), deletedBy: 'lan' }
  // Keeps the first entry and appends one, so the two steps that use it differ in nothing but the
  // name on the new entry.
  const entry = (userId: string) => ({ timeline: [begun, { action: 'stage_saved', userId }] })
  // An outcome is 'ok', the words shown to the user, or a bare 'refused' where no words are given.
  // Trolley 2 goes first and leaves trolley 1 alone in the list, so the empty list after it takes
  // off just the packed one.
  expect(
    await outcomes({
      'more bales than the trucks that are typed in give': ofBatch('b', { soBanhByCa: { x: 60 } }),
      'a digit too many': ofBatch('b', { soBanhByCa: { x: 600 } }),
      'another tank for a batch': ofBatch('b', { sourceTankId: 'n' }),
      'a second batch of its tank': begin(PRODUCTION_BATCHES, 'c', { ...batchOf, sourceTankId: 't', createdBy: 'lan' }),
      'a batch that is being rolled': ofBatch('b', bin),
      'another day for it': ofBatch('b', { date: new Date('2026-11-30') }),
      'its rolled trough taken out': ofBatch('b', { 'techParams.channels': [{ muong: 2 }] }),
      'a trough whose crumb is in trolleys taken off its sheet': ofSheet('r', { muongNumbers: [] }),
      'a trough that another sheet rolls': begin(LINE_RECORDS, 'x', { ...rolling, createdBy: 'lan' }),
      'a trolley that is dried twice': ofSheet('r', { [ovenList]: [{ trolleyNo: 1 }, { trolleyNo: 1 }] }),
      'a sheet with a trolley in the oven of another line': ofSheet('lent', bin),
      'a sheet whose lots are packed': ofSheet('packed', bin),
      'another day for it, too': ofSheet('packed', { taodongDate: '2026-11-30' }),
      'a trolley taken off that no lot names': ofSheet('packed', { [ovenList]: [{ trolleyNo: 1 }] }),
      'one that is packed': ofSheet('packed', { [ovenList]: [] }),
      'the end of a colleague’s shift taken back': ofSheet('r', { 'stageData.say.shiftHandovers': [] }),
      'a history without its beginning': ofBatch('b', { timeline: [] }),
      'an entry in a colleague’s name': ofBatch('b', entry('an')),
      'an entry of one’s own': ofBatch('b', entry('lan')),
      'a count after the closing': ofBatch('closed', { 'soBanhByCa.x': 9 }),
      'the tank opened': ofBatch('closed', { hoChot: deleteField() }),
      'and counted': ofBatch('closed', { 'soBanhByCa.x': 9 }),
      'sheet and batch into the bin at once': async () => {
        // Alone the batch cannot be deleted while sheet r is linked to it. In one commit both go,
        // so the rule has to judge the sheet as it will be afterwards.
        const both = writeBatch(db)
        both.update(doc(db, LINE_RECORDS, 'r'), bin)
        both.update(doc(db, PRODUCTION_BATCHES, 'b'), bin)
        await both.commit()
      },
    }),
  ).toEqual({
    'more bales than the trucks that are typed in give': 'ok',
    'a digit too many': '600 bành, mà hồ / ngăn chỉ có 600 kg khô: thừa một chữ số?',
    'another tank for a batch': 'Lô đã lập từ một hồ: không đổi được hồ.',
    'a second batch of its tank': 'Hồ này đã có lô H1.',
    'a batch that is being rolled': 'Không xóa được: phiếu MN1 còn liên kết.',
    'another day for it': 'Không đổi được ngày, nhà máy: phiếu MN1 còn liên kết.',
    'its rolled trough taken out': 'Mương 1 đã cán ở phiếu MN1: gỡ ở phiếu đó trước.',
    'a trough whose crumb is in trolleys taken off its sheet':
      'Mương 1 đã có ở khâu Băm tinh của phiếu: gỡ ở khâu đó trước.',
    'a trough that another sheet rolls': 'Mương 1 đã nằm ở phiếu MN1.',
    'a trolley that is dried twice': 'Không thể có: Thùng 1 hai lần',
    'a sheet with a trolley in the oven of another line':
      'Không xóa được: lò của phiếu MN2 đang giữ thùng ⇄ của phiếu này, gỡ ở đó trước.',
    'a sheet whose lots are packed': 'Không xóa được: lô thành phẩm 7 còn liên kết.',
    'another day for it, too': 'Không đổi được ngày tạo đông, ngăn: lô thành phẩm 7 còn liên kết.',
    'a trolley taken off that no lot names': 'ok',
    'one that is packed': 'Thùng 1 đã vào lô 7: gỡ / xóa lô đó trước.',
    'the end of a colleague’s shift taken back': 'refused',
    'a history without its beginning': 'refused',
    'an entry in a colleague’s name': 'refused',
    'an entry of one’s own': 'ok',
    'a count after the closing': 'Hồ đã chốt: mở khóa hồ rồi mới sửa số bành.',
    'the tank opened': 'ok',
    'and counted': 'ok',
    'sheet and batch into the bin at once': 'ok',
  })
})
