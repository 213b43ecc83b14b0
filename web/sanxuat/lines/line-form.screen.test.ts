/*
 * Drives the line record form from opening to saving and checks what is stored afterwards. Most
 * tests seed documents through withBackend, fill the shared lists, open the form through modules,
 * type or click, and change the documents in between as another machine would. The tests of
 * merging call storeLineRecord, mergeRows and typedOver directly. Factory, user, day and workspace
 * are set once for the whole run; after each test the form is closed and the lists are emptied, so
 * a test that replaces anything else has to put it back itself.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { registerRows, type StageRows, stageRows } from '#sanxuat/processing/form-rows'
import { clearForm, setField, leaveField, fieldText, typeInField } from '#sanxuat/processing/form-state'
import { stageParts } from '#sanxuat/processing/form-fields'
import { batches, lineRecords, processing } from '#sanxuat/processing/processing-state'
import '#sanxuat/processing/processing'
import '#sanxuat/page'
import '#sanxuat/stages'
import { mergeRows, storeLineRecord, typedOver } from './line-save'
import { modules, publish } from '#utils/modules'
import { changed } from '#utils/news'
import { closeLineRecordModal } from './line-form'

const day = '2026-03-06'
/**
 * Taken when the module loads, before beforeAll overwrites both, so that afterAll can put them
 * back.
 */
const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
/**
 * The base that the tests spread and override: a day shift of March 6 whose troughs were poured
 * the day before.
 */
const record = {
  factory: 'A1',
  productionLine: 'MN1',
  date: day,
  taodongDate: '2026-03-05',
  shift: 'SX-1',
  recordCode: 'MN1-SX1-20260306',
  currentStage: 'say',
  status: 'processing',
  muongNumbers: [1, 2],
}

beforeAll(() => {
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' } })
  Object.assign(processing, { date: day, workspace: 'muNuoc' })
})
afterEach(() => {
  // The form goes first, then its fields, then the lists it was opened from.
  closeLineRecordModal()
  clearForm()
  // Emptied in place, because the modules under test hold the same two arrays.
  lineRecords.length = batches.length = 0
})
afterAll(() => {
  Object.assign(processing, { date: '', workspace: '' })
  publish(before)
})

test('the rows of a stage come out of the record and go back into it, beside what another machine wrote', async () => {
  const trolleys = [{ trolleyNo: 1 }, { trolleyNo: 2 }]
  const stored = { ...record, stageData: { say: { params: { paramNhietDoSay: 110 }, trolleyDrying: trolleys } } }
  const { documents } = await withBackend({ 'productionLineRecords/r': stored })
  lineRecords.push({ ...stored, id: 'r' } as unknown as LineRecord)
  // The registered tables and parts of the stage are set aside and put back at the end, so that
  // the single table below is the only one loaded and collected here.
  const [rows, part] = [stageRows.say, stageParts.say]
  let held: unknown[] = []
  stageRows.say = []
  registerRows('say', {
    view: () => '',
    // Copies the list, so that the edits to held below do not reach into the record that was
    // loaded.
    load: (entry) => (held = [...((entry?.trolleyDrying as unknown[]) ?? [])]),
    collect: () => ({ trolleyDrying: held }),
    shared: { trolleyDrying: ({ trolleyNo }) => trolleyNo },
  })
  await modules.editLineRecordAtStage!('r', 'say')
  expect(fieldText('batchStage')).toBe('say')
  // Changed after the form has noted its opening state, so it counts as typed here.
  held[0] = { trolleyNo: 1, timeOut: '10:00' }
  // The other machine adds trolley 3 and stores the stage without params. The form has seen
  // neither.
  documents.commit([
    {
      set: 'productionLineRecords/r',
      data: {
        ...stored,
        stageData: { say: { updatedByName: 'Lê Minh Quản', trolleyDrying: [...trolleys, { trolleyNo: 3 }] } },
      },
    },
  ])
  setField('paramNhietDoSay', 112)
  await modules.TabMES!.saveLineRecord()
  // Trolley 1 has the time entered here, trolley 2 is untouched, and trolley 3 comes from the
  // other machine. The typed 112 stands although the stored stage had lost its params.
  expect(documents.get('productionLineRecords/r')).toMatchObject({
    stageData: {
      say: {
        params: { paramNhietDoSay: 112 },
        updatedByName: 'Nguyễn Thị Ca', // who wrote last, not before
        trolleyDrying: [{ trolleyNo: 1, timeOut: '10:00' }, { trolleyNo: 2 }, { trolleyNo: 3 }],
      },
    },
    timeline: [{ action: 'stage_saved', stage: 'say' }],
  })
  // The open form knows nothing of the third trolley, and does not take it out.
  held[1] = { trolleyNo: 2, timeOut: '10:10' }
  // The second save still collects two rows where three are stored. It works because the form
  // compares with the rows it has shown itself, not with those that were merged in.
  await modules.TabMES!.saveLineRecord()
  expect(documents.get('productionLineRecords/r')).toMatchObject({
    stageData: {
      say: { trolleyDrying: [{ timeOut: '10:00' }, { trolleyNo: 2, timeOut: '10:10' }, { trolleyNo: 3 }] },
    },
  })
  Object.assign(stageRows, { say: rows })
  Object.assign(stageParts, { say: part })
})

