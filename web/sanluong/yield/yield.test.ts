/*
 * Runs one made-up season through two yield engines, the page's shared one and a fresh one fed
 * straight from the backend's documents, and expects equal results. Both get the same cutoff,
 * period and teams, so a difference would point to how the records are read. The last part deletes
 * a weighing and asks the page's engine again.
 */
import { expect, test } from 'vitest'
import { makeSeason, seasonDocuments } from '#backend/sanluong/seed/season'
import { withBackend } from '#backend/testing'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { createYieldEngine } from './core/yield-engine'
import { SanluongYield } from './yield'

test('a page and the server compute the same yield from the same records', async () => {
  const teams = [{ idphongban: 'J', ten_doi: 'Đội sản xuất Jalvo' }]
  // Panel 7, for example, becomes J2_D7 with idphiencao D, idbophan J.1 and idnhanvien CN1, since
  // 7 % 5 = 2, 7 % 4 = 3, 7 % 2 = 1 and 7 >> 2 = 1.
  const panels = Array.from({ length: 16 }, (_, i) => ({
    idvc_phancao: `J${i % 5}_${'ABCD'[i % 4]}${i}`,
    idphiencao: 'ABCD'[i % 4],
    idphongban: 'J',
    idbophan: `J.${i % 2}`,
    idnhanvien: `CN${i >> 2}`,
  }))
  const gardens = [{ ma: 'TLL', idphongban: 'J', idbophan: 'J.1', lo: ['J9'] }]
  const [from, to] = ['2026-10-01', '2026-10-09']
  const { documents } = await withBackend({
    ...Object.fromEntries(seasonDocuments(makeSeason({ from, to, teams, panels, gardens }))),
    'cansanluong_vuon_ngoai/TLL': gardens[0]!,
    'cansanluong_heso_drc/1': { loai_mu: 'chen', heso_drc: 52 },
    'cansanluong_config/heso_tsc_drc': { value: 0.88 },
  })
  await CatalogCache.forget('cansanluong_heso_drc') // an earlier file's factors
  SanluongYield.forget() // and those that the page's engine remembers, whatever day that file had
  const server = createYieldEngine()
  server.init({
    db: {
      list: async (name, where) => documents.list(name, { where }),
      get: async (path) => documents.get(path) ?? undefined,
    },
    cutoff: '2026-10-03',
  })
  SanluongYield.init({ db, cutoff: '2026-10-03' })
  const [onPage, onServer] = await Promise.all(
    [SanluongYield, server].map((engine) => engine.allocateFor(from, to, {}, teams)),
  )
  expect(onPage).toEqual(onServer)
  // The panel ids start with five prefixes, J0 to J4; the garden brings J9 as the sixth.
  expect(onServer!.lots.length).toBe(6)
  expect(SanluongYield.getHesoTsc()).toBe(0.88)

  const { id } = documents.list('cansanluong_weighings', { where: [['ngay', '==', to]] })[0]!
  documents.delete(`cansanluong_weighings/${id}`)
  // The engine remembers what it has read for these days, so the deleted weighing would otherwise
  // still count.
  SanluongYield.forget(from, to)
  const again = await SanluongYield.allocateFor(from, to, {}, teams)
  expect(again.weighings, 'after a correction').toBe(onPage!.weighings - 1)
})
