import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { dayRecords, page } from '#nhienlieu/page'
import { addHook } from '#utils/db'
import { detail, veTheoKhoang } from './load'

test('of two periods the newest is shown, whichever answers first; after a failure the old days are not taken for its own', async () => {
  await withBackend(
    Object.fromEntries(['2026-03-01', '2026-03-02'].map((date) => [`nhienLieuNgay/${date}`, { date, tongLit: 5 }])),
  )
  const show = (day: string) => {
    page.khoang = { tu: day, den: day }
    return veTheoKhoang()
  }
  let answer = () => {}
  const held = new Promise<void>((done) => (answer = done))
  const stop = addHook({
    around: (_, next) => (page.khoang.tu === '2026-03-01' ? held.then(next) : next()),
  })
  const first = show('2026-03-01')
  await show('2026-03-02')
  answer()
  await first
  stop()
  expect(dayRecords()?.map(({ date }) => date)).toEqual(['2026-03-02'])

  vi.spyOn(console, 'warn').mockReturnValue()
  const broken = addHook({ around: () => Promise.reject(new Error('mất mạng')) })
  await show('2026-03-01')
  broken()
  expect([dayRecords(), page.chiTiet?.tu, detail.failed]).toEqual([null, '2026-03-02', true])
})
