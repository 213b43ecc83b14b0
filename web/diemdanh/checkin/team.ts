// The production team that is being checked in: whoever takes the photos chooses it first.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { addCard, myRecord } from '#diemdanh/page'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'

const KEPT = 'dd_to_diem_danh'

export interface Team {
  id: string
  name?: string
  department?: string
}
/** Those of the person's own department, and of whom he leads, first, then by name, as they were at the start of the page. */
export const teamsList: Team[] = []
/** The person's own choice on this device. Empty ids stand for no choice. */
export const chosenTeam = { id: '', name: '' }

const labelOf = ({ id, name }: Team) => name || id
/** For selects: "👥 Tổ 2 Suối Ngọc". */
const choiceOf = (team: Team) => ({ value: team.id, label: `👥 ${labelOf(team)}` })
export const teamChoices = () => teamsList.map(choiceOf)

export async function loadTeams() {
  const { by, unit, ...kept } = deviceValue<Team & { by?: string; unit?: string }>(KEPT) ?? {}
  const hasMoved = unit !== undefined && unit !== myRecord()?.department
  if (!chosenTeam.id && by === me.id && !hasMoved) Object.assign(chosenTeam, kept)
  const rows = (await CatalogCache.list<Team>(db, 'categoryTeams')).sort(byText(labelOf))
  const isOwn = ({ department }: Team) =>
    !!department && (department === myRecord()?.department || me.may(`attendance.lead:${department}`))
  teamsList.splice(0, Infinity, ...rows.filter(isOwn), ...rows.filter((team) => !isOwn(team)))
  const known = teamsList.find(({ id }) => id === chosenTeam.id)
  Object.assign(chosenTeam, { id: known?.id ?? '', name: known ? labelOf(known) : '' })
  redraw()
}

export function onTeamFilterChange(id: string) {
  const team = teamsList.find((one) => one.id === id)
  Object.assign(chosenTeam, { id, name: team ? labelOf(team) : '' })
  keepOnDevice(KEPT, { ...chosenTeam, by: me.id, unit: myRecord()?.department })
  redraw()
}

let asked = 0
/** False after a reminder to choose one. */
export function isTeamChosen() {
  if (chosenTeam.id) return true
  if (!teamsList.length) void loadTeams().catch((error) => console.warn('[team]', error)) // the start had no network
  showToast('⚠️ Vui lòng chọn Tổ trước khi điểm danh!', 'warning')
  const now = ++asked
  document.getElementById('teamFilter')?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  setTimeout(() => {
    if (now !== asked) return
    asked = 0
    redraw()
  }, 2000)
  redraw()
  return false
}

/** Whoever has no record of his own, or belongs to the team. A failed look keeps nobody from his work. */
export async function isOfTeam(personId: string) {
  if (!chosenTeam.id) return true
  try {
    const people = await CatalogCache.list<Personnel & { id: string }>(db, PERSONNEL) // on the device, also at dawn
    const person = people.find(({ id }) => id === personId)
    return !person || person.team === chosenTeam.id
  } catch (error) {
    console.warn('[team]', error)
    return true
  }
}

addCard(
  'checkin',
  10,
  'checkinTeam',
  () =>
    html`<div class="mb-3">
      <label class="form-label" for="teamFilter">Tổ điểm danh</label>
      <select
        id="teamFilter"
        class=${asked ? 'form-select k-ask' : 'form-select'}
        @change=${(event: Event) => onTeamFilterChange((event.target as HTMLSelectElement).value)}
      >
        ${choices(teamsList.length || !chosenTeam.id ? teamChoices() : [choiceOf(chosenTeam)], chosenTeam.id, '-- Chọn Tổ để điểm danh --')}
      </select>
      <small id="teamInfo">
        ${
          chosenTeam.id && chosenTeam.name
            ? html`<span class="text-success">✅ Đang điểm danh cho: <b>${chosenTeam.name}</b></span>`
            : html`Chưa chọn tổ - Điểm danh cho tất cả<br />Chụp bằng khuôn mặt cần chọn Tổ trước.`
        }
      </small>
    </div>`,
)
publish({ loadTeams, onTeamFilterChange })
