/*
 * Saves sheets that were typed without a network to a test backend on which somebody else has
 * written meanwhile. Small builders make the stored data, `late` turns it into the changes to
 * send, and writes straight to `documents` play the other machine. Where both typed the same
 * value, a save stores the rest, throws, and puts what is left into the very object it was given;
 * sending that object again means insisting. Trolleys that contradict each other make the whole
 * save fail. Later steps of a test build on what earlier ones stored, so their order matters.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { FINISHED_LOTS } from '#records/finished-lots'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { flagsOf } from '#sanxuat/core/rights'
import { withFields } from '#utils/documents/field-at'
import { changesTo } from './core/late-changes'
import { type LateSheet, type LateSheets, lateSheets } from './late-sheets'

const [old, fresh] = ['old', 'A1-2026-03-09-MN1-SX-1-2026-03-10'].map((id) => `${LINE_RECORDS}/${id}`) as [
  string,
  string,
]
/**
 * Each trough ends when the next one starts, and the last one has no end: `[5, '06:20'], [6,
 * '07:40']` gives 06:20 to 07:40, then 07:40 to null. A trough put in between changes its
 * neighbour's end too, which `derivedFields` keeps out of the questions.
 */
const rolled = (...troughs: [muong: number, tgBatDau: string][]) => ({
  muongNumbers: troughs.map(([muong]) => muong),
  stageData: {
    canmu: {
      params: {
        canmuChannels: troughs.map(([muong, tgBatDau], at) => ({
          muong,
          tgBatDau,
          idx: at,
          tgKetThuc: troughs[at + 1]?.[1] ?? null,
        })),
      },
    },
  },
})
/**
 * Without a third value the key `date` is absent, not undefined. The date tells two entries of the
 * same trolley number apart, as with trolley 1 below.
 */
const dried = (burner1: number, ...trolleys: [trolleyNo: number, timeIn: string, date?: string][]) => ({
  tempLog: [{ from: '07:00', burner1 }],
  trolleyDrying: trolleys.map(([trolleyNo, timeIn, date]) => ({ trolleyNo, timeIn, ...(date && { date }) })),
})
/**
 * `sharing` finds other sheets by `taodongDate`, so records built on this head count as neighbours
 * of each other.
 */
const head = { factory: 'A3', shift: 'SX-1', taodongDate: '2026-03-09', date: '2026-03-10', currentStage: 'canmu' }

/**
 * `isIn` looks for this timestamp and user in the stored timeline. An entry that is there already
 * means that the sheet has arrived, and nothing is written.
 */
const history = (timestamp: string) => [{ action: 'stage_saved', userId: 'an', userName: 'an', timestamp }]
/**
 * Without `before` the sheet is new and may create its record; with it, the record must exist, and
 * the changes are taken against that state. The timestamp is the same for every sheet, so a second
 * change to one record needs another history, or an empty one.
 */
const late = (path: string, data: object, before?: object): LateSheet => ({
  id: path.split('/')[1]!,
  name: 'MN1-SX1',
  isNew: !before,
  history: history('2026-03-10T01:00:00Z'),
  ...changesTo(before as LineRecord, data),
})
/**
 * The text is also the name of the row. The column `time` fits any field that `columns` does not
 * map, so '06:20' matches a `tgBatDau` and '120' the number 120, but no `timeIn`.
 */
const cell = (text: string): LateSheets['cells'][number] => [text, [['time', { text }]]]