// ---- a new sheet

const poured = (id: string, batchNo: string, from: number, to: number) =>
  ({
    id,
    batchNo,
    date: '2026-03-05',
    factory: 'A1',
    product: 'SVR3L',
    status: 'taodong_done',
    stageData: {
      taodong: {
        params: { channels: Array.from({ length: to - from + 1 }, (_, at) => ({ muong: from + at, klTuoi: 1000 })) },
      },
    },
  }) as unknown as ProductionBatch

/**
 * SX-3 runs from 22:00 to 06:00 and so crosses midnight; the tests of night shifts rest on that.
 */
const plan = {
  lineSchedules: {
    muNuoc: [
      { code: 'SX-1', name: 'Ca 1', startTime: '06:00', endTime: '14:00', coagDate: '2026-03-05', crew: 'Kíp A' },
      { code: 'SX-3', name: 'Ca 3', startTime: '22:00', endTime: '06:00', coagDate: '2026-03-05', crew: 'Kíp C' },
    ],
  },
}
/**
 * Holds troughs 1 to 3, which leaves 4 as the first free one.
 */
const other = { ...record, date: '2026-03-07', recordCode: 'MN2-SX1-20260307', muongNumbers: [1, 2, 3] }
/**
 * Typing alone is not enough: the field is left as well, as it would be by somebody at the screen.
 */
const choose = (id: string, value: string) => {
  typeInField(id, value)
  leaveField(id)
}
/**
 * Goes through the button of the dialog. A hindrance then shows in the footer, whereas
 * modules.TabMES.saveLineRecord rejects with it.
 */
const press = () => document.querySelector<HTMLElement>('#btnSaveBatch')!.click()
/** What hinders the save, once it is said. */
const refused = (text: string) =>
  vi.waitFor(() => expect(document.querySelector('#batchModal .modal-footer')!.textContent).toContain(text))

