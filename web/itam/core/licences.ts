// Through which channel Windows and Office are activated, and what looks like an activation without a licence.
import type { InventoryGroups, Licence, LicenceGroup } from '#records/it-assets'
import { itamCrackVerdict, kmsSignals, type Suspects } from './verdict'

export type Channel = '' | 'kms' | 'mak' | 'subscription' | 'retail' | 'oem' | 'unknown'

/**
 * The first match decides, so the order matters. KMS goes before everything else, and a free
 * product whose text also says "retail" must leave with '' before that check. '' means nothing to
 * judge, 'unknown' a text that fits no pattern.
 */
export function licenceChannel({ name = '', description = '', productKeyChannel = '' }: Licence): Channel {
  const text = [name, description, productKeyChannel].join(' ').toLowerCase()
  if (!text.trim()) return ''
  if (/kms_?client|gvlk|proplusvl|standardvl/.test(text)) return 'kms'
  if (/free|onenote/.test(text)) return ''
  // Only letters on either side rule a match out. A plain word boundary would miss "_mak", because
  // the underscore counts as part of a word.
  if (/(?:^|[^a-z])mak(?![a-z])/.test(text)) return 'mak'
  if (/365|homeprem|subscription/.test(text)) return 'subscription'
  if (text.includes('retail')) return 'retail'
  return /(?:^|[^a-z])oem(?![a-z])/.test(text) ? 'oem' : 'unknown'
}

/**
 * Also an order of precedence: classifyLicences reports the first of these that any lawful Office
 * licence has.
 */
const legitimate: Channel[] = ['subscription', 'mak', 'retail', 'oem']

/**
 * As text, so that a status of 0 and one of "0" compare alike. A missing one becomes '', which is
 * not '0' and thus counts as in use.
 */
export const statusOf = ({ status }: Licence) => String(status ?? '')
const isFree = ({ name = '' }: Licence) => /free|onenote/i.test(name)

/** The Office licences in use, by what they are worth. */
export function officeInUse({ office = [] }: LicenceGroup) {
  // Licences whose channel is 'unknown' or '' stay in `used` but in neither of the other lists.
  const used = office.filter((one) => statusOf(one) !== '0')
  return {
    used,
    lawful: used.filter((one) => legitimate.includes(licenceChannel(one))),
    kms: used.filter((one) => licenceChannel(one) === 'kms'),
  }
}

export const windowsOnKms = ({ windows }: LicenceGroup) =>
  !!windows && licenceChannel(windows) === 'kms' && statusOf(windows) !== '0'

export function classifyLicences(license: LicenceGroup = {}) {
  const { office = [], windows } = license
  const { lawful, kms } = officeInUse(license)
  // One lawful licence in use clears the suspicion: KMS beside a retail licence is reported as
  // 'retail', KMS alone as 'kms'.
  const officeSuspect = kms.length > 0 && !lawful.length
  const paid = office.filter((one) => !isFree(one))
  // Picks whose partial key is shown: a paid licence of status 1, else the first paid one, else
  // the first of all, even a free one. With no Office the key is empty.
  const main = paid.find((one) => statusOf(one) === '1') ?? paid[0] ?? office[0]
  const channels = lawful.map(licenceChannel)
  return {
    officeLicenseType: officeSuspect ? 'kms' : (legitimate.find((one) => channels.includes(one)) ?? ''),
    officeSuspect,
    windowsLicenseType: windows ? licenceChannel(windows) : '',
    windowsSuspect: windowsOnKms(license),
    windowsKey: windows?.partialKey ?? '',
    officeKey: main?.partialKey ?? '',
  }
}

// ---- signals

/** The first that matches decides. */
const editions: [RegExp, string][] = [
  [/coresinglelanguage|home single language/, 'home single language'],
  [/corecountryspecific|home country specific/, 'home country specific'],
  [/(?:coren|home n)\b/, 'home n'],
  [/professionalworkstation|pro for workstation/, 'pro workstation'],
  [/professionaleducation|pro education/, 'pro education'],
  [/(?:professionaln|pro n)\b/, 'pro n'],
  [/professional|\bpro\b/, 'pro'],
  [/enterprise/, 'enterprise'],
  [/education/, 'education'],
  [/\b(?:core|home)\b/, 'home'],
]

/**
 * Brings the licence's name and the system's name to the same word, so that "CoreSingleLanguage"
 * and "Home Single Language" compare as equal. No match gives ''.
 */
export const windowsEdition = (name: unknown) => {
  const text = String(name ?? '').toLowerCase()
  return editions.find(([pattern]) => pattern.test(text))?.[1] ?? ''
}

/** Programs that activate without a licence, and how virus scanners call them. */
const TOOLS =
  /kms[\s_-]?(?:pico|auto|tools|matrix|vl|eldi|offline|activator)|auto[\s_-]?kms|aact\b|re-?loader|windows loader|microsoft toolkit|hwidgen|\bkeygen\b|\bcrack(?:ed)?\b|(?:windows|office) activator|removewat/i

/**
 * Starts with what kmsSignals makes of the suspects and appends to that same array. The score is
 * taken over all signals, although judgedFields stores only the first twelve.
 */
export function itamCrackSignals(groups: InventoryGroups, suspects: Suspects) {
  const signals = kmsSignals(suspects)
  const add = (c: string, s: string, t: string) => signals.push({ c, s, t })
  const names = (groups.software?.programs ?? []).map(({ name }) => String(name ?? ''))
  // The Set gives one signal for each different name, however often the inventory repeats it.
  for (const name of new Set(names.filter((one) => TOOLS.test(one)))) add('tool', 'high', `Có công cụ bẻ khóa: ${name}`)
  const threats = (groups.defender?.threats ?? []).map(({ name }) => String(name ?? ''))
  // Only the first fitting threat becomes a signal, so a long Defender history does not pile up.
  // It counts whether or not the threat was handled.
  const found = threats.find((name) => /^hacktool:/i.test(name) || TOOLS.test(name))
  if (found) add('threat', 'mid', `Defender từng phát hiện công cụ bẻ khóa: ${found}`)
  const licensed = windowsEdition(groups.license?.windows?.name)
  const { name, caption } = groups.os?.os_version ?? {}
  const installed = windowsEdition(name ?? caption)
  // Both editions must be recognised; an unreadable name on either side is no mismatch.
  if (licensed && installed && licensed !== installed)
    add('edition', 'mid', `Giấy phép Windows (${licensed}) khác bản đang cài (${installed})`)
  // Must follow the last `add`, since the verdict is drawn from the signals gathered so far.
  const { score, verdict } = itamCrackVerdict(signals, false)
  return { signals, score, verdict }
}
