import { expect, test } from 'vitest'
import { textHash } from './text-hash'

test.each([
  ['', '0'],
  ['a', '2p'],
  ['hello', (99162322).toString(36)],
  ['polygenelubricants', (2 ** 31).toString(36)], // the smallest 32-bit value has no positive twin
])('%s → %s', (text, hash) => expect(textHash(text)).toBe(hash))
