// What a check in the field concludes.
export interface Result {
  n: string
  c: string
  i: string
  /** Class of the status sign. */
  look: string
}

export const RESULTS: Record<string, Result> = {
  dat: { n: 'Đạt', c: '#15803d', i: '✅', look: 'k-st ok' },
  nhacnho: { n: 'Nhắc nhở', c: '#b45309', i: '⚠️', look: 'k-st warn' },
  viham: { n: 'Vi phạm', c: '#dc2626', i: '⛔', look: 'k-st bad' },
}
export const isResult = (key: string | undefined): key is string => !!key && Object.hasOwn(RESULTS, key)
/** A key that nobody knows counts as "dat". */
export const resultOf = (key: string | undefined) => RESULTS[isResult(key) ? key : 'dat']!
