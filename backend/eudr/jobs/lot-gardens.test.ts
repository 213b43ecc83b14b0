/*
 * Seeds a backend with tanks, lots and a container, and reads what the lots declare once their
 * tanks have changed. The first test alters the tanks through the backend itself, the second
 * commits a lot and its tank together as a signed-in packer. Both wait for settled() before they
 * read, because the lots are told in gathered runs and not within the write.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, doc, writeBatch } from '#utils/db'

test('a lot declares the gardens of the trucks that its tanks hold by now, until it leaves', async () => {
  // Four lots share these fields and differ in blendingRefs alone, so any difference at the end
  // comes from their tanks or from having left.
  const lot = {
    code: '1',
    totalBales: 9,
    productionDate: '2026-12-02',
    coc: 'PEFC',
    declaredSource: { plotCodes: ['A'] },
  }
  const fill = (date: string, plotCodes: string[]) => ({ date, plotCodes })
  const { documents, settled } = await withBackend({
    'eudrBlending/tank': { plotCodes: ['A'], coc: 'PEFC' },
    'eudrBlending/bin': { materialType: 'coagulum', fills: [fill('2026-12-01', ['A'])], coc: 'PEFC' },
    'eudrBlending/exchanged': { plotCodes: ['A'], coc: 'PEFC', allocations: [{ deliveryId: 't', plotCodes: ['A'] }] },
    'harvestData/bought': { source: 'WEX_PURCHASE', muNuoc: 9 },
    'eudrFinishedLots/bought': { ...lot, blendingRefs: ['exchanged'] },
    'eudrFinishedLots/here': { ...lot, blendingRefs: ['tank'] },
    'eudrFinishedLots/left': { ...lot, blendingRefs: ['tank'] },
    'eudrFinishedLots/scrap': { ...lot, blendingRefs: ['bin'] },
    'eudrContainers/c': {
      containerCode: 'C',
      lotIds: ['left'],
      lotEntries: [{ lotId: 'left', bales: 9 }],
      status: 'shipped',
    },
  })
  // The tank turns wholly from A to B, and its claim from PEFC to CS.
  documents.update('eudrBlending/tank', { plotCodes: ['B'], coc: 'CS' })
  documents.update('eudrBlending/exchanged', { plotCodes: [], coc: null, allocations: [{ deliveryId: 'bought' }] })
  documents.update('eudrBlending/bin', { fills: [fill('2026-12-01', ['A', 'B']), fill('2026-12-03', ['C'])] })
  await settled()
  const says = (id: string) => {
    const { coc, declaredSource } = documents.get<{ coc: string; declaredSource: object }>(`eudrFinishedLots/${id}`)!
    return [coc, declaredSource]
  }
  // Its one tank now holds a WEX_PURCHASE truck and nothing else, so the list is emptied although
  // A had been declared.
  expect(says('bought')).toEqual([null, { plotCodes: [] }])
  // A stays because the lot had declared it already, and B joins it. A PEFC lot cannot stand on a
  // CS tank, so its claim drops too.
  expect(says('here')).toEqual(['CS', { plotCodes: ['A', 'B'] }])
  // This lot has the same tank as the one above, but it lies in a shipped container and keeps what
  // it said.
  expect(says('left')).toEqual(['PEFC', { plotCodes: ['A'] }])
  // Made on 2026-12-02, it takes the fill of the 1st with A and B. C came on the 3rd, after it.
  expect(says('scrap')).toEqual(['PEFC', { plotCodes: ['A', 'B'] }])
})

test('a lot takes over no garden that a page makes up for its tank in the same commit', async () => {
  const day = '2026-12-01'
  const permissions = ['blending:create', 'lots:create']
  const { documents, settled } = await withBackend(
    {
      'roleDefinitions/eudr_packer': { appId: 'eudr', roleId: 'packer', permissions },
      'cansanluong_doi/VA': { idphongban: 'VA', ten_doi: 'Veloa' },
      'harvestData/truck': { importDate: day, soXe: '1-10A', donVi: 'Veloa', muNuoc: 4000 },
      'cansanluong_deliveries/d': { ngay: day, vehicleNo: '10A', idphongban: 'VA', idbophan: 'T1' },
      'cansanluong_weighings/1': { ngay: day, idphongban: 'VA', idbophan: 'T1', idvc_phancao: 'VA12014_05' },
    },
    { as: { uid: 'an', role: 'user', department: 'kt', appRolesCache: { eudr: { roles: ['packer'] } } } },
  )
  // No weighing knows VA99999. The page claims it in the tank, in the truck's part and in the lot.
  const made = { factory: 'A1', plotCodes: ['VA99999'], createdBy: 'an@test.example' }
  const truck = { deliveryId: 'truck', doi: 'Veloa', ngay: day, allocatedKg: 900, plotCodes: ['VA99999'] }
  const lot = { code: '7', batchNM: '7', productionDate: day, totalBales: 9, blendingRefs: ['t'] }
  // The lot stands first in the batch, yet it has to end with the gardens that the tank has after
  // its correction.
  await writeBatch(db)
    .set(doc(db, 'eudrFinishedLots/l'), { ...made, ...lot, declaredSource: { plotCodes: ['VA99999'] } })
    .set(doc(db, 'eudrBlending/t'), { ...made, date: day, totalWeight: 900, allocations: [truck] })
    .commit()
  await settled()
  const gardens = ['eudrBlending/t', 'eudrFinishedLots/l'].map((path) => documents.get(path)!.plotCodes)
  // VA12014 comes from the weighing's VA12014_05, without the part after the underscore.
  expect(gardens).toEqual([['VA12014'], ['VA12014']])
})
