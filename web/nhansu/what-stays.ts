// What somebody keeps who goes to another department, or leaves: whoever moves him hears what others have to change.
import type { Team } from '#records/departments'
import type { Personnel } from '#records/personnel'
import { applications } from '#utils/applications'
import { userName } from '#utils/current-user'
import type { Row } from './core/people'
import { NhansuServices } from './services'

/** Applications in which somebody was given rights for other units than his new one: these do not move with him. */
const boundToUnits = ({ appRolesCache }: Personnel, to: string) =>
  applications.flatMap(({ id, name }) => {
    const { teams = [], departments = [] } = appRolesCache?.[id]?.scopes ?? {}
    return [...teams, ...departments].some((unit) => unit !== '*' && unit !== to) ? name : []
  })

/** Empty for most. `department`: the new one, none for somebody who leaves. */
export async function whatStays(person: Row<Personnel>, teams: readonly Row<Team>[], department?: string) {
  const led = teams.filter((team) => team.managerId === person.id && team.department !== department)
  const apps = department === undefined ? [] : boundToUnits(person, department)
  const charges = await NhansuServices.chargesOf(person.id).catch(() => [])
  const cards = department === undefined ? await NhansuServices.fuelCardsOf(person.id).catch(() => []) : []
  const kept = [
    led.length && `tổ trưởng của ${led.map(({ name, id }) => name || id).join(', ')}: chọn tổ trưởng khác`,
    apps.length && `quyền theo đơn vị cũ ở ${apps.join(', ')}: quản trị viên đổi ở trang Phân quyền`,
    charges.length && `quyền giao riêng trong trang ${charges.join(', ')}: quản trị viên của trang đó xem lại`,
    cards.length && `thẻ nhiên liệu ${cards.join(', ')}, còn đổ được: thu thẻ, gỡ khỏi ví ở trang Nhiên liệu`,
  ].filter(Boolean)
  return kept.length ? [`${userName(person)} vẫn còn`, ...kept].join('\n• ') : ''
}
