/*
 * Two drives of eight fixes each go through takeFix to the listener of learning.ts and are shared;
 * with the second, the first road is sent again and must not make another document.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { page } from '#danduong/page'
import { takeFix } from '#danduong/position/position'
import { SHARED_ROUTES } from '#records/shared-routes'
import { learnedSegments, setLearning } from './learning'

test('a learned road is shared once, also when the page is left before it hears that the road has arrived', async () => {
  document.body.innerHTML = '<div id="toast"></div>'
  const { documents } = await withBackend({}, { as: { uid: 'lan', role: 'user' } })
  onTestFinished(() => {
    localStorage.clear()
    Object.assign(page, { currentUser: null, currentPosition: undefined })
  })
  page.currentUser = { id: 'lan', name: 'Lan' }
  const drive = async (lat: number) => {
    setLearning(true)
    // Steps of 0.0005 degrees are some 55 m here, so seven of them make about 380 m: enough for
    // the 200 m and five points that a segment needs.
    for (let i = 0; i < 8; i++)
      takeFix({
        coords: {
          longitude: 106.78 + i / 2000,
          latitude: lat,
          accuracy: 5,
          heading: null,
          speed: 8,
        } as GeolocationCoordinates,
        timestamp: Date.now(),
      })
    setLearning(false)
    await vi.waitFor(() => expect(learnedSegments().every(({ cloudSynced }) => cloudSynced)).toBe(true))
  }
  await drive(11.21)
  // Only the mark of the arrival is taken back, savedAt stays: the next batch holds both roads.
  const unheard = learnedSegments().map((one) => ({ ...one, cloudSynced: false }))
  localStorage.setItem('autoLearnRoutes', JSON.stringify(unheard))
  await drive(11.25)
  expect(documents.list(SHARED_ROUTES)).toHaveLength(2)
})
