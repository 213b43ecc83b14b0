/*
 * Runs the making of attendance months against a backend filled with a few records whose dates lie
 * around one December. The clock is set before the backend starts, because which days count as
 * leave depends on today. The first two tests call the function and then read the stored months,
 * the second also by way of the nightly job; the last one checks the refusal. They share one set
 * of records and change it in the backend alone.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { ATTENDANCE_MONTHS } from '#records/attendance-months'
import { TAPPING_PLANS } from '#records/tapping-plans'
import { WEIGHINGS } from '#records/weighings'
import { postFunction } from '#utils/server/functions'

// Without this a date set by one test would still hold in the next.
afterEach(() => void vi.useRealTimers())

const person = (ngay: string, more = {}) => ({ ngay, idnhanvien: 'CN1', idphongban: 'V', idbophan: 'V1', ...more })
/**
 * Day 1 has a plan and a weighing, so it becomes X. Day 2 has a plan whose weighing is deleted, so
 * it becomes N. The plans say group V1, but the panel says V2 from the 2nd, and V2 is what the
 * month shows. CN2 is not in the register and gets his name from the weighing.
 */
const records = {
  'cansanluong_workers/CN1': { idnhanvien: 'CN1', ten_nhanvien: 'An' },
  'cansanluong_phancao/p': { idvc_phancao: 'P1', idphongban: 'V', idbophan: 'V2', ngay_hieuluc: '2026-12-02' },
  [`${TAPPING_PLANS}/1`]: person('2026-12-01', { idvc_phancao: 'P1' }),
  [`${TAPPING_PLANS}/2`]: person('2026-12-02', { idvc_phancao: 'P1' }),
  [`${TAPPING_PLANS}/3`]: person('2026-12-10', { idvc_phancao: 'P1' }),
  [`${WEIGHINGS}/1`]: person('2026-12-01', { idvc_phancao: 'P1', nuoc: 5 }),
  [`${WEIGHINGS}/2`]: person('2026-12-02', { idvc_phancao: 'P1', nuoc: 5, deleted: true }),
  [`${WEIGHINGS}/3`]: person('2026-11-30', { idnhanvien: 'CN2', ten_nvns: 'Bình', nuoc: 5 }),
  [`${ATTENDANCE_MONTHS}/old`]: { thang: '2026-12', nam: 2026, idnhanvien: 'CN9' },
}

test('a month is made anew: who has not weighed yet today is not on leave, and rows of before are gone', async () => {
  vi.setSystemTime('2026-12-09T22:50:00Z') // 05:50 of the 10th
  const { documents } = await withBackend(records)
  expect(await postFunction('recomputeChamCongNow', { thang: '2026-12' })).toEqual({ success: true, workers: 1 })
  const months = () => documents.list(ATTENDANCE_MONTHS).map(({ data }) => data)
  const december = { thang: '2026-12', nam: 2026, ten: 'An', doiId: 'V', toId: 'V2', cong: 1, nghi: 1, dim: 31 }
  expect(months()).toMatchObject([{ ...december, cells: { 1: 'X', 2: 'N' } }])
  // The 10th is planned but is still today, so it has no mark at all, not even N.
  expect(months()[0]!.cells).not.toHaveProperty('10')

  // The total counts rows by month: one for November and one for December.
  expect(await postFunction('recomputeChamCongNow', { year: '2026' })).toEqual({ success: true, total: 2 })
  expect(months().map(({ thang, ten, cong }) => [thang, ten, cong])).toEqual([
    ['2026-11', 'Bình', 1],
    ['2026-12', 'An', 1],
  ])
  // 2026-13-01 is no day, and without a year the request has nothing else to go by.
  await expect(postFunction('recomputeChamCongNow', { thang: '2026-13' })).rejects.toThrow('không hợp lệ')
})

test('a month that was made follows at night what stations correct in the first days of the next one', async () => {
  vi.setSystemTime('2027-01-02T03:00:00Z')
  const { documents, runJob } = await withBackend(records)
  await postFunction('recomputeChamCongNow', { thang: '2026-12' })
  documents.update(`${WEIGHINGS}/2`, { deleted: false })
  // In UTC+7 this is 02:25 on 4 January, and the job still makes December anew. Day 10 is long
  // past by now, hence its N.
  vi.setSystemTime('2027-01-03T19:25:00Z')
  await runJob('attendance months')
  const months = documents.list(ATTENDANCE_MONTHS).map(({ data }) => data)
  expect(months).toMatchObject([{ thang: '2026-12', cells: { 1: 'X', 2: 'X', 10: 'N' }, cong: 2 }])
})

test('only who administers the garden page starts it', async () => {
  await withBackend(records, { as: { uid: 'head', role: 'user' } })
  await expect(postFunction('recomputeChamCongNow', { thang: '2026-12' })).rejects.toThrow('Chỉ admin')
})
