// How ticks change the rights of a person at the factories, and what of them is stored.
import { type FactoryRights, type RightFlag, RIGHT_FLAGS, type RightFlags } from '#records/factory-rights'
import { tabFallback } from './rights'

export type RightsScope = 'tabs' | 'stages'

/** Who may change something sees it too; who sees nothing changes nothing. */
export function withTick(
  rights: FactoryRights,
  scope: RightsScope,
  key: string,
  flag: RightFlag,
  on: boolean,
): FactoryRights {
  const flags: RightFlags = { v: 0, c: 0, e: 0, d: 0, ...rights[scope]?.[key], [flag]: on ? 1 : 0 }
  if (on) flags.v = 1
  else if (flag === 'v') flags.c = flags.e = flags.d = 0
  return { ...rights, role: 'custom', [scope]: { ...rights[scope], [key]: flags } }
}

export function withFactory(rights: FactoryRights, code: string, on: boolean): FactoryRights {
  const others = (rights.factories ?? []).filter((one) => one !== code)
  if (!on) return { ...rights, factories: others }
  return { ...rights, factories: rights.factories?.includes(code) ? rights.factories : [...others, code] }
}

const isEmpty = (flags: Partial<RightFlags> | undefined) => !flags || !RIGHT_FLAGS.some((flag) => flags[flag])

/** Without entries that give nothing. On a tab that follows another one an empty entry is a refusal, and stays. */
export function withoutEmptyRights({ tabs = {}, stages = {}, ...rights }: FactoryRights): FactoryRights {
  const keep = (entries: [string, Partial<RightFlags>][], stays: (key: string) => boolean) =>
    Object.fromEntries(entries.filter(([key, flags]) => flags && (stays(key) || !isEmpty(flags))))
  return {
    ...rights,
    tabs: keep(Object.entries(tabs), (key) => key in tabFallback),
    stages: keep(Object.entries(stages), () => false),
  }
}
