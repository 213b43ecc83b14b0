// From what a recogniser heard to a search for a lot, and from a lot's name to words that can be spoken.
import { normalizeVietnamese } from '#danduong/search/words'
import { type TeamPrefix, teams } from '#records/teams'
import { unaccented } from '#utils/text'

const table = (text: string) => new Map(text.split(' ').map((pair) => pair.split(':') as [string, string]))

/** "tu" is four, but also "from". */
const _SO = table('khong:0 mot:1 hai:2 ba:3 bon:4 tu:4 nam:5 lam:5 nham:5 sau:6 bay:7 tam:8 chin:9')
/** What recognisers write in place of a word. */
const _BI_DANH = new Map([
  ['chuc', 'muoi'],
  ['mui', 'muoi'],
  ['tramm', 'tram'],
  ['linhh', 'linh'],
  ['loo', 'lo'],
  ['lot', 'lo'],
  ['veo', 've'],
  ['velo', 've loa'],
  ['sarven', 'sa ven'],
  ['quenbi', 'quen bi'],
  ['tiannu', 'tia nu'],
  ['zalvo', 'gian vo'],
  ['ja', 'gian'],
])
/** How the teams' names sound, as two words. */
const _NT_VOICE: [code: string, spoken: string][] = [
  ['VA', 've loa'],
  ['SV', 'sa ven'],
  ['UB', 'u bren'],
  ['TR', 'tia nu'],
  ['JV', 'gian vo'],
  ['QB', 'quen bi'],
]
/** Words that only one team has. */
const _NT_DAC_TRUNG = new Map([
  ...Object.entries(teams).map(([code, name]) => [unaccented(name), code] as const),
  ['loa', 'VA'],
  ['saven', 'SV'],
  ['ubren', 'UB'],
  ['bren', 'UB'],
  ['tianu', 'TR'],
  ['gianvo', 'JV'],
])
const _CHU_CAI = table('a:a be:b xe:c ce:c de:d e:e gie:g hat:h ca:k pe:p quy:q et:s te:t ich:x')
/** How a team's letters are spelled. "ve" is not among those above: "về 112" asks for lot 112. */
const SPELLED = new Map([..._CHU_CAI, ...table('ve:v ro:r er:r u:u gi:j quy:q cu:q')])
const commands =
  'di den toi ve vao vo ra qua sang len xuong chay ghe lo chi duong dan cho em anh tim kiem hay muon can o dau tai gan nhat giup minh nhe nha oi voi dua xem mo so cham phay doi san xuat nong truong cua lay mu'
const _LENH = new Set(commands.split(' '))
/** "về tổ 3": the number of a reception point follows. */
const isRequest = (word: string) => _LENH.has(word) || word === 'to'
const FARM_NAMES: Record<string, string> = teams

const _boDauVoice = unaccented

/** Letters to add, leave out or change to get from one text to the other. */
function _lev(a: string, b: string): number {
  let row = Array.from({ length: b.length + 1 }, (_, i) => i)
  for (const [i, letter] of a.split('').entries()) {
    const next = [i + 1]
    for (let j = 0; j < b.length; j++)
      next.push(Math.min(next[j]! + 1, row[j + 1]! + 1, row[j]! + (letter === b[j] ? 0 : 1)))
    row = next
  }
  return row[b.length]!
}

const isLink = (word: string) => word === 'linh' || word === 'le'
const isNumber = (word: string | undefined) =>
  word !== undefined && (_SO.has(word) || word === 'muoi' || word === 'tram' || isLink(word))

/** "một trăm lẻ năm" → "105"; `apart`: what is said digit by digit stays so, "ba sáu" → "3", "6" */
function withDigits(words: string[], apart = false): string[] {
  const result: string[] = []
  for (let at = 0; at < words.length;) {
    const word = words[at]!
    const before = words[at - 1] ?? ''
    const begins = isNumber(word) && !isLink(word) && (word !== 'tu' || /^\d|muoi|tram/.test(before))
    if (!begins) {
      result.push(word)
      at++
      continue
    }
    let [total, group, last] = [0, 0, '']
    const begin = at
    for (; isNumber(words[at]); at++) {
      const part = words[at]!
      const digit = _SO.get(part)
      if (digit !== undefined) {
        group = last === 'digit' ? group * 10 + Number(digit) : group + Number(digit)
        last = 'digit'
      } else if (part === 'muoi') {
        group = last === 'digit' ? group * 10 : group + 10
        last = part
      } else if (part === 'tram') {
        total += (group || 1) * 100
        group = 0
        last = part
      } else last = part
    }
    const digits = words.slice(begin, at).map((one) => _SO.get(one))
    if (apart && digits.every((digit) => digit !== undefined)) result.push(...(digits as string[]))
    else result.push(String(total + group))
  }
  return result
}

const spelled = (word: string) => (word.length === 1 ? word : (SPELLED.get(word) ?? '-'))
const TEAM_FOLLOWS = new Set(['doi', 'xuat', 'truong'])

