/*
 * Pins the limits between the grades, and the sums and means of one day. The notes of the second
 * test lie on both sides of midnight in Vietnam.
 */
import { expect, test } from 'vitest'
import { concentrateGrade, dayFigures } from './delivery-notes'

test.each([
  [{ drc: 24, nh3: 0.25, vfa: 0.03, ph: 9.2 }, 'grade1'],
  [{ drc: 21, nh3: 0.25, vfa: 0.03, ph: 9.2 }, 'grade3'], // grade 2 allows less ammonia
  [{ drc: 21, nh3: 0.2, vfa: 0.045, ph: 9 }, 'grade2'],
  [{ drc: 30, nh3: 0.1, vfa: 0.01, ph: 8.9 }, 'grade3'],
])('latex with %o is %s', (readings, grade) => expect(concentrateGrade(readings)).toBe(grade))

test("the day's figures count Vietnam's day and what was read", () => {
  // 17:30 UTC is 00:30 on the 14th in Vietnam.
  const latex = {
    createdAt: '2026-02-13T17:30:00Z',
    materialType: 'latex' as const,
    grossWeight: 1250,
    drcPercent: 32.4,
  }
  const coagulum = { ...latex, materialType: 'coagulum' as const, grossWeight: 100, drcPercent: 50 }
  const notes = [
    { ...latex, dryWeight: 405, grade: 'grade1', phValue: 9.2 },
    { ...latex, dryWeight: '95' as never, phValue: 0, nh3Percent: null },
    coagulum,
    { ...coagulum, coagType: 'earth' as const },
    { ...latex, createdAt: '2026-02-13T16:30:00Z' }, // the day before
    { ...latex, createdAt: 'gone' },
  ]
  // Dry weight is 405 plus the text 95. The pH of 0 is left out of the mean, and coagulum without
  // a kind counts as block.
  expect(dayFigures(notes, '2026-02-14')).toMatchObject({
    count: 4,
    latex: 2500,
    coagulum: 200,
    dry: 500,
    latexDrc: 32.4,
    grade1: 1250,
    ph: 9.2,
    nh3: null,
    block: 100,
    misc: 100,
  })
})
