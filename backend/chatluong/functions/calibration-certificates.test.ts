/*
 * Gives certificatesIn a fenced answer with wrong types, a bad date and a stray string, and checks
 * what is left of it at a page offset of 6.
 */
import { expect, test } from 'vitest'
import { certificatesIn } from './calibration-certificates'

test('whatever an AI writes, the page gets texts, days and pages of the whole file', () => {
  const certs = [
    {
      certNo: 1234,
      serial: null,
      deviceName: ' Cân ',
      calibratedAt: '20/11/2026',
      calibDueAt: 'một năm',
      pageStart: 2,
    },
    { certNo: 'B', uncertainty: 0.3, pageStart: 5, pageEnd: 3, results: [{ standard: 10, indicated: 10.01 }, 'x'] },
    'nothing',
  ]
  const [first, second, ...more] = certificatesIn(`\`\`\`json\n${JSON.stringify({ certs })}\n\`\`\``, 6)
  expect(more).toEqual([])
  expect(first).toMatchObject({ certNo: '1234', deviceName: 'Cân', calibratedAt: '2026-11-20', calibDueAt: '' })
  expect(first).toMatchObject({ pageStart: 8, pageEnd: 8, uncertainFields: ['calibDueAt'] })
  expect(first!.serial).toBeUndefined()
  // A pageEnd of 3 before a pageStart of 5 is raised to 5, and 5 + 6 gives 11; the loose 'x' is
  // dropped.
  expect(second).toMatchObject({
    uncertainty: '0,3',
    pageStart: 11,
    pageEnd: 11,
    results: [{ standard: '10', indicated: '10,01' }],
  })
})
