/*
 * Runs the register of method validations against a test backend: first the seeding of an empty
 * register and the limits read from it, then a draft that is saved and activated while the stored
 * documents change beneath it. Both tests share the list `validations` and the current user, so an
 * admin is set before them, and afterwards the user, the form and the rows are put back. In the
 * second test the order matters: the form opens first and the documents change after that, which
 * leaves the form with an outdated copy.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { METHOD_VALIDATIONS, type MethodValidation } from '#records/laboratory-assurance'
import { FIRST_VALIDATION, MV_2023_DATA } from '#chatluong/assurance/core/validation-data'
import { modules } from '#utils/modules'
import { validations } from './assurance-books'
import { QlclAssurance } from './assurance-module'
import { activeValidation, reproducibilityLimit, seedMethodValidation } from './validation'
import { draftEntry } from './validation-form'

const before = modules.currentUser
// Vitest runs a function that a beforeAll hook returns as its cleanup; `void` keeps the assigned
// value from being returned at all.
beforeAll(() => void (modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser))
afterAll(() => {
  modules.currentUser = before
  QlclAssurance.closeCreateMV()
  // Emptied in place, because every importer holds this same list object.
  validations.rows.length = 0
})

/**
 * Fills in just R, the one figure that `reproducibilityLimit` reads.
 */
const entry = (R: number) => ({ r: null, rPct: null, R, RPct: null, bias: null, U: null })
const file = (name: string) => ({ ten: name, url: `/${name}`, duong: name, co: 1, ngay: '' })
const version = (version: string, status: MethodValidation['status'], data: MethodValidation['data']) =>
  ({ version, status, data, effectiveDate: '2026-01-01', decisionRef: 'QĐ', reference: '', note: '' }) as const
/**
 * The first button whose whole trimmed text matches; if there is none, the click throws and the
 * test fails there.
 */
const press = (text: string) =>
  [...document.querySelectorAll('button')].find((button) => button.textContent?.trim() === text)!.click()
const answer = async (text: string) => {
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBeTruthy()
  press(text)
}

test('an empty register gets its first version, also from who may not approve; its limits go by grade', async () => {
  const { documents } = await withBackend(
    { [`${LAB_ASSIGNMENTS}/a`]: { userId: 'an' } },
    { as: { uid: 'an', role: 'user', appRolesCache: { chatluong: { roles: ['staff'] } } } },
  )
  await validations.load()
  expect(reproducibilityLimit('CB', 'SVR LoV')).toBe(0.009) // what comes with the system
  await seedMethodValidation()
  expect(documents.get(`${METHOD_VALIDATIONS}/${FIRST_VALIDATION}`)).toMatchObject({
    status: 'active',
    data: MV_2023_DATA,
  })
  // The user who could seed the register is refused an ordinary change to that same version.
  const first = validations.rows[0]!
  await expect(validations.save({ ...first, note: 'x' }, first)).rejects.toThrow()
  expect(['SVR 10CV', 'RSS 3', undefined].map((grade) => reproducibilityLimit('CB', grade))).toEqual([
    0.018, 0.009, 0.009,
  ])
  expect(reproducibilityLimit('DRC', 'Zudor AD')).toBe(0.3)
})

test('a save leaves what others changed meanwhile, and activation ends every version that is in force by now', async () => {
  const { documents } = await withBackend({
    [`${METHOD_VALIDATIONS}/a`]: version('2024', 'active', { CB: { 'SVR 10': entry(1) } }),
    [`${METHOD_VALIDATIONS}/b`]: version('2025', 'draft', { CB: { 'SVR 10': entry(2) }, TRO: { 'SVR 10': entry(3) } }),
    [`${METHOD_VALIDATIONS}/c`]: version('2026', 'draft', {}),
  })
  const stored = (id: string) => documents.get<MethodValidation>(`${METHOD_VALIDATIONS}/${id}`)!
  await validations.load()
  QlclAssurance.openCreateMV('b')
  documents.commit([
    { update: `${METHOD_VALIDATIONS}/a`, data: { status: 'superseded' } },
    { update: `${METHOD_VALIDATIONS}/c`, data: { status: 'active' } },
    {
      update: `${METHOD_VALIDATIONS}/b`,
      data: {
        tepHoSo: { quyetdinh: [file('qd.pdf')] },
        buocTiep: { dkdbd: { ngay: '2026-01-02' } },
        data: { CB: { 'SVR 10': entry(2), 'SVR 20': entry(4) }, TRO: { 'SVR 10': entry(3) } },
      },
    },
  ])
  // R goes from the 2 that the form was opened with to 5, while SVR 20 was added in the store
  // after the opening.
  draftEntry('CB', 'SVR 10').R = 5
  draftEntry('TRO', 'SVR 10').R = null
  expect(await QlclAssurance.saveMVDraft()).toBe(true)
  expect(await QlclAssurance.saveMVDraft()).toBe(true) // does not take away what it does not know
  expect(stored('b')).toMatchObject({
    status: 'draft',
    data: { CB: { 'SVR 10': entry(5), 'SVR 20': entry(4) } },
    tepHoSo: { quyetdinh: [{ ten: 'qd.pdf' }] },
    buocTiep: { dkdbd: { ngay: '2026-01-02' } },
  })
  // TRO had one grade, and its one figure was cleared, so the whole indicator leaves the record.
  expect(stored('b').data).not.toHaveProperty('TRO')

  // Not awaited yet: the promise settles only after the dialogs are answered.
  const unread = QlclAssurance.activateMV()
  await answer('Đồng ý')
  await answer('Kích hoạt')
  await unread
  expect(stored('b').status, 'nobody has read what others added').toBe('draft')
  const done = QlclAssurance.activateMV()
  await answer('Kích hoạt')
  await done
  // c was a draft when the list was loaded and became active later, yet it is ended too.
  expect(['a', 'b', 'c'].map((id) => stored(id).status)).toEqual(['superseded', 'active', 'superseded'])
  expect(stored('c').supersededBy).toBe('b')
  expect(activeValidation()?.id).toBe('b')
  expect(reproducibilityLimit('TRO', 'SVR 10')).toBeNull() // the table in force does not know the indicator
})
