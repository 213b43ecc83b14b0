import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_SETTINGS } from '#records/laboratory-plan'
import { readSettings, writeSettings } from './setting'

test('settings that the page has not read are not replaced by the usual values', async () => {
  const path = `${LAB_SETTINGS}/limits`
  const { documents } = await withBackend({ [path]: { own: 1 } })
  await expect(writeSettings(path, { own: 0 }, '')).rejects.toThrow('Chưa đọc được cài đặt đang dùng')
  await readSettings(path, () => {})
  await writeSettings(path, { own: 2 }, 'Đã lưu')
  expect(documents.get(path)).toMatchObject({ own: 2 })
  documents.update(path, { other: 5 }) // a colleague's, which this page has not seen
  expect(await writeSettings(path, { own: 3 }, 'Đã lưu')).toEqual({ own: 3, other: 5 })
})
