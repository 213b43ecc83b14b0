/*
 * Follows intakes of coagulum from typed text to stored fills, then to the weigh records behind
 * them and the audit of compartments. The cases share one day and small builders, and the default
 * fill of 400 kg fresh and 100 kg dry returns in several expected sums. Much of it guards against
 * weight that is lost or counted twice: when a plate comes again, when two people save, or when a
 * record has a new id.
 */
import { expect, test } from 'vitest'
import type { Fill, Tank, VehicleRef } from '#records/blending'
import { today } from '#utils/dates'
import { auditBins, binLabel, nextCycle } from './compartments'
import { dayRecords, stateOfRef } from './fill-trucks'
import { doubtOf, mergeFills, readTyped, refusalOf, typedRefs, withoutTruck } from './fills'
import { keyOfTrip, reconcile } from './reconcile-weights'

const day = '2026-07-19'
const fill = (more: Partial<Fill> = {}): Fill => ({ date: day, subtype: 'chen', freshKg: 400, dryKg: 100, ...more })
const typed = (vehicleNo: string, freshKg = '1000', drc = '50') => readTyped({ vehicleNo, freshKg, drc })

test('typed trucks: a missing decimal sign is refused, a rare DRC is asked about', () => {
  // A dot before three digits is read as a thousands separator and a comma as the decimal sign, so
  // both spellings give 1500 kg at 66.17%, which is 992.55 kg dry.
  expect([typed('A', '1.500', '66,17'), typed('A', '1500', '66.17')]).toEqual(
    Array(2).fill({ plate: 'A', fresh: 1500, drc: 66.17, dry: 992.55 }),
  )
  // 6617 is 66,17 without its comma. The message names the second truck, the one at fault, with
  // the blanks around its plate removed.
  expect(refusalOf([typed('61K-1'), typed(' 61K-2 ', '900', '6617')])).toMatch(/^Xe 61K-2: DRC 6617% không hợp lệ/)
  expect(refusalOf([typed('61K-1', '400000')])).toContain('vượt tải thực tế')
  // Only the truck at 22% is counted; the other has the builder's 50%, which lies within the
  // range.
  expect(doubtOf([typed('61K-1', '900', '22'), typed('61K-2')], false)).toContain(
    '1 xe có DRC ngoài dải thường gặp 25–75% (61K-1: 22%).\n\nVẫn thêm vào ngăn?',
  )
  expect(doubtOf([typed('61K-1')], false)).toBe('')
})

test('each trip of a plate has a number of its own, also after a correction', () => {
  const trips = (others: Fill[], ...plates: string[]) =>
    typedRefs(
      plates.map((plate) => typed(plate)),
      day,
      others,
    ).refs.map(({ tripNo }) => tripNo)
  const first = fill({ vehicleRefs: typedRefs([typed('61k-17657'), typed('61K 17657')], day, []).refs })
  // Case is corrected but the space stays as typed; even so, both spellings count as one plate and
  // get trips 1 and 2.
  expect(first.vehicleRefs!.map(({ vehicleNo, tripNo }) => [vehicleNo, tripNo])).toEqual([
    ['61K-17657', 1],
    ['61K 17657', 2],
  ])
  expect(trips([first], '61K17657', 'X')).toEqual([3, 1])
  const third = fill({ vehicleRefs: [{ vehicleNo: '61K-17657', tripNo: 3, ngay: day }] })
  // Trip 3 is all that remains after a correction. New trips fill the gaps 1 and 2 and then skip
  // to 4, so no number is given twice.
  expect(trips([third], '61K-17657', '61K-17657', '61K-17657')).toEqual([1, 2, 4])
})

test('a truck leaves its intake with its weight, never with more than there is', () => {
  const [one, two]: VehicleRef[] = [{ vehicleNo: 'A' }, { vehicleNo: 'B' }]
  const before = fill({ vehicleRefs: [one!, two!] })
  // The truck weighs more than the fill holds (500 against 400 fresh, 150 against 100 dry), so
  // both weights stop at zero, and the DRC is 0 as well.
  expect(withoutTruck(before, one!, { fresh: 500, dry: 150 })).toMatchObject({
    freshKg: 0,
    dryKg: 0,
    drc: 0,
    vehicleRefs: [two],
  })
  // Without a known weight only the reference goes; the kilograms stay as they were.
  expect(withoutTruck(before, one!)).toMatchObject({ freshKg: 400, dryKg: 100, vehicleRefs: [two] })
})

