// Leaders go on to other teams, and some become supervisors: who was of which team until when.
import { setImmediate as breathe } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Backend } from '#backend/services'
import { readerOf } from '#backend/rules/kept-rights'
import { unitsOf } from '#backend/rules/rights-of'
import { type Department, DEPARTMENTS, nameOfDepartment } from '#records/departments'
import { COL, type ManagerMap } from '#records/garden'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { FORMER_TEAMS, type FormerTeams } from '#records/units'
import { ownTeams } from '#sanluong/core/rights'
import { today } from '#utils/dates'
import { isDocumentId } from '#utils/text'
import { daily, onChange, onWrite } from '#backend/jobs/index'

/** `led`: those of which he was in charge. */
function note({ documents }: Backend, uid: string, was: readonly string[], is: readonly string[], led = was) {
  const gone = was.filter((team) => !is.includes(team))
  const fresh = is.filter((team) => !was.includes(team))
  if (!(gone.length || fresh.length) || !isDocumentId(uid)) return
  const path = `${FORMER_TEAMS}/${uid}`
  const stored = documents.get<FormerTeams>(path)
  const doi = { ...stored?.doi }
  const day = today()
  for (const team of fresh) {
    const known = doi[team]
    // A team that is new to him begins today; one that is known without a beginning stays without.
    const { tu } = known ?? { tu: day }
    // Back in a team that he had left, he keeps the first beginning, and the closed time goes into
    // `truoc`: { tu: 5 Jan, den: 1 Mar } becomes on 10 April { tu: 5 Jan, lai: 10 Apr, truoc: {
    // tu: 5 Jan, den: 1 Mar } }.
    doi[team] = { ...(tu && { tu }), ...(known?.den && { lai: day, truoc: known }) }
  }
  for (const team of gone) {
    // A team without an entry was his before anything was noted: it gets only `den`. Who came back
    // today and goes again gets `truoc` back as it was; on a later day the entry closes as one
    // time from the first `tu`, without the gap.
    const { lai, truoc, ...time } = doi[team] ?? {}
    // A slip of today.
    if (time.tu === day) delete doi[team]
    else if (truoc && lai === day) doi[team] = truoc
    else doi[team] = { ...time, den: day, ...(led.includes(team) && { phuTrach: true }) }
  }
  // Written whole, not merged, so that a team deleted above is gone from the stored map as well;
  // `stored` brings `hienTai` along.
  documents.set(path, { ...stored, doi })
}

// Whoever is missing on one side counts as having no teams there, so a deleted map ends all. `led`
// is left out: every team lost here was led.
onWrite(COL.config, ({ backend, id, before, after }) => {
  if (id !== 'doi_managers' || !before) return
  const [was = {}, is = {}] = [before, after].map((one) => (one as ManagerMap | null)?.map)
  for (const uid of new Set([...Object.keys(was), ...Object.keys(is)]))
    note(backend, uid, was[uid] ?? [], is[uid] ?? [])
})

function teamsOf({ documents, store }: Backend, person: Personnel) {
  const { department = '' } = person
  const unit = isDocumentId(department) ? documents.get<Department>(`${DEPARTMENTS}/${department}`) : null
  const units = unitsOf(readerOf(store), nameOfDepartment(unit))
  return [...ownTeams(person), ...units.map((one) => one.idphongban || one.id)]
}
/** What he left is remembered, not looked up: his department may have got another name with his move, or before it. */
function follow(backend: Backend, id: string, is: Personnel, was = is) {
  const path = `${FORMER_TEAMS}/${id}`
  const known = backend.documents.get<FormerTeams>(path)?.hienTai
  // The stored list goes first; the teams of `was` are looked up only for somebody who has none
  // stored yet.
  const [before, hienTai] = [known ?? teamsOf(backend, was), teamsOf(backend, is)]
  // Must come before `hienTai` is written: it writes the whole record with the old list, which the
  // merge then replaces.
  note(backend, id, before, hienTai, ownTeams(was))
  if (!isDeepStrictEqual(known ?? [], hienTai)) backend.documents.set(path, { hienTai }, { merge: true })
}

const places = (person: Personnel) => [person.department, ...ownTeams(person)]
onChange(PERSONNEL, places, ({ backend, id, before, after }) => follow(backend, id, after, before))
daily('teams of people', '00:30', async (backend) => {
  for (const [at, { id, data }] of backend.documents.list(PERSONNEL).entries()) {
    follow(backend, id, data)
    if (at % 50 === 49) await breathe()
  }
})