/** The team that two words name or spell, and how many letters they are off. */
function teamIn(word = '', next = ''): { code: string; off: number } | undefined {
  if (!/^\D/.test(word) || !/^\D/.test(next)) return undefined
  const letters = `${spelled(word)}${spelled(next)}`.toUpperCase()
  if (FARM_NAMES[letters]) return { code: letters, off: 0 }
  const all = _NT_VOICE.map(([code, spoken]) => ({ code, off: _lev(`${word} ${next}`, spoken) }))
  return all.find(({ off }) => off <= 2)
}

/** The team that one word names, be it a letter off. */
const teamOf = (word: string) =>
  _NT_DAC_TRUNG.get(word) ??
  (word.length > 3
    ? Object.keys(teams).find((code) => _lev(word, unaccented(teams[code as TeamPrefix])) === 1)
    : undefined)

function withTeams(words: string[]): string[] {
  const result: string[] = []
  for (let at = 0; at < words.length; at++) {
    const [word, next] = [words[at]!, words[at + 1]]
    const plain = /^\D/.test(word)
    // "về lô 112", "vô lô 112" sound almost like a team, but are requests.
    const isPlea = isRequest(word) && isRequest(next ?? '') && !TEAM_FOLLOWS.has(words[at - 1] ?? '')
    const team = isPlea ? undefined : teamIn(word, next)
    const rest = teamIn(next, words[at + 2])
    const isTeam = team && !(rest && rest.off < team.off) // "về sa ven": the request is no part of the name
    if (isTeam) at++
    const code = isTeam ? team.code : plain ? teamOf(word) : undefined
    result.push(code ? code.toLowerCase() : word)
  }
  return result
}

/** "điểm tiếp nhận số ba" as it would be typed, for the search of reception points. */
export function spokenPoint(text: string): string {
  if (/\d/.test(text)) return text.toLowerCase()
  const words = _boDauVoice(text.normalize('NFC').replace(/trạm/gi, 'điểm')).split(/[^a-z]+/) // else it is a hundred
  return withDigits(words.filter(Boolean)).join(' ')
}
/** One end of "từ … đến …": lots as their search knows them, other places as they were said. */
export const spokenEnd = (text: string) => (/\blo\b/.test(_boDauVoice(text)) && voiceToLotQuery(text)) || text

/** The search for a heard sentence; '' when nothing is left of it. `apart`: digits that were said one by one are no one number. */
export function voiceToLotQuery(text: string, apart = false): string {
  const heard = _boDauVoice(normalizeVietnamese(text))
    .replace(/([a-z])(?=\d)|(\d)(?=[a-z])/g, '$1$2 ')
    .replace(/[^a-z0-9]+/g, ' ')
    .replace(/\b(trong )?nam (?=(19|20)\d\d\b)/g, '') // the year, not a five
    .replace(/\bve lo a\b(?! \d)/, 've loa') // a team, unless a lot "A 12" follows
    .trim()
  const words = heard.split(' ').flatMap((word) => (_BI_DANH.get(word) ?? word).split(' '))
  const named = withTeams(withDigits(words.filter(Boolean), apart))
  const query: string[] = []
  for (let at = 0; at < named.length; at++) {
    const word = named[at]!
    const letter = _CHU_CAI.get(word)
    if (letter && /^\d+$/.test(named[at + 1] ?? '')) query.push(letter + named[++at]!)
    else if (!_LENH.has(word)) query.push(word)
  }
  return query.join(' ')
}

// ---- a number and a team

/** Written forms of the teams' names, with and without accents, spaced and run together. */
const FARM_VOICE_MAP: Record<string, string> = {}
function buildFarmVoiceMap() {
  for (const [code, name] of [..._NT_VOICE, ...Object.entries(FARM_NAMES)])
    for (const form of [name.toLowerCase(), unaccented(name)])
      for (const written of [form, form.replaceAll(' ', '')]) FARM_VOICE_MAP[written] = code
}
buildFarmVoiceMap()

/** "112 veloa" or "Veloa 112" → "VA-112" */
export function convertVoiceToLotName(text: string): string | null {
  const said = text.trim().toLowerCase()
  const [, first, after] = /^(\d+)\s+(\D.*)$/.exec(said) ?? []
  const [, before, last] = /^(.*\D)\s+(\d+)$/.exec(said) ?? []
  const [number, farm] = [first ?? last, (after ?? before)?.trim()]
  if (!number || !farm) return null
  const plain = unaccented(farm)
  const keys = Object.keys(FARM_VOICE_MAP)
  const key =
    keys.find((one) => one === farm) ??
    keys.find((one) => one.includes(farm) || farm.includes(one)) ??
    keys.find((one) => unaccented(one) === plain || plain.includes(unaccented(one)))
  const [one = '', two = ''] = plain.split(' ')
  const initials = (two ? one.slice(0, 1) + two.slice(0, 1) : one.length === 2 ? one : '').toUpperCase()
  const code = key ? FARM_VOICE_MAP[key] : FARM_NAMES[initials] && initials
  return code ? `${code}-${number}` : null
}

/** "VA-109" → "Veloa lô 109" */
export function pronounceLotName(lotName: string): string {
  const [farm = '', number] = lotName.split('-')
  if (number === undefined) return lotName
  const code = farm.toUpperCase()
  return `${FARM_NAMES[code] ?? code} lô ${number}`
}
