/*
 * Checks what becomes of a receipt, a month's figures or a delivery note when several people write
 * to it, at once or after a time without a network. The first test goes through correctReceipt,
 * the others hand late records straight to lateRecords.save, and all of them look at the documents
 * of the test backend afterwards. Within a test the order counts, for each step builds on what the
 * one before has stored.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { MATERIALS_SETTLEMENT, monthId, SETTLED_SITE, type SettledMonth } from '#records/materials-settlement'
import { instantOf } from '#utils/dates'
import { db, doc } from '#utils/db'
import { type LateRecord, lateRecords, comparableText } from '#utils/offline/late-records'
import { publish } from '#utils/modules'
import { correctReceipt } from './receipt-correction'

test('two people correct one receipt: each keeps what the other changed, and the dry weight follows both', async () => {
  const stored = { vehicleNo: '61C-1', netWeight: 1000, drcPercent: 30, dryWeight: 300 }
  const { documents } = await withBackend({ 'factoryReceipts/r': stored })
  const ref = doc(db, 'factoryReceipts/r')
  const by = { updatedBy: 'tester' }
  await correctReceipt(ref, { netWeight: 2000, dryWeight: 600 }, by)
  // The 400 comes from the 1000 kg that this form still shows. It is dropped, and the dry weight
  // is reckoned from what is stored: 2000 kg at 40 % make 800.
  await correctReceipt(ref, { drcPercent: 40, dryWeight: 400 }, by) // as the second form still reckons
  expect(documents.get('factoryReceipts/r')).toEqual({
    ...stored,
    ...by,
    netWeight: 2000,
    drcPercent: 40,
    dryWeight: 800,
  })
  const told = vi.fn()
  publish({ showToast: told })
  // The form showed 30, a colleague has stored 40 since and this person types 41: three different
  // figures, so a warning names the other one.
  await correctReceipt(ref, { drcPercent: 41 }, by, { shown: { netWeight: 2000, drcPercent: 30 } })
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith(expect.stringContaining('40 (bạn nhập 41)'), 'warning'))
  documents.update('factoryReceipts/r', { drcPercent: 40 })
  documents.delete('factoryReceipts/r')
  await expect(correctReceipt(ref, { drcPercent: 40 }, by)).rejects.toThrow('người khác xóa')
})

test('what was typed without a network is stored once; a figure that somebody else corrected meanwhile stays until it is sent again', async () => {
  const { documents } = await withBackend()
  // An empty `before` marks a new record; otherwise it holds, as comparable text, what the person
  // saw before typing.
  const entry = (values: object, before: object): LateRecord => ({
    collection: 'factoryReceipts',
    id: 'r',
    isNew: !Object.keys(before).length,
    values: { ...values },
    before: Object.fromEntries(Object.entries(before).map(([name, value]) => [name, comparableText(value)])),
    weight: 'netWeight',
    by: 'tester',
  })
  const send = (record: LateRecord) => lateRecords.save(record, { title: '' })
  const stored = () => documents.get('factoryReceipts/r')
  const typed = { factory: 'A1', vehicleNo: '61C-1', netWeight: 1000, drcPercent: 30, dryWeight: 300 }
  await send(entry(typed, {}))
  documents.update('factoryReceipts/r', { drcPercent: 28, dryWeight: 280 })
  await send(entry(typed, {})) // the first answer got lost
  expect(stored()).toMatchObject({ ...typed, drcPercent: 28, dryWeight: 280 })

  const correction = entry({ netWeight: 2000, drcPercent: 31, dryWeight: 620 }, typed)
  // Only the figure in dispute is held back. The net weight goes in, and the dry weight follows
  // from the stored 28 %: 2000 kg make 560.
  await expect(send(correction)).rejects.toThrow('28 (bạn nhập 31)')
  expect(stored()).toMatchObject({ netWeight: 2000, drcPercent: 28, dryWeight: 560 })
  // Sending the same record again after the refusal counts as insisting: now 31 % is stored, and
  // 620 with it.
  await send(correction)
  expect(stored()).toMatchObject({ netWeight: 2000, drcPercent: 31, dryWeight: 620 })

  // A month that many fill in, and that nobody has begun.
  const id = monthId(2026, 5)
  // The dotted name reaches one figure inside `tt`, so that figures of other people beside it
  // stay; `along` brings the fields that a month nobody has begun still lacks.
  const month = (used: number, before?: number): LateRecord => ({
    collection: MATERIALS_SETTLEMENT,
    id,
    isNew: false,
    values: { 'tt.va_do': used },
    before: { 'tt.va_do': comparableText(before) },
    along: { factory: SETTLED_SITE, nam: 2026, thang: 5, suaBoi: 'tester' },
    by: 'tester',
  })
  await send(month(12))
  documents.update(`${MATERIALS_SETTLEMENT}/${id}`, { 'tt.lt_nh3': 7 })
  await send(month(13, 12))
  const used = () => documents.get<SettledMonth>(`${MATERIALS_SETTLEMENT}/${id}`)
  expect(used()).toMatchObject({ nam: 2026, thang: 5, tt: { va_do: 13, lt_nh3: 7 } })
  // This person saw 12, but 13 is stored by now, so 15 is refused and 13 stays.
  await expect(send(month(15, 12))).rejects.toThrow('13 (bạn nhập 15)')
  expect(used()!.tt!.va_do).toBe(13)
})

test('a note that was written down before midnight without a network stays one of its day', async () => {
  const { documents } = await withBackend({})
  const send = (id: string, createdAt: Date) =>
    lateRecords.save(
      { collection: 'rubberDeliveries', id, isNew: true, values: { createdAt }, before: {}, by: 'tester' },
      { title: '' },
    )
  const evening = new Date(Date.now() - 8 * 3_600_000)
  await send('evening', evening)
  // 1e10 milliseconds are about 116 days. Such a time is not kept: the note gets one no later than
  // now, give or take a second.
  await send('ahead', new Date(Date.now() + 1e10)) // by a clock that is months ahead
  const made = (id: string) =>
    vi.waitFor(() => Number(instantOf(documents.get<any>(`rubberDeliveries/${id}`).createdAt)))
  expect(await made('evening')).toBe(+evening)
  expect(await made('ahead')).toBeLessThan(Date.now() + 1000)
})
