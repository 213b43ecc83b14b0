/*
 * Deletes one of three campaigns that share a storage compartment and checks that its bales pass
 * to another one.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'

test('the bales of a compartment stay when the campaign that holds them is deleted', async () => {
  const campaign = (trolleys: number, more: object) => ({
    factory: 'A3',
    date: '2026-12-02',
    shift: 'SX-1',
    storageCompartment: 'n1',
    stageData: { say: { trolleyDrying: Array.from({ length: trolleys }, (_, at) => ({ trolleyNo: at + 1 })) } },
    ...more,
  })
  // Once a is gone, b with two trolleys and c with one are left; the bales are expected on b.
  const { documents, settled } = await withBackend({
    [`${LINE_RECORDS}/a`]: campaign(9, { soBanhByCa: { '2026-12-02|SX-1': 40 }, banhExtra: [{ key: '', count: 3 }] }),
    [`${LINE_RECORDS}/b`]: campaign(2, { banhExtra: [{ key: '', count: 5 }] }),
    [`${LINE_RECORDS}/c`]: campaign(1, {}),
  })
  documents.update(`${LINE_RECORDS}/a`, { deletedAt: new Date() })
  await settled()
  expect(documents.get<LineRecord>(`${LINE_RECORDS}/a`)!.soBanhByCa).toBeUndefined()
  // The extras are put one after the other, the heir's own 5 first and then the 3 of a. They are
  // not added up, although both have an empty key.
  expect(documents.get(`${LINE_RECORDS}/b`)).toMatchObject({
    soBanhByCa: { '2026-12-02|SX-1': 40 },
    banhExtra: [{ count: 5 }, { count: 3 }],
  })
})
