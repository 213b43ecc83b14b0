/*
 * Corrects the grade or day of finished lots as a factory user and checks whether their laboratory
 * samples follow. Each lot of the first test stands at another stage, from untested to certified,
 * and all go through the same correction, so that the refusals can be compared side by side. The
 * second test covers a lot with two samples, where the laboratory changes the grade before the
 * factory does.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { PUBLISHED_LOTS, QUALITY_REPORTS } from '#records/quality-reports'
import { CERTIFICATES_SVR } from '#records/quality-shipping'
import { presetTabs } from '#sanxuat/core/rights'
import { db, doc, updateDoc } from '#utils/db'

beforeEach(() => void vi.spyOn(console, 'info').mockReturnValue())

test('laboratory and lot have one grade and day: samples follow the factory’s correction until somebody reads their results', async () => {
  const day = '2026-07-06'
  // Each number serves as batchNM, code and batchPKN at once, so the report, the published list,
  // the certificate and the expected messages all mean the same lot by it.
  const numbers = { waiting: 1, tested: 2, signed: 3, published: 4, certified: 5, unlimited: 6, mixed: 7 }
  // The first row is cut off where the sheet is stored, which leaves lot 1 without a result.
  const rows = Object.values(numbers).map((lot) => ({ lot: String(lot), sampleNo: 1, result: 0.02 }))
  const { documents, settled } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { lan: { tabs: presetTabs('truongca'), factories: ['A1'] } },
      },
      'eudrBlending/tank': { factory: 'A1', date: day, grade: 'SVR5' },
      'eudrBlending/other': { factory: 'A1', date: day, grade: 'SVR3L' },
      'eudrBlending/viscous': { factory: 'A1', date: day, grade: 'SVRCV40' },
      ...Object.fromEntries(
        Object.entries(numbers).flatMap(([id, number]) => {
          const own = { factory: 'A1', batchNM: String(number) }
          // The tanks bear the grade that the lot is corrected to; only "mixed" also has one of
          // SVR3L.
          const tanks = { unlimited: ['viscous'], mixed: ['tank', 'other'] }[id] ?? ['tank']
          const lot = {
            ...own,
            code: own.batchNM,
            year: 2026,
            product: 'SVR3L',
            productionDate: day,
            blendingRefs: tanks,
          }
          // Both tests are asked for at first, so that a change of grade can show which one is
          // dropped.
          const asks = { chkCB: true, qtyCB: 13, chkMAU: true, qtyMAU: 6 }
          const sample = { ...own, ...asks, batchPKN: own.batchNM, grade: 'SVR 3L', sampleDate: day, prepDate: day }
          return Object.entries({ [`eudrFinishedLots/${id}`]: lot, [`qualitySamples/${id}`]: sample })
        }),
      ),
      'qualityTestsSVR/t': { indicator: 'CB', testDate: day, rows: rows.slice(1) },
      [`${QUALITY_REPORTS}/r`]: {
        status: 'PENDING_APPROVAL',
        sampleDate: day,
        lotsSnapshot: [{ pkn: '3', nm: '3', grade: 'SVR 3L' }],
      },
      [`${PUBLISHED_LOTS}/2026`]: { lots: { 4: { report: day } } },
      [`${CERTIFICATES_SVR}/c`]: { soTT: 9, selectedLots: ['2026/5'] },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  // A refusal becomes its message instead of an exception, so the loop goes on to the remaining
  // lots.
  const correct = (id: string, change: object) =>
    updateDoc(doc(db, `eudrFinishedLots/${id}`), change).then(
      () => 'ok',
      ({ message }: Error) => message,
    )
  const found: Record<string, string> = {}
  for (const id of Object.keys(numbers))
    found[id] = await correct(id, { product: id === 'unlimited' ? 'SVRCV40' : 'SVR5' })
  const way = 'Sai thì nhờ Phòng QLCL sửa ở đó trước.'
  // A result alone does not hold the grade, as "tested" shows. It is held once the lot stands in a
  // report awaiting approval, in the published list or on a certificate.
  expect(found).toEqual({
    waiting: 'ok',
    tested: 'ok',
    signed: `Lô 3 giữ hạng SVR 3L: báo cáo đang chờ duyệt. ${way}`,
    published: `Lô 4 giữ hạng SVR 3L: kết quả đã công bố. ${way}`,
    certified: `Lô 5 giữ hạng SVR 3L: giấy chứng nhận của lệnh 9. ${way}`,
    unlimited: 'ok', // to be tested for more
    mixed: 'ok',
  })
  // Publication holds the day as well as the grade.
  expect(await correct('published', { productionDate: '2026-07-05' })).toBe(
    `Lô 4 giữ ngày 06/07/2026: kết quả đã công bố. ${way}`,
  )
  await settled()
  const grades = Object.keys(numbers).map((id) => documents.get<{ grade: string }>(`qualitySamples/${id}`)!.grade)
  // In the order of the numbers above: the three refused lots keep SVR 3L on their samples too.
  expect(grades).toEqual(['SVR 5', 'SVR 5', 'SVR 3L', 'SVR 3L', 'SVR 3L', 'SVR CV40', 'SVR 5'])
  // SVR 5 no longer asks for MAU, so its quantity falls from 6 to 0, while CB keeps its 13.
  expect(documents.get('qualitySamples/waiting')).toMatchObject({ chkMAU: false, qtyMAU: 0, chkCB: true, qtyCB: 13 })
  // The sample has a new grade but still tells under which one its result was found.
  expect(documents.get('qualitySamples/tested')).toMatchObject({ testedAs: ['SVR 3L'] })

  // The laboratory has amended its report.
  documents.set(`${PUBLISHED_LOTS}/2026`, { lots: {} })
  // The very correction refused above passes once lot 4 is off the published list.
  expect(await correct('published', { product: 'SVR5' })).toBe('ok')
})

test('a lot that failed and was sampled anew takes over the grade that the laboratory gave it then', async () => {
  const day = '2026-07-06'
  const own = { factory: 'A1', batchNM: '1' }
  // Both samples share batchNM 1 and differ in batchPKN; the failed one is marked deleted but
  // still has its row on the sheet.
  const sample = { ...own, sampleDate: day, prepDate: day, chkCB: true, qtyCB: 1 }
  const rights = { users: { lan: { tabs: presetTabs('truongca'), factories: ['A1'] } } }
  const { documents } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: rights,
      'eudrFinishedLots/l': { ...own, code: '1', year: 2026, product: 'SVR3L', productionDate: day },
      'qualitySamples/failed': { ...sample, batchPKN: '1', grade: 'SVR 3L', deletedAt: day },
      'qualitySamples/anew': { ...sample, batchPKN: '2', grade: 'SVR 3L' },
      'qualityTestsSVR/t': {
        indicator: 'CB',
        testDate: day,
        rows: ['1', '2'].map((lot) => ({ lot, sampleNo: 1, result: 0.04 })),
      },
    },
    { as: { uid: 'lan', role: 'user' } as never },
  )
  // For a moment sample and lot differ in grade, SVR 5 against SVR3L, until the lot is corrected
  // below.
  documents.update('qualitySamples/anew', { grade: 'SVR 5' })
  // There is no expectation here: a refusal would reject and so fail the test.
  await updateDoc(doc(db, 'eudrFinishedLots/l'), { product: 'SVR5' })
})
