/*
 * Checks how truck rows are built from harvest records and hand-overs, and how lots, tank
 * compartments and team names are derived around them. Most tests feed small hand-made records to
 * a pure function and compare the whole result, so the order of rows matters as well as their
 * content. The records share one day and one team catalogue, and two small builders supply the
 * usual fields. The last test makes its own catalogue, because it is about names that change over
 * time.
 */
import { expect, test } from 'vitest'
import type { Fill } from '#records/blending'
import type { Weighing } from '#records/weighings'
import { compartmentTotals, usedTrucks } from '#eudr/blending/core/tanks'
import { lotsOfWeighings } from './truck-lots'
import { fitsFactory, teamCatalog, truckList } from './truck-days'

const day = '2026-07-19'
const teams = teamCatalog([{ id: 'DV.PB.V', ten_doi: 'Đội sản xuất Veloa' }])
/**
 * The fields in more come last and override the defaults, so a test names only what matters to it.
 * Without an override a truck has muNuoc 100 and area A02.
 */
const truck = (id: string, more: object) => ({
  id,
  importDate: day,
  wexDvcs: 'A02',
  muNuoc: 100,
  qkMuNuoc: 30,
  ...more,
})
const handover = (id: string, more: object) => ({ id, ngay: day, idphongban: 'DV.PB.V', vehicleNo: '25A', ...more })

test('a truck carries the hand-overs of its plate, day and trip, each in its newest form', () => {
  // The plate text holds trip and plate together: '1-25A-100P' is trip 1 of 25A and finds the
  // hand-overs with that vehicleNo and tripNo 1.
  const { rows } = truckList(
    {
      harvest: [
        truck('one', { soXe: '1-25A-100P', donVi: 'Veloa' }),
        truck('two', { soXe: '1-25A-2', donVi: 'Veloa' }),
        truck('sheet', { soXe: '1-25A-3', donVi: 'Veloa', source: 'EXCEL', replaced: true }),
        truck('none', { soXe: '1-31A', donVi: 'veloa' }),
        truck('sum', { donVi: 'Tổng cộng ngày 19/07' }),
      ],
      handovers: [
        handover('a', { idbophan: 'P1', tripNo: 1, version: 1 }),
        handover('a2', { idbophan: 'P1', tripNo: 1, version: 2 }),
        handover('b', { idbophan: 'P2', tripNo: 1, version: 1 }),
        handover('c', { idbophan: 'P3', tripNo: 2 }),
        handover('d', { idbophan: 'P4', tripNo: 2, ngay: '2026-07-18' }),
      ],
    },
    teams,
  )
  // Version 2 of P1 replaces version 1, hence 'a2' beside P2. P4 is absent because its hand-over
  // is of the day before. The replaced sheet row and the daily total give no row, and the truck
  // without a hand-over is flagged by _noCanSL.
  expect(
    rows.map(({ id, donVi, _delivery, _points, _noCanSL }) => [id, donVi, _delivery?.id, _points, _noCanSL]),
  ).toEqual([
    ['one', 'Đội sản xuất Veloa', 'a2', ['P1', 'P2'], undefined],
    ['two', 'Đội sản xuất Veloa', 'c', ['P3'], undefined],
    ['none', 'Đội sản xuất Veloa', undefined, undefined, true],
  ])
})

test('purchases: sellers have rows, small ones are added up but for the area that lists everybody', () => {
  const bought = (id: string, soXe: string, wexDvcs: string, more = {}) =>
    truck(id, { source: 'WEX_PURCHASE', soXe, wexDvcs, ...more })
  const records = {
    harvest: [
      bought('late', 'N9', 'A01', { soCt: '260719008' }),
      bought('early', 'N7', 'A01', { soCt: '260719003' }),
      bought('unknown', 'K1', 'A01'),
      bought('big', 'K2', 'A02'),
      bought('small', 'N1', 'A02'),
      bought('small2', '', 'A02', { muNuoc: 50 }),
      bought('typed', 'N-61', 'A02', { manual: true }),
      truck('plateless', { soXe: '' }),
      truck('nothing', { soXe: '', muNuoc: 0 }),
    ],
    handovers: [],
  }
  // In A01 each purchase keeps its row and is numbered by soCt: 003 gets 1, 008 gets 2, and the
  // one without a number comes last with 3, while the rows stay in input order. In A02 the small
  // ones become one row: 100 + 50 + 100 from the truck without a plate = 250. K2 and the manual
  // entry stay on their own.
  const { rows, excluded } = truckList(records, teams)
  expect(rows.map(({ id, muNuoc, _stt }) => [id, muNuoc, _stt])).toEqual([
    ['late', 100, 2],
    ['early', 100, 1],
    ['unknown', 100, 3],
    ['big', 100, undefined],
    ['typed', 100, undefined],
    [`TDIEN|${day}|A02`, 250, undefined],
  ])
  // Without a plate and with zero muNuoc there is nothing to add up, so the record is reported as
  // excluded.
  expect(excluded.map(({ id }) => id)).toEqual(['nothing'])
  expect(truckList(records, teams, false).rows).toEqual([])
  // A seller found in the catalogue gets the full team name, an unknown one keeps the name as
  // entered.
  const sellers = ['Lo', 'Veloa'].map((donVi) => bought(donVi, 'K1', 'A01', { donVi }))
  expect(truckList({ harvest: sellers, handovers: [] }, teams).rows.map(({ donVi }) => donVi)).toEqual([
    'Lo',
    'Đội sản xuất Veloa',
  ])

  // The first three rows are of A01 and the other three of A02. A row with a blank area fits
  // either, and a latex row doesn't fit a coagulum factory even in its own area.
  const latex = (area: string) => ({ coagulum: false, area })
  expect(rows.map((row) => fitsFactory(row, latex('A01')))).toEqual([true, true, true, false, false, false])
  expect(fitsFactory({ ...rows[0]!, wexDvcs: '' }, latex('A02'))).toBe(true)
  expect(fitsFactory(rows[0]!, { coagulum: true, area: 'A01' })).toBe(false)
})

