import { expect, test, vi } from 'vitest'
import { emptyDevice } from '#backend/testing'
import { documentsLost, mayCacheDocuments } from './device-store'

test.each([
  ['full: the person may have made room', true, [true, false]],
  ['damaged', false, [false, false]],
])('loaded again, a page keeps documents on a device that was %s', (_, mayPass, keeps) => {
  emptyDevice()
  vi.stubGlobal('sessionStorage', localStorage)
  vi.spyOn(performance, 'now').mockReturnValue(5000)
  const afterLoading = () => {
    documentsLost(mayPass)
    return mayCacheDocuments()
  }
  expect([afterLoading(), afterLoading()]).toEqual(keeps)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})
