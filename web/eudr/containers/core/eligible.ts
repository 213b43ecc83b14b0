// May a lot go under the deforestation regulation? All its garden plots must be located and compliant.
import type { Container } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import type { Order } from '#records/orders'
import type { Plot } from '#records/plots'

export interface LotCompliance {
  ok: boolean
  total: number
  resolved: number
  compliant: number
  missing: number
  /** Of its tanks, those that name no garden: the plots above are only a part. */
  blank: number
}

export const codesOf = ({ declaredSource, plotCodes }: Pick<FinishedLot, 'declaredSource' | 'plotCodes'>) =>
  declaredSource?.plotCodes ?? plotCodes ?? []

/** `locate`: the plot of a code, where somebody knows where it lies. */
export function judgeLot(
  lot: Parameters<typeof codesOf>[0] & Pick<FinishedLot, 'tracing'>,
  locate: (code: string) => Pick<Plot, 'status'> | null | undefined,
): LotCompliance {
  const codes = codesOf(lot)
  const total = codes.length
  let [resolved, compliant] = [0, 0]
  for (const code of codes) {
    const plot = locate(code)
    if (plot) resolved++
    if (plot?.status === 'compliant') compliant++
  }
  const blank = lot.tracing?.outside ?? 0
  return {
    ok: !!total && resolved === total && compliant === resolved && !blank,
    total,
    resolved,
    compliant,
    missing: total - resolved,
    blank,
  }
}

/** What the containers of a contract say of it; of those that nobody has judged nothing bad is said. */
export function contractCompliance(
  packed: readonly (Pick<Container, 'compliance'> | undefined)[],
): Order['compliance'] {
  const badCount = packed.reduce(
    (sum, one) => sum + (one?.compliance?.ok === false ? one.compliance.badCount || 1 : 0),
    0,
  )
  return packed.length ? { ok: !badCount, badCount } : { ok: false, empty: true, badCount: 0 }
}
