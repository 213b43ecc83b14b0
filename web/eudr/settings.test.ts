import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { EudrSettings } from './settings'

afterEach(() => vi.unstubAllGlobals())

test('nobody else has changed a setting that was only never stored', async () => {
  const told: string[] = []
  vi.stubGlobal('showToast', (text: string) => told.push(text))
  const backend = await withBackend({ 'app_settings/eudrSettings': { ddsStampOnExport: false } })
  const settings = await EudrSettings.load()
  expect(await EudrSettings.save({ ...settings, cutoffYear: '2021' })).toBe(true)
  expect(backend.documents.get('app_settings/eudrSettings')).toMatchObject({ cutoffYear: 2021 })
  await new Promise((done) => setTimeout(done, 400)) // such a message gathers for a moment
  expect(told.filter((text) => text.includes('người khác'))).toEqual([])
})
