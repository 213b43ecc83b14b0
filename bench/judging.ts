// What it costs to judge a write: npx tsx bench/judging.ts [people]
import { Admin, type Operation } from '#backend/documents/admin'
import type { Change } from '#backend/documents/contract'
import { toFields } from '#backend/documents/plain'
import { openStore } from '#backend/documents/store'
import { openRules } from '#backend/rules/judge'
import { DEPARTMENTS, POSITIONS, TEAMS } from '#records/departments'
import { COL } from '#records/garden'
import { LATEX_SAMPLES } from '#records/laboratory'
import { PERSONNEL } from '#records/personnel'

const people = Number(process.argv[2] ?? 3000)
/**
 * Kept in memory, so that no disk work enters the times.
 */
const store = openStore(':memory:')
const admin = new Admin(store)
const numbers = (count: number) => Array.from({ length: count }, (_, n) => n)
/**
 * The remainders spread people over 12 departments, 80 teams and 40 positions, the same ids that
 * are written below: person 85 is in d1, t5 and p5.
 */
const person = (n: number) => ({
  role: 'user',
  status: 'active',
  name: `Người ${n}`,
  department: `d${n % 12}`,
  team: `t${n % 80}`,
  position: `p${n % 40}`,
  phone: `09${n}`,
  assignments: [{ positionId: `p${n % 40}`, departmentName: `Phòng ${n % 12}` }],
})
const all: Operation[] = [
  ...numbers(people).map((n) => ({ set: `${PERSONNEL}/u${n}`, data: person(n) })),
  ...numbers(12).map((n) => ({ set: `${DEPARTMENTS}/d${n}`, data: { name: `Phòng ${n}` } })),
  ...numbers(40).map((n) => ({ set: `${POSITIONS}/p${n}`, data: { name: `Chức vụ ${n}`, level: 5 + (n % 4) } })),
  ...numbers(80).map((n) => ({ set: `${TEAMS}/t${n}`, data: { department: `d${n % 12}`, managerId: `u${n}` } })),
  ...numbers(1000).map((n) => ({ set: `${COL.lo}/L${n}`, data: { dienTich: 20, namTrong: 2010, giong: 'PB 255' } })),
  ...numbers(500).map((n) => ({ set: `${LATEX_SAMPLES}/s${n}`, data: { batchPKN: `L${n}`, kg: 5 } })),
  { set: `${PERSONNEL}/boss`, data: { role: 'admin', status: 'active' } },
  {
    set: `${PERSONNEL}/clerk`,
    data: {
      ...person(1),
      appRolesCache: {
        nhansu: { roles: ['hr'], scopes: { departments: ['*'] }, customPermissions: { granted: ['*'] } },
      },
    },
  },
]
admin.commit(all)
const judge = await openRules(store)

/**
 * Builds a change without storing it, so every round starts from the same records. The given
 * fields replace stored ones of the same name and the others stay; for a new path `before` is
 * undefined and `after` has the given fields alone.
 */
const changed = (path: string, data: object): Change => {
  const before = store.read(path)
  const fields = { ...before?.fields, ...toFields(data as Record<string, unknown>) }
  return { path, before, after: { path, fields, created: 1, updated: 2 } }
}
/**
 * All changes are made before the clock starts, so reading and merging are not counted. A quarter
 * of the rounds, 500 of 2000, is judged once beforehand to warm up the code. Calling `judge` for
 * the person is part of each measured round.
 */
function measure(what: string, make: (round: number) => Change[], times = 2000, uid = 'boss') {
  const rounds = numbers(times).map(make)
  const work = (changes: Change[]) => judge({ uid, claims: {} }).checkWrites(changes)
  rounds.slice(0, times / 4).forEach(work)
  const start = performance.now()
  rounds.forEach(work)
  console.log(`${what.padEnd(44)}${((performance.now() - start) / times).toFixed(3).padStart(9)} ms`)
}

measure('a note about a lot', (n) => [changed(`${COL.lo}/L${n % 1000}`, { ghiChu: `x${n}` })])
measure('a declared field of a lot', (n) => [changed(`${COL.lo}/L${n % 1000}`, { dienTich: 10 + (n % 90) })])
// N0 to N399 are not in the store, so each is a creation. The time printed is for the whole commit
// of 400, not for one lot.
measure('400 new lots in one commit', () => numbers(400).map((n) => changed(`${COL.lo}/N${n}`, { dienTich: 9 })), 20)
// Stored samples have numbers that begin with L, so N keeps these from meeting one of them.
measure('a sample with a number of its own', (n) => [changed(`${LATEX_SAMPLES}/n`, { batchPKN: `N${n}` })])
/**
 * Made once and shared by all 20 rounds; the 400 numbers differ from each other as well as from
 * the stored ones.
 */
const samples = numbers(400).map((n) => changed(`${LATEX_SAMPLES}/n${n}`, { batchPKN: `N${n}` }))
measure('400 such samples in one commit', () => samples, 20)

// By whoever keeps people: administrators may bring about every right.
const byClerk = (what: string, make: (round: number) => Change) => measure(what, (n) => [make(n)], 2000, 'clerk')
byClerk("somebody's telephone", (n) => changed(`${PERSONNEL}/u${n % people}`, { phone: `08${n}` }))
// The remainder by 39, where `person` takes it by 40, shifts the position: u40 holds p0 and is
// given p1.
byClerk('another position for somebody', (n) => changed(`${PERSONNEL}/u${n % people}`, { position: `p${n % 39}` }))
byClerk("a position's name", (n) => changed(`${POSITIONS}/p${n % 40}`, { name: `Tên ${n}` }))
// Round 85 takes t5 from u5 and gives it to u85.
byClerk('another head for a team', (n) => changed(`${TEAMS}/t${n % 80}`, { managerId: `u${n % people}` }))
store.close()