test('a night shift takes the free troughs of a day, and counts for the day on which it ends', async () => {
  const { documents } = await withBackend({
    'shiftSchedules/A1_2026-03-06': plan,
    'productionBatches/b1': {},
    'productionLineRecords/other': other,
  })
  modules._invalidateSchedDoc!()
  // Trough 6 is in both batches. The sheet is expected to link it once, to b1.
  batches.push(poured('b1', 'H01/01', 1, 6), poured('b2', 'H02/01', 6, 8))
  await modules.openLineRecordModal!()
  // Eight troughs were poured and three are taken, so 4 to 8 come ticked.
  expect(document.querySelector<HTMLInputElement>('#lineRecordMuongs')!.value).toBe('4, 5, 6, 7, 8')
  // A click on a ticked trough takes it out, which leaves 4, 5 and 6.
  for (const trough of ['7', '8'])
    document.querySelector<HTMLInputElement>(`#lineRecordMuongsContainer [value="${trough}"]`)!.click()
  // The value joins the code of the shift and the day on which it starts. Starting on March 6 at
  // 22:00 it ends on March 7, and that is the production date.
  choose('lineRecordShift', 'SX-3@@2026-03-06')
  expect(fieldText('lineRecordProductionDate')).toBe('2026-03-07')
  // The fields are numbered by row, not by trough: rows 0, 1 and 2 are troughs 4, 5 and 6.
  for (const [row, time] of ['22:00', '23:00', '00:30'].entries()) choose(`canBD_${row}`, time)

  // Another machine takes trough 5 meanwhile.
  documents.commit([{ set: 'productionLineRecords/fast', data: { ...other, recordCode: 'NHANH', muongNumbers: [5] } }])
  // The clash is found at the save and names the sheet that was faster. Once that one is deleted,
  // the same open form can be saved.
  await expect(modules.TabMES!.saveLineRecord()).rejects.toThrow('Mương 5 đã có trong phiếu NHANH')
  documents.commit([{ delete: 'productionLineRecords/fast' }])

  await modules.TabMES!.saveLineRecord()
  // The form stays open after the save, so this corrects the sheet just created.
  choose('canBD_0', '22:10')
  await modules.TabMES!.saveLineRecord()
  const stored = documents.list<LineRecord>('productionLineRecords').filter(({ id }) => id !== 'other')
  // Two saves of a new sheet have to end in one document.
  expect(stored).toHaveLength(1)
  // A trough ends when the next one starts: 22:10 to 23:00, 23:00 to 00:30, and the last one stays
  // open. Trough 6 starts after midnight, yet its canDate is the day on which the night began. The
  // timeline has one entry for the creation and one for the correction.
  expect(stored[0]!.data).toMatchObject({
    recordCode: 'MN1-SX3-20260307',
    factory: 'A1',
    lineGroup: 'muNuoc',
    shift: 'SX-3',
    crew: 'Kíp C',
    shiftStartDate: '2026-03-06',
    taodongDate: '2026-03-05',
    product: 'SVR3L',
    currentStage: 'canmu',
    status: 'processing',
    muongNumbers: [4, 5, 6],
    linkedBatches: [{ batchId: 'b1', batchNo: 'H01/01', muongs: [4, 5, 6] }],
    stageData: {
      canmu: {
        params: {
          canmuChannels: [
            { muong: 4, tgBatDau: '22:10', tgKetThuc: '23:00', canDate: '2026-03-06' },
            { muong: 5, tgBatDau: '23:00', tgKetThuc: '00:30' },
            { muong: 6, tgBatDau: '00:30', tgKetThuc: null, canDate: '2026-03-06' },
          ],
        },
      },
    },
    timeline: [{ action: 'record_created', userName: 'Nguyễn Thị Ca' }, { action: 'stage_saved' }],
  })
})

test('a night sheet that is corrected to another line keeps its shift and its day', async () => {
  // Older sheets of the rolling table bear the day on which the night began.
  const night = { ...record, shift: 'SX-3', shiftStartDate: day, recordCode: 'MN1-SX3-20260306' }
  const { documents } = await withBackend({
    'shiftSchedules/A1_2026-03-06': plan,
    'productionBatches/b1': {},
    'productionLineRecords/r': night,
  })
  modules._invalidateSchedDoc!()
  batches.push(poured('b1', 'H01/01', 1, 2))
  lineRecords.push({ ...night, id: 'r' } as LineRecord)
  await modules.editLineRecordAtStage!('r', 'canmu')
  // Another line brings its own shifts, so the test waits until the shift of the sheet is selected
  // again.
  choose('lineRecordDCLine', 'MN2')
  await vi.waitFor(() => expect(fieldText('lineRecordShift')).toBe('SX-3@@2026-03-06'))
  // Choosing the same shift once more must not move the date either.
  choose('lineRecordShift', 'SX-3@@2026-03-06')
  await modules.TabMES!.saveLineRecord()
  // By the rule for new sheets the date would be March 7. The stored March 6 stays, and only the
  // line in the code changes.
  expect(documents.get('productionLineRecords/r')).toMatchObject({ date: day, recordCode: 'MN2-SX3-20260306' })
})

