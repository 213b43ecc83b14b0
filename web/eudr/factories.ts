// The factories as the traceability modules ask about them.
import { factories, type FactoryCode, isCentrifuge, productsOf } from '#records/factories'
import { company } from '#records/company'
import { modules, publish } from '#utils/modules'
import { unaccented } from '#utils/text'

const of = (code: unknown) => factories[code as FactoryCode] as (typeof factories)[FactoryCode] | undefined

export interface Routing {
  defaultFactory: string
  /** Group of teams: "VA" those whose latex goes to area A01, "MR" to A02; empty: none of the teams is known. */
  team: string
  material: 'TAP' | 'NUOC'
  allowed: string[]
}

export const EudrFactories = {
  all: () => Object.keys(factories),
  /** "TAP": coagulum, "NUOC": field latex. */
  material: (code: string) => (of(code)?.line === 'coagulum' ? 'TAP' : 'NUOC'),
  /** It makes centrifuged latex: its tanks are feed tanks. */
  isLatexLine: isCentrifuge,
  /** Reception area at the weighbridge; empty: unknown. */
  wexArea: (code: string): string => of(code)?.area ?? '',
  products: (code: string) => productsOf(code),
  shortName: (code: string): string => of(code)?.shortName ?? code,
  /** Where the latex of these teams may go. */
  resolve(names: readonly string[], material?: string): Routing {
    const known = Object.values(company.teams).filter(({ name }) =>
      names.some((one) => unaccented(one).includes(unaccented(name))),
    )
    const team = !known.length ? '' : known.some(({ area }) => area === 'A01') ? 'VA' : 'MR'
    const kind = material === 'TAP' || material === 'coagulum' ? 'TAP' : 'NUOC'
    const allowed = EudrFactories.all().filter(
      (code) =>
        !!team &&
        EudrFactories.material(code) === kind &&
        (kind === 'TAP' || EudrFactories.wexArea(code) === (team === 'VA' ? 'A01' : 'A02')),
    )
    return { defaultFactory: allowed[0] ?? '', team, material: kind, allowed }
  },
}

/** The factory that the page shows; empty: none is chosen. */
export const factoryNow = () => modules.getEudrFactory?.() ?? ''

/** What its containers are: compartments of coagulum, feed tanks of the centrifuge, or blending tanks. */
export const containerKindOf = (factory: string) =>
  EudrFactories.material(factory) === 'TAP' ? 'coagulum' : EudrFactories.isLatexLine(factory) ? 'feed' : 'latex'

const tabs = {
  coagulum: ['🟤 Ngăn lưu trữ', '🏷️ Lô & Bành'],
  feed: ['🛢️ Bồn nạp liệu', '🛢️ Bồn tồn trữ'],
  latex: ['🫙 Hồ phối liệu', '🏷️ Lô & Bành'],
} as const
/** The traceability page's tabs of the containers and of what is made of them. */
export const tabLabels = (factory: string) => tabs[containerKindOf(factory)]

publish({ EudrFactories })