test('two people change one compartment: nothing is lost and nothing counts twice', () => {
  const [a, b, c] = ['01', '02', '03'].map((end) => fill({ date: `2026-07-${end}` })) as [Fill, Fill, Fill]
  // Stored fills come back as new objects with equal content, so the merge cannot rely on object
  // identity to recognise them.
  const copy = (one: Fill) => JSON.parse(JSON.stringify(one)) as Fill
  const [added, theirs] = [fill({ freshKg: 7 }), fill({ freshKg: 8 })]
  const changed = (one: Fill, freshKg: number) => ({ ...one, freshKg })
  const loaded = [a, b, c]

  // I correct a, remove b and add one; meanwhile somebody removed c and added another.
  const both = mergeFills({
    shown: loaded,
    mine: [{ fill: changed(a, 1), was: a }, { fill: c, was: c }, { fill: added }],
    stored: [copy(a), copy(b), theirs],
  })
  // "b" is gone because this form removed it, "c" because the other person did, although this form
  // still lists it unchanged. Neither removal is undone by the other side's copy.
  expect(both.fills).toEqual([changed(a, 1), theirs, added])
  expect(both.lost).toEqual([])

  // Both corrected a: theirs stands, and the form says so.
  const clash = mergeFills({ shown: [a], mine: [{ fill: changed(a, 1), was: a }], stored: [changed(a, 2)] })
  // The correction that did not win is handed back in "lost", so that it can be shown to the
  // person who entered it.
  expect([clash.fills, clash.lost]).toEqual([[changed(a, 2)], [changed(a, 1)]])

  // It was stored at the first attempt, and only the answer did not come.
  expect(mergeFills({ shown: [], mine: [{ fill: added }], stored: [copy(added)] }).fills).toEqual([added])
})

/**
 * Dry weight is half the fresh weight, which makes the expected sums easy to check.
 */
const record = (id: string, soXe: string, muChen: number, more = {}) => ({
  id,
  importDate: day,
  soXe,
  muChen,
  qkMuChen: muChen / 2,
  ...more,
})

test('the weigh record of a truck is found again, and only a lost one is called lost', () => {
  // Plate 9A has two records, of which only "x1" names a trip; this is what makes a reference
  // without a trip ambiguous below.
  const records = dayRecords([record('new', '1-25A', 500), record('x1', '9A', 1, { tripNo: 1 }), record('x2', '9A', 2)])
  const state = (ref: VehicleRef, read = true) =>
    stateOfRef(ref, fill(), {
      // Only "here" is among the loaded trucks, so every other reference has to be found through
      // the day's records.
      truck: (id) => (id === 'here' ? ({ id } as never) : undefined),
      day: () => (read ? records : undefined),
    })
  expect(state({ deliveryId: 'here' })).toBe('')
  expect(state({ deliveryId: 'new' })).toBe('khopLai')
  // The old id is unknown, but the plate matches regardless of case and has a single record that
  // day.
  expect(state({ deliveryId: 'old', vehicleNo: '1-25a' })).toBe('khopLai')
  expect(state({ deliveryId: 'old', vehicleNo: '9A', tripNo: 1 })).toBe('khopLai')
  // Two records share the plate and no trip is named, so neither is guessed and the reference
  // counts as lost.
  expect(state({ deliveryId: 'old', vehicleNo: '9A' })).toBe('moCoi')
  expect(state({ vehicleNo: 'Z' })).toBe('khongMa')
  // While the day has not been read, a missing record proves nothing, so the state is "not loaded"
  // and not "lost".
  expect(state({ deliveryId: 'old', vehicleNo: 'Z' }, false)).toBe('chuaTai')
})