test('the stages that were entered for a wrong shift go with the corrected one; those of other shifts stay', async () => {
  const shift = { code: 'SX-3', name: 'Ca 3' }
  // Both stages were entered under the shift of the sheet, SX-3.
  const wrong = { ...record, shift: 'SX-3', stageData: { canmu: { shift, params: {} }, taohat: { shift, params: {} } } }
  const { documents } = await withBackend({
    'shiftSchedules/A1_2026-03-06': plan,
    'productionBatches/b1': {},
    'productionLineRecords/r': wrong,
  })
  modules._invalidateSchedDoc!()
  batches.push(poured('b1', 'H01/01', 1, 2))
  const shifts = () => {
    const { canmu, taohat } = documents.get<LineRecord>('productionLineRecords/r')!.stageData!
    return [canmu, taohat].map((stage) => (stage!.shift as typeof shift).code)
  }
  lineRecords.push({ ...wrong, id: 'r' } as LineRecord)
  await modules.editLineRecordAtStage!('r', 'taohat')
  choose('lineRecordShift', 'SX-1@@2026-03-06')
  await modules.TabMES!.saveLineRecord()
  // Both stages had the sheet's former shift, so both follow, although the form is open at taohat
  // alone.
  expect(shifts()).toEqual(['SX-1', 'SX-1'])
  // This is the shift of the open stage, not that of the sheet. From here on taohat has one of its
  // own.
  choose('shiftCode', 'SX-2')
  choose('lineRecordShift', 'SX-3@@2026-03-06')
  await modules.TabMES!.saveLineRecord()
  // canmu still had SX-1, the sheet's former shift, and goes with it to SX-3. taohat had SX-2 and
  // keeps it.
  expect(shifts()).toEqual(['SX-3', 'SX-2'])
})

test('trolleys filled when their trough was rolled go with its corrected start; a time of their own stays', async () => {
  // The first time equals the start of trough 1, the second does not.
  const trolleys = [
    { trolleyNo: 1, muongNo: 1, xhTime: '08:00' },
    { trolleyNo: 2, muongNo: 1, xhTime: '08:20' },
  ]
  const rolled = {
    ...record,
    stageData: {
      canmu: { params: { canmuChannels: [{ muong: 1, tgBatDau: '08:00' }] } },
      taohat: { params: { trolleys, paramTGXepHoc: '08:00' } },
    },
  }
  // This sheet is not put into lineRecords, so the form has to fetch it from the backend.
  const { documents } = await withBackend({ 'productionLineRecords/r': rolled })
  batches.push(poured('b1', 'H01/01', 1, 2))
  await modules.editLineRecordAtStage!('r', 'canmu')
  choose('canBD_0', '07:10')
  await modules.TabMES!.saveLineRecord()
  // The values equal to the old start, 08:00, move to 07:10, even though they belong to a stage
  // that is not open. 08:20 was entered on its own and stays.
  expect(documents.get('productionLineRecords/r')).toMatchObject({
    stageData: { taohat: { params: { trolleys: [{ xhTime: '07:10' }, { xhTime: '08:20' }], paramTGXepHoc: '07:10' } } },
  })
})

test('two who tick troughs of one sheet at the same time both keep theirs', async () => {
  const links = (...muongs: number[]) => ({
    muongNumbers: muongs,
    linkedBatches: [{ batchId: 'b1', batchNo: 'H01/01', muongs }],
  })
  const { documents } = await withBackend({ 'productionLineRecords/r': { ...record, ...links(1, 2) } })
  batches.push(poured('b1', 'H01/01', 1, 6))
  lineRecords.push({ ...record, ...links(1, 2), id: 'r' } as LineRecord)
  await modules.editLineRecordAtStage!('r', 'canmu')
  // The troughs to tick may appear a little after the form has opened.
  await vi.waitFor(() => expect(document.querySelector('#lineRecordMuongsContainer [value="3"]')).toBeTruthy())
  document.querySelector<HTMLInputElement>('#lineRecordMuongsContainer [value="3"]')!.click()
  // Stored after the form was opened: this machine knows of 1, 2 and its own 3, the other one of
  // 1, 2 and 4.
  documents.update('productionLineRecords/r', links(1, 2, 4))
  await modules.TabMES!.saveLineRecord()
  // Neither list replaces the other. The addition of 3 is applied to what is stored at the time of
  // the save, in the troughs and in the linked batches alike.
  expect(documents.get('productionLineRecords/r')).toMatchObject(links(1, 2, 3, 4))
})

