// New document codes.

const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789'

/** A document id that no other device draws: made before the first save, so that sending twice stores once. */
export function newCode(prefix = ''): string {
  const bytes = crypto.getRandomValues(new Uint8Array(20))
  return prefix + Array.from(bytes, (byte) => LETTERS[byte % LETTERS.length]).join('')
}
