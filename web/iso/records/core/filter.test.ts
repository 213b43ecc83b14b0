/*
 * Runs a small set of records through the list filter and compares the ids that remain, in their
 * original order. Each case lays a partial choice over an empty one, and may also replace parts of
 * the viewer, so a row shows the effect of just the settings it names.
 */
import { expect, test } from 'vitest'
import type { IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { filterRecords, type RecordChoice } from './filter'

const docs: IsoDocument[] = [{ id: 'd', docCode: 'TT-01', title: 'Đo độ nhớt', standards: ['17025'] }]
const record = (id: string, data: Partial<IsoRecord> = {}): IsoRecord => ({
  id,
  documentId: 'd',
  createdBy: 'binh',
  filledBy: 'binh',
  isConfidential: false,
  department: 'kt',
  createdAt: new Date('2026-09-30T22:50:00Z'), // ten to six on 1 October
  ...data,
})
/**
 * `own` has no creation day, so a date bound drops it. `old` points to a document that is not in
 * `docs`, so only its own standards and texts can match.
 */
const records = [
  record('plain', { formData: { ghi: 'Máy số 7 hỏng', rows: [{ x: 'ẩn' }] } }),
  record('secret', { isConfidential: true }),
  record('own', { isConfidential: true, filledBy: 'an', department: 'hc', createdAt: null }),
  record('old', { status: 'disposed', standards: ['9001'], documentId: 'gone', createdAt: '2026-09-30' }),
]
const nothing: RecordChoice = {
  search: '',
  status: '',
  scope: 'all',
  documentId: '',
  attachmentId: '',
  creator: '',
  standard: '',
  from: '',
  to: '',
}

test('what each filter shows; a confidential record of others never', () => {
  const who = { uid: 'an', seesAll: false, department: 'kt' }
  // A case holds the choice, the ids expected, and changes to the viewer. With `creator: 'binh'`,
  // `secret` stays hidden although binh filled it in, because confidentiality is tested apart from
  // the choice.
  const cases: [Partial<RecordChoice>, string, object?][] = [
    [{}, 'plain own old'],
    [{}, 'plain secret own old', { seesAll: true }],
    [{ creator: 'binh' }, 'plain old'],
    [{ scope: 'mine' }, 'own'],
    [{ scope: 'dept' }, 'plain old'],
    [{ scope: 'dept' }, 'plain own old', { department: undefined }],
    [{ status: 'disposed' }, 'old'],
    [{ standard: '17025' }, 'plain own'],
    [{ from: '2026-10-01', to: '2026-10-01' }, 'plain'],
    [{ to: '2026-09-30' }, 'old'],
    [{ search: 'may so 7' }, 'plain'],
    [{ search: 'do nhot' }, 'plain own'],
    [{ search: 'ẩn' }, ''],
  ]
  for (const [choice, expected, other] of cases) {
    const found = filterRecords(records, docs, { ...nothing, ...choice }, { ...who, ...other })
    expect(found.map(({ id }) => id).join(' '), JSON.stringify(choice)).toBe(expected)
  }
})
