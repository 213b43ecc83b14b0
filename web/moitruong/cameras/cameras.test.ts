/*
 * Runs the camera functions against a test backend and follows one camera through its states:
 * listed without a picture, with a fresh one after the job has run, and without again once its
 * picture is dated far back. It also fetches a live address and checks that an unknown camera is
 * refused. The second test needs no backend and checks the age limit and playback rates by
 * numbers.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { rateFor } from './live'
import { camerasOf, camImgUrl, isOld, liveOf } from './store'

test('a station’s cameras have a latest picture for two days, and a live one for those who may watch', async () => {
  const backend = await withBackend()
  const tag = 'NT-VELOA'
  expect(await camerasOf(tag)).toEqual([
    { cam: 'ho', name: 'Hồ điều hòa' },
    { cam: 'xa', name: 'Cửa xả' },
  ])
  await backend.runJob('stationCameras')
  const [camera] = await camerasOf(tag)
  expect(isOld(camera!)).toBe(false)
  const picture = await fetch(new URL(await camImgUrl(camera!.path!, `${camera!.date} ${camera!.t}`), backend.url))
  expect([picture.status, picture.headers.get('content-type')]).toEqual([200, 'image/svg+xml'])
  backend.documents.update(`envSnapshots/${tag}_ho`, { date: '2020-01-01' })
  expect((await camerasOf(tag))[0]).toEqual({ cam: 'ho', name: 'Hồ điều hòa' })

  const { mode, url } = await liveOf(tag, 'ho')
  const live = await fetch(url)
  expect([mode, live.status]).toEqual(['mjpeg', 200])
  await live.body!.cancel()
  await expect(liveOf(tag, 'khac')).rejects.toThrow('Camera này chưa cấu hình xem trực tiếp')
  expect(await camerasOf('khac')).toEqual([])
})

test('a picture is old after half an hour; the live one follows its lead', () => {
  // Five past midnight, so the pictures belong to the day before: 23:35:40 is 29 minutes and 20
  // seconds old and still fresh, 23:34 is 31 minutes old.
  const now = new Date('2026-01-01T00:05:00+07:00')
  const old = (t: string) => isOld({ date: '2025-12-31', t }, now)
  expect([old('23:35:40'), old('23:34')]).toEqual([false, true])
  expect([5, 3, 1, 0.5].map(rateFor)).toEqual([null, 1.08, 1, 0.96])
})