test('what two shifts typed without seeing each other is put together; where both typed the same, the later one is asked', async () => {
  const rights = {
    users: {
      an: { stages: { canmu: flagsOf('VE'), taohat: flagsOf('VE'), say: flagsOf('VE'), epbanh: flagsOf('VE') } },
    },
  }
  // What the old sheet held when it was read. It serves both as the stored record and as the state
  // from which the late changes are made.
  const read = { ...head, stageData: { say: dried(110, [1, '06:00', '2026-03-09'], [1, '07:00', '2026-03-10']) } }
  const { documents } = await withBackend(
    { [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: rights, [old]: read },
    { as: { uid: 'an', role: 'user' } },
  )
  const waits: LateSheets = {
    table: 'rolling',
    day: 'A1|2026-03-10',
    by: 'an',
    cells: ['06:20', '07:40', '08:00', '120'].map(cell),
    beside: { added: [{ place: '08:00' }, { place: '120' }], removed: new Set(['old']) },
    sheets: [
      late(fresh, { ...head, ...rolled([5, '06:20'], [6, '07:40']) }),
      late(
        old,
        { 'stageData.say': dried(120, [1, '06:00', '2026-03-09'], [1, '07:00', '2026-03-10'], [2, '08:00']) },
        read,
      ),
    ],
  }

  // Meanwhile another shift has begun the same sheet, and written the temperature of the same hour.
  documents.set(fresh, { ...head, ...rolled([4, '05:40'], [5, '06:10']), timeline: [] })
  // The dotted path replaces the temperatures alone; the trolleys beside them stay as they were
  // read.
  documents.update(old, { 'stageData.say.tempLog': [{ from: '07:00', burner1: 115 }] })
  // Rolling comes from the fresh sheet and drying from the old one. The old one is spread last, so
  // its `say` wins once both have one.
  const stored = () => {
    const { canmu, say } = {
      ...documents.get<LineRecord>(fresh)!.stageData,
      ...documents.get<LineRecord>(old)!.stageData,
    }
    return [
      canmu!.params!.canmuChannels!.map(({ muong, tgBatDau }) => `${muong} ${tgBatDau}`).join(', '),
      say!.trolleyDrying!.map(({ trolleyNo, timeIn }) => `${trolleyNo} ${timeIn}`).join(', '),
      say!.tempLog![0]!.burner1,
    ]
  }
  const send = () => lateSheets.save(waits, { title: '' })
  // The message comes after the transaction, so what nobody disputes is stored by then: trough 6
  // and trolley 2 are in, while 06:10 and 115 stay.
  await expect(send()).rejects.toThrow('mương 5: 06:10 (bạn nhập 06:20); thông số: 115 (bạn nhập 120)')
  const trolleys = '1 06:00, 1 07:00, 2 08:00'
  expect(stored()).toEqual(['4 05:40, 5 06:10, 6 07:40', trolleys, 115])
  expect(documents.get<LineRecord>(fresh)!.muongNumbers).toEqual([4, 5, 6])
  // They go back into the table, without the rows that are stored.
  expect(waits.cells.map(([text]) => text)).toEqual(['06:20', '120'])
  // Row '08:00' has arrived and is dropped. `removed` goes as well, because it is a Set and just
  // arrays are carried over.
  expect(waits.beside).toEqual({ added: [{ place: '120' }] })

  // Sent again on purpose, it goes over the other one; an answer that got lost changes nothing.
  const again = structuredClone(waits)
  // `waits` now holds the disputed fields alone, made from the values that were stored last, under
  // a new timestamp. That is why 06:20 and 120 replace 06:10 and 115 without another question.
  await send()
  expect(stored()).toEqual(['4 05:40, 5 06:20, 6 07:40', trolleys, 120])
  await lateSheets.save(again, { title: '' })
  // One entry is from the first press and one from the insisting one. The copy has the timestamp
  // of the latter, so it is recognised and adds none.
  expect(documents.get<LineRecord>(fresh)!.timeline).toHaveLength(2)

  // Both filled trolleys from the same trough and numbered them alike: nothing is stored until somebody has looked.
  const trolley = (trolleyNo: number, muongNo: number) => ({ trolleyNo, muongNo })
  // The time follows from the number of trolleys: three give '03:00'. It therefore differs
  // whenever the lists do, yet counts as derived and is not asked about.
  const crumbed = (...trolleys: object[]) => ({
    'stageData.taohat': { params: { trolleys, paramTGXepHoc: `0${trolleys.length}:00` } },
  })
  documents.update(fresh, crumbed(trolley(1, 4), trolley(2, 4), trolley(3, 5)))
  const known = { ...head, stageData: { taohat: { params: { trolleys: [trolley(1, 4)], paramTGXepHoc: '01:00' } } } }
  // Without cells no typed value can clash, so a refusal here comes from the check of the
  // trolleys. An empty history is never found in a timeline: such a sheet counts as news each
  // time.
  const more = {
    ...waits,
    cells: [],
    sheets: [{ ...late(fresh, crumbed(trolley(1, 4), trolley(2, 5)), known), history: [] }],
  }
  await expect(lateSheets.save(more, { title: '' })).rejects.toThrow('số thùng 2')
  documents.update(fresh, crumbed(trolley(1, 4), trolley(2, 4)))
  // The oven entry says that trolley 2 holds trough 5, while the stored filling says trough 4.
  const inOven = { 'stageData.say.trolleyDrying': [{ trolleyNo: 2, muongNos: [5], timeIn: '09:00' }] }
  const entered = { ...more, sheets: [{ ...late(fresh, inOven, known), history: [] }] }
  await expect(lateSheets.save(entered, { title: '' })).rejects.toThrow('số thùng 2')
  documents.update(fresh, crumbed(trolley(1, 4)))
  await expect(lateSheets.save(entered, { title: '' })).rejects.toThrow('Máy khác vừa bỏ thùng 2')
  documents.update(fresh, crumbed(trolley(1, 4), trolley(2, 4)))

  // Trolley 2 contradicts the stored filling again, but has no time yet. It is left out instead of
  // stopping the save, and trolley 1 arrives.
  const filled = {
    'stageData.say.trolleyDrying': [1, 2].map((no) => ({
      trolleyNo: no,
      muongNos: [no === 1 ? 4 : 5],
      timeIn: no === 1 ? '08:00' : '',
    })),
  }
  await lateSheets.save({ ...more, sheets: [{ ...late(fresh, filled, known), history: [] }] }, { title: '' })
  expect(documents.get<LineRecord>(fresh)!.stageData!.say!.trolleyDrying).toMatchObject([{ trolleyNo: 1 }])

  // Nor does the oven get a trolley whose number was refused to this sheet.
  const refused = { 'stageData.say.trolleyDrying': [{ trolleyNo: 1, muongNos: [9], timeIn: '10:00' }] }
  documents.set(`${LINE_RECORDS}/beside`, head)
  const unfilled = { ...more, sheets: [{ ...late(`${LINE_RECORDS}/beside`, refused, head), history: [] }] }
  await expect(lateSheets.save(unfilled, { title: '' })).rejects.toThrow('thùng 1')

  // The oven has trolley 1 by now; and a trough that leaves takes its rolling along, whatever was rolled before it since.
  const emptied = { ...more, sheets: [{ ...late(fresh, crumbed(), known), history: [] }] }
  await expect(lateSheets.save(emptied, { title: '' })).rejects.toThrow('Thùng 1 đã vào lò sấy')
  // Trough 6 is taken out of a list of three. Trough 7, which was stored before it meanwhile, has
  // to survive, so the list cannot simply be replaced.
  const moved = { ...late(fresh, rolled([4, '05:40'], [5, '06:20']), rolled([4, '05:40'], [5, '06:20'], [6, '07:40'])) }
  documents.update(fresh, rolled([4, '05:40'], [5, '06:20'], [7, '07:00'], [6, '07:40']))
  await lateSheets.save({ ...more, sheets: [{ ...moved, history: [] }] }, { title: '' })
  expect(stored()[0]).toBe('4 05:40, 5 06:20, 7 07:00')

  // Bales that both counted for one shift
  const counts = { soBanhByCa: { '2026-03-10|SX-1': 58 } }
  documents.update(old, counts)
  // Each shift is a field of its own: 61 meets the stored 58 and is asked about, while 40 for SX-2
  // meets nothing and is stored.
  const count = late(old, { soBanhByCa: { '2026-03-10|SX-1': 61, '2026-03-10|SX-2': 40 } }, head)
  const counted = { ...waits, cells: [cell('61'), cell('40')], sheets: [{ ...count, history: [] }] }
  await expect(lateSheets.save(counted, { title: '' })).rejects.toThrow('bành ca SX-1: 58 (bạn nhập 61)')
  expect(documents.get<LineRecord>(old)!.soBanhByCa).toEqual({ ...counts.soBanhByCa, '2026-03-10|SX-2': 40 })

  // One line of another grade that both corrected is one line.
  const extra = (bales: number, luc: string) => ({
    banhExtra: [{ key: '2026-03-10|SX-1', count: bales, luc, boi: luc }],
  })
  documents.update(old, extra(7, 'b'))
  // Made from 5, typed as 6, stored as 7. The other texts differ as well, but no cell contains
  // them, so the count alone is named.
  const corrected = { ...late(old, extra(6, 'c'), { ...head, ...extra(5, 'a') }), history: [] }
  const more6 = { ...waits, cells: [cell('6')], sheets: [corrected] }
  await expect(lateSheets.save(more6, { title: '' })).rejects.toThrow('bành cấp hạng khác: 7 (bạn nhập 6)')
  expect(documents.get<LineRecord>(old)!.banhExtra).toMatchObject([{ count: 7 }])

  // The sheet went into the bin: nothing is written beside it.
  documents.update(old, { deletedAt: new Date() })
  // Deletion is checked before arrival, so even a sheet whose changes are stored already is
  // refused. The throw ends the transaction for both sheets.
  await expect(send()).rejects.toThrow('Phiếu MN1-SX1 đã bị xóa trên máy khác.')
})

// Trough 2 keeps two trolleys, but their numbers depend on the count of trough 1: they are 3 and 4
// after two, 5 and 6 after four. Mixing both lists would leave numbers twice or trolleys too many.
test('two typed another number of trolleys for one trough: the one that is said to be kept is kept, until it is sent again', async () => {
  // The next trough's two trolleys have the numbers that follow.
  const filled = (count: number) => ({
    'stageData.taohat.params': {
      trolleys: Array.from({ length: count + 2 }, (_, at) => ({ trolleyNo: at + 1, muongNo: at < count ? 1 : 2 })),
      muongThung: [count, 2].map((soThung, at) => ({ muong: at + 1, soThung })),
    },
  })
  // Both directions are needed, since the insisting send must add trolleys in one and take some
  // away in the other.
  for (const [theirs, mine] of [
    [2, 4],
    [4, 2],
  ] as const) {
    const { documents } = await withBackend({ [old]: head }, { as: { uid: 'an' } })
    documents.update(old, filled(theirs))
    const typed: LateSheets['cells'] = [['1', [['count', { text: String(mine) }]]]]
    const waits = { table: 'crumbing', day: '', cells: typed, by: 'an', sheets: [late(old, filled(mine), head)] }
    // The Set counts different numbers, so a doubled one would show as a smaller total. With two
    // for trough 1 this gives 4, 2, 2.
    const counted = () => {
      const { trolleys, muongThung } = documents.get<LineRecord>(old)!.stageData!.taohat!.params!
      return [new Set(trolleys!.map(({ trolleyNo }) => trolleyNo)).size, ...muongThung!.map(({ soThung }) => soThung)]
    }
    const said = `mương 1: ${theirs} (bạn nhập ${mine})`
    await expect(lateSheets.save(waits, { title: '' })).rejects.toThrow(said)
    expect(counted()).toEqual([theirs + 2, theirs, 2])
    await lateSheets.save(waits, { title: '' })
    expect(counted()).toEqual([mine + 2, mine, 2])
  }
})

test('trolleys that two shifts numbered alike keep their latex and their times: those that arrive later get free numbers', async () => {
  const filled = (...trolleys: [trolleyNo: number, muongNo: number][]) => ({
    'stageData.taohat.params.trolleys': trolleys.map(([trolleyNo, muongNo]) => ({ trolleyNo, muongNo })),
  })
  // An empty time stands for a trolley that is filled but not yet in the oven.
  const entered = (...trolleys: [trolleyNo: number, muongNo: number, timeIn?: string][]) => ({
    'stageData.say.trolleyDrying': trolleys.map(([trolleyNo, muongNo, timeIn = '']) => ({
      trolleyNo,
      muongNos: [muongNo],
      timeIn,
    })),
  })
  const line = { ...head, factory: 'A1', productionLine: 'MN1' }
  const [mine, theirs] = [`${LINE_RECORDS}/mine`, `${LINE_RECORDS}/theirs`]
  const elsewhere = `${LINE_RECORDS}/elsewhere`
  const sheets = { [mine]: line, [theirs]: line, [elsewhere]: { ...line, factory: 'A3' } }
  const { documents } = await withBackend(sheets, { as: { uid: 'an' } })
  documents.update(theirs, filled([1, 7], [2, 7], [3, 8]))
  // Number 4 must still be free for `mine`, although it is used here on the same `taodongDate`.
  documents.update(elsewhere, filled([4, 1], [9, 1])) // another factory's line of the same name
  const send = (...sheets: LateSheet[]) =>
    lateSheets.save({ table: 'crumbing', day: '', cells: [], by: 'an', sheets }, { title: '' })
  const known = {
    ...line,
    stageData: {
      taohat: { params: { trolleys: filled([1, 5], [2, 5], [3, 6], [4, 6])['stageData.taohat.params.trolleys'] } },
    },
  }

  // Also where the same press changes the other sheet.
  await send(late(mine, filled([1, 5], [2, 5], [3, 6], [4, 6]), line), late(theirs, { note: 'x' }, line))
  const into = entered([1, 5, '14:40'], [2, 5], [3, 6, '15:20'], [4, 6])
  const out = structuredClone(into)
  Object.assign(out['stageData.say.trolleyDrying'][0]!, { timeOut: '18:10' })
  // The sheet still uses the numbers from before the renumbering. A timestamp of its own is
  // needed, as that of the first press is in the timeline already.
  await send({ ...late(mine, into, known), history: history('2026-03-10T02:00:00Z') })
  await send({ ...late(mine, out, withFields(known, into)), history: history('2026-03-10T03:00:00Z') })
  const { taohat, say } = documents.get<LineRecord>(mine)!.stageData!
  // Numbers 1 to 3 are taken by `theirs`. So 4 stays, and 1, 2 and 3 become 5, 6 and 7, each with
  // its trough.
  expect(taohat!.params!.trolleys!.map(({ trolleyNo, muongNo }) => `${trolleyNo} M${muongNo}`)).toEqual([
    '4 M6',
    '5 M5',
    '6 M5',
    '7 M6',
  ])
  const times = say!.trolleyDrying!.map(({ trolleyNo, timeIn, timeOut = '' }) => `${trolleyNo} ${timeIn} ${timeOut}`)
  // The times follow the trolleys: 14:40 and 18:10, sent for 1, are at 5, and 15:20, sent for 3,
  // is at 7.
  expect(times.map((one) => one.trim())).toEqual(['4', '5 14:40 18:10', '6', '7 15:20'])

  // Where somebody corrected what a trolley holds, its time goes to no other one.
  documents.update(theirs, filled([1, 8], [2, 7], [3, 7]))
  // The entry takes trolley 3 for trough 8, but by now 3 holds trough 7 and trough 8 is in 1. It
  // is refused, not moved to 1.
  const third = late(theirs, entered([1, 7], [2, 7], [3, 8, '16:00']), { ...line, ...known })
  await expect(send({ ...third, history: history('2026-03-10T04:00:00Z') })).rejects.toThrow('số thùng 3')
})

test('a trough that another sheet has rolled meanwhile stays there, and the others arrive', async () => {
  const links = (...muongs: number[]) => ({ linkedBatches: [{ batchId: 'b', batchNo: 'H1', muongs }] })
  const taking = (...troughs: [muong: number, tgBatDau: string][]) =>
    late(`${LINE_RECORDS}/x`, { ...head, ...rolled(...troughs), ...links(...troughs.map(([muong]) => muong)) })
  const { documents } = await withBackend({
    [`${PRODUCTION_BATCHES}/b`]: { factory: 'A3', date: '2026-03-09' },
    [old]: { ...head, ...links(9), muongNumbers: [9], recordCode: 'MN2-SX1' },
  })
  const waits = { table: 'rolling', day: 'A3|2026-03-10', by: null }
  const both = { ...waits, cells: ['10:00', '10:40'].map(cell), sheets: [taking([9, '10:00'], [10, '10:40'])] }
  await expect(lateSheets.save(both, { title: '' })).rejects.toThrow('mương 9: đã cán ở phiếu MN2-SX1 (bạn nhập 10:00)')
  const taken = () => documents.get<LineRecord>(`${LINE_RECORDS}/x`)!
  // Trough 9 is missing from the numbers, the rolling and the links alike; a sheet that kept it in
  // one of them would contradict itself.
  expect(taken()).toMatchObject({ ...rolled([10, '10:40']), ...links(10) })
  expect(both.cells.map(([text]) => text)).toEqual(['10:00'])
  documents.update(old, { muongNumbers: [], linkedBatches: [] }) // it was a slip: sent again, it arrives
  // The whole sheet was put back under a new timestamp, not just trough 9. It is still marked as
  // new, which is allowed although its record exists by now.
  await lateSheets.save(both, { title: '' })
  expect(taken()).toMatchObject({ ...rolled([9, '10:00'], [10, '10:40']), ...links(9, 10) })

  // A form goes back as a whole, also where lots were packed from its sheet.
  const form = { name: '', state: {} }
  // With a form nothing is split off: one trough that is held elsewhere refuses the entire sheet.
  const typed = (sheet: LateSheet) => lateSheets.save({ ...waits, cells: [], sheets: [sheet], form }, { title: '' })
  const other = { ...taking([9, '11:00']), id: 'y' }
  await expect(typed(other)).rejects.toThrow('Mương 9 đã nằm ở phiếu x')
  documents.set(`${FINISHED_LOTS}/l`, { sourceLineRecordIds: ['x'], code: '121K' })
  // `muongNumbers` is one of `ORIGIN_FIELDS`, so the lot made from sheet x blocks the change
  // before the transaction begins.
  await expect(typed(late(`${LINE_RECORDS}/x`, { muongNumbers: [10] }, taken()))).rejects.toThrow('đã tạo lô 121K')
})

test('trolleys of the common oven that two machines gave the same number are both there, also when sent twice; exits follow in the order of the oven', async () => {
  const day = '2026-03-11'
  // `entryAbs` and `exitAbs` run on past midnight: 23:35 is 310 and 00:35 is 370. Ordered by the
  // clock text, 00:35 would come first.
  const row = (trolleyNo: number, timeIn: string, entryAbs: number, exit?: [timeOut: string, exitAbs: number]) => ({
    date: day,
    trolleyNo,
    timeIn,
    entryAbs,
    ...(exit && { timeOut: exit[0], exitAbs: exit[1], dateOut: day }),
  })
  const campaign = (...trolleyDrying: object[]) => ({
    ...head,
    lineGroup: 'muTap',
    stageData: { say: { trolleyDrying } },
  })
  const [first, second, theirs] = [row(1, '18:35:00', 10), row(2, '18:55:00', 30), row(3, '00:35:00', 370)]
  const read = campaign(first, second)
  const { documents } = await withBackend({ [old]: { ...read, timeline: [] } }, { as: { uid: 'an', role: 'admin' } })
  // Without a network two trolleys went in, and the second one pushed the first out; with one the colleague's did the same.
  const mine = [row(1, '18:35:00', 10, ['23:35:00', 310]), second, row(3, '23:15:00', 290), row(4, '23:35:00', 310)]
  const sheets = [late(old, { 'stageData.say.trolleyDrying': mine }, read)]
  const cells = ['23:15:00', '23:35:00'].map((text): LateSheets['cells'][number] => [text, [['in', { text }]]])
  const waits: LateSheets = { table: 'campaigns', day: `A4|${day}`, by: 'an', cells, sheets }
  const out = row(1, '18:35:00', 10, ['00:35:00', 370])
  documents.update(old, { 'stageData.say.trolleyDrying': [out, second, theirs] })
  for (let times = 2; times; times--) {
    // The copy keeps sheet and timestamp the same for both rounds, as when the first answer got
    // lost.
    await lateSheets.save(structuredClone(waits), { title: '' })
    const now = documents.get<LineRecord>(old)!.stageData!.say!.trolleyDrying!
    // The colleague's trolley keeps 3, so the one of 23:15 becomes 5. Exits go by entry: trolley 1
    // leaves at 23:35, and the push at 00:35 passes on to trolley 2.
    expect(now.map(({ trolleyNo, timeIn, timeOut }) => [trolleyNo, timeIn, timeOut])).toEqual([
      [1, '18:35:00', '23:35:00'],
      [2, '18:55:00', '00:35:00'],
      [3, '00:35:00', undefined],
      [4, '23:35:00', undefined],
      [5, '23:15:00', undefined],
    ])
  }
})