test('a trolley that two number at the same time is no trolley of two troughs; a trough that was rolled meanwhile stays', async () => {
  // The dotted path replaces the trolleys alone and leaves the rest of the document.
  const filled = (...trolleys: [trolleyNo: number, muongNo: number][]) => ({
    'stageData.taohat.params.trolleys': trolleys.map(([trolleyNo, muongNo]) => ({ trolleyNo, muongNo })),
  })
  const { documents } = await withBackend({ 'productionLineRecords/r': record })
  // The sheet as this machine opened it, without trolleys. It is passed unchanged to each save
  // below, so what is stored in between counts as news.
  const [opened, muongNumbers] = [{ ...record, id: 'r' } as LineRecord, [2]]
  const crumbed = { stage: 'taohat', params: {}, fields: [], shift: {} }
  const table = (trolleys: object[]): StageRows => ({
    view: () => '',
    load: () => {},
    // The key holds number and trough together. Trolley 1 of trough 1 and trolley 1 of trough 2
    // are therefore two rows to the merge, and a shared number has to be caught separately.
    collect: () => ({ params: { trolleys } }),
    shared: { trolleys: ({ trolleyNo, muongNo }) => `${trolleyNo} ${muongNo}` },
  })
  const save = (head: object, trolleys: object[]) => {
    const rows = table(trolleys)
    return storeLineRecord('r', opened, head, [{ ...crumbed, rows: [{ rows, collected: rows.collect() }] }])
  }
  documents.update('productionLineRecords/r', filled([1, 1]))
  // The other machine has given number 1 to trough 1, so the same number for trough 2 is refused.
  // Number 2 then goes through and both rows are stored.
  await expect(save({}, [{ trolleyNo: 1, muongNo: 2 }])).rejects.toThrow('vừa cấp số thùng 1')
  await save({}, [{ trolleyNo: 2, muongNo: 2 }])
  expect(documents.get<LineRecord>('productionLineRecords/r')!.stageData!.taohat!.params!.trolleys).toHaveLength(2)
  // Trough 1 gets a rolling time from elsewhere after the sheet was opened.
  documents.update('productionLineRecords/r', {
    'stageData.canmu.params.canmuChannels': [{ muong: 1, tgBatDau: '8:00' }],
  })
  // Keeping trough 2 alone would take out trough 1 together with the time just stored for it, so
  // the save is refused.
  await expect(save({ muongNumbers }, [])).rejects.toThrow('giờ cán của mương 1')
})

test('without a plan, too, a night shift begins in the evening before its production day', async () => {
  await withBackend({ 'categoryDepartments/c': { type: 'ca_sx', code: 'SX-3', name: 'Ca đêm', factory: 'A1' } })
  modules._invalidateSchedDoc!()
  changed('departments')
  await modules.openLineRecordModal!()
  // The day is March 6 and the shift ends at 06:00, so it has to start at 22:00 on March 5.
  expect(document.querySelector('#lineRecordShift')!.textContent).toContain('Ca đêm · 22:00–06:00 (05/03 → 06/03)')
  changed('departments')
})

test('what later steps and lots rest on stays; a sheet that only dries takes no troughs', async () => {
  // Trough 1 has a trolley in taohat, so its rolling time is something a later stage rests on.
  const rolled = {
    ...record,
    stageData: {
      canmu: { params: { canmuChannels: [{ idx: 0, muong: 1, tgBatDau: '08:00', tgKetThuc: null }] } },
      taohat: { params: { trolleys: [{ trolleyNo: 1, muongNo: 1 }] } },
    },
  }
  // Another sheet of the same line and shift, which occupies 08:00 to 08:45.
  const beside = {
    ...record,
    recordCode: 'BEN',
    muongNumbers: [9],
    stageData: { canmu: { params: { canmuChannels: [{ muong: 9, tgBatDau: '08:00', tgKetThuc: '08:45' }] } } },
  }
  // The sheet named night has no troughs of its own, merely a link to trough 4, and a finished lot
  // was made from it.
  const { documents } = await withBackend({
    'productionLineRecords/r': rolled,
    'productionLineRecords/beside': beside,
    'productionLineRecords/night': { ...record, muongNumbers: [], linkedBatches: [{ batchId: 'b1', muongs: [4] }] },
    'eudrFinishedLots/l': { sourceLineRecordIds: ['night'], code: '121K' },
  })
  batches.push(poured('b1', 'H01/01', 1, 6))
  lineRecords.push({ ...beside, id: 'beside' } as unknown as LineRecord)

  await modules.editLineRecordAtStage!('r', 'canmu')
  // Without its start, trough 1 would count as not rolled although a trolley was filled from it.
  choose('canBD_0', '')
  press()
  await refused('Mương 1 đã có ở khâu Băm tinh')
  // 08:30 lies within 08:00 to 08:45 of the neighbouring sheet; the banner names both troughs and
  // both times.
  choose('canBD_0', '08:30')
  press()
  await refused('xem dưới bảng giờ cán')
  expect(document.querySelector('#canmuOverlapBanner')!.textContent).toContain('M9 (BEN) (08:00–08:45) ↔ 1 (08:30)')
  // 08:45 is the very end of the neighbour's time. The refusal that follows is about unticking
  // trough 1.
  choose('canBD_0', '08:45')
  document.querySelector<HTMLInputElement>('#lineRecordMuongsContainer [value="1"]')!.click()
  press()
  await refused('Mương 1 đã có ở khâu Băm tinh')

  // Opening another sheet replaces the form that was refused; its entries are not stored.
  await modules.editLineRecordAtStage!('night', 'say')
  expect(document.querySelector('#lineRecordLotLockBanner')!.textContent).toContain('Phiếu đã tạo lô (121K)')
  // The lot locks the head of the sheet, while the parameters of the drying can still be saved.
  expect(document.querySelector<HTMLInputElement>('#lineRecordTaodongDate')!.disabled).toBe(true)
  setField('paramNhietDoSay', 112)
  press()
  await vi.waitFor(() => expect(document.querySelector('#batchModal')).toBeNull())
  // Trough 4 of the linked batch must not find its way into muongNumbers through a save at a later
  // stage.
  expect(documents.get('productionLineRecords/night')).toMatchObject({
    muongNumbers: [],
    linkedBatches: [{ batchId: 'b1', muongs: [4] }],
    stageData: { say: { params: { paramNhietDoSay: 112 } } },
  })
})

