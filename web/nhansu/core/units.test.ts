/*
 * Checks how people are placed in, counted for and found by the units of the company, on one small
 * set of departments, teams, factories and people. The first test compares the tree's counts with
 * the lists of `peopleIn`, the second what becomes of a deleted unit. The last covers search, age
 * and order.
 */
import { expect, test } from 'vitest'
import type { Personnel } from '#records/personnel'
import { ageFrom, employeeOf, isFound, orderIn } from './people'
import { peopleIn, type Unit, type UnitNode, unitNow, unitTree, withChildren } from './units'

/**
 * 'lost' names a factory that is not in the list and has no people; it is expected nowhere in the
 * tree.
 */
const departments = [
  { id: 'lab', name: 'Phòng thí nghiệm', order: 2 },
  { id: 'shift', name: 'Ca 1', factory: 'A1', order: 1 },
  { id: 'lost', name: 'Không rõ', factory: 'Z9' },
]
const teams = [{ id: 'wet', name: 'Tổ mủ nước', department: 'lab' }]
const factories = [{ id: 'A1', name: 'Veloa', order: 1 }]
const person = (id: string, record: Personnel, held: string[] = []) =>
  employeeOf(
    { id, ...record },
    held.map((departmentId, at) => ({ id: `${id}${at}`, departmentId })),
  )
/**
 * Five of the six work here now. 'em' is out by status, while for 'gam' the flag `disabled: false`
 * outweighs the same status. The own factory A2 of 'dung' goes before A1, that of the department.
 */
const people = [
  person('an', { hoTen: 'Nguyễn Văn Hùng', department: 'lab', team: 'wet' }),
  person('binh', { name: 'Bình', code: 'NV7', department: 'lab' }, ['shift']),
  person('chi', { hoTen: 'Chi', department: 'shift' }, ['lab']),
  person('dung', { hoTen: 'Dũng', department: 'shift', factory: 'A2' }),
  person('em', { hoTen: 'Em', department: 'lab', status: 'resigned' }),
  person('gam', { hoTen: 'Gấm', department: 'lab', status: 'resigned', disabled: false }),
]

test('each unit counts who works there now, and holds its people', () => {
  const all = withChildren(unitTree(people, { departments, teams, factories }))
  const shown = ({ id, count, children }: UnitNode) => [id, count, children.map((one) => one.id)]
  // The lab counts 4: an, binh, gam, and chi by a second position. The shift counts chi alone,
  // neither binh, who holds a second position there, nor dung of factory A2.
  expect(all.map(shown)).toEqual([
    ['root', 5, ['A1', 'lab']],
    ['A1', 1, ['shift']],
    ['shift', 1, []],
    ['lab', 4, ['unteamed_lab_co', 'wet']],
    ['unteamed_lab_co', 2, []],
    ['wet', 1, []],
  ])
  const inside = (unit: Partial<Unit>) =>
    peopleIn({ label: '', ...unit } as Unit, people, departments).map(({ id }) => id)
  // The lists include who has left: five in the lab with 'em', against a count of 4.
  expect(inside({ type: 'department', id: 'lab' })).toEqual(['an', 'binh', 'chi', 'em', 'gam'])
  expect(inside({ type: 'department', id: 'shift' })).toEqual(['chi'])
  expect(inside({ type: 'unteamed', deptId: 'lab' })).toEqual(['binh', 'em', 'gam'])
  expect(inside({ type: 'factory', id: 'A1' })).toEqual(['chi'])
})

test('in place of a chosen unit that was deleted stands its department, or the company', () => {
  const renamed = [{ ...departments[0]!, name: 'Phòng KCS' }]
  const now = unitTree(people, { departments: renamed, teams: [], factories })
  // The label is the department's present name, not one remembered from the choice. 'shift' is
  // gone too and names no department, which leaves the root.
  expect(unitNow(now, { id: 'wet', deptId: 'lab' })).toEqual({ type: 'department', id: 'lab', label: 'Phòng KCS' })
  expect(unitNow(now, { id: 'shift' }).type).toBe('root')
})

test('people are found without accents, by any words; ages and orders know their gaps', () => {
  // Numbers in place of texts: `trim` would throw if `employeeOf` did not make them strings.
  const odd = employeeOf({ id: 'odd', hoTen: 2024, employeeCode: 77 } as never) // of an old import
  expect([odd.hoTen.trim(), isFound(odd, '77')]).toEqual(['2024', true])
  // Each word must be found, in whatever order: 'x' spoils 'hung x'.
  expect(['hung nguyen', 'NV7', 'hung x'].map((words) => people.filter((one) => isFound(one, words)).length)).toEqual([
    1, 1, 0,
  ])
  expect(people[1]).toMatchObject({ hoTen: 'Bình', employeeCode: 'NV7', disabled: false })
  // In UTC this is still 9 June. The age of 26 comes out only if the day is taken in local time;
  // born on 11 June, one is 25 until tomorrow.
  const now = new Date('2026-06-10T05:00+07:00')
  expect([ageFrom('2000-06-10', now), ageFrom('2000-06-11', now), ageFrom('hôm qua', now)]).toEqual([26, 25, undefined])
  const ordered = { orderByDept: { lab: 0 } }
  // 0 is a real place and must not be taken for a missing one, which gives `LAST`.
  expect([orderIn(ordered, 'lab'), orderIn(ordered, 'shift'), orderIn(ordered, undefined)]).toEqual([0, 999, 999])
})
