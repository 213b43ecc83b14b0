// The field figure: dry rubber that a weighing is expected to hold, by the factors in force on its day.
import { DEFAULT_TSC_FACTOR, type DrcFactor } from '#records/coefficients'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { readNumber } from '#utils/numbers'

export type KgByKind = Record<Loai, number>
export const zeroKg = (): KgByKind => ({ nuoc: 0, chen: 0, dong: 0, day: 0 })
export const sumKinds = (kg: KgByKind) => kg.nuoc + kg.chen + kg.dong + kg.day

/** Missing and unreadable weights are nothing. */
export const kgOf = (value: unknown) => readNumber(value) ?? 0

/**
 * TSC of the field latex in percent; 0 until it is measured. A slip like 313 for 31,3 is no measurement: it would give one
 * tapper what all others of his point have brought.
 */
export function measuredTsc({ nuoc_tsc }: Pick<Weighing, 'nuoc_tsc'>) {
  const tsc = kgOf(nuoc_tsc)
  return tsc > 0 && tsc < 100 ? tsc : 0
}

export interface FieldRules {
  /** DRC of field latex = its TSC × this. */
  tsc: number
  /** Percent; 0 where no factor is in force. */
  getDrc: (kind: Loai, team: string | undefined, day: string) => number
  fieldQkByLoai: (weighing: Weighing) => KgByKind
}

export function fieldRules(factors: DrcFactor[], tsc = DEFAULT_TSC_FACTOR): FieldRules {
  const active = factors.filter((factor) => factor.active !== false && factor.active !== 0)
  const known = new Map<string, number>()

  function getDrc(kind: Loai, team = '', day: string) {
    const key = `${kind}|${team}|${day}`
    let drc = known.get(key)
    if (drc === undefined) {
      const valid = active.filter(
        ({ loai_mu, ngay_hieuluc, ngay_hethieuluc }) =>
          loai_mu === kind && (ngay_hieuluc || '') <= day && (!ngay_hethieuluc || ngay_hethieuluc >= day),
      )
      const own = team && valid.find(({ idphongban }) => idphongban === team)
      drc = kgOf((own || valid.find(({ idphongban }) => !idphongban))?.heso_drc)
      known.set(key, drc)
    }
    return drc
  }

  function fieldQkByLoai(weighing: Weighing) {
    const dry = zeroKg()
    for (const kind of LOAI) {
      const kg = kgOf(weighing[kind])
      if (!kg) continue
      const drc = kind === 'nuoc' ? measuredTsc(weighing) * tsc : getDrc(kind, weighing.idphongban, weighing.ngay)
      dry[kind] = (kg * drc) / 100
    }
    return dry
  }

  return { tsc, getDrc, fieldQkByLoai }
}