test('a sheet that was typed without a network arrives beside what others stored; of one value both are told', async () => {
  const stored = { ...record, stageData: { epbanh: { params: { paramNhietDoNguoi: 45 } } } }
  const { documents } = await withBackend({ 'productionLineRecords/r': stored })
  await modules.editLineRecordAtStage!('r', 'epbanh')
  // Typed with a decimal comma, and told back in the same form in the message below.
  choose('paramNhietDoNguoi', '52,5')
  choose('paramViTriKho', 'K1')
  // The other machine replaces the params after the form has read 45. It has changed the same
  // value to 49 and added paramMau.
  documents.update('productionLineRecords/r', { 'stageData.epbanh.params': { paramNhietDoNguoi: 49, paramMau: 'x' } })
  const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const both = 'Nhiệt độ mủ khi ép (°C): 49 (bạn nhập 52,5)'
  // From 45 both sides have gone different ways, so the message gives the stored 49 first and then
  // the typed 52,5.
  await expect(modules.TabMES!.saveLineRecord()).rejects.toThrow(both)
  line.mockRestore()
  const { epbanh, baogoi } = documents.get<LineRecord>('productionLineRecords/r')!.stageData!
  // The stored 49 is kept, and K1, which nobody else had touched, is stored despite the rejection.
  // The params of both stages are spread together, so it does not matter which of them holds
  // paramViTriKho.
  expect({ ...epbanh!.params, ...baogoi?.params }).toMatchObject({
    paramNhietDoNguoi: 49,
    paramMau: 'x',
    paramViTriKho: 'K1',
  })
})

test('a new sheet takes its troughs without a network, too', async () => {
  const b1 = poured('b1', 'H01/01', 1, 6)
  const { documents } = await withBackend({ 'productionBatches/b1': { ...b1, factory: 'A1' } })
  batches.push(b1)
  const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const tick = (trough: number) =>
    document.querySelector<HTMLInputElement>(`#lineRecordMuongsContainer [value="${trough}"]`)!.click()
  await modules.openLineRecordModal!()
  // Clicks toggle, and the stored sheet has exactly these two, so no trough was ticked beforehand.
  for (const trough of [4, 5]) tick(trough)
  choose('lineRecordShift', document.querySelector<HTMLSelectElement>('#lineRecordShift')!.options[1]!.value)
  press()
  // Without a network the save counts as done as well: the dialog closes and the sheet is already
  // among the documents.
  await vi.waitFor(() => expect(document.querySelector('#batchModal')).toBeNull())
  const [stored] = documents.list<LineRecord>('productionLineRecords')
  const linkedBatches = [{ batchId: 'b1', batchNo: 'H01/01', muongs: [4, 5] }]
  expect(stored!.data).toMatchObject({ muongNumbers: [4, 5], linkedBatches })
  line.mockRestore()
})

