import { expect, test } from 'vitest'
import type { Lot } from '#records/lots'
import type { Plot } from '#records/plots'
import { settings } from '#utils/settings'
import { lotsFromMap, syncOrphans, syncWrites } from './lot-sync'

const geometry = { type: 'Polygon' as const, coordinates: [] }
const plot = (code: string, more: Partial<Plot> = {}) =>
  ({
    id: code,
    code,
    loCode: '',
    name: code,
    team: '',
    to: '',
    idphongban: 'V',
    idbophan: '',
    area: 5,
    year: 2020,
    geometry,
    ...more,
  }) as Plot
const lot = (id: string, code: string, more: Partial<Lot> = {}) => ({ id, idvc_danhmuc_lo: code, ...more })
const stamp = { updatedAt: 'now', updatedBy: 'me' }

/** What the writes leave of a catalog. */
function after(stored: ReturnType<typeof lot>[], plots: Plot[]) {
  const entries = lotsFromMap(stored, plots)
  const left = new Map(stored.map(({ id, ...data }) => [id, data as object]))
  for (const { id, data, whole, remove } of syncWrites(entries, syncOrphans(stored, entries), stored, stamp)) {
    if (data) left.set(id, whole ? data : { ...left.get(id), ...data })
    else left.delete(id)
    if (remove) left.delete(remove)
  }
  return Object.fromEntries(left) as Record<string, Lot>
}

test('standard codes: a lot keeps what the map does not know, and none loses its record to another', () => {
  const stored = [
    lot('VA-1', 'VA-1', { idphongban: 'S', idbophan: 'S.1', chung_chi: 'CS', ghiChu: 'ven suối', createdAt: 'then' }),
    lot('VA3', 'VA2', { ghiChu: 'of 2' }), // its document has the id that lot 3 gets
    lot('old', 'VA3', { ghiChu: 'of 3' }),
    lot('VA4', 'VA4'),
  ]
  const catalog = after(stored, [
    plot('VA-1', { certificate: 'PEFC', area: 12.111 }),
    plot('VA-1', { area: 12.111, giong: 'GT 1' }),
    plot('VA-2'),
    plot('VA-3', { area: 0, year: null }),
    plot('VA-9'),
  ])
  expect(Object.keys(catalog).sort()).toEqual(['VA1', 'VA2', 'VA3', 'VA9'])
  expect(catalog.VA1).toMatchObject({
    idvc_danhmuc_lo: 'VA1',
    idphongban: 'S',
    idbophan: 'S.1',
    chung_chi: 'CS',
    ghiChu: 'ven suối',
    createdAt: 'then',
    dienTich: 12.11,
    giong: 'GT 1',
  })
  expect([catalog.VA2!.ghiChu, catalog.VA3!.ghiChu]).toEqual(['of 2', 'of 3'])
  expect(catalog.VA3).toMatchObject({ dienTich: null, namTrong: null })
  expect(catalog.VA9).toMatchObject({ chung_chi: 'PEFC', idbophan: '', createdAt: 'now' })
})

test('a lot that the map still has under its former code is no new one, and not deleted with its record', () => {
  const renamed = lot('VA7', 'VA7', { maCu: ['VA6'], ghiChu: 'ven suối' })
  expect(after([renamed], [plot('VA-6')])).toMatchObject({ VA6: { ghiChu: 'ven suối', maCu: ['VA7'] } })
  const both = after([renamed], [plot('VA-6'), plot('VA-7')])
  expect([both.VA6!.ghiChu, both.VA7!.ghiChu]).toEqual([undefined, 'ven suối'])
})

test('new lots have the certificate that the company states, or none', () => {
  const { gardenCertificate } = settings
  const certificateFor = (stated: string) => {
    settings.gardenCertificate = stated
    return (syncWrites(lotsFromMap([], [plot('VA-1')]), [], [], stamp)[0]!.data as Lot).chung_chi
  }
  const found = ['', 'CS'].map(certificateFor)
  settings.gardenCertificate = gardenCertificate
  expect(found).toEqual([undefined, 'CS'])
})
