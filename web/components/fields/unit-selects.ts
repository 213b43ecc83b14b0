// Team → reception point → worker or lot, each within the one before and within what the person may see.
//
//   const units = unitSelects({ catalogs: { teams: () => DOIS, points: () => TOS }, scope, changed: loadTable })
//   html`<div class="k-bar">${units.select('team', { id: 'ylDoi' })} ${units.select('point', { id: 'ylTo' })}</div>`
//   units.team, units.point …     the chosen ids, '' for all
import { html, nothing } from 'lit-html'
import { byText } from '#utils/text'
import { longChoices } from '#components/choices'
import { redraw } from '#components/screens'

interface Placed {
  idphongban?: string | null
  idbophan?: string | null
}
export interface Team extends Placed {
  id?: string
  ten_doi?: string
}
export interface ReceptionPoint extends Placed {
  id?: string
  ten_to?: string
}
export interface Worker extends Placed {
  idnhanvien?: string
  ten_nhanvien?: string
}
export interface Lot extends Placed {
  id?: string
  idvc_danhmuc_lo?: string
  ten_lo?: string
}

export interface Catalogs {
  teams: () => readonly Team[]
  points?: () => readonly ReceptionPoint[]
  workers?: () => readonly Worker[]
  lots?: () => readonly Lot[]
  /** How a reception point is called on this page. */
  pointName?: (point: ReceptionPoint) => string
}

/** The teams and points that a person is limited to; an empty or missing list limits nothing. */
export interface UnitScope {
  teams?: readonly string[] | null
  points?: readonly string[] | null
}

export type UnitLevel = 'team' | 'point' | 'worker' | 'lot'
export type ChosenUnits = Record<UnitLevel, string>

const all: Record<UnitLevel, string> = {
  team: 'Mọi đội',
  point: 'Mọi điểm tiếp nhận',
  worker: 'Mọi công nhân',
  lot: 'Mọi lô',
}
/** Of a thousand lots browsers would look for the widest name whenever the tab is shown. */
const WIDTH = 'width:min(11rem,40vw);min-width:100%'
const labels: Record<UnitLevel, string> = { team: 'Đội', point: 'Điểm tiếp nhận', worker: 'Công nhân', lot: 'Lô' }

/** What a level has for these choices, in no order: that of a thousand lots takes longer than a list that asks for the choice. */
function unitsWithin(level: UnitLevel, chosen: ChosenUnits, catalogs: Catalogs, scope: UnitScope) {
  const { teams, points, workers, lots, pointName = ({ ten_to }) => ten_to ?? '' } = catalogs
  const within = (list: readonly string[] | null | undefined, id: string) => !list?.length || list.includes(id)
  const mayTeam = (id: string) => within(scope.teams, id)
  const inTeam = ({ idphongban }: Placed) => (chosen.team ? idphongban === chosen.team : mayTeam(idphongban ?? ''))
  /** What has no reception point yet belongs to its team. */
  const inPoint = (one: Placed) =>
    inTeam(one) && (chosen.point ? one.idbophan === chosen.point : !one.idbophan || within(scope.points, one.idbophan))
  const option = (value: string | undefined, label: string | undefined) => ({
    value: value ?? '',
    label: label || value || '',
  })
  const options = {
    team: () =>
      teams()
        .map((team) => option(team.idphongban || team.id, team.ten_doi))
        .filter(({ value }) => mayTeam(value)),
    point: () =>
      (points?.() ?? [])
        .filter((point) => inTeam(point) && within(scope.points, point.idbophan || point.id || ''))
        .map((point) => option(point.idbophan || point.id, pointName(point))),
    worker: () => (workers?.() ?? []).filter(inPoint).map((one) => option(one.idnhanvien, one.ten_nhanvien)),
    lot: () => (lots?.() ?? []).filter(inPoint).map((lot) => option(lot.idvc_danhmuc_lo || lot.id, lot.ten_lo)),
  }
  return options[level]()
}

/** What each select offers for these choices. */
export const unitOptions = (level: UnitLevel, chosen: ChosenUnits, catalogs: Catalogs, scope: UnitScope = {}) =>
  unitsWithin(level, chosen, catalogs, scope).sort(byText(({ label }) => label))

export interface UnitSelect {
  id?: string
  /** The first option, without a value; false where something must be chosen and "— Chọn —" is not offered. */
  first?: string | false
  required?: boolean
}

export interface UnitConfig {
  catalogs: Catalogs
  scope?: () => UnitScope
  /** After a choice; the selects are drawn again by themselves. */
  changed?: (units: ChosenUnits, level: UnitLevel) => unknown
}

export function unitSelects({ catalogs, scope = () => ({}), changed }: UnitConfig) {
  const chosen: ChosenUnits = { team: '', point: '', worker: '', lot: '' }
  const offered = (level: UnitLevel) => unitOptions(level, fitted(level), catalogs, scope())

  /** The choices above a level as they hold now: the only team is always the chosen one. */
  function fitted(level: UnitLevel): ChosenUnits {
    return level === 'team'
      ? chosen
      : { ...chosen, team: value('team'), point: level === 'point' ? '' : value('point') }
  }
  function value(level: UnitLevel): string {
    const options = unitsWithin(level, fitted(level), catalogs, scope())
    if (level === 'team' && options.length === 1) return options[0]!.value
    return options.some((option) => option.value === chosen[level]) ? chosen[level] : ''
  }
  const units = () => ({ team: value('team'), point: value('point'), worker: value('worker'), lot: value('lot') })

  return {
    get team() {
      return value('team')
    },
    get point() {
      return value('point')
    },
    get worker() {
      return value('worker')
    },
    get lot() {
      return value('lot')
    },
    /** Chooses from outside: a link, another record in the form. */
    set(choice: Partial<ChosenUnits>) {
      Object.assign(chosen, choice)
      redraw()
    },
    select(level: UnitLevel, { id, first, required }: UnitSelect = {}) {
      const options = offered(level)
      const only = level === 'team' && options.length === 1
      const mine = level === 'team' && scope().teams?.length ? 'Đội của tôi' : all[level]
      const name = id ?? `units-${level}`
      return html`<div>
        <label class=${required ? 'form-label k-req' : 'form-label'} for=${name}>${labels[level]}</label>
        <select
          class="form-select"
          id=${name}
          style=${level === 'lot' ? WIDTH : nothing}
          @change=${({ target }: Event) => {
            chosen[level] = (target as HTMLSelectElement).value
            redraw()
            void changed?.(units(), level)
          }}
        >
          ${longChoices(options, value(level), only || first === false ? undefined : (first ?? mine))}
        </select>
      </div>`
    },
  }
}
