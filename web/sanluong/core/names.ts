// Names of units, reception points and workers, and the way back from a written name to its code.
import { ALLDOIS, ENDED_TEAMS, catalogVersion, TOS, ENDED_POINTS, WORKERS } from '#sanluong/page'
import { unitPrefix } from '#records/units'
import { teams, type TeamPrefix } from '#records/teams'
import type { Worker } from '#records/workers'
import { pointLabel } from '#utils/map/reception-points'
import { unaccented } from '#utils/text'

/** Finds the rows of a list by their code, quickly also for thousands of calls. */
function byCode<Item>(list: Item[], codeOf: (item: Item) => string) {
  const known = new Map<string, Item>()
  let state = ''
  return (code: string | null | undefined) => {
    const now = `${catalogVersion}/${list.length}`
    if (now !== state) {
      state = now
      known.clear()
      for (const item of list) if (!known.has(codeOf(item))) known.set(codeOf(item), item)
    }
    return code ? known.get(code) : undefined
  }
}

export const unitOf = byCode(ALLDOIS, (unit) => unit.idphongban)
const formerUnitOf = byCode(ENDED_TEAMS, (unit) => unit.idphongban)
export const receptionPointOf = byCode(TOS, (point) => point.idbophan)
const formerPointOf = byCode(ENDED_POINTS, (point) => point.idbophan)
export const workerOf = byCode(WORKERS, (worker) => worker.idnhanvien)

/** '' for an unknown code; `teamName` and `pointName` give the code then. */
export const doiName = (code?: string | null) => (unitOf(code) ?? formerUnitOf(code))?.ten_doi ?? ''
/** Short name of a team by the letters of its lots, in tables of planning and forecast. */
export const doiTenTat = (prefix: string) => (Object.hasOwn(teams, prefix) ? teams[prefix as TeamPrefix] : prefix)
/** As it is shown: "Điểm tiếp nhận 2_Jalvo". */
export const toName = (code?: string | null) => pointLabel(toNameGoc(code))
/** As it is stored, for what must agree with the weighing stations and the ERP: "Tổ SX 2_Jalvo". */
export const toNameGoc = (code?: string | null) => (receptionPointOf(code) ?? formerPointOf(code))?.ten_to ?? ''
/** Names for a label: an unknown code stands for itself. */
export const teamName = (code?: string | null) => doiName(code) || (code ?? '')
export const pointName = (code?: string | null) => toName(code) || (code ?? '')
export const workerName = (code?: string | null) => workerOf(code)?.ten_nhanvien ?? ''

export const doiPrefix = (team?: string | null) => unitPrefix(unitOf(team))

/** Does the worker stand for a group? Works from the code alone, too. */
export const isGroupWorker = (worker: Pick<Worker, 'idnhanvien' | 'la_daidien'>) =>
  !!(worker.la_daidien ?? workerOf(worker.idnhanvien)?.la_daidien)

const numbers = (text: string) => (text.match(/\d+/g) ?? []).map(Number).join()

/** The same name, or one inside the other; "Tổ 1" is never "Tổ 10". */
function nameMatch<Item>(items: Item[], wanted: string, namesOf: (item: Item) => string[]) {
  const name = unaccented(wanted)
  if (!name) return undefined
  const named = items.map((item) => ({ item, names: namesOf(item).map(unaccented).filter(Boolean) }))
  const inside = (one: string) =>
    (one.includes(name) || name.includes(one)) && (!numbers(name) || numbers(name) === numbers(one))
  return (named.find(({ names }) => names.includes(name)) ?? named.find(({ names }) => names.some(inside)))?.item
}

/** Code of the unit with this name; '' when none matches. */
export const unitIdByName = (name: string) => nameMatch(ALLDOIS, name, (unit) => [unit.ten_doi ?? ''])?.idphongban ?? ''

/** Code of the reception point with this stored or shown name, of this team when one is given; '' when none matches. */
export const pointIdByName = (name: string, team?: string) =>
  nameMatch(team ? TOS.filter((point) => point.idphongban === team) : TOS, name, ({ ten_to = '' }) => [
    ten_to,
    pointLabel(ten_to),
  ])?.idbophan ?? ''

const firstNumber = (name = '') => Number(/\d+/.exec(name)?.[0] ?? NaN)

/** The team's reception point that the garden map calls by this name, "Tổ 05": a number decides alone. */
export function pointIdByMapName(name: string, team: string): string {
  if (!name.trim() || !team) return ''
  const number = firstNumber(name)
  if (Number.isNaN(number)) return pointIdByName(name, team)
  return TOS.find((point) => point.idphongban === team && firstNumber(point.ten_to) === number)?.idbophan ?? ''
}
