/*
 * Runs the bale strip on a drawn page over a seeded backend and checks both what it shows and what
 * ends up in the shiftSchedules document. Each test seeds records and a plan, publishes factory
 * and user, sets the day in view, loads the lists and calls open(). From then on the page reads
 * and stores the closing as it is drawn, so the checks poll. The first test takes a tank from
 * lacking to closed to corrected, the second a compartment whose list arrives without changes.
 * Both alter the shared processing and modules, which afterAll resets.
 */
import { html } from 'lit-html'
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import type { ShiftSchedule } from '#records/shift-schedules'
import '#sanxuat/page'
import { processing } from '#sanxuat/processing/processing-state'
import { TabMES } from '#sanxuat/processing/processing'
import { liveLists } from '#sanxuat/processing/processing-state'
import { addDays, today } from '#utils/dates'
import { addHook } from '#utils/db'
import { modules, publish } from '#utils/modules'
import './bale-closing'
import { open } from './balance-cards'
import { saveHoBanhCa } from './balance-save'

/**
 * Taken at load, before a test publishes its own factory and user.
 */
const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
afterAll(() => {
  for (const list of Object.values(liveLists)) list?.stop()
  forget('closing')
  // The strip's interval is not cleared by itself; with an empty date its ticks work out no day
  // and only redraw.
  processing.date = ''
  publish(before)
})

test('a past day closes with its last count, and later changes stand in its history', async () => {
  // Two days back, the shift from 06:00 to 14:00 is over at whatever hour the test runs. The
  // trolley leaves at 11:00, so its bales belong to shift 1 of that day.
  const day = addDays(today(), -2)
  const key = `${day}|1`
  const batch = { factory: 'A1', batchNo: 'H1', date: addDays(day, -1), createdAt: new Date(), processStage: 'taodong' }
  const trolley = { trolleyNo: 1, muongNos: [1], dateIn: day, timeIn: '07:00', timeOut: '11:00' }
  // Stored under code 0, which the plan does not have: the write for shift 1 must leave this entry
  // as it is.
  const closed = { banhDaChot: true, banhChotLuc: `${day}T06:30:00+07:00`, lichSu: [{ hanh: 'du', luc: 'x' }] }
  const { documents } = await withBackend({
    'productionBatches/h': batch,
    'productionLineRecords/r': {
      factory: 'A1',
      productionLine: 'MN1',
      date: day,
      taodongDate: addDays(day, -1),
      linkedBatches: [{ batchId: 'h', batchNo: 'H1', muongs: [1] }],
      stageData: { say: { trolleyDrying: [trolley] } },
    },
    [`shiftSchedules/A1_${day}`]: {
      lineSchedules: { muNuoc: [{ code: '1', name: 'Ca 1', startTime: '06:00', endTime: '14:00' }] },
      banhChot: { muNuoc: { 0: closed } },
    },
  })
  const stored = () => documents.get<ShiftSchedule>(`shiftSchedules/A1_${day}`)!
  publish({ currentFactory: 'A1', currentUser: { id: 'xem', role: 'user' } })
  modules._invalidateSchedDoc?.()
  document.body.innerHTML = '<div id="closing"></div>'
  TabMES.initWorkspaceTabs()
  processing.date = day
  await Promise.all([TabMES.loadBatches(), TabMES.loadLineRecords()])
  show('closing', () => html`<div id="banhChotStrip"></div>`)
  await open()
  const text = () => {
    drawNow()
    return document.getElementById('closing')!.textContent.replace(/\s+/g, ' ')
  }
  // Waiting for the strip gives the next check its meaning: without it, a missing banhChotNgay
  // could just mean that nothing had been worked out yet.
  await vi.waitFor(() => expect(text()).toContain('thiếu: Hồ H1'))
  expect(stored()).not.toHaveProperty('banhChotNgay') // who may not count only looks

  publish({ currentUser: { id: 'tester', hoTen: 'Ca', role: 'admin' } })
  // Zero is a count too: the tank no longer lacks one, and the shift closes with 0 bales and 1
  // trolley.
  await saveHoBanhCa('h', key, '0')
  await vi.waitFor(
    () => {
      expect(text()).toContain('✓ Ngày đã đủ số (1 ca)')
      expect(stored().banhChotNgay?.muNuoc).toMatchObject({ du: true, caCanChot: ['1'], caDaChot: ['1'] })
    },
    { timeout: 30_000 }, // a page that wrote the day just before waits 20 seconds
  )
  expect(stored().banhChot!.muNuoc).toMatchObject({
    0: closed,
    1: { banhDaChot: true, soBanhLucChot: 0, soThungLucChot: 1, lichSu: [{ hanh: 'du' }] },
  })
  // The closing shares its document with the plan, so the merging write must not drop
  // lineSchedules.
  expect(stored().lineSchedules!.muNuoc).toHaveLength(1)

  // Counting again after the closing adds a second entry behind the first; the array must match in
  // length, so a doubled note would fail here.
  await saveHoBanhCa('h', key, '12')
  await vi.waitFor(() =>
    expect(stored().banhChot!.muNuoc![1]!.lichSu).toMatchObject([{ hanh: 'du' }, { hanh: 'sua_sau_du', khoa: key }]),
  )
})

