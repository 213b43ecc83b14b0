/*
 * Runs the reading and writing of settings documents against a test backend, through unread,
 * changed, unreachable and refused documents.
 */
import { expect, test, vi } from 'vitest'
import { cutNetwork, networkReturns, withBackend } from '#backend/testing'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { db, disableNetwork, doc, onSnapshot } from '#utils/db'
import { onChanged } from '#utils/news'
import { areSettingsMissed, readSettings, writeSettings } from './setting'

test('settings that the page has not read are not replaced by the usual values', async () => {
  const path = `${LAB_SETTINGS}/limits`
  const { documents } = await withBackend({ [path]: { own: 1 } })
  // The document exists but is not in `known`, so the write throws before its transaction starts.
  await expect(writeSettings(path, { own: 0 }, '')).rejects.toThrow('Chưa đọc được cài đặt đang dùng')
  await readSettings(path, () => {})
  await writeSettings(path, { own: 2 }, 'Đã lưu')
  expect(documents.get(path)).toMatchObject({ own: 2 })
  documents.update(path, { other: 5 }) // a colleague's, which this page has not seen
  // The page last knew `own: 2`; its 3 wins there, while `other: 5`, found only in the stored
  // document, survives the merge.
  expect(await writeSettings(path, { own: 3 }, 'Đã lưu')).toEqual({ own: 3, other: 5 })
})

test('limits that a slow network did not bring are read when it returns, and lots judged anew; until then they count as missed', async () => {
  const { documents } = await withBackend({ [`${LAB_SETTINGS}/slow`]: { priMin: 60 } })
  const take = vi.fn()
  // The SDK still has what it read before they were changed.
  await new Promise((done) => onSnapshot(doc(db, LAB_SETTINGS, 'slow'), done))
  cutNetwork()
  await disableNetwork(db)
  documents.update(`${LAB_SETTINGS}/slow`, { priMin: 70 })
  await readSettings(`${LAB_SETTINGS}/slow`, take)
  // An answer from the SDK's cache would have handed 60 to `take`.
  expect([areSettingsMissed(), take.mock.calls]).toEqual([true, []])
  // Subscribed before the network returns, so the news cannot slip by; it comes after `take` and
  // after the path leaves `missed`.
  const judged = new Promise<void>((done) => onChanged('standards', () => done()))
  await networkReturns()
  await judged
  expect([areSettingsMissed(), take.mock.calls]).toEqual([false, [[{ priMin: 70 }]]])
})

test('what the person may not read is not asked for again, and keeps nobody from publishing', async () => {
  await withBackend()
  // The read fails, but `readLater` answers falsy for a refusal, so the path never enters
  // `missed`.
  await readSettings('nobodys/settings', () => {})
  expect(areSettingsMissed()).toBe(false)
})
