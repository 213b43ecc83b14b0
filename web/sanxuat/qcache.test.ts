/*
 * Checks the cache with counted, failing and held-back reads: sharing of one read, falling back to
 * an older value, and dropping. The cache is one object for the whole module, so it is emptied
 * after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { QCache } from './qcache'

afterEach(() => QCache.drop())

test('one read serves everybody who asks meanwhile, and later ones within the lifetime', async () => {
  const read = vi.fn(() => Promise.resolve({ size: 3 }))
  // The second call has lifetime 0 and still joins the read under way.
  const [a, b] = await Promise.all([QCache.get('sx:types', 1000, read), QCache.get('sx:types', 0, read)])
  expect(a).toBe(b)
  expect(await QCache.get('sx:types', 1000, read)).toBe(a)
  expect(QCache.peek('sx:types', 1000)).toBe(a)
  expect(read).toHaveBeenCalledTimes(1)
  await QCache.get('sx:types', 0, read)
  expect(read).toHaveBeenCalledTimes(2)
  QCache.drop('sx:', true)
  expect(QCache.peek('sx:types', 1000)).toBeUndefined()
})

test('a failed read falls back to the older value, or fails for everybody', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const fail = () => Promise.reject(new Error('mất mạng'))
  await expect(Promise.all([QCache.get('a', 0, fail), QCache.get('a', 0, fail)])).rejects.toThrow('mất mạng')
  await QCache.get('a', 0, () => 7)
  expect(await QCache.get('a', 0, fail)).toBe(7)
  expect(warn).toHaveBeenCalledWith('[QCache] a lỗi, dùng bản cũ:', 'mất mạng')
})

test('what was read before a save is not kept after it', async () => {
  let answer: (value: string) => void
  const early = QCache.get('warehouses', 1000, () => new Promise<string>((resolve) => (answer = resolve)))
  // A read starts one microtask after get(), so this lets the early one begin before the drop.
  await Promise.resolve()
  QCache.drop('warehouses')
  expect(await QCache.get('warehouses', 1000, () => 'new')).toBe('new')
  answer!('old')
  expect(await early).toBe('old')
  // The early read still answers its own caller, but 'old' must not replace 'new'.
  expect(QCache.peek('warehouses', 1000)).toBe('new')
})
