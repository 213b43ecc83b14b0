/*
 * Tests the book of finished lots through its page, with a test backend in place of the real store
 * and with the forms filled in the DOM. Two long random games pack, correct, undo, delete and
 * restore lots, and after each step compare the lots with what was counted in tanks or storage
 * compartments. The shorter tests play single cases, such as a lot standing in a container, a
 * number given twice, or two people changing one lot. The tests share module state (the published
 * modules, `batches`, `lineRecords`, `processing`, `toasts`, `lost`), so each game empties what it
 * filled, and the hooks reset the rest.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import * as dialogs from '#components/dialog'
import '#eudr/lots/bales'
import { XuatKho } from '#eudr/containers/xuat-kho'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot, OLD_LOTS } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import { SAMPLES } from '#records/laboratory'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { PACKAGES } from '#records/packages'
import type { ProductionBatch } from '#records/production-batches'
import { baleLines, lotsOfTanks, type PackingGroup } from '#sanxuat/bales/core/tank-lots'
import { compartmentBales } from '#sanxuat/bales/core/bales'
import { farNumber, loadPackaging, lots } from './lot-book'
import '#sanxuat/page'
import { packBales, groupsHere } from '#sanxuat/bales/packing-groups'
import { saveHoBanhCa } from '#sanxuat/bales/balance-save'
import { gradesOf } from '#sanxuat/compartments/compartment-cards'
import { addExtra, campaignsOfCompartment, saveCount, setExtra } from '#sanxuat/compartments/compartment-counts'
import { changePack, packIntoLots as packCompartment, trolleysOf } from '#sanxuat/compartments/compartment-pack'
import { batches, lineRecords, processing } from '#sanxuat/processing/processing-state'
import { modules, publish } from '#utils/modules'
import { QCache } from '#sanxuat/qcache'
import { takenBy } from './core/top-up'
import { isSought } from './finished-lot-tab'
import { TabFinishedLots as book } from './lot-book-module'

/**
 * `vi.mock` is lifted above the imports, so the array that its factory returns has to be made by
 * `vi.hoisted`. Tests change this one array in place; another array put in its stead would not
 * reach the mock.
 */
const lost = vi.hoisted((): object[] => [])
vi.mock('#utils/documents/lost-numbers', () => ({ lostRows: () => lost }))

const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
const toasts: string[] = []
/**
 * Bales that fill one lot of bale type `b` below: 6 to a package times 2 packages.
 */
const CAPACITY = 12
/**
 * Documents that most tests spread into their backend. A test may give `productionBatches/ho`
 * again with more fields, and the later entry wins.
 */
const base = {
  'baleTypes/b': { code: 'B', name: 'Bành', baleWeight: 35, balesPerPackage: 6, packagesPerLot: 2 },
  [`${MATERIAL_SOURCES}/default`]: { sources: [{ id: 'cty', name: 'Công ty', suffix: 'K' }] },
  'productionBatches/ho': { factory: 'A1', product: 'SVR3L', soBanhThucTe: 60 },
}

beforeAll(() => {
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin' },
    showToast: (text: string) => toasts.push(text),
  })
})
beforeEach(() => {
  // Tests look at `toasts.at(-1)`, so a message left by the test before must not be there to be
  // taken for a new one.
  toasts.length = 0
  QCache.drop()
})
afterAll(async () => {
  await Promise.all([XuatKho.nap(true), loadPackaging()]) // what the book reads beside its lots
  QCache.drop()
  // Emptied in place, because `lots` is the array that `lot-book` itself exports and other modules
  // hold.
  lots.length = 0
  publish(before)
})

/** Says yes to every question until the work is done. */
async function agreed<Result>(work: Promise<Result>): Promise<Result> {
  // One piece of work may ask several questions in turn, so the timer goes on looking every
  // millisecond and clicks whichever dialog is open. `finally` stops it after a failure too;
  // otherwise it would answer the questions of later tests.
  const timer = setInterval(() => document.querySelector<HTMLElement>('[role=alertdialog] .btn-primary')?.click(), 1)
  return work.finally(() => clearInterval(timer))
}

