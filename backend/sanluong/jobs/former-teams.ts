// Leaders go on to other teams, and some become supervisors: who was of which team until when.
import type { Backend } from '#backend/services'
import { readerOf } from '#backend/rules/kept-rights'
import { unitsOf } from '#backend/rules/rights-of'
import { type Department, DEPARTMENTS } from '#records/departments'
import { COL, type ManagerMap } from '#records/garden'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { FORMER_TEAMS, type FormerTeams } from '#records/units'
import { ownTeams } from '#sanluong/core/rights'
import { today } from '#utils/dates'
import { isDocumentId } from '#utils/text'
import { onChange, onWrite } from '#backend/jobs/index'

/** `led`: those of which he was in charge. */
function note({ documents }: Backend, uid: string, was: readonly string[], is: readonly string[], led = was) {
  const gone = was.filter((team) => !is.includes(team))
  const fresh = is.filter((team) => !was.includes(team))
  if (!(gone.length || fresh.length) || !isDocumentId(uid)) return
  const path = `${FORMER_TEAMS}/${uid}`
  const doi = { ...documents.get<FormerTeams>(path)?.doi }
  const day = today()
  for (const team of fresh) {
    const known = doi[team]
    const { tu } = known ?? { tu: day }
    doi[team] = { ...(tu && { tu }), ...(known?.den && { lai: day, truoc: known }) }
  }
  for (const team of gone) {
    const { lai, truoc, ...time } = doi[team] ?? {}
    // A slip of today.
    if (time.tu === day) delete doi[team]
    else if (truoc && lai === day) doi[team] = truoc
    else doi[team] = { ...time, den: day, ...(led.includes(team) && { phuTrach: true }) }
  }
  documents.set(path, { doi })
}

onWrite(COL.config, ({ backend, id, before, after }) => {
  if (id !== 'doi_managers' || !before) return
  const [was = {}, is = {}] = [before, after].map((one) => (one as ManagerMap | null)?.map)
  for (const uid of new Set([...Object.keys(was), ...Object.keys(is)]))
    note(backend, uid, was[uid] ?? [], is[uid] ?? [])
})

const places = (person: Personnel) => [person.department, ...ownTeams(person)]
onChange(PERSONNEL, places, ({ backend, id, before: was, after: is }) => {
  const teamsOf = (person: Personnel) => {
    const { department = '' } = person
    const unit = isDocumentId(department) ? backend.documents.get<Department>(`${DEPARTMENTS}/${department}`) : null
    const units = unitsOf(readerOf(backend.store), unit?.name || unit?.tenPhongBan)
    return [...ownTeams(person), ...units.map((one) => one.idphongban || one.id)]
  }
  note(backend, id, teamsOf(was), teamsOf(is), ownTeams(was))
})