test('a list that lacks the campaigns closes no shift', async () => {
  const day = addDays(today(), -3)
  const trolley = { trolleyNo: 1, date: day, timeIn: '07:00:00', timeOut: '11:00:00' }
  const { documents } = await withBackend({
    'productionLineRecords/c': {
      factory: 'A4',
      productionLine: 'MT1',
      lineGroup: 'muTap',
      date: addDays(day, -1),
      taodongDate: addDays(day, -1),
      storageCompartment: 'n1',
      storageBinLabel: 'Ngăn 1',
      stageData: { say: { trolleyDrying: [trolley] } },
    },
    [`shiftSchedules/A4_${day}`]: {
      lineSchedules: { muTap: [{ code: 'SX-1', name: 'Ca 1', startTime: '06:00', endTime: '18:00' }] },
    },
  })
  // As a second tab may be told it: the server has answered, with nothing.
  const removeHook = addHook({
    // Only listeners are changed. A query result keeps its other members through the prototype but
    // reports no changes; a single document, which has no docs, passes as it is.
    around(call, next) {
      const { deliver } = call
      if (call.kind === 'listen')
        call.deliver = (found) =>
          deliver!('docs' in found ? Object.assign(Object.create(found), { docChanges: () => [] }) : found)
      return next()
    },
  })
  try {
    publish({ currentFactory: 'A4', currentUser: { id: 'tester', hoTen: 'Ca', role: 'admin' } })
    modules._invalidateSchedDoc?.()
    document.body.innerHTML = '<div id="closing"></div>'
    show('closing', () => html`<div id="banhChotStrip"></div>`)
    Object.assign(processing, { workspace: '', date: day })
    TabMES.initWorkspaceTabs()
    await Promise.all([TabMES.loadBatches(), TabMES.loadLineRecords()])
    await open()
    await vi.waitFor(
      () => {
        // Drawing drives the work: one pass asks for the stored state, a later one writes, so each
        // poll has to draw.
        drawNow()
        expect(documents.get<ShiftSchedule>(`shiftSchedules/A4_${day}`)!.banhChotNgay?.muTap).toBeDefined()
      },
      { timeout: 30_000 },
    )
  } finally {
    removeHook()
  }
  // The day is stored as open: SX-1 is due and not closed, although the listeners reported no
  // campaign.
  expect(documents.get<ShiftSchedule>(`shiftSchedules/A4_${day}`)).toMatchObject({
    banhChotNgay: { muTap: { du: false, caCanChot: ['SX-1'], caDaChot: [] } },
  })
  expect(document.getElementById('closing')!.textContent).toContain('thiếu: Ngăn 1')
})
