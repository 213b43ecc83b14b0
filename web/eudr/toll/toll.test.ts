/*
 * Exercises EudrToll on a test backend, signed in as a partner's account, to pin down which stored
 * documents that account can change. The steps build on one another: each later check relies on
 * the plots file left by the upload before it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { EudrToll } from './toll'

afterEach(() => vi.unstubAllGlobals())

const feature = (properties: object | null = null) => ({ type: 'Feature', properties, geometry: null }) as never

test("a partner's account keeps its own plots, and nothing of its record", async () => {
  // saveGeojson only warns when its write of plotCount is refused.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const backend = await withBackend(
    {
      'eudrTollPartners/q1': { name: 'Một', plotCount: 7, plotPrefix: 'mot' },
      'eudrTollPartners/q2': { name: 'Hai' },
      'app_settings/eudrTollGeo_q1': { features: [{ type: 'Feature', properties: { MALO: 'cũ' }, geometry: null }] },
    },
    { as: { uid: 'partner', claims: { userType: 'partner', partnerId: 'q1' } } },
  )
  await backend.runJob('plots of partners') // uploaded before anybody counted
  expect(backend.documents.get('eudrTollPartners/q1')).toMatchObject({ plotCount: 1 })
  // With these set, load reads q1 by its id instead of listing all partners.
  Object.assign(globalThis, { eudrIsPartner: true, eudrPartnerId: 'q1' })
  try {
    expect(await EudrToll.load()).toMatchObject([{ id: 'q1', name: 'Một' }])
    expect(await EudrToll.getPlots('q1')).toMatchObject([{ code: 'cũ' }])
    await EudrToll.saveGeojson('q1', [feature(), feature({ TENLO: 'Bờ suối' })])
    // The unnamed plot gets its code from plotPrefix 'mot'; the other keeps its TENLO.
    expect(await EudrToll.getPlots('q1')).toMatchObject([{ code: 'MOT-001' }, { code: 'Bờ suối' }])
    expect(backend.documents.get('eudrTollPartners/q1')).toMatchObject({ plotCount: 2 })
    await expect(EudrToll.savePartner({ name: 'Khác' }, 'q1')).rejects.toThrow()
    // The property alone has 1,000,000 characters, so the JSON around it passes the limit.
    const large = feature({ MALO: 'x'.repeat(1_000_000) })
    await expect(EudrToll.saveGeojson('q1', [large])).rejects.toThrow('GeoJSON quá lớn (>1MB)')
    // A table that was opened before that upload must not bring the old file back.
    await expect(EudrToll.saveGeojson('q1', [feature()], [feature({ MALO: 'cũ' })])).rejects.toThrow('máy khác')
    // Either refused upload held one plot and would have stored 1.
    expect(backend.documents.get('app_settings/eudrTollGeo_q1')).toMatchObject({ count: 2 })
  } finally {
    // unstubAllGlobals does not undo Object.assign.
    Object.assign(globalThis, { eudrIsPartner: undefined, eudrPartnerId: undefined })
  }
})
