/*
 * Checks that `saveVersion` writes only on top of the version its caller has loaded, against a
 * backend made for the test. An earlier save of the same page whose answer got lost is the
 * exception: the next one goes on top of it.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, doc, getDoc } from '#utils/db'
import { changed } from '#utils/news'
import { NewerVersion, saveVersion } from './versioned-save'

test('who saves second is refused and told who was first', async () => {
  // Without `_ver` the record counts as version 0.
  await withBackend({ 'categoryTeams/a': { ten: 'cũ', sua_boi: 'x' } })
  const ref = doc(db, 'categoryTeams/a')
  expect(await saveVersion(ref, { id: 'a', ten: 'mới', sua_boi: 'an' }, 0)).toBe(1)
  const second = saveVersion(ref, { ten: 'khác', sua_boi: 'ba' }, 0)
  await expect(second).rejects.toThrow(NewerVersion)
  await expect(second).rejects.toMatchObject({ stored: { sua_boi: 'an' } })
  expect((await getDoc(ref)).data()).toEqual({ ten: 'mới', sua_boi: 'an', _ver: 1 })
})

test('what is typed after a save whose answer got lost goes on top of it, and not over what a colleague has saved since', async () => {
  const { documents } = await withBackend({ 'appConfig/a': { text: 'one', _ver: 1 } })
  const { fetch } = globalThis
  let cut: ((reason: Error) => void) | undefined
  const place = doc(db, 'appConfig/a')
  // The first round stores 2 unseen and then 3, so the second starts from 3; there the lost save
  // makes 4 and the colleague 5.
  for (const [version, colleague] of [
    [1, false],
    [3, true],
  ] as const) {
    cut = undefined
    // The commit does reach the backend, and only its answer is held back. Once `cut` is set,
    // later requests pass through.
    vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
      const response = await fetch(...args)
      if (cut || !String(args[0]).includes(':commit')) return response
      return new Promise((_, fail) => (cut = fail))
    })
    const lost = saveVersion(place, { text: 'two' }, version)
    await vi.waitFor(() => expect(cut).toBeTruthy())
    changed('network', { there: false })
    await expect(lost).rejects.toMatchObject({ code: 'unavailable' })
    cut!(new TypeError('Failed to fetch'))
    if (colleague) documents.update('appConfig/a', { text: 'theirs', _ver: 5 })
    const next = saveVersion(place, { text: 'three' }, version)
    if (colleague) await expect(next).rejects.toThrow(NewerVersion)
    else expect(await next).toBe(3)
    expect(documents.get('appConfig/a')).toMatchObject({ text: colleague ? 'theirs' : 'three' })
  }
})
