/*
 * Checks what callFunction does when the network dies under a call: it fails with a message
 * instead of waiting, and a later press repeats the same call. The server is replaced by a list of
 * asked addresses, and the test turns the silence on and off itself.
 */
import { expect, test, vi } from 'vitest'

/**
 * Hoisted, as the mocks below are moved above the imports and need it there.
 */
const line = vi.hoisted(() => ({ silent: false, asked: [] as string[] }))
vi.mock('#utils/server/backend', async (actual) => ({
  ...(await actual<object>()),
  whenEmbedded: (run: (at: URL) => void) => run(new URL('http://x')),
}))
vi.mock('#utils/network', async (actual) => ({ ...(await actual<object>()), networkIsSilent: () => line.silent }))
vi.mock('firebase/functions', () => ({
  getFunctions: () => ({}),
  httpsCallable: (_: object, address: string) => () => {
    line.asked.push(address)
    // The first call gets no answer at all; from the second on they succeed.
    return line.asked.length > 1 ? Promise.resolve({ data: 'done' }) : new Promise(() => {})
  },
}))

test('a call on a network that dies fails soon, and the next press means the same call', async () => {
  vi.resetModules() // those of the tests' set-up are real
  const [{ callFunction }, { changed }] = await Promise.all([import('#utils/server/functions'), import('#utils/news')])
  const first = callFunction('allocate', { litres: 12 })
  await vi.waitFor(() => expect(line.asked).toHaveLength(1))
  line.silent = true
  changed('network', { there: false })
  await expect(first).rejects.toThrow('Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.')
  await expect(callFunction('allocate', { litres: 12 })).rejects.toThrow('Máy chủ không trả lời')
  line.silent = false
  expect(await callFunction('allocate', { litres: 12 })).toBe('done')
  // Three calls, but two addresses: the one made during the silence did not get as far as the
  // server, and the last went to the very address of the first.
  expect(line.asked).toEqual([line.asked[0], line.asked[0]])
})
