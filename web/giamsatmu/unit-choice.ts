// The selects of a form or filter: team, then reception point, then worker. They are known by their element ids.
//
//   const units = unitChoice({ team: 'eDoi', point: 'eTo', worker: 'eCN' }, { changed: load })
//   html`${units.select('team')} ${units.select('point')} ${units.select('worker')}`      units.team, units.point …
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { pointLabel } from '#utils/map/reception-points'
import { cnList, pointsOf, teamsByName } from './who-was-where'

type Level = 'team' | 'point' | 'worker'
type Ids = Partial<Record<Level, string>>

const labels = { team: 'Đội', point: 'Điểm tiếp nhận', worker: 'Công nhân' }
const all: { ids: Ids; chosen: Record<Level, string> }[] = []

/** Reception points of a team, or all of them, as they were on a day. */
export const pointOptions = (team: string, day?: string) =>
  pointsOf(team, day).map(({ idbophan, ten_to }) => ({ value: idbophan, label: pointLabel(ten_to || idbophan) }))

export interface UnitChoiceOptions {
  /** What the team's first option says: a filter takes all teams, a form asks for one. */
  first?: 'Tất cả đội' | '— Chọn đội —'
  changed?: (level: Level) => unknown
  /** The day of the finding, or the first one of a report: in January also who left, or was closed, in December can be chosen. */
  day?: () => string
}

export function unitChoice(ids: Ids, { first = '— Chọn đội —', changed, day }: UnitChoiceOptions = {}) {
  const chosen = { team: '', point: '', worker: '' }
  all.push({ ids, chosen })

  /** Of what was chosen, what is still offered: after a change of team, point or day the rest counts as not chosen. */
  const point = () =>
    pointsOf(chosen.team, day?.()).some(({ idbophan }) => idbophan === chosen.point) ? chosen.point : ''
  const workers = () => cnList(chosen.team, point(), day?.())

  const options = {
    team: () => teamsByName(day?.()).map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi })),
    point: () => pointOptions(chosen.team, day?.()),
    worker: () =>
      workers().map(({ idnhanvien, ten_nhanvien }) => ({
        value: idnhanvien,
        label: `${ten_nhanvien || idnhanvien} · ${idnhanvien}`,
      })),
  }
  const firsts = {
    team: () => first,
    point: () => 'Mọi điểm tiếp nhận',
    worker: (offered: number) =>
      chosen.team ? (offered ? '— Chọn công nhân —' : '(đội này chưa có danh sách CN)') : '— Chọn đội trước —',
  }

  return {
    get team() {
      return chosen.team
    },
    get point() {
      return point()
    },
    get worker() {
      return workers().some(({ idnhanvien }) => idnhanvien === chosen.worker) ? chosen.worker : ''
    },
    /** Chooses from outside: a stored record, a link. */
    set(choice: Partial<typeof chosen>) {
      Object.assign(chosen, choice)
      redraw()
    },
    select(level: Level, { label = labels[level], required = false, disabled = false } = {}) {
      const offered = options[level]()
      const isOffered = level === 'team' || offered.some(({ value }) => value === chosen[level])
      return html`<div>
        <label class=${required ? 'form-label k-req' : 'form-label'} for=${ids[level]!}>${label}</label>
        <select
          class="form-select"
          id=${ids[level]!}
          ?disabled=${disabled}
          @change=${({ target }: Event) => {
            chosen[level] = (target as HTMLSelectElement).value
            if (level === 'team') chosen.point = ''
            redraw()
            void changed?.(level)
          }}
        >
          ${choices(offered, isOffered ? chosen[level] : '', firsts[level](offered.length))}
        </select>
      </div>`
    },
  }
}

/** By the id of a select: other teams' points stand in it from now on, and none is chosen. */
export function fillToOptions(id: string, team = '') {
  const found = all.find(({ ids }) => ids.point === id)
  if (found) Object.assign(found.chosen, { team, point: '' })
  redraw()
}
/** The same for workers; who was chosen stays so where the worker is still offered. */
export function fillCnOptions(id: string, team = '', point = '') {
  const found = all.find(({ ids }) => ids.worker === id)
  if (found) Object.assign(found.chosen, { team, point })
  redraw()
}
