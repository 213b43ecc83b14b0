/*
 * Runs the book of finished lots against a seeded backend and reads the documents back. The
 * longest test takes seventy pseudo-random steps of counting, packing, undoing, deleting and
 * restoring, and after each one compares the bales in lots and those left over with what was
 * counted. The others cover refusals to delete or restore, lots entered by hand, and the taking
 * over of older lots. Batches, line records and the day are shared with the page's code, so they
 * are filled in place and emptied again.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import '#eudr/bales'
import { XuatKho } from '#eudr/xuat-kho'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot, OLD_LOTS } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { PACKAGES } from '#records/packages'
import type { ProductionBatch } from '#records/production-batches'
import { loadPackaging, lots } from '#sanxuat/lot-book'
import '#sanxuat/page'
import { packBales, groupsHere } from '#src/sanxuat/balance/groups'
import { saveHoBanhCa } from '#src/sanxuat/balance/save'
import { batches, lineRecords, mes } from '#src/sanxuat/mes/state'
import { modules, publish } from '#utils/modules'
import { QCache } from '#utils/qcache'
import { TabFinishedLots as book } from './module'

const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
const toasts: string[] = []
/**
 * Follows from the bale type below: 6 bales in a package times 2 packages in a lot.
 */
const CAPACITY = 12
const base = {
  'baleTypes/b': { code: 'B', name: 'Bành', baleWeight: 35, balesPerPackage: 6, packagesPerLot: 2 },
  [`${MATERIAL_SOURCES}/default`]: { sources: [{ id: 'cty', name: 'Công ty', suffix: 'K' }] },
  'productionBatches/ho': { factory: 'A1', product: 'SVR3L', soBanhThucTe: 60 },
}

beforeAll(() => {
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin' },
    // Messages are collected instead of shown, so that the tests can read the last one or search
    // them all.
    showToast: (text: string) => toasts.push(text),
  })
})
beforeEach(() => {
  toasts.length = 0
  QCache.drop()
})
afterAll(async () => {
  // Both reads have to end before the lots are emptied and the former factory is put back.
  await Promise.all([XuatKho.nap(true), loadPackaging()]) // what the book reads beside its lots
  QCache.drop()
  lots.length = 0
  publish(before)
})

/** Says yes to every question until the work is done. */
async function agreed<Result>(work: Promise<Result>): Promise<Result> {
  // Looks every millisecond for an open question and presses its main button; without this the
  // work would wait for an answer for ever. The timer is stopped also when the work fails.
  const timer = setInterval(() => document.querySelector<HTMLElement>('[role=alertdialog] .btn-primary')?.click(), 1)
  return work.finally(() => clearInterval(timer))
}

