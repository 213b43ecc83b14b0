// New document codes.
import { today } from './dates'

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789'

/** A document id that no other device draws: made before the first save, so that sending twice stores once. */
export function newCode(prefix = ''): string {
  const bytes = crypto.getRandomValues(new Uint8Array(20))
  return prefix + Array.from(bytes, (byte) => LETTERS[byte % LETTERS.length]).join('')
}

const CAPITALS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ'

/** "KN260214X7Q2", for people: prefix, day, four letters or digits by chance. */
export function datedCode(prefix = '') {
  const chance = Array.from(crypto.getRandomValues(new Uint32Array(4)), (number) => CAPITALS[number % 36])
  return prefix + today().slice(2).replaceAll('-', '') + chance.join('')
}

/** Ids of records that wait on a device begin so; no stored document's does. */
export const UNSENT_PREFIX = 'local_'