test('lots come from the panels that the truck’s points weighed', () => {
  const weighings = [
    { idbophan: 'P1', idvc_phancao: 'VA92024_A3', idvc_phancao_tap: 'VA82020-B10' },
    { idbophan: 'P1', idvc_phancao: 'VA92024_PA12' },
    { idbophan: 'P1', idvc_danhmuc_lo: 'DV.PB.T_53' },
    { idbophan: 'P1', idvc_danhmuc_lo: 'VA10.12022' },
    { idbophan: 'P1', idvc_phancao: 'VA11111_A1', deleted: true },
    { idbophan: 'P2', idvc_phancao: 'VA72019_A1' },
  ] as Weighing[]
  // The panel suffix after '_' or '-' is cut off and repeats are merged, so VA92024 appears once.
  // 'DV.PB.T_53' yields no lot, and the deleted weighing and the one of P2 are left out.
  expect(lotsOfWeighings(weighings, ['P1'])).toEqual(['VA92024', 'VA82020', 'VA10.12022'])
  // An empty list of points means no restriction, so P2 counts here.
  expect(lotsOfWeighings(weighings, [])).toContain('VA72019')
})

test('a compartment adds up its intakes, and takes a truck kind by kind', () => {
  const ref = { vehicleNo: '1-25A', ngay: day, tripNo: 1 }
  const fill = (subtype: Fill['subtype'], freshKg: unknown, date: string, plotCodes: string[]) =>
    ({ subtype, freshKg, dryKg: 50.004, date, plotCodes, vehicleRefs: [ref] }) as Fill
  const fills = [fill('chen', 100, '2026-07-19', ['A', 'B']), fill('day', 'x', '2026-07-18', ['B', 'C'])]
  // The unreadable weight 'x' counts as 0, giving 100 in total. The dry mass is 2 × 50.004 =
  // 100.008, rounded to 100.01. Plots and trucks are merged without repeats, and the dates span
  // the earliest to the latest fill.
  expect(compartmentTotals(fills)).toMatchObject({
    totalWeight: 100,
    inputDryKg: 100.01,
    plotCodes: ['A', 'B', 'C'],
    vehicleRefs: [ref],
    startDate: '2026-07-18',
    lastInputDate: '2026-07-19',
  })
  expect(compartmentTotals([])).toMatchObject({ totalWeight: 0, drc: 0, startDate: '', vehicleRefs: [] })
  const bin = { id: 'n', date: day, materialType: 'coagulum' as const, code: '28/3', fills: [fills[0]!] }
  // The key joins the plate without its hyphen, the day, the trip and the kind, so one truck may
  // be used once as 'chen' and once as 'day'. The second argument is the compartment being edited,
  // which is named 'ngăn này'.
  const used = usedTrucks([bin], { id: '', fills: [fills[1]!] })
  expect([...used]).toEqual([
    [`125A|${day}|1|chen`, 'Ngăn 28/3'],
    [`125A|${day}|1|day`, 'ngăn này'],
  ])
  // Two compartments share the code 28/3 in different years, so the year is added to the name to
  // tell them apart.
  const [old, next] = [2026, 2027].map((binYear) => ({ ...bin, id: `${binYear}`, binYear, fills: [] }))
  const named = usedTrucks([{ ...old!, fills: bin.fills }, next!], { id: '', fills: [] })
  expect([...named.values()]).toEqual(['Ngăn 28/3 năm 2026'])
})

test('a truck is of the team that had the name on its day', () => {
  // One name passes from team to team: Q carried it earlier, and J takes it over on 2027-01-03.
  const renamed = teamCatalog([
    { id: 'J', ten_doi: 'Đội Quenby', tenCu: ['Đội Jalvo'], tenTu: '2027-01-03' },
    { id: 'Q', ten_doi: 'Đội Hòa Bình', tenCu: ['Đội Quenby'] },
  ])
  const codeOn = (name: string, on: string) => renamed.named(name, on).code
  // The day before the change the name still means Q, and J answers to its old name. On the day
  // itself the new meaning already holds.
  expect([codeOn('Đội Quenby', '2026-12-31'), codeOn('Đội Jalvo', '2026-12-31')]).toEqual(['Q', 'J'])
  expect(codeOn('Đội Quenby', '2027-01-03')).toBe('J')
})
