// What other pages are told of this year's lots: which still wait for their verdict, what the others got, and why some failed.
import type { SvrSample } from '#records/laboratory-samples'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'

export interface PendingLots {
  /** At most 400. */
  lots: { pkn: string; lot: string; grade: string; prep: string; f: string }[]
  /** All of them. */
  total: number
  /** "A", "B" or "RH" by the laboratory's number. */
  hang: Record<string, string>
  soLoCoHang: number
  /** Of failed lots. */
  lyDo: Record<string, string[]>
}

const MAX_LOTS = 400
const codes = new Set(['A', 'B', 'RH'])

/** The samples are those of one year: by then the number alone names the lot. */
export function pendingLots(
  samples: readonly SvrSample[],
  verdicts: ReadonlyMap<LotKey, string>,
  reasonsOf: (key: LotKey) => string[],
) {
  const waiting: PendingLots['lots'] = []
  const digest: PendingLots = { lots: [], total: 0, hang: {}, soLoCoHang: 0, lyDo: {} }
  for (const sample of samples) {
    const { batchPKN, batchNM = '', materialSuffix = '', grade = '', prepDate = '', factory = '' } = sample
    const pkn = String(batchPKN ?? '')
    const verdict = verdicts.get(lotKey(sample)) ?? ''
    if (!codes.has(verdict)) {
      waiting.push({ pkn, lot: `${batchNM}${materialSuffix}`, grade, prep: prepDate, f: factory })
      continue
    }
    if (!pkn) continue
    digest.hang[pkn] = verdict
    digest.soLoCoHang++
    if (verdict === 'RH') digest.lyDo[pkn] = reasonsOf(lotKey(sample))
  }
  const before = (one: string, other: string) => (one < other ? -1 : Number(one > other))
  waiting.sort((one, other) => before(other.prep, one.prep) || before(one.pkn, other.pkn))
  const signature = [
    waiting.map(({ pkn, grade }) => `${pkn}:${grade}`).join('|'),
    Object.keys(digest.hang)
      .sort()
      .map((pkn) => pkn + digest.hang[pkn])
      .join(','),
    JSON.stringify(digest.lyDo),
  ].join('#')
  return { digest: { ...digest, lots: waiting.slice(0, MAX_LOTS), total: waiting.length }, signature }
}

const SECOND = 1000
export interface LastWrite {
  signature: string
  at: number
}
/** How long the next write waits, in milliseconds; undefined: what is written is still good. */
export function waitForWrite({ signature, at }: LastWrite, next: string, now: number) {
  const since = now - at
  if (next === signature && since < 30 * 60 * SECOND) return undefined
  return Math.max(3 * SECOND, 120 * SECOND - since)
}
