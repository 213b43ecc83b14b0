// How old a computer is, what its configuration is good for, and whether its Windows is still supported.
import type { DeviceSummary, InventoryGroups, ItDevice } from '#records/it-assets'
import { thisYear } from '#utils/dates'

/** The year in which each generation of Intel Core processors came out. */
const _CPU_GEN_YEAR: Record<number, number> = {
  1: 2010,
  2: 2011,
  3: 2012,
  4: 2013,
  5: 2015,
  6: 2015,
  7: 2017,
  8: 2017,
  9: 2018,
  10: 2019,
  11: 2020,
  12: 2021,
  13: 2022,
  14: 2023,
}

/** i5-1135G7 is of generation 11, i7-4770 of 4, i5-520M of 1. */
function intelCore(cpu: string) {
  // Without a match the fallback array leaves both parts undefined, and the callers go on to other
  // makers.
  const [, family, model] = /i([3579])[ -]?(\d{3,5})/i.exec(cpu) ?? []
  if (!family || !model) return undefined
  if (model.length === 3) return { fam: +family, gen: 1 }
  // Five digits always carry two for the generation. Four digits do so only if they begin with 1:
  // 10400 gives 10, 1035 gives 10, 8250 gives 8.
  return { fam: +family, gen: +model.slice(0, model.length === 5 || model[0] === '1' ? 2 : 1) }
}

export function cpuYear(cpu = ''): number | undefined {
  const core = intelCore(cpu)
  // A generation that the table lacks gives undefined, so a new one needs its row there before its
  // age is known.
  if (core) return _CPU_GEN_YEAR[core.gen]
  if (/ryzen\s*ai\b/i.test(cpu)) return 2024
  const model = /ryzen\s*[3579]\s+(?:pro\s+)?(\d)\d{3}/i.exec(cpu)
  // The thousands digit of the model is added to 2016: Ryzen 5 3600 gives 2019.
  return model ? 2016 + Number(model[1]) : undefined
}

export interface MachineAge {
  /** Years. */
  age?: number
  src: string
}

/**
 * The BIOS year goes first and the processor is only the fallback. biosYearOf writes 0 for an
 * unusable date, which is falsy and so falls through; with neither, `age` is absent and `src`
 * empty.
 */
export function machineAgeInfo({ summary = {} }: ItDevice): MachineAge {
  if (summary.biosYear) return { age: thisYear() - summary.biosYear, src: `BIOS ${summary.biosYear}` }
  const year = cpuYear(summary.cpu)
  return year ? { age: thisYear() - year, src: `CPU đời ~${year}` } : { src: '' }
}

export const machineAge = (device: ItDevice) => machineAgeInfo(device).age

/** Family 0 is entry-level, 3 to 9 the maker's own number; generations of all makers are counted as Intel's. */
export function cpuFamily(cpu = ''): { fam: number; gen: number } | undefined {
  const name = cpu.toLowerCase()
  if (!name.trim()) return undefined
  // Must come before the later patterns, as these names would otherwise end in the last line as
  // family 1, and configInfo tells family 0 apart in its note.
  if (/celeron|pentium|atom|core(?:\(tm\))? ?(?:2|duo)/.test(name)) return { fam: 0, gen: 0 }
  const core = intelCore(name)
  if (core) return core
  const family = /ryzen\s*(?:ai\s*)?([3579])/.exec(name)
  if (family) {
    const model = /ryzen\s*[3579]\s+(?:pro\s+)?(\d)\d{3}/.exec(name)
    // Adding 6 puts Ryzen on Intel's scale: a 3600 becomes generation 9. Without a readable model
    // number it counts as 5, which _cpuScore rates 1.
    return { fam: +family[1]!, gen: /ryzen\s*ai\b/.test(name) ? 14 : model ? Number(model[1]) + 6 : 5 }
  }
  // Any other name that is not blank still gets a family, and a family below 3 scores 0. Only a
  // blank name counts as unknown.
  return name.includes('xeon') ? { fam: 7, gen: 6 } : { fam: 1, gen: 1 }
}