test('weights are reckoned anew from the records, each of which counts once', () => {
  const trip = (vehicleNo: string, tripNo: number, deliveryId = 'gone') => ({
    vehicleNo,
    tripNo,
    deliveryId,
    ngay: day,
  })
  // Four trips, three situations: "a" is found by id, B1 by its plate alone, and the two of C1
  // face two records that name no trip.
  const weighed = fill({
    plotCodes: ['L'],
    vehicleRefs: [trip('A1', 1, 'a'), trip('B1', 1), trip('C1', 1), trip('C1', 2)],
  })
  const byHand = fill({ entryMode: 'manual', vehicleRefs: [{ vehicleNo: 'H', manual: true }] })
  const days = new Map([
    [
      day,
      dayRecords([
        record('a', 'A1', 100),
        record('b', 'B1', 200),
        record('c1', 'C1', 30),
        record('c2', 'C1', 40),
        record('latex', 'D1', 0, { muNuoc: 9 }),
      ]),
    ],
  ])
  const first = reconcile([weighed, byHand], days, new Map())
  expect(first.counters).toMatchObject({ ok: 1, khopLai: 1, trung: 2, mat: 0 })
  // The sum is 100 + 200. The undecided C1 trips add nothing yet, the plot codes survive, and the
  // intake entered by hand comes through as it was.
  expect(first.fills).toMatchObject([{ freshKg: 300, dryKg: 150, plotCodes: ['L'] }, byHand])
  expect(first.problems.map(({ cands }) => cands.map(({ id }) => id))).toEqual([
    ['c1', 'c2'],
    ['c1', 'c2'],
  ])

  // One choice settles both: the other trip takes what is left.
  const chosen = new Map([[keyOfTrip(weighed.vehicleRefs![2]!, weighed), 'c2']])
  const second = reconcile([weighed, byHand], days, chosen)
  expect(second.counters).toMatchObject({ ok: 1, khopLai: 3, trung: 0 })
  // 370 is 100 + 200 + 40 + 30, now that both C1 trips have a record; the 400 are those entered by
  // hand.
  expect(second.after.fresh).toBe(370 + 400)
  // The references take over the present ids in their old order: the first C1 trip gets the chosen
  // "c2", the second the remaining "c1".
  expect(second.fills[0]!.vehicleRefs!.map(({ deliveryId }) => deliveryId)).toEqual(['a', 'b', 'c2', 'c1'])
})

test('cycles follow the highest one, and the audit finds what harms the balance', () => {
  const bin = (id: string, more: Partial<Tank>): Tank => ({
    id,
    date: day,
    materialType: 'coagulum',
    binNumber: 11,
    binYear: 2026,
    totalWeight: 5,
    inputDryKg: 3,
    ...more,
  })
  const bins = [bin('a', {}), bin('b', { binCycle: 3 }), bin('c', { binCycle: 7, binYear: 2025 })]
  // "a" has no cycle and counts as 1, "b" is at 3, and the 7 of "c" belongs to 2025, so the next
  // is 4.
  expect(nextCycle(bins, { id: '', number: '11', year: 2026 })).toBe(4)
  expect(nextCycle(bins, { id: '', number: '12', year: 2026 })).toBe(1)
  // The label adds the year only to older compartments, so the test starts from the current date
  // and not from a fixed year.
  const thisYear = Number(today().slice(0, 4))
  const labels = [thisYear, thisYear - 1].map((binYear) => binLabel(bin('', { binYear })))
  expect(labels).toEqual(['Ngăn 11 · Lần 1', `Ngăn 11 · Lần 1/${thisYear - 1}`])
  const found = auditBins([
    ...bins,
    bin('d', { binCycle: 1, status: 'done', inputDryKg: 0 }),
    bin('e', { binNumber: 1, totalWeight: 0 }),
  ])
  // "a" names no cycle and "d" names 1, which gives the same key, so they are one filling booked
  // twice.
  expect(found.dup.map((group) => group.map(({ id }) => id))).toEqual([['a', 'd']])
  // "d" has 5 kg fresh but no dry weight. "e" has neither fills nor weight; the others lack fills
  // too, but their weight keeps them out of the empty ones.
  expect([found.khoZero, found.rong].map((list) => list.map(({ id }) => id))).toEqual([['d'], ['e']])
})
