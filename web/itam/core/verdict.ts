// What the traces on a computer amount to: cracked, suspect or clean. Lists judge by it; `licences` finds the traces.
import type { DeviceSummary, ItDevice, Signal } from '#records/it-assets'

const KMS_WIN: Signal = {
  c: 'kms_win',
  s: 'high',
  t: 'Windows kích hoạt bằng KMS (Volume/GVLK)',
  vl: true,
}
const KMS_OFFICE: Signal = { c: 'kms_office', s: 'high', t: 'Office kích hoạt bằng KMS (Volume/GVLK)', vl: true }

export type Suspects = Pick<DeviceSummary, 'windowsSuspect' | 'officeSuspect'>

export const kmsSignals = ({ windowsSuspect, officeSuspect }: Suspects) => [
  ...(windowsSuspect ? [KMS_WIN] : []),
  ...(officeSuspect ? [KMS_OFFICE] : []),
]

export type Verdict = 'crack' | 'suspect' | 'clean'

/** `volume`: the company has an agreement that explains activation through a key server. */
export function itamCrackVerdict(all: readonly Signal[], volume: boolean) {
  const signals = all.filter(({ vl }) => !(volume && vl))
  const count = (severity: string) => signals.filter(({ s }) => s === severity).length
  const [high, mid] = [count('high'), count('mid')]
  const verdict: Verdict = high || mid > 1 ? 'crack' : mid ? 'suspect' : 'clean'
  return { signals, high, mid, score: 3 * high + mid, verdict }
}

/** Judged anew each time: a change of the agreement changes every verdict at once. */
export const activationOf = ({ summary = {} }: ItDevice, volume: boolean) =>
  itamCrackVerdict(Array.isArray(summary.crackSignals) ? summary.crackSignals : kmsSignals(summary), volume)