const day = '2026-03-04'
/** A tank whose trolleys left the oven in two shifts. */
function tank(id: string, product: string) {
  // The trough number comes from the id: `h2` gives 2. Each tank must therefore be named by one
  // letter and a number.
  const trough = Number(id.slice(1))
  const trolley = (trolleyNo: number, timeOut: string) => ({
    trolleyNo,
    muongNos: [trough],
    dateIn: day,
    timeIn: '05:00',
    timeOut,
  })
  // With the shifts of the first game, 09:00 and 10:00 fall into SX-1 (06:00 to 14:00) and 15:00
  // into SX-2.
  const trolleyDrying = [trolley(1, '09:00'), trolley(2, '10:00'), trolley(3, '15:00')]
  const linkedBatches = [{ batchId: id, muongs: [trough] }]
  return {
    [`productionBatches/${id}`]: {
      factory: 'A1',
      batchNo: id,
      date: day,
      product,
      materialSource: 'cty',
      baleTypeId: 'b',
    },
    [`productionLineRecords/${id}`]: {
      factory: 'A1',
      date: day,
      productionLine: 'MN1',
      linkedBatches,
      stageData: { say: { trolleyDrying } },
    },
  }
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
/**
 * The default lets a tank or lot without counts add up to 0.
 */
const sumOf = (counts: Record<string, number> = {}) => sum(Object.values(counts))

/** Lots that random people undo, delete and bring back, in between what `ways` do; the same in every run. */
function lotGame({ documents }: Awaited<ReturnType<typeof withBackend>>) {
  let seed = 1
  // A plain multiplying generator: from seed 1 the first value is 48271, so `dice(6)` gives 1.
  // Answers run from 0 to `sides - 1`. The product stays far below 2^53, so no digits are lost and
  // the run repeats exactly.
  const dice = (sides: number) => (seed = (seed * 48271) % 2147483647) % sides
  // For an empty list the dice divide by 0 and give NaN, and the item at NaN is undefined. Callers
  // count on that to see that there is nothing to choose.
  const any = <Item>(items: readonly Item[]) => items[dice(items.length)]
  const all = <Row>(name: string) => documents.list<Row>(name).map(({ id, data }) => ({ ...data, id }))
  // Their ids are others in each run.
  const place = ({ createdAt, product, code }: FinishedLot) => `${Number(createdAt)} ${product} ${code}`
  // Sorted by time, product and code, since an order that hung on the ids would let the same throw
  // pick another lot in the next run.
  const stored = () => all<FinishedLot>(FINISHED_LOTS).sort((one, other) => (place(one) < place(other) ? -1 : 1))
  const live = () => stored().filter(({ deletedAt }) => !deletedAt)
  const done: Record<string, number> = {}
  // Answers undefined when no lot was found, which `play` reads as a step that did nothing.
  const onLot = (lot: FinishedLot | undefined, work: (id: string) => Promise<unknown>) => lot && agreed(work(lot.id))
  const common = {
    undo: () => onLot(any(live().filter(({ topUps }) => topUps?.length)), book.undoLastTopUp),
    delete: () => onLot(any(live()), book.deleteLot),
    // The new count lies between 1 and the one in the form: from 8 bales it becomes 1 to 8. A
    // correction in the game thus cannot ask for bales that no tank has.
    correct: () =>
      onLot(any(live()), async (id) => {
        await book.openLotModal(id)
        fill({ flSoBanh: String(1 + dice(Number(field('flSoBanh').value))) })
        await book.saveLot()
        // Loaded again so that the next step finds the corrected count in the book.
        await book.loadFinishedLots()
      }),
    restore: () => onLot(any(stored().filter(({ deletedAt }) => deletedAt)), book.restoreLot),
  }
  /** A way that finds nothing to do answers nothing. */
  async function play(steps: number, ways: Record<string, () => Promise<unknown> | undefined>, check: () => void) {
    // The common ways stand in the list twice. With five ways of the game's own there are 13
    // entries, and each common one is drawn 2 times in 13 on average.
    const list = [...Object.entries(ways), ...Object.entries(common), ...Object.entries(common)]
    for (let step = 0; step < steps; step++) {
      const [name, go] = any(list)!
      const work = go()
      // Counted only if the way started something, because the check after the loop must not be
      // met by steps that found nothing to do.
      if (work) done[name] = (done[name] ?? 0) + 1
      await work
      check()
      // Deleted lots are checked as well, since `restoreLot` may bring them back with the same
      // bales. Only the check for trolleys leaves them out.
      for (const { totalBales, hoBanh, packedTrolleys, deletedAt } of stored()) {
        // What was taken out of a lot by hand is left in no tank.
        expect(totalBales).toBeLessThanOrEqual(sumOf(hoBanh))
        expect(totalBales).toBeLessThanOrEqual(CAPACITY)
        if (!deletedAt) expect(packedTrolleys!.length).toBeGreaterThan(0)
      }
    }
    // Every way must have done work at least once. If a change of the dice or of the steps leaves
    // one out, the game fails instead of passing without having tried it.
    expect(Math.min(...list.map(([name]) => done[name] ?? 0))).toBeGreaterThan(0)
    // Ways of the game ask for things that can be done, so a message beginning with "Lỗi" or
    // "Chưa" means that one was refused or broke.
    expect(toasts.filter((text) => /^(Lỗi|Chưa)/.test(text))).toEqual([])
    const inPackages = documents.list<{ bales: number; deletedAt?: unknown }>(PACKAGES).map(({ data }) => data)
    // Packages are documents of their own. Those not deleted must hold as many bales together as
    // the live lots, or an undo, delete or restore has left some behind.
    expect(sum(inPackages.flatMap(({ bales, deletedAt }) => (deletedAt ? [] : bales)))).toBe(
      sum(live().map(({ totalBales }) => totalBales!)),
    )
  }
  return { dice, any, all, live, play }
}

test('bales of the tanks are in lots or left, whatever is counted, packed, filled up, undone, deleted and brought back', async () => {
  const shifts = ['SX-1', 'SX-2']
  const plan = [
    { code: 'SX-1', name: '1', startTime: '06:00', endTime: '14:00' },
    { code: 'SX-2', name: '2', startTime: '14:00', endTime: '22:00' },
  ]
  const backend = await withBackend({
    ...base,
    ...tank('h1', 'SVR3L'),
    ...tank('h2', 'SVR3L'),
    ...tank('h3', 'SVR5'),
    [`shiftSchedules/A1_${day}`]: { lineSchedules: { muNuoc: plan } },
  })
  // Lots and packaging have to be there before the first step: the book works on its loaded lots,
  // and a lot's size comes from the bale type.
  await Promise.all([book.loadFinishedLots(), loadPackaging()])
  const { dice, any, all, live, play } = lotGame(backend)
  processing.date = day
  lineRecords.push(...all<LineRecord>('productionLineRecords'))
  // Copies the stored tanks into the array that the page reads. It is spliced, not replaced, as
  // the page's modules import this very array.
  const follow = () => void batches.splice(0, batches.length, ...all<ProductionBatch>('productionBatches'))
  follow()

  const openGroup = () => any([...groupsHere().values()].filter(({ remain }) => remain > 0))
  // Takes from 1 bale to all that remain, from each tank of the group that has some. With 5 and 0
  // left it may take 3 of the first and skips the second.
  const takenOf = (group: PackingGroup) =>
    group.hos.flatMap(({ id, remain }) => (remain ? [{ tank: id, bales: 1 + dice(remain) }] : []))
  // Numbers typed by hand begin at 100 and go up by one.
  let number = 100
  const pack = () => {
    const group = openGroup()
    return group && packBales(group, takenOf(group), {})
  }
  // What this game adds to the common ways. `pack` stands here under two names so that it is drawn
  // twice as often.
  const ways = {
    count() {
      const batch = any(batches.filter(({ id }) => id !== 'ho'))!
      const key = `${day}|${any(shifts)}`
      // A count grows by 1 to 9 and does not shrink: from 10 it goes to 11 at least. Otherwise a
      // tank could come to have fewer bales than its lots already hold, and the sum checked below
      // could not come out.
      return saveHoBanhCa(batch.id, key, String((batch.soBanhByCa?.[key] ?? 0) + 1 + dice(9)))
    },
    async otherGrade() {
      const batch = any(batches.filter(({ id }) => id !== 'ho'))!
      // An empty grade means the tank's own product; the check reads it in the same way with
      // `line.grade || product`.
      const line = { key: `${day}|SX-1`, grade: any(['SVR3L', 'SVR5', '']), baleTypeId: '', count: 1 + dice(9) }
      // The field is written as a whole list, so the lines from before are put in again in front
      // of the new one.
      const hoBanhExtra = [...(batch.hoBanhExtra ?? []), line]
      backend.documents.commit([{ set: `productionBatches/${batch.id}`, data: { hoBanhExtra }, merge: true }])
    },
    pack,
    packAgain: pack,
    byHand() {
      const group = openGroup()
      if (!group) return undefined
      const [first] = takenOf(group)
      // One typed row is one lot, so it gets no more than a lot holds, even if the tank has more
      // left.
      const bales = Math.min(CAPACITY, first!.bales)
      return packBales(group, [{ ...first!, bales }], { rows: [{ nm: String(number++), bales }] })
    },
  }
  // For each tank and grade, bales in live lots plus bales left must equal bales counted. With 15
  // counted in shifts and 4 more in a line without a grade, a tank of SVR3L must account for 19 of
  // SVR3L.
  await play(60, ways, () => {
    follow()
    const groups = [...groupsHere().values()]
    for (const { id, product, soBanhByCa, hoBanhExtra = [] } of batches)
      for (const grade of id === 'ho' ? [] : ['SVR3L', 'SVR5']) {
        const others = hoBanhExtra.filter((line) => (line.grade || product) === grade).map(({ count }) => count)
        const left = groups.flatMap((one) => (one.grade === grade ? one.hos.filter((entry) => entry.id === id) : []))
        const inLots = live().flatMap((one) => (one.product === grade ? (one.hoBanh?.[id] ?? []) : []))
        // Tank and grade stand on both sides only so that a failure tells which of them is wrong.
        expect([id, grade, sum(inLots) + sum(left.map(({ remain }) => remain))]).toEqual([
          id,
          grade,
          (product === grade ? sumOf(soBanhByCa) : 0) + sum(others),
        ])
      }
  })
  // These arrays and the date belong to the page and outlive the test; the next game must not see
  // tanks of this one.
  batches.length = lineRecords.length = 0
  processing.date = ''
})

test('so are the bales of storage compartments, by grade; no trolley is packed twice', async () => {
  // `exitAbs` is in minutes and rises over the days: the third trolley leaves 120 minutes after
  // the first midnight (UTC), and on the second day 180 minutes after that one.
  const trolleys = (days: readonly string[]) =>
    days.flatMap((date, at) =>
      Array.from({ length: 3 }, (_, nth) => ({
        trolleyNo: nth + 1, // again from 1 every day
        date,
        timeIn: '06:00',
        timeOut: `0${nth + 1}:00`,
        exitAbs: (Date.parse(date) + (at + nth) * 3_600_000) / 60_000,
      })),
    )
  // A record of one compartment that ran over several days. Compartment `n1` gets two records, and
  // both have trolleys 1 to 3 on the last day.
  const campaign = (storageCompartment: string, days: readonly string[]) => ({
    factory: 'A4',
    productionLine: 'MT1',
    lineGroup: 'muTap',
    date: days[0],
    storageCompartment,
    storageInfo: { dry: 5000, drc: 50 },
    product: 'SVR10',
    baleTypeId: 'b',
    stageData: { taohat: { params: { paramKLHoc: 10 } }, say: { trolleyDrying: trolleys(days) } },
  })
  const compartment = { materialType: 'coagulum', factory: 'A4', sourceType: 'cty', status: 'processing' }
  const backend = await withBackend({
    ...base,
    'eudrBlending/n1': compartment,
    'eudrBlending/n2': { ...compartment, sourceType: 'ht', origin: 'toll', tollPartnerId: 'p1' },
    'productionLineRecords/r1': campaign('n1', ['2026-03-02', '2026-03-03', day]),
    'productionLineRecords/r2': campaign('n1', [day]),
    'productionLineRecords/s': campaign('n2', ['2026-03-03', day]),
  })
  publish({ currentFactory: 'A4' })
  processing.date = day
  await Promise.all([book.loadFinishedLots(), loadPackaging(), modules.EudrBlending?.load()])
  vi.spyOn(dialogs, 'askOnce').mockResolvedValue(true) // the dice do not weigh their bales
  const { dice, any, all, live, play } = lotGame(backend)
  // As in the first game, but the counts of compartments are kept in the line records, so these
  // are what must be copied after each write.
  const follow = () => void lineRecords.splice(0, lineRecords.length, ...all<LineRecord>('productionLineRecords'))
  follow()

  const compartments = ['n1', 'n2']
  const balesOf = (key: string) => compartmentBales(campaignsOfCompartment(key))
  const pack = () => {
    const key = any(compartments)!
    // Trolleys that already have a lot are not offered again. When none is free the way answers
    // undefined, and the step does not count.
    const free = trolleysOf(key).all.filter(({ lot }) => !lot)
    if (!free.length) return undefined
    const chosen = free.slice(0, 1 + dice(4))
    const extras = dice(2) ? [{ grade: 'SVR20', banh: 1 + dice(5) }] : []
    // At least one bale for each trolley chosen. Three trolleys give 3 to 14 bales, so a packing
    // may be too big for one lot and run over into the next.
    changePack(key, { from: chosen[0]!.stt, to: chosen.at(-1)!.stt, banh: chosen.length + dice(12), extras })
    return packCompartment(key)
  }
  const ways = {
    // Sets the shift's count to 0 to 39, whatever it was before, so it may fall below what is
    // packed. That is why the check of this game compares packed and counted bales each by itself.
    count: () => saveCount(any(compartments)!, `${day}|${any(['SX-1', 'SX-2'])}`, String(dice(40))),
    async otherGrade() {
      const key = any(compartments)!
      await addExtra(key)
      // The new line has to be in `lineRecords` before `balesOf` can tell its place, which is the
      // last one.
      follow()
      const at = balesOf(key).extra.length - 1
      for (const [field, value] of [
        ['key', `${day}|SX-1`],
        ['grade', 'SVR20'],
        ['count', String(1 + dice(9))],
      ] as const) {
        // Each field is saved by itself, and the records are read again before the next one is
        // set, so that each step builds on the one before.
        await setExtra(key, at, field, value)
        follow()
      }
    },
    pack,
    packAgain: pack,
    packMore: pack,
  }
  await play(60, ways, () => {
    follow()
    for (const key of compartments) {
      const { ca, extra } = balesOf(key)
      // `banh` must be what the live lots took from the compartment in this grade, and `counted`
      // what the shifts and the extra lines say. Shift counts belong to SVR10, the product of the
      // records; SVR20 comes from extra lines alone.
      for (const { grade, banh, counted } of gradesOf(key)) {
        const others = extra.filter((line) => (line.grade || 'SVR10') === grade).map(({ count }) => count)
        const inLots = live().flatMap((one) => (one.product === grade ? (one.hoBanh?.[key] ?? []) : []))
        expect([key, grade, banh, counted]).toEqual([
          key,
          grade,
          sum(inLots),
          (grade === 'SVR10' ? sumOf(ca) : 0) + sum(others),
        ])
      }
    }
    // What was made of a partner's rubber is the partner's.
    for (const { blendingRefs, tollPartnerId } of live())
      expect([blendingRefs, tollPartnerId]).toEqual(blendingRefs?.[0] === 'n2' ? [['n2'], 'p1'] : [['n1'], undefined])
    // Two lots share a trolley only where one press filled the first and began the second.
    const presses = new Map<string, string>()
    for (const { packedTrolleys = [] } of live())
      for (const { recId, trolleyNo, date, packedAt = '' } of packedTrolleys) {
        // The trolley number alone would not do: it begins again every day, and two records of
        // `n1` share a day.
        const name = [recId, date, trolleyNo].join(' ')
        // The first time a trolley is seen, its time is compared with itself and passes. Seen in a
        // second lot, it must have been packed at the same moment.
        expect([name, presses.get(name) ?? packedAt]).toEqual([name, packedAt])
        presses.set(name, packedAt)
      }
  })
  lineRecords.length = 0
  processing.date = ''
  publish({ currentFactory: 'A1' })
})

test('what stands in a container stays; bales and trolleys that were packed again do not come back', async () => {
  const trolley = { recId: 'r', trolleyNo: '4', date: '2026-03-02' }
  // A full lot. Its trolley is shared by several lots below, so what decides for them is the bales
  // of the tank.
  const lot = { factory: 'A1', product: 'SVR3L', year: 2026, totalBales: 12, packedTrolleys: [trolley] }
  const hoBanh = { h1: 12 }
  // Both lots made with this name the same trolley 9, pressed at different times.
  const compartment = (time: string) => ({
    hoBanh: { n1: 12 },
    blendingRefs: ['n1'],
    packedTrolleys: [{ ...trolley, trolleyNo: '9', packedAt: `2026-03-03T${time}:00Z` }],
  })
  // Tank `h1` has 24 bales, enough for two lots of 12. Three lots claim 12 each: 2K, which is
  // deleted, and 3K and 4K, which are live.
  const { documents } = await withBackend({
    ...base,
    [`${FINISHED_LOTS}/in`]: { ...lot, year: 2025, batchNM: '1', code: '1K', productionDate: '2026-01-01' },
    'productionBatches/h1': { factory: 'A1', product: 'SVR3L', soBanhThucTe: 24 },
    [`${FINISHED_LOTS}/old`]: { ...lot, hoBanh, batchNM: '2', code: '2K', deletedAt: new Date('2026-03-05') },
    [`${FINISHED_LOTS}/again`]: { ...lot, hoBanh, batchNM: '3', code: '3K', createdAt: new Date('2026-03-06') },
    [`${FINISHED_LOTS}/same run`]: { ...lot, hoBanh, batchNM: '4', code: '4K', createdAt: new Date('2026-03-02') },
    // Of a storage compartment: packed, deleted, and brought back after the same trolley had been packed again.
    [`${FINISHED_LOTS}/back`]: { ...lot, ...compartment('08:00'), code: '5K', createdAt: new Date('2026-03-02') },
    [`${FINISHED_LOTS}/second`]: { ...lot, ...compartment('09:00'), code: '6K', deletedAt: new Date('2026-03-05') },
    // Its number was given again.
    [`${FINISHED_LOTS}/eight`]: {
      ...lot,
      packedTrolleys: [],
      batchNM: '8',
      code: '8K',
      deletedAt: new Date('2026-03-05'),
    },
    [`${FINISHED_LOTS}/new eight`]: { ...lot, packedTrolleys: [], batchNM: '8', code: '8K' },
    [`${CONTAINERS}/c`]: {
      containerCode: 'C-7',
      status: 'packing',
      lotIds: ['in'],
      lotEntries: [{ lotId: 'in', bales: 5, weight: 175 }],
    },
  })
  await book.loadFinishedLots()
  await agreed(book.deleteLot('in'))
  expect(toasts.at(-1)).toContain('đang ở container C-7')
  expect(documents.get(`${FINISHED_LOTS}/in`)).not.toHaveProperty('deletedAt')
  await book.openLotModal('in')
  // Container C-7 already holds 5 bales of this lot, and 4 would be fewer than that. The form
  // stays open after the refusal and is filled again below.
  fill({ flSoBanh: '4' })
  await book.saveLot()
  expect(toasts.at(-1)).toContain('đang ở container C-7')
  // Filled up over New Year, it stays a lot of the old one.
  fill({ flSoBanh: '12', flNotes: 'Kho 2' })
  await book.saveLot()
  expect(documents.get(`${FINISHED_LOTS}/in`)).toMatchObject({ notes: 'Kho 2', year: 2025, totalBales: 12 })
  // 3K was made after 2K had been deleted, 4K before. The message must name 3K, as 4K took nothing
  // that 2K had given up.
  await agreed(book.restoreLot('old'))
  expect(toasts.at(-1)).toMatch(/xếp vào lô 3K\./)
  // With 3K gone, `h1` has 12 of its 24 bales free again, just enough for 2K.
  await agreed(book.deleteLot('again'))
  await agreed(book.restoreLot('old'))
  expect(documents.get(`${FINISHED_LOTS}/old`)).not.toHaveProperty('deletedAt')
  // Here the trolley decides: 5K is live with trolley 9 packed at 08:00, so 6K, which has it from
  // 09:00, cannot return.
  await agreed(book.restoreLot('second'))
  expect(toasts.at(-1)).toMatch(/xếp vào lô 5K\./)
  // A lot whose number is taken comes back under the next free one, and its codes change with it:
  // 8 is in use, so it becomes 9 and 9K.
  await agreed(book.restoreLot('eight'))
  expect(documents.get(`${FINISHED_LOTS}/eight`)).toMatchObject({ batchNM: '9', code: '9K', lotCode: '9K' })
  expect(documents.get(`${FINISHED_LOTS}/eight`)).not.toHaveProperty('deletedAt')
})

test('a lot that cannot come back names those that took its bales, not all that share its tank', () => {
  const lot = (batchNM: string, bales: number, day: string, more: object = {}) =>
    ({ id: batchNM, batchNM, grade: 'SVR3L', hoBanh: { ho: bales }, createdAt: new Date(day), ...more }) as FinishedLot
  const gone = lot('1', 40, '2026-03-01', { deletedAt: new Date('2026-03-05') })
  const live = [lot('2', 40, '2026-03-02'), lot('3', 40, '2026-03-06')]
  // The tank had 100 bales, and 80 are in live lots, so 20 are left for a lot that needs 40. Of
  // the two live lots, 3 was made after the deletion on 5 March and is to blame.
  expect(takenBy(gone, live, { ho: 100 }).map(({ id }) => id)).toEqual(['3'])
})

const field = (id: string) => document.getElementById(id) as HTMLInputElement
function fill(values: Record<string, string>) {
  for (const [id, value] of Object.entries(values)) {
    field(id).value = value
    // Setting `value` from code fires no event, so both are sent by hand. They bubble, to reach
    // listeners that sit on a parent.
    for (const event of ['input', 'change']) field(id).dispatchEvent(new Event(event, { bubbles: true }))
  }
}

test('a lot made by hand is numbered once; a change of it leaves what others wrote', async () => {
  const { documents } = await withBackend({
    ...base,
    'productionBatches/ho': { factory: 'A1', product: 'SVR3L', soBanhThucTe: 60, sourceTankId: 'bon' },
    'eudrBlending/bon': { plotCodes: ['L1'], materialType: 'latex' },
    'productionLineRecords/phieu': { linkedBatches: [{ batchId: 'ho', batchNo: 'H01', muongs: [1] }] },
  })
  await book.loadFinishedLots()
  // Fills the form as a person would. The weight is typed with a decimal comma and must be stored
  // as 350.5.
  const make = async (number: string) => {
    await book.openLotModal()
    book.setSourceRecords(['phieu'])
    fill({ flPackDate: '2026-03-02', flBatchNM: number, flBaleType: 'b', flSoBanh: '10', flWeight: '350,5' })
    await agreed(book.saveLot()!) // of a day long ago
  }
  await make('055')
  const { id, data } = documents.list<FinishedLot>(FINISHED_LOTS)[0]!
  expect(data).toMatchObject({ code: '55K', totalWeight: 350.5, packagesPerLot: 2, sourceLineRecordIds: ['phieu'] })
  // Its bales are no longer left in the tank, and it comes from the tank's gardens.
  expect(data).toMatchObject({ hoBanh: { ho: 10 }, blendingRefs: ['bon'], declaredSource: { plotCodes: ['L1'] } })
  // 055 and 55 are the same number, so the second lot of 2026 is refused. The form stays open
  // after that and has to be closed.
  await make('55')
  expect(toasts.at(-1)).toBe('Lô "55K" đã tồn tại trong năm 2026')
  book.closeLotModal()

  await book.loadFinishedLots()
  // The last number is 55: 56 goes on from it, and 550 is questioned.
  const isFar = (number: number) => !!farNumber(number, data.product, data.materialSource, 2026)
  expect([56, 550].map(isFar)).toEqual([false, true]) // a digit too many
  await book.openLotModal()
  fill({ flPackDate: '' }) // while a day is typed there is none
  // Each date is typed first and the proposed number read after it, which the comma expression
  // does in one go.
  const proposed = ['2025-12-31', '2026-03-02'].map((flPackDate) => (fill({ flPackDate }), field('flBatchNM').value))
  expect(proposed).toEqual(['1', '56']) // each year has its own
  book.closeLotModal()
  lost.push({ ...data, batchNM: '56' }) // as an older copy of the data leaves it: the number stands on bales
  await book.openLotModal()
  fill({ flPackDate: '2026-03-02' })
  expect(field('flBatchNM').value).toBe('57')
  book.closeLotModal()
  lost.length = 0
  await book.openLotModal(id)
  // Another person raises the lot to 12 bales while the form still shows 10. Saving must write the
  // fields that were changed here and leave the 12 alone.
  documents.commit([{ set: `${FINISHED_LOTS}/${id}`, data: { totalBales: 12, soBanh: 12 }, merge: true }])
  // Product and grade are typed so that they disagree, and the product wins: both are stored as
  // SVR5.
  fill({ flNotes: 'Kho 2', flGrade: 'SVR 3L', flProduct: 'SVR5' })
  await book.saveLot()
  const corrected = { notes: 'Kho 2', totalBales: 12, product: 'SVR5', grade: 'SVR5' }
  expect(documents.get(`${FINISHED_LOTS}/${id}`)).toMatchObject(corrected)
  await vi.waitFor(() => expect(book.getLots()[0]).toMatchObject({ notes: 'Kho 2' }))
  documents.update(`${FINISHED_LOTS}/${id}`, { totalBales: 8, soBanh: 8 })
  // Opened right after another write, with nothing awaited in between. The count typed here does
  // not rest on the 8 now stored, so saving is refused rather than written over it.
  await book.openLotModal(id)
  fill({ flSoBanh: '11' })
  await book.saveLot()
  expect(toasts.at(-1)).toBe('Lô vừa được máy khác sửa: nay có 8 bành. Đóng rồi mở lại để sửa tiếp.')
  book.closeLotModal()
  await book.openLotModal(id)
  expect(field('flSoBanh').value).toBe('8')
  book.closeLotModal()
})

test('bought lots stay apart from those of the book; a day after that of their samples is asked about', async () => {
  const own = { factory: 'A1', product: 'SVR3L', materialSource: 'cty', batchNM: '7', code: '7K', productionDate: day }
  const sample = { factory: 'A1', grade: 'SVR 3L', materialSource: 'cty', batchNM: '9', batchPKN: '1' }
  const { documents } = await withBackend({
    ...base,
    [`${FINISHED_LOTS}/own`]: { ...own, year: 2026 },
    [`${SAMPLES}/s`]: { ...sample, sampleDate: day, prepDate: day },
  })
  await book.loadFinishedLots()
  await book.openExtLotModal()
  // Reads the text of the form row anew at each call, as the warning in it changes with the
  // numbers typed.
  const told = () => document.getElementById('ext_toNM')!.closest('.mf-form-row')!.textContent
  // Numbers 6 to 8 take in the factory's own 7K, and the form says so. From 8 to 9 the warning has
  // to go.
  fill({ ext_grade: 'SVR3L', ext_fromNM: '6', ext_toNM: '8', ext_date: '2026-03-09', ext_bale: 'b' })
  await vi.waitFor(() => expect(told()).toContain('Nhà máy đã có lô 7K'))
  fill({ ext_fromNM: '8', ext_toNM: '9' })
  await vi.waitFor(() => expect(told()).not.toContain('7K'))
  const asked = vi.spyOn(dialogs, 'askOnce')
  await agreed(book.saveExternalLot()!)
  // The lots are dated 9 March, but the sample of lot 9 was prepared on the 4th, before they are
  // said to exist. Hence the question.
  expect(asked.mock.lastCall![0].join()).toContain('đã soạn mẫu lô 9 ngày 04/03/2026')
  // The range 8 to 9 is stored as one document, beside the factory's own lot.
  expect(documents.list(FINISHED_LOTS)).toHaveLength(2)
  await vi.waitFor(() => expect(book.getLots()).toHaveLength(2))
})

test('a lot of latex that failed its grade takes the one that the laboratory has given it', async () => {
  const name = { factory: 'A1', materialSource: 'cty', batchNM: '7' }
  const lot = { ...name, product: 'SVR3L', grade: 'SVR 3L', code: '7K', year: 2026, productionDate: day, packDate: day }
  const sample = { ...name, batchPKN: '1', grade: 'SVR 20', testedAs: ['SVR 3L'], sampleDate: day, prepDate: day }
  const { documents } = await withBackend({
    ...base,
    [`${FINISHED_LOTS}/a`]: { ...lot, totalBales: 12, soBanh: 12, sampled: { until: '', grade: 'SVR 20' } },
    [`${SAMPLES}/s`]: sample,
  })
  await book.loadFinishedLots()
  await book.openLotModal('a')
  // Only the product is changed in the form. The grade follows it, and both are stored without the
  // space that the laboratory's name has.
  fill({ flProduct: 'SVR20' })
  await agreed(book.saveLot()!)
  expect(documents.get(`${FINISHED_LOTS}/a`)).toMatchObject({ product: 'SVR20', grade: 'SVR20' })
})

test('ten bales go from one lot into another, in either order: none are left in a tank to be packed again', async () => {
  const lot = { factory: 'A1', product: 'SVR3L', baleTypeId: 'b', packDate: '2026-03-02', year: 2026 }
  const tank = { factory: 'A1', product: 'SVR3L', baleTypeId: 'b' }
  const { documents } = await withBackend({
    ...base,
    'productionBatches/h1': { ...tank, soBanhThucTe: 12 },
    'productionBatches/h2': { ...tank, soBanhThucTe: 9 },
    [`${FINISHED_LOTS}/a`]: { ...lot, batchNM: '1', code: '1K', totalBales: 12, soBanh: 12, hoBanh: { h1: 12 } },
    [`${FINISHED_LOTS}/b`]: { ...lot, batchNM: '2', code: '2K', totalBales: 6, soBanh: 6, hoBanh: { h2: 6 } },
  })
  // Loads the book before each correction, so that the second one starts from what the first has
  // stored.
  const correct = async (id: string, bales: number) => {
    await book.loadFinishedLots()
    await book.openLotModal(id)
    fill({ flSoBanh: String(bales) })
    await agreed(book.saveLot()!)
    expect(documents.get(`${FINISHED_LOTS}/${id}`)).toMatchObject({ totalBales: bales })
  }
  const left = () =>
    ['h1', 'h2'].map((id) => {
      // The list gives the id apart from the data, and `lotsOfTanks` is handed whole lots, so the
      // two are joined.
      const lots = documents.list<FinishedLot>(FINISHED_LOTS).map((one) => ({ ...one.data, id: one.id }))
      return sum(
        baleLines(documents.get(`productionBatches/${id}`)!, lotsOfTanks(lots).get(id)).map(({ remain }) => remain),
      )
    })
  expect(left()).toEqual([0, 3])
  // Ten bales leave lot `a` by hand, yet `h1` still has none left: they remain charged to their
  // tank, or they could be packed a second time.
  await correct('a', 2)
  await correct('b', 12)
  expect(left()).toEqual([0, 0]) // three of them were its own tank's
  // The same move the other way round, from `b` to `a`, must not free any bales either.
  await correct('a', 12)
  await correct('b', 2)
  expect(left()).toEqual([0, 0])
})

test('factories that share a store count each for itself, and give no number twice', async () => {
  const lot = { product: 'SVR3L', materialSource: 'cty', materialSuffix: 'K', year: 2026, productionDate: '2026-03-02' }
  const { documents } = await withBackend({
    ...base,
    [`${FINISHED_LOTS}/a`]: { ...lot, factory: 'A3', batchNM: '1', code: '1K', totalBales: 12, baleTypeId: 'b' },
    [`${FINISHED_LOTS}/b`]: { ...lot, factory: 'A3', batchNM: '90', code: '90K', totalBales: 12, baleTypeId: 'b' },
    // Deleted after it was sampled: another lot of its number would have its results.
    [`${FINISHED_LOTS}/c`]: { ...lot, factory: 'A4', batchNM: '2', code: '2K', deletedAt: new Date(), sampled: {} },
    // Of another grade since: the next ones do not go on behind it, and leave its number out.
    [`${FINISHED_LOTS}/d`]: { ...lot, factory: 'A4', batchNM: '4', code: '4K', product: 'SVR5', sampledAs: ['SVR3L'] },
  })
  publish({ currentFactory: 'A4' })
  await Promise.all([book.loadFinishedLots(), loadPackaging()])
  const options = { soBanh: 5, baleTypeId: 'b', product: 'SVR3L', materialSource: 'cty', day: '2026-03-03' }
  const trolleys = [{ trolleyNo: 1, bales: 5 }]
  const dayOfTrolley = { 1: '2026-03-03' }
  await book.createAutoLots({ ...options, trolleys, dayOfTrolley, sourceLineRecordIds: [] })
  const codes = documents.list<FinishedLot>(FINISHED_LOTS).map(({ data }) => `${data.factory} ${data.code}`)
  // The new lot becomes A4 3K. It does not go on behind A3's 90, and the deleted 2K keeps its
  // number because it was sampled.
  expect(codes.sort()).toEqual(['A3 1K', 'A3 90K', 'A4 2K', 'A4 3K', 'A4 4K'])
  // After 3 comes 5, since 4 is held by the lot that was sampled as SVR3L. Without `none` the
  // bales would go into 3K, which has room for 7 more.
  expect(book.planAutoLots({ ...options, topUpMode: 'none' }).newLots).toMatchObject([{ nm: '5' }])
  // The lot that somebody chose for his bales goes into the bin elsewhere: they go into no other one.
  const { id } = documents.list<FinishedLot>(FINISHED_LOTS).find(({ data }) => data.code === '3K')!
  documents.update(`${FINISHED_LOTS}/${id}`, { deletedAt: new Date() })
  // The chosen lot was deleted in the store after the book had loaded. Packing must fail, not look
  // for another lot by itself.
  const packing = book.createAutoLots({ ...options, topUpMode: id, trolleys, dayOfTrolley, sourceLineRecordIds: [] })
  await expect(packing).rejects.toThrow('Lô dở đã chọn')
  publish({ currentFactory: 'A1' })
})

test('lots of the older book come over once', async () => {
  const old = { factory: 'A1', batchNM: '7', materialSuffix: 'K', packDate: '2024-05-02', soBanh: 144 }
  const { documents } = await withBackend({
    [`${OLD_LOTS}/a`]: old,
    [`${OLD_LOTS}/b`]: { ...old, code: '7K' },
    [`${OLD_LOTS}/c`]: { ...old, batchNM: '8', deletedAt: new Date() },
  })
  // Called with true it only tells what would come over. The real run after it still finds that
  // one lot, and a third run skips all three.
  expect(await book.migrateOldLots(true)).toEqual({ migrate: 1, skipped: 2 })
  expect(await book.migrateOldLots()).toEqual({ migrated: 1, skipped: 2 })
  expect(await book.migrateOldLots()).toEqual({ migrate: 0, skipped: 3 })
  expect(documents.list(FINISHED_LOTS)).toHaveLength(1)
})

test('who looks for lot 26 finds it, and not all lots of 2026', () => {
  const lot = (code: string): FinishedLot => ({ id: code, code, packDate: '2026-12-17', viTriKho: 'Kho 1' })
  const found = (text: string) => ['26', '126', '30'].filter((code) => isSought(lot(code), text))
  // 26 is sought in the code, where 126 matches as well, but not in the year of the date. A day is
  // found as 17/12, and of two words both must fit: "kho" in the storage place, 30 in the code.
  expect([found('26'), found('17/12'), found('kho 30')]).toEqual([['26', '126'], ['26', '126', '30'], ['30']])
})
