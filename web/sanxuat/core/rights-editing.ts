// How ticks change the rights of a person at the factories, and what of them is stored.
import { type FactoryRights, type Flag, FLAGS, type Flags } from '#records/factory-rights'
import { tabFallback } from './rights'

export type RightsScope = 'tabs' | 'stages'

/** Who may change something sees it too; who sees nothing changes nothing. */
export function ticked(rights: FactoryRights, scope: RightsScope, key: string, flag: Flag, on: boolean): FactoryRights {
  const flags: Flags = { v: 0, c: 0, e: 0, d: 0, ...rights[scope]?.[key], [flag]: on ? 1 : 0 }
  if (on) flags.v = 1
  else if (flag === 'v') flags.c = flags.e = flags.d = 0
  return { ...rights, role: 'custom', [scope]: { ...rights[scope], [key]: flags } }
}

export function withFactory(rights: FactoryRights, code: string, on: boolean): FactoryRights {
  const others = (rights.factories ?? []).filter((one) => one !== code)
  if (!on) return { ...rights, factories: others }
  return { ...rights, factories: rights.factories?.includes(code) ? rights.factories : [...others, code] }
}

const isEmpty = (flags: Partial<Flags> | undefined) => !flags || !FLAGS.some((flag) => flags[flag])

/** Without entries that give nothing. On a tab that follows another one an empty entry is a refusal, and stays. */
export function pruned({ tabs = {}, stages = {}, ...rights }: FactoryRights): FactoryRights {
  const keep = (entries: [string, Partial<Flags>][], stays: (key: string) => boolean) =>
    Object.fromEntries(entries.filter(([key, flags]) => flags && (stays(key) || !isEmpty(flags))))
  return {
    ...rights,
    tabs: keep(Object.entries(tabs), (key) => key in tabFallback),
    stages: keep(Object.entries(stages), () => false),
  }
}
