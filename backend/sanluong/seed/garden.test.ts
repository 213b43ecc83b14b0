/*
 * Checks that the sample gardens agree with themselves and with the map that is shipped. The first
 * test sums the latex of the small company by day and team on three sides, as weighed, handed over
 * and accepted, demands equal sums, and follows the ids of each weighing to their documents. The
 * second compares the map of the whole company with the file, character for character. A change to
 * how makeGardens draws its lots therefore fails the second test until the file is written anew.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { GardenMapDocument } from '#records/garden-map'
import type { Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import type { Weighing } from '#records/weighings'
import { newestHandovers } from '#sanluong/handovers/core/newest-handovers'
import { gardenRecords, makeGardens, smallCompany, wholeCompany } from './garden'

test('what was weighed, handed over and accepted agrees, and every code leads to its record', () => {
  const records = gardenRecords(smallCompany, '2026-04-05')
  const list = <Type>(name: string) =>
    Object.entries(records).flatMap(([path, data]) => (path.startsWith(`${name}/`) ? [data as Type] : []))
  const weighings = list<Weighing>('cansanluong_weighings').filter(({ deleted }) => !deleted)

  // Three sums under each day and team: 0 weighed, 1 handed over, 2 accepted. For harvest maKH
  // serves as the team's id.
  const kg = new Map<string, number[]>()
  const add = (day: string, team: string | undefined, side: number, latex: unknown) => {
    const sums = kg.get(`${day} ${team}`) ?? [0, 0, 0]
    sums[side]! += Number(latex ?? 0)
    kg.set(`${day} ${team}`, sums)
  }
  for (const { ngay, idphongban, nuoc } of weighings) add(ngay, idphongban, 0, nuoc)
  const handovers = newestHandovers(list<Handover>('cansanluong_deliveries'))
  for (const { ngay, idphongban, nuoc } of handovers) add(ngay, idphongban, 1, nuoc)
  for (const { importDate, maKH, muNuoc, source } of list<HarvestRecord>('harvestData'))
    if (source === 'WEX') add(importDate, maKH, 2, muNuoc)
  // Without this an empty map would pass the comparison below. Six teams over eight days give 48
  // keys.
  expect(kg.size).toBeGreaterThan(40)
  expect([...kg].filter(([, [one, two, three]]) => Math.abs(one! - two!) + Math.abs(one! - three!) > 0.01)).toEqual([])

  for (const { idphongban, idbophan, idvc_danhmuc_lo, idnhanvien = '' } of weighings) {
    // The path is wrapped in an array because toHaveProperty splits a plain string at its dots,
    // and ids such as DV.PB.V contain some.
    expect(records).toHaveProperty([`cansanluong_doi/${idphongban}`])
    expect(records).toHaveProperty([`cansanluong_to/${idbophan}`])
    expect(records).toHaveProperty([`cansanluong_lo/${idvc_danhmuc_lo}`])
    // Ids beginning with VN_ have no worker document. A weighing without idnhanvien is not
    // excused: it becomes an empty id and fails.
    if (!idnhanvien.startsWith('VN_')) expect(records).toHaveProperty([`cansanluong_workers/${idnhanvien}`])
  }
  // Six teams with four lots each, few enough that no outline is thinned out.
  expect(JSON.parse((records['app_settings/gardenGeoJson'] as GardenMapDocument).data).features.length).toBe(24)
})

test('the shipped map shows the lots of the sample company in any year', () => {
  const shipped = readFileSync('web/public/geojson/dorvan_lots.geojson', 'utf8')
  // The later year shows that the map does not hang on the day. Comparing first and expecting true
  // keeps a failure from printing two whole maps.
  expect(JSON.stringify(makeGardens(wholeCompany, '2028-06-01').map) === shipped).toBe(true)
})
