// The chosen unit in figures: who works there, their ages, and how they spread over departments or teams.
import { html, nothing } from 'lit-html'
import { tiles } from '#components/tables/tiles'
import { NEW_DAYS } from '#nhansu/constants'
import type { Employee } from '#nhansu/core/people'
import { NhansuState } from '#nhansu/state'
import { instantOf } from '#utils/dates'
import { mean } from '#utils/numbers'
import { rightNow } from '#utils/server/server-clock'

/**
 * The gender may be stored in English or in Vietnamese. A missing one becomes '' and matches
 * neither list, so the tiles for men and women can add up to less than the headcount.
 */
const isMan = ({ gender }: Employee) => ['male', 'Nam'].includes(gender ?? '')
const isWoman = ({ gender }: Employee) => ['female', 'Nữ'].includes(gender ?? '')

/**
 * Without rows the whole card is left out, heading included; the sections below rely on that and
 * pass their lists unchecked.
 */
const section = (title: string, rows: readonly (readonly [unknown, unknown])[]) =>
  rows.length
    ? html`<section class="card mt-3">
        <h2 class="card-header h6 mb-0">${title}</h2>
        <dl class="k-facts card-body">
          ${rows.map(
            ([name, value]) =>
              html`<dt>${name}</dt>
                <dd>${value}</dd>`,
          )}
        </dl>
      </section>`
    : nothing

/**
 * Counts by the shown name and not by the id: departments with the same name share one line, and
 * people whose department has no name are gathered under one substitute.
 */
function byDepartment(people: readonly Employee[]) {
  const counts = new Map<string, number>()
  for (const { department } of people) {
    const name = NhansuState.deptName(department) || 'Chưa có phòng ban'
    counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  // Largest first. The sort is stable, so equal counts keep the order in which the names first
  // turned up: A 2, B 5, C 2 gives B, A, C.
  return [...counts].sort(([, a], [, b]) => b - a).map(([name, count]) => [`🏢 ${name}`, count] as const)
}

/**
 * Starts from the teams and not from the people, so a team without members is still listed, with
 * 0. People of the department who have no team appear in none of these lines.
 */
const byTeam = (department: string, people: readonly Employee[]) =>
  NhansuState.allTeams
    .filter((team) => team.department === department)
    .map(({ id, name, teamType = '' }) => {
      const kind = NhansuState.TEAM_TYPES[teamType]
      return [`👥 ${name}${kind ? ` (${kind})` : ''}`, people.filter(({ team }) => team === id).length] as const
    })

function about() {
  const { type, id } = NhansuState.selection
  const team = type === 'team' ? NhansuState.team(id) : undefined
  if (team) {
    // Looked up among all personnel, not just the chosen unit, so a leader who works elsewhere or
    // is disabled is still named. The name kept on the team itself is the second choice.
    const leader = NhansuState.allPersonnel.find((person) => person.id === team.managerId)?.hoTen
    return section('Thông tin tổ', [
      ['Loại tổ', NhansuState.TEAM_TYPES[team.teamType ?? ''] ?? '-'],
      ['Phòng ban', NhansuState.deptName(team.department)],
      ['Tổ trưởng', leader || team.managerName || '(chưa có)'],
      ...(team.note ? [['Ghi chú', team.note] as const] : []),
    ])
  }
  const department = type === 'department' ? NhansuState.dept(id) : undefined
  // Reached for the root and a factory, and for a team or department whose id is no longer found.
  if (!department) return nothing
  return section('Thông tin phòng ban', [
    ['Mã', department.code || '-'],
    ...(department.description ? [['Mô tả', department.description] as const] : []),
  ])
}

/** Search and status filter do not count here. */
export function statistics() {
  const people = NhansuState.filterBySelection(NhansuState.allPersonnel).filter(({ disabled }) => !disabled)
  // Drops missing, zero and negative ages, which would pull the average down. The cast below rests
  // on this filter.
  const ages = people.map(({ dateOfBirth }) => NhansuState.ageFrom(dateOfBirth)).filter((age) => age && age > 0)
  // One day is 86,400,000 ms. A hire date that yields no instant counts as 0 in the tile below,
  // far before this limit, and so not as new.
  const since = rightNow() - NEW_DAYS * 86_400_000
  const { type, id } = NhansuState.selection
  const age = mean(ages as number[])
  return html`${tiles([
    { label: '👥 Đang làm', value: people.length },
    { label: '👨 Nam', value: people.filter(isMan).length },
    { label: '👩 Nữ', value: people.filter(isWoman).length },
    { label: '🎂 Tuổi TB', value: age === null ? '-' : Math.round(age) },
    {
      label: `🆕 Mới (<${NEW_DAYS}d)`,
      value: people.filter(({ hireDate }) => Number(instantOf(hireDate) ?? 0) > since).length,
    },
  ])}
  ${type === 'root' || type === 'factory' ? section('Theo phòng ban', byDepartment(people)) : nothing}
  ${type === 'department' ? section('Tổ trong phòng ban', byTeam(id, people)) : nothing} ${about()}`
}
