// Who was given work in traceability: pages and the server ask the same.
import type { Personnel } from '#records/personnel'
import type { May } from '#utils/account/rights'

/** All that somebody may be given here, beside looking. */
export const EUDR_WORK = ['blending', 'lots', 'containers', 'orders', 'delivery', 'dds'].flatMap((area) =>
  ['create', 'edit', 'delete', 'approve'].map((action) => `${area}:${action}`),
)
export const isEntrusted = (may: May) => EUDR_WORK.some((one) => may(`eudr.${one}`))

/** The factories to which somebody's roles are limited; undefined for no limit. */
export function factoryLimit(person: Pick<Personnel, 'appRolesCache'> | null | undefined): string[] | undefined {
  const { factories = [] } = person?.appRolesCache?.eudr?.scopes ?? {}
  return factories.length && !factories.includes('*') ? factories : undefined
}
