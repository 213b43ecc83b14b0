// The laboratory's table of jobs as a form: one row for each person, what it lacks, and the number of the next one.
import type { LabAssignment, LabLevel } from '#records/laboratory'
import type { Evaluation } from '#records/laboratory-assurance'
import type { IssuedJobTable, JobRow } from '#records/laboratory-jobs'
import type { LabProfile } from '#records/laboratory-people'
import { compareText, unaccented } from '#utils/text'
import { assignmentOn, holdsOn } from '#chatluong/frame/core/assignments'
import {
  latexTasks,
  levelOf,
  otherJobs,
  positionLabel,
  supportJobs,
  svrTasks,
  type Task,
} from '#chatluong/frame/core/levels'

const tests = [...svrTasks, ...latexTasks]
export const jobs = [...supportJobs, ...otherJobs]

/** Whose assignment it is. Older ones name an account by its e-mail, so the page finds the person. */
export type PersonOf = (one: LabAssignment) => string

/** The assignments that hold on the day, one for each person. */
export function onePerPerson(day: string, list: readonly LabAssignment[], personOf: PersonOf) {
  const people = new Set(list.filter((one) => holdsOn(day, one)).map(personOf))
  return [...people].map((person) => assignmentOn(day, list, (one) => personOf(one) === person)!)
}

const given = (tasks: readonly Task[], stored: Record<string, LabLevel> = {}) =>
  Object.fromEntries(
    tasks.flatMap(([key]) => {
      const level = levelOf(stored[key] ?? (key === 'PH' ? stored.pH : undefined))
      return level ? [[key, level]] : []
    }),
  )

const jobRow = ({ name = '', position, svrIndicators, latexIndicators, congViec }: LabAssignment): JobRow => ({
  name,
  position: positionLabel(position),
  svr: given(svrTasks, svrIndicators),
  ltx: given(latexTasks, latexIndicators),
  cv: given(jobs, congViec),
})

export const jobRows = (people: readonly LabAssignment[]) =>
  people.map(jobRow).sort((a, b) => compareText(a.name, b.name))

/** The latest day first, also one that is still to come. */
export const latestFirst = (a: IssuedJobTable, b: IssuedJobTable) =>
  compare(b.ngayApDung, a.ngayApDung) || compare(b.id, a.id)
const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** Of the issued ones, `latestFirst`: next year's is issued in December, while this year's holds. */
export const versionOn = (day: string, issued: readonly IssuedJobTable[]) =>
  issued.find(({ ngayApDung }) => ngayApDung <= day)

/** 09/26 → 10/26; '' where the number does not begin with digits alone. The year is the person's to change. */
export function nextTableNumber(previous = '') {
  const [count = ''] = previous.split('/')
  return /^\d+$/.test(count) ? String(Number(count) + 1).padStart(2, '0') + previous.slice(count.length) : ''
}

/** Words by which people name the tests, without accents. */
const words: readonly (readonly [key: string, words: RegExp])[] = [
  ['CB', /\bcb\b|tap chat|chat ban/],
  ['TRO', /\btro\b/],
  ['BH', /\bbh\b|(?<!beo )bay hoi/],
  ['NITO', /\bnito\b|\bnitrogen\b/],
  ['PRI', /\bpri\b|\bpo\b|\bp0\b|\bp30\b|do deo/],
  ['MAU', /lovibond|chi so mau|mau lovi/],
  ['ML', /\bml\b|mooney/],
  ['TSC', /\btsc\b|chat ran/],
  ['DRC', /\bdrc\b|cao su kho/],
  ['NH3', /\bnh3\b|do kiem|amoniac/],
  ['MST', /\bmst\b|on dinh co/],
  ['VFA', /\bvfa\b|beo bay hoi/],
  ['KOH', /\bkoh\b/],
  ['PH', /\bph\b/],
  ['Viscosity', /viscosity|brookfield|do nhot(?!.*mooney)/],
]

/** The test that a text names, by its key in the assignments; undefined for none, and for several. */
export function testKeyOf(text: string) {
  const plain = unaccented(text.normalize('NFKC'))
  const exact = tests.find((names) => names.some((name) => unaccented(name?.normalize('NFKC')) === plain))
  if (exact) return exact[0]
  const named = words.filter(([, pattern]) => pattern.test(plain))
  return named.length === 1 ? named[0]![0] : undefined
}

/** The tests that a person has shown to master, by the person's id. */
export type Mastered = ReadonlyMap<string, ReadonlySet<string>>

export function masteredTests(
  evaluations: readonly Partial<Evaluation>[],
  profiles: readonly (Partial<LabProfile> & { id: string; deleted?: boolean })[],
): Mastered {
  const found = new Map<string, Set<string>>()
  const add = (person = '', text = '') => {
    const key = testKeyOf(text)
    if (person && key) found.set(person, (found.get(person) ?? new Set()).add(key))
  }
  for (const { deleted, overallResult, status, performerId, indicator } of evaluations)
    if (!deleted && overallResult === 'pass' && status === 'signed') add(performerId, indicator)
  for (const { id, deleted, userId, accuracyTestRecords } of profiles)
    if (!deleted)
      for (const { dat, chiTieu, evalId } of accuracyTestRecords ?? [])
        if (dat === true && !evalId) add(userId || id, chiTieu) // an evaluation counts by itself, once it is signed
  return found
}

/**
 * What the table lacks by the form's notes: every test has somebody who does it and somebody who stands in, and who
 * does it without supervision has shown to master it. Without `mastered` nothing is said about the latter.
 */
export function shortfalls(people: readonly LabAssignment[], personOf: PersonOf, mastered?: Mastered) {
  if (!people.length) return []
  const rows = people.map((one) => ({ ...jobRow(one), person: personOf(one) }))
  const lacking = (part: 'svr' | 'ltx', kind: string, tasks: readonly Task[]) =>
    tasks.flatMap(([key, label]) => {
      const levels = rows.map((row) => row[part][key])
      const lacks = [!levels.includes('chinh') && 'người làm chính', !levels.includes('R') && 'người thay thế']
      const said = lacks.filter(Boolean).join(' và ')
      return said ? [`${kind} ${label}: chưa có ${said}`] : []
    })
  const unproven = rows.flatMap(({ name, person, svr, ltx }) => {
    const open = tests.filter(([key]) => {
      const level = svr[key] ?? ltx[key]
      return level && level !== 'G' && !mastered?.get(person)?.has(key)
    })
    return mastered && open.length
      ? [`${name}: chưa có đánh giá năng lực Đạt cho ${open.map(([, label]) => label).join(', ')}`]
      : []
  })
  return [...lacking('svr', 'SVR', svrTasks), ...lacking('ltx', 'Latex', latexTasks), ...unproven]
}
