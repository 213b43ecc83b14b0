// The code of minutes: GS-261119-CX-SO5-T2-01. Day, team, reception point, group, and a running number.
import type { Team } from '#giamsatmu/page'

/** Marks gone, đ as d; letters keep their case. */
const plain = (text: string) =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/đ/g, 'd')
    .replace(/Đ/g, 'D')

/** "Đội Cây Xanh" → CX, with two letters a word CAXA; "Đội 3" → 3. */
export function initialsOf(name: string, letters: number) {
  const words = plain(name)
    .replace(/\b(doi|san|xuat|sx)\b/gi, '')
    .split(/[^a-z0-9]+/i)
    .filter(Boolean)
  const [first] = words
  if (!first) return 'X'
  if (/^\d+$/.test(first)) return first
  if (words.length === 1) return first.slice(0, Math.max(2, letters)).toUpperCase()
  return words
    .map((word) => word.slice(0, letters))
    .join('')
    .toUpperCase()
}

/** A team's prefix, else its initials: two a word where another team has the same. */
export function teamPart(code: string, teams: readonly Pick<Team, 'idphongban' | 'ten_doi' | 'prefix'>[]) {
  const team = teams.find(({ idphongban }) => idphongban === code)
  if (team?.prefix.trim()) return team.prefix.trim().toUpperCase()
  const short = initialsOf(team?.ten_doi ?? code, 1)
  const taken = teams.some((other) => other !== team && !other.prefix.trim() && initialsOf(other.ten_doi, 1) === short)
  return taken ? initialsOf(team?.ten_doi ?? code, 2) : short
}

/** "Điểm giao mủ Số 5" → SO5, "Tổ 12" → 12. */
export const shortName = (name: string, length = 6) =>
  plain(name)
    .replace(/\b(diem giao mu|diem|san xuat|doi|to|sx)\b/gi, '')
    .replace(/[^a-z0-9]/gi, '')
    .toUpperCase()
    .slice(0, length) || 'X'

/** All of the code but its running number. */
export const codeStart = (day: string, team: string, point: string, group: string) =>
  `GS-${day.slice(2).replace(/-/g, '')}-${team}-${point}-T${group.replace(/\D/g, '') || '0'}-`

/** The largest running number among codes with this beginning; 0 for none. */
export const lastNumber = (start: string, codes: readonly (string | undefined)[]) =>
  Math.max(
    0,
    ...codes.flatMap((code) =>
      code?.startsWith(start) ? [Number(/^\d+$/.exec(code.slice(start.length))?.[0] ?? 0)] : [],
    ),
  )

export const withNumber = (start: string, number: number) => start + String(number).padStart(2, '0')

/** Of a stored name "Tổ SX 12_Veloa" only what names the point within its team. */
export const pointPart = (name: string) => shortName(name.split('_')[0]!)
