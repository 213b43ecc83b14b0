/*
 * Runs loading and saving of quality tests against a back end that withBackend fills with a few
 * documents. The one test is a sequence: it loads the list, saves against a batch that is gone,
 * tries two writes that must be refused, moves the test to an offered batch and then saves twice
 * from the same starting copy. Each step builds on what the one before stored, so their order
 * matters.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { QualityTest } from '#records/quality-tests'
import { db, doc, updateDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { loadTests, saveTest, takesLatex, tests } from './quality-tests'

// Factory and user are published globally and would otherwise reach the next test.
afterEach(() => publish({ currentFactory: undefined, currentUser: undefined }))

test('a test keeps the readings of its batch: a 0 is a reading, and an older batch stays what it was', async () => {
  const latex = { tsc_latex: 60.1, drc_latex: 59.8, nh3_latex: null }
  const createdAt = new Date()
  const { documents } = await withBackend({
    'productionBatches/svr': { factory: 'A1', product: 'SVR3L', batchNo: 'H01', createdAt },
    'productionBatches/other': { factory: 'A3', product: 'SVR3L', batchNo: 'H09', createdAt },
    'qualityTests/old': { testNo: 'K1', batchId: 'gone', batchNo: 'B7', testResults: latex, factory: 'A1', createdAt },
    'categoryPersonnel/lan': { name: 'Lan' },
    'qualityTests/far': { testNo: 'K2', factory: 'A3', createdAt },
  })
  publish({ currentFactory: 'A1', currentUser: { id: 'tester' } })
  await loadTests()
  // K2 is of factory A3 and is left out.
  expect(tests.map(({ testNo }) => testNo)).toEqual(['K1'])

  const [old] = tests
  const values = { testNo: 'K1', date: '2026-03-05', sampleType: 'raw', passed: true, notes: '' }
  // 'gone' is not offered, so the test's own readings decide; 'svr' is offered, so its product
  // does.
  expect([takesLatex('gone', old), takesLatex('svr', old)]).toEqual([true, false])
  await saveTest({ ...values, batchId: 'gone', readings: { ...latex, nh3_latex: 0 } }, old)
  const stored = () => documents.get<QualityTest>('qualityTests/old')
  expect(stored()).toMatchObject({ batchNo: 'B7', testResults: { tsc_latex: 60.1, nh3_latex: 0 } })
  expect(stored()!.testResults).not.toHaveProperty('ash')

  await expect(saveTest({ ...values, batchId: 'gone', readings: { drc_latex: 400 } }, old)).rejects.toThrow('DRC (%)')
  const byLan = { testedBy: 'Lan', updatedBy: 'tester' }
  await expect(updateDoc(doc(db, 'qualityTests/old'), byLan)).rejects.toThrow(/permission/i)
  // The set changes from latex to SVR, so the readings are replaced whole and those not given
  // become null.
  await saveTest({ ...values, batchId: 'svr', readings: { dirt: 0 } }, old)
  expect(stored()).toMatchObject({ batchNo: 'H01', date: new Date('2026-03-05') })
  expect(stored()!.testResults).toEqual({ drc: null, ash: null, dirt: 0, pri: null, volatile: null, nitrogen: null })
  // saveTest starts the reload without waiting for it, so the new list comes a little later.
  await vi.waitFor(() => expect(tests[0]?.batchNo).toBe('H01'))

  // Two people fill in one test.
  const [shown] = tests
  const none = { dirt: 0, ash: null }
  await saveTest({ ...values, batchId: 'svr', readings: { ...none, ash: 0.4 } }, shown)
  // Sent from the same copy as the save before: ash is null here as it was in that copy, so it is
  // no change and the 0.4 survives.
  await saveTest({ ...values, batchId: 'svr', passed: false, readings: { ...none, dirt: 0.02 } }, shown)
  expect(stored()).toMatchObject({ passed: false, testResults: { ash: 0.4, dirt: 0.02 } })
})