/** 0 to 3. */
function _cpuScore(cpu?: string): number | undefined {
  const tier = cpuFamily(cpu)
  if (!tier) return undefined
  // Must precede the scoring below: cpuFamily finds no generation in "Core Ultra 7 155H" and
  // returns family 1, which would score 0.
  if (/core(?:\(tm\))? (?:ultra|[3579] \d{3})/i.test(cpu!)) return 3 // their names no longer count generations
  const { fam, gen } = tier
  // Family 3 stays one step behind from generation 6 on: i3-7100 scores 1 and i5-7500 scores 2,
  // i3-8100 scores 2 and i5-8500 scores 3.
  if (fam < 3 || gen < 4) return 0
  if (gen < 6) return 1
  if (gen < 8) return fam === 3 ? 1 : 2
  return fam === 3 ? 2 : 3
}

/**
 * A size of 0 counts as unknown, not as no memory.
 */
const _ramGb = ({ ramBytes }: DeviceSummary) => (ramBytes ? ramBytes / 2 ** 30 : undefined)

export type Tier = 'good' | 'ok' | 'old' | '?'

export interface ConfigInfo {
  tier: Tier
  label: string
  score?: number
  /** GB. */
  ram?: number
  note: string
}

export function configInfo({ summary = {} }: ItDevice): ConfigInfo {
  const ram = _ramGb(summary)
  const memory = ram === undefined ? undefined : ram >= 16 ? 3 : ram >= 8 ? 2 : ram >= 4 ? 1 : 0
  const processor = _cpuScore(summary.cpu)
  if (memory === undefined && processor === undefined)
    return { tier: '?', label: 'Chưa đủ dữ liệu', note: 'Thiếu dữ liệu CPU/RAM' }
  // The weaker part decides. An unknown one counts as 3, so it never lowers the result: 8 GB with
  // an i3-7100 is min(2, 1) = 1, 'ok'; 8 GB with no processor known is 2, 'good'.
  const score = Math.min(memory ?? 3, processor ?? 3)
  const notes: string[] = []
  if (ram !== undefined && ram < 4) notes.push(`RAM ${ram < 1 ? '<1GB' : `${Math.round(ram)}GB`} (thấp)`)
  else if (memory !== undefined && memory <= 1 && memory <= (processor ?? 3)) notes.push(`RAM ${Math.round(ram!)}GB`)
  if (processor !== undefined && processor <= 1 && processor <= (memory ?? 3))
    notes.push(cpuFamily(summary.cpu)!.fam === 0 ? 'CPU dòng phổ thông' : 'CPU đời cũ')
  const look = score >= 2 ? tiers.good : score === 1 ? tiers.ok : tiers.old
  return { ...look, score, ram, note: notes.join(' · ') || '—' }
}

/**
 * configInfo stands above but reads this only when called; a call while the module is still
 * loading, before this line, would throw.
 */
export const tiers = {
  good: { tier: 'good', label: 'Tốt' },
  ok: { tier: 'ok', label: 'Đáp ứng' },
  old: { tier: 'old', label: 'Lỗi thời' },
} as const

export const osNameOf = ({ osName, osCaption }: DeviceSummary = {}) => osName || osCaption || ''

export function osSupport(summary: DeviceSummary = {}): { eol: boolean; label: string } {
  const name = osNameOf(summary).toLowerCase()
  // parseInt stops at the dot, so "22631.3447" gives 22631. A missing or unreadable build becomes
  // 0, and Windows 11 then ends in the last line, without a label and not as unsupported.
  const build = parseInt(String(summary.osBuild ?? ''), 10) || 0
  if (/windows\s*(?:xp|vista|7|8)\b/.test(name)) return { eol: true, label: 'HĐH rất cũ — hết hỗ trợ' }
  if (/windows\s*10/.test(name)) return { eol: true, label: 'Windows 10 — hết hỗ trợ (14/10/2025)' }
  if (/windows\s*11/.test(name) && build)
    return build >= 26100
      ? { eol: false, label: 'Windows 11 (được hỗ trợ)' }
      : { eol: true, label: 'Windows 11 phiên bản cũ — hết hỗ trợ' }
  return { eol: false, label: '' }
}

/** 0 for none, and for years that no BIOS of today can have. */
export function biosYearOf({ hardware }: InventoryGroups) {
  // Takes the first four digits that begin with 19 or 20, wherever they stand: both "03/12/2019"
  // and "20190312" give 2019.
  const year = Number(/(?:19|20)\d\d/.exec(String(hardware?.bios?.release_date ?? ''))?.[0] ?? 0)
  return year >= 2000 && year <= thisYear() ? year : 0
}