const day = '2026-03-04'
/** A tank whose trolleys left the oven in two shifts. */
function tank(id: string, product: string) {
  // The trough number is read out of the id, 'h2' giving 2. So each tank has a trough of its own,
  // and its trolleys lead to no other batch.
  const muong = Number(id.slice(1))
  const trolley = (trolleyNo: number, timeOut: string) => ({
    trolleyNo,
    muongNos: [muong],
    dateIn: day,
    timeIn: '05:00',
    timeOut,
  })
  // With the plan of the test below, 09:00 and 10:00 fall into SX-1 (06:00 to 14:00) and 15:00
  // into SX-2.
  const trolleyDrying = [trolley(1, '09:00'), trolley(2, '10:00'), trolley(3, '15:00')]
  const linkedBatches = [{ batchId: id, muongs: [muong] }]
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

test('bales of the tanks are in lots or left, whatever is counted, packed, filled up, undone, deleted and brought back', async () => {
  const shifts = ['SX-1', 'SX-2']
  const plan = [
    { code: 'SX-1', name: '1', startTime: '06:00', endTime: '14:00' },
    { code: 'SX-2', name: '2', startTime: '14:00', endTime: '22:00' },
  ]
  const { documents } = await withBackend({
    ...base,
    ...tank('h1', 'SVR3L'),
    ...tank('h2', 'SVR3L'),
    ...tank('h3', 'SVR5'),
    [`shiftSchedules/A1_${day}`]: { lineSchedules: { muNuoc: plan } },
  })
  await Promise.all([book.loadFinishedLots(), loadPackaging()])
  // Reads the documents anew at each call. The id is put in last, so it wins over a stored field
  // of that name.
  const all = <Row>(name: string) => documents.list<Row>(name).map(({ id, data }) => ({ ...data, id }))
  const stored = () => all<FinishedLot>(FINISHED_LOTS)
  const live = () => stored().filter(({ deletedAt }) => !deletedAt)
  const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
  const sumOf = (counts: Record<string, number> = {}) => sum(Object.values(counts))
  const packed = () => live().map(({ hoBanh }) => sumOf(hoBanh))
  let seed = 7
  // A multiplicative generator with a fixed seed, so every run draws the same numbers from the
  // same code. From seed 7 the first state is 7 × 48271 = 337897, and with 8 sides that gives 1.
  // The products stay below 2^53 and are therefore exact.
  const dice = (sides: number) => (seed = (seed * 48271) % 2147483647) % sides
  // For an empty list the remainder by 0 is NaN and the result undefined, though the seed still
  // moves on. That is why the branches below ask whether their lot or group exists.
  const any = <Item>(items: readonly Item[]) => items[dice(items.length)]
  const done = { count: 0, pack: 0, hand: 0, undo: 0, delete: 0, restore: 0 }
  mes.date = day
  lineRecords.push(...all<LineRecord>('productionLineRecords'))
  // Puts the stored batches into the shared array without replacing it, since the page's code
  // holds the same one.
  const follow = () => void batches.splice(0, batches.length, ...all<ProductionBatch>('productionBatches'))

  for (let step = 0; step < 70; step++) {
    follow()
    const lot = any(live())
    const filled = any(live().filter(({ topUps }) => topUps?.length))
    const gone = any(stored().filter(({ deletedAt }) => deletedAt))
    const group = any([...groupsHere().values()].filter(({ remain }) => remain > 0))
    const batch = any(batches.filter(({ id }) => id !== 'ho'))!
    // 0 and 1 count bales, 2 and 3 pack from all tanks of a group, 4 packs by hand, 5 undoes, 6
    // deletes and 7 restores. A way that finds nothing to work on does nothing, but the balance is
    // still checked.
    const way = dice(8)
    if (way < 2) {
      const key = `${day}|${any(shifts)}`
      const more = 1 + dice(9)
      // In two of three cases the count of the shift is raised. The value passed is the new total
      // and not the addition: 5 counted and 3 more are given as '8'.
      if (dice(3)) await saveHoBanhCa(batch.id, key, String((batch.soBanhByCa?.[key] ?? 0) + more))
      else {
        // Otherwise an extra line is written straight into the batch; its empty grade stands for
        // the batch's own product.
        const line = { key, grade: any(['SVR3L', 'SVR5', '']), baleTypeId: '', count: more }
        const hoBanhExtra = [...(batch.hoBanhExtra ?? []), line]
        documents.commit([{ set: `productionBatches/${batch.id}`, data: { hoBanhExtra }, merge: true }])
      }
      done.count++
    } else if (way < 5 && group) {
      // From each tank that has bales left, between 1 and all of them, since `dice(remain)` ends
      // at `remain - 1`.
      const taken = group.hos.flatMap(({ id, remain }) => (remain ? [{ tank: id, bales: 1 + dice(remain) }] : []))
      // By hand one lot is filled from one tank, so 15 bales taken are cut to the 12 that it
      // holds.
      const bales = Math.min(CAPACITY, taken[0]!.bales)
      // The step makes the number differ from those of earlier lots made by hand.
      const rows = [{ nm: String(100 + step), bales }]
      if (way === 4) await packBales(group, [{ ...taken[0]!, bales }], { rows })
      else await packBales(group, taken, {})
      done[way === 4 ? 'hand' : 'pack']++
    } else if (way === 5 && filled) {
      await agreed(book.undoLastTopUp(filled.id))
      done.undo++
    } else if (way === 6 && lot) {
      await agreed(book.deleteLot(lot.id))
      done.delete++
    } else if (way === 7 && gone) {
      await agreed(book.restoreLot(gone.id))
      done.restore++
    }
    // The step has changed the documents, and the groups are worked out from `batches`.
    follow()
    const groups = [...groupsHere().values()]
    for (const { id, product, soBanhByCa, hoBanhExtra = [] } of batches)
      for (const grade of id === 'ho' ? [] : ['SVR3L', 'SVR5']) {
        // Shift counts belong to the tank's own product and extra lines to their grade. A SVR3L
        // tank with 20 bales by shift and extra lines of 4 without grade and 3 of SVR5 must
        // account for 24 of SVR3L and 3 of SVR5.
        const others = hoBanhExtra.filter((line) => (line.grade || product) === grade).map(({ count }) => count)
        const left = groups.flatMap((one) => (one.grade === grade ? one.hos.filter((entry) => entry.id === id) : []))
        const inLots = live().flatMap((one) => (one.product === grade ? (one.hoBanh?.[id] ?? []) : []))
        // Step, tank and grade stand in the compared list only so that a failure tells where it
        // happened.
        expect([step, id, grade, sum(inLots) + sum(left.map(({ remain }) => remain))]).toEqual([
          step,
          id,
          grade,
          (product === grade ? sumOf(soBanhByCa) : 0) + sum(others),
        ])
      }
    // Deleted lots are checked too: their total must still match their tanks and stay within 12.
    // Only live lots must have trolleys.
    for (const { totalBales, hoBanh, packedTrolleys, deletedAt } of stored()) {
      expect(totalBales).toBe(sumOf(hoBanh))
      expect(totalBales).toBeLessThanOrEqual(CAPACITY)
      if (!deletedAt) expect(packedTrolleys!.length).toBeGreaterThan(0)
    }
  }
  // Each kind of work must have been done at least twice, or the run would prove little about it.
  expect(Math.min(...Object.values(done))).toBeGreaterThan(1)
  expect(toasts.filter((text) => /^(Lỗi|Chưa)/.test(text))).toEqual([])
  const inPackages = documents.list<{ bales: number; deletedAt?: unknown }>(PACKAGES).map(({ data }) => data)
  // Packages and lots are separate documents; the bales of the live ones must add up to the same
  // number.
  expect(sum(inPackages.flatMap(({ bales, deletedAt }) => (deletedAt ? [] : bales)))).toBe(sum(packed()))
  batches.length = lineRecords.length = 0
  mes.date = ''
})

test('what stands in a container stays; trolleys that were packed again do not come back', async () => {
  // The same trolley stands in all four lots, so whether one may come back depends on the other
  // lots that hold it.
  const trolley = { recId: 'r', trolleyNo: '4', date: '2026-03-02' }
  const lot = { factory: 'A1', product: 'SVR3L', year: 2026, totalBales: 12, packedTrolleys: [trolley] }
  const { documents } = await withBackend({
    ...base,
    [`${FINISHED_LOTS}/in`]: { ...lot, batchNM: '1', code: '1K' },
    [`${FINISHED_LOTS}/old`]: { ...lot, batchNM: '2', code: '2K', deletedAt: new Date('2026-03-05') },
    [`${FINISHED_LOTS}/again`]: { ...lot, batchNM: '3', code: '3K', createdAt: new Date('2026-03-06') },
    [`${FINISHED_LOTS}/same run`]: { ...lot, batchNM: '4', code: '4K', createdAt: new Date('2026-03-02') },
    [`${CONTAINERS}/c`]: {
      containerCode: 'C-7',
      status: 'packing',
      lotEntries: [{ lotId: 'in', bales: 5, weight: 175 }],
    },
  })
  await book.loadFinishedLots()
  // An entry of the container names this lot, so it is not deleted, and the message names the
  // container and its state.
  await agreed(book.deleteLot('in'))
  expect(toasts.at(-1)).toContain('C-7 (đang gom)')
  expect(documents.get(`${FINISHED_LOTS}/in`)).not.toHaveProperty('deletedAt')
  // Lot 3K was made on 6 March, after this one was deleted on the 5th, and it holds the trolley.
  // Lot 4K holds it as well but dates from before the deletion, and is not named.
  await agreed(book.restoreLot('old'))
  expect(toasts.at(-1)).toMatch(/xếp vào lô 3K\./)
  await agreed(book.deleteLot('again'))
  // With 3K deleted the lot comes back, although 4K still holds the same trolley.
  await agreed(book.restoreLot('old'))
  expect(documents.get(`${FINISHED_LOTS}/old`)).not.toHaveProperty('deletedAt')
})

const field = (id: string) => document.getElementById(id) as HTMLInputElement
function fill(values: Record<string, string>) {
  for (const [id, value] of Object.entries(values)) {
    // Setting `value` from code raises no events, so both are sent by hand; they bubble to reach
    // listeners further up.
    field(id).value = value
    for (const event of ['input', 'change']) field(id).dispatchEvent(new Event(event, { bubbles: true }))
  }
}

test('a lot made by hand is numbered once; a change of it leaves what others wrote', async () => {
  const { documents } = await withBackend(base)
  await book.loadFinishedLots()
  const make = async (number: string) => {
    await book.openLotModal()
    book.setSourceRecords(['phieu'])
    fill({ flPackDate: '2026-03-02', flBatchNM: number, flBaleType: 'b', flSoBanh: '10', flWeight: '350,5' })
    await book.saveLot()
  }
  // The leading zero goes and the source's suffix is added, so '055' becomes 55K; the weight typed
  // with a comma is stored as 350.5.
  await make('055')
  const { id, data } = documents.list<FinishedLot>(FINISHED_LOTS)[0]!
  expect(data).toMatchObject({ code: '55K', totalWeight: 350.5, packagesPerLot: 2, sourceLineRecordIds: ['phieu'] })
  // Gives the code 55K again, which is refused within the same year.
  await make('55')
  expect(toasts.at(-1)).toBe('Lô "55K" đã tồn tại trong năm 2026')
  book.closeLotModal()

  await book.loadFinishedLots()
  await book.openLotModal(id)
  // Written while the form is open and still shows 10 bales. Only the note is changed in it, so
  // the save must leave the 12 alone.
  documents.commit([{ set: `${FINISHED_LOTS}/${id}`, data: { totalBales: 12, soBanh: 12 }, merge: true }])
  fill({ flNotes: 'Kho 2' })
  await book.saveLot()
  expect(documents.get(`${FINISHED_LOTS}/${id}`)).toMatchObject({ notes: 'Kho 2', totalBales: 12 })
  // The book's own list may follow a little after the save, so it is waited for.
  await vi.waitFor(() => expect(book.getLots()[0]).toMatchObject({ notes: 'Kho 2' }))
})

test('lots of the older book come over once', async () => {
  const old = { factory: 'A1', batchNM: '7', materialSuffix: 'K', packDate: '2024-05-02', soBanh: 144 }
  // `a` and `b` come to the same code, 7 with suffix K, so only one of them is taken over. `c` is
  // deleted and skipped.
  const { documents } = await withBackend({
    [`${OLD_LOTS}/a`]: old,
    [`${OLD_LOTS}/b`]: { ...old, code: '7K' },
    [`${OLD_LOTS}/c`]: { ...old, batchNM: '8', deletedAt: new Date() },
  })
  // With `true` it only counts: the next call still finds the one lot to bring over, and the third
  // finds none.
  expect(await book.migrateOldLots(true)).toEqual({ migrate: 1, skipped: 2 })
  expect(await book.migrateOldLots()).toEqual({ migrated: 1, skipped: 2 })
  expect(await book.migrateOldLots()).toEqual({ migrate: 0, skipped: 3 })
  expect(documents.list(FINISHED_LOTS)).toHaveLength(1)
})
