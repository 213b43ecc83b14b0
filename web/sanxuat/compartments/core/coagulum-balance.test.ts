/*
 * Checks how dry rubber is divided among storage compartments. Small builders supply campaigns and
 * lots, and each case hands them to compartmentBalances and compares the result per compartment.
 * The cases cover lots shared by trolleys, then lots that were topped up and are shared by bales.
 */
import { expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import { compartmentBalances } from './coagulum-balance'

/**
 * Each of the two trolleys holds 10 boxes of 40 kg at 50 % dry rubber, so 200 kg dry.
 */
const campaign = (id: string, storageCompartment: string, more: Partial<LineRecord> = {}): LineRecord => ({
  id,
  factory: 'A4',
  storageCompartment,
  date: '2026-03-04',
  storageInfo: { dry: 1000, drc: 50 },
  stageData: {
    taohat: { params: { paramKLHoc: 40, trolleys: [1, 2].map((trolleyNo) => ({ trolleyNo, fromBox: 1, toBox: 10 })) } },
    say: { trolleyDrying: [{ trolleyNo: 1 }, { trolleyNo: 2 }] },
  },
  ...more,
})
const lot = (id: string, totalWeight: number, trolleys: [recId: string, trolleyNo: string][]): FinishedLot => ({
  id,
  totalWeight,
  packedTrolleys: trolleys.map(([recId, trolleyNo]) => ({ recId, trolleyNo, date: '2026-03-04' })),
})

test('rubber of a compartment is in lots, in work or still to come; a lot of two compartments counts by its trolleys', () => {
  const records = [campaign('r', 'n1'), campaign('s', 'n2', { nganClosed: true })]
  const lots = [
    lot('1', 180, [['r', '1']]),
    lot('2', 900, [
      ['r', '1'],
      ['s', '1'],
      ['s', '2'],
    ]),
  ]
  // For n1, B is 180 + 900 × 1/3 = 480, C is the unpacked trolley 2, and D is 1000 - 480 - 200 =
  // 320.
  const { n1, n2 } = compartmentBalances(lots, records, (id) => (id === 'n2' ? 640 : undefined))
  expect(n1).toEqual({ A: 1000, B: 480, C: 200, D: 320, hh: null, lots: 2 })
  // The closed compartment reports its remainder as a loss: 40 / 640 = 6.25 %, rounded to 6.3.
  expect(n2).toMatchObject({ A: 640, B: 600, C: 0, D: 40, hh: 6.3, lots: 1 })
  const again = campaign('t', 'n2', { lineGroup: 'muTap' }) // the compartment was opened once more
  // Without the lookup, A falls back to the 1000 kg of storageInfo, counted once for both
  // campaigns: 1000 - 600 - 400 = 0. The campaign still open keeps hh null.
  expect(compartmentBalances(lots, [...records, again]).n2).toMatchObject({ B: 600, C: 400, D: 0, hh: null })
})

test('a lot that was there before is filled up: only the added bales are of the compartment', () => {
  const filled = (prev: Partial<FinishedLot>) => ({ topUps: [{ addBales: 44, prev: { totalBales: 100, ...prev } }] })
  // A bale weighs 1440 / 144 = 10 kg, so the 44 added ones make 440 kg.
  const counted = { ...lot('1', 1440, [['r', '1']]), totalBales: 144, hoBanh: { n1: 44 } }
  const opening = { ...counted, blendingRefs: ['n1'], ...filled({}) }
  expect(compartmentBalances([opening], [campaign('r', 'n1')]).n1).toMatchObject({ B: 440, lots: 1 })
  const older = { ...counted, blendingRefs: ['n2', 'n1'], ...filled({ blendingRefs: ['n2'] }) }
  const uncounted = { ...older, hoBanh: undefined } // made on the traceability page
  for (const one of [older, uncounted]) {
    const { n1, n2 } = compartmentBalances([one], [campaign('r', 'n1'), campaign('s', 'n2')])
    // The 100 earlier bales go to n2 through prev.blendingRefs, although the lot lists no trolley
    // of it.
    expect([n1!.B, n2!.B]).toEqual([440, 1000])
  }
})