test('coagulum: the sheet takes a compartment, which is then being processed', async () => {
  const { documents } = await withBackend({
    'eudrBlending/n3': { materialType: 'coagulum', status: 'full', binNumber: 3, binCategory: 'day', totalWeight: 900 },
    'eudrBlending/n4': { materialType: 'coagulum', status: 'filling', binNumber: 4 },
  })
  publish({ currentFactory: 'A4' })
  await modules.openLineRecordModal!()
  const offered = document.querySelectorAll<HTMLOptionElement>('#lineRecordStorageBin option')
  // The empty value is the prompt of the select. n4 is still being filled and is not offered.
  expect([...offered].map(({ value }) => value)).toEqual(['', 'n3'])
  choose('lineRecordStorageBin', 'n3')
  choose('lineRecordShift', `SX-1@@${day}`)
  // Nobody chose a product; it follows from the category of n3.
  expect(fieldText('lineRecordTapProduct')).toBe('SVR20')
  await modules.TabMES!.saveLineRecord()
  // Put back before the remaining expectations, so that none of them can leave the other factory
  // behind when it fails.
  publish({ currentFactory: 'A1' })
  expect(documents.get('eudrBlending/n3')).toMatchObject({ status: 'processing' })
  // The weight is copied into the sheet with the compartment, and the sheet has no troughs.
  expect(documents.list('productionLineRecords')[0]!.data).toMatchObject({
    productionLine: 'MT1',
    lineGroup: 'muTap',
    product: 'SVR20',
    storageCompartment: 'n3',
    storageBinLabel: 'Ngăn 3 · Lần 1',
    storageInfo: { weight: 900 },
    muongNumbers: [],
  })
})

test('a row that two machines begin or correct has what both entered', () => {
  const key = ({ no }: { no: number }) => no
  const entered = [{ no: 7, timeIn: '22:30', timeOut: '02:30' }]
  const corrected = [{ no: 7, timeIn: '22:45', timeOut: '' }]
  // The arguments are the rows as they were seen, as they are here, and as they are stored. timeIn
  // was changed here, from 22:30 to 22:45, and wins. The empty timeOut was not typed, so the
  // stored 02:30 stays.
  expect(mergeRows([{ no: 7, timeIn: '22:30' }], corrected, entered, key)).toEqual([
    { no: 7, timeIn: '22:45', timeOut: '02:30' },
  ])
  // Both began row 7. An empty cell here does not wipe what the other one entered.
  expect(mergeRows([], [{ no: 7, timeIn: '' }], entered, key)).toEqual(entered)
  // Taken out here: it goes, unless the other one has corrected it.
  expect(
    mergeRows(
      [{ no: 7 }, { no: 8 }],
      [],
      [
        { no: 7, idx: 1 },
        { no: 8, timeIn: '1:00' },
      ],
      key,
    ),
  ).toEqual([{ no: 8, timeIn: '1:00' }])
  const both = vi.fn<(words: string) => void>()
  const seen = [{ trolleyNo: 7, timeIn: '22:30' }]
  // Both moved away from 22:30, one to 22:45 and the other to 22:40. The last argument receives
  // the words for such a cell, the stored value first.
  mergeRows(seen, [{ trolleyNo: 7, timeIn: '22:45' }], [{ trolleyNo: 7, timeIn: '22:40' }], key, both)
  expect(both.mock.calls).toEqual([['thùng 7: 22:40 (bạn nhập 22:45)']])
})

test('what was typed into a table comes back on top of what others have stored meanwhile', () => {
  const [first, second] = [
    { trolleyNo: 1, timeIn: '06:50' },
    { trolleyNo: 2, timeIn: '07:09' },
  ]
  const table: StageRows = {
    view: () => '',
    load: () => {},
    collect: () => ({}),
    shared: { trolleyDrying: ({ trolleyNo }) => trolleyNo },
  }
  // What the form showed, what it holds now, and what is stored by now. Only trolley 2 differs
  // between the first two.
  const shown = { ovenId: 'a', trolleyDrying: [first, second] }
  const mine = { ovenId: 'a', trolleyDrying: [first, { ...second, timeIn: '07:11' }] }
  const now = { ovenId: 'b', trolleyDrying: [{ ...first, timeIn: '06:53' }, second, { trolleyNo: 3 }] }
  // The oven, trolley 1 and trolley 3 come from the others, as nothing was typed there; trolley 2
  // keeps the 07:11 typed here.
  expect(typedOver(table, shown, mine, now, () => {})).toMatchObject({
    ovenId: 'b',
    trolleyDrying: [{ timeIn: '06:53' }, { timeIn: '07:11' }, { trolleyNo: 3 }],
  })
})
