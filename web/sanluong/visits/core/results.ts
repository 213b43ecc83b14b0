// What a check in the field concludes.
export interface VisitResult {
  n: string
  c: string
  i: string
  /** Class of the status sign. */
  look: string
}

export const VISIT_RESULTS: Record<string, VisitResult> = {
  dat: { n: 'Đạt', c: '#15803d', i: '✅', look: 'k-st ok' },
  nhacnho: { n: 'Nhắc nhở', c: '#b45309', i: '⚠️', look: 'k-st warn' },
  viham: { n: 'Vi phạm', c: '#dc2626', i: '⛔', look: 'k-st bad' },
}
export const isVisitResult = (key: string | undefined): key is string => !!key && Object.hasOwn(VISIT_RESULTS, key)
/** A key that nobody knows counts as "dat". */
export const resultOf = (key: string | undefined) => VISIT_RESULTS[isVisitResult(key) ? key : 'dat']!
