/*
 * Follows form values from recalculation through collection to display. Recalculation writes its
 * results into the object it is given, so the tests inspect that same object afterwards, and a
 * second run starts from what the first one left. Collection instead returns new data with a list
 * of missing entries.
 */
import { expect, test } from 'vitest'
import type { FormSchemaField } from '#records/iso-documents'
import { fmCollect, fmRecalcAll, type FormValues, shownValue, startForm } from './form-data'

/**
 * `sau` stands before `truoc`, the field it reads, so it lags one recalculation behind.
 */
const fields: FormSchemaField[] = [
  { name: 'gia', label: 'Giá', type: 'number', required: true },
  { name: 'sau', computed: true, formula: 'truoc * 2' },
  { name: 'truoc', computed: true, formula: 'gia + 1' },
  { name: 'dong_y', label: 'Đồng ý', type: 'checkbox', required: true },
  {
    name: 'lo',
    label: 'Các lô',
    type: 'table',
    required: true,
    columns: [
      { name: 'ma', label: 'Mã lô', required: true },
      { name: 'kg', type: 'number' },
      { name: 'tien', computed: true, formula: 'kg * gia', required: true },
      { name: 'co_thue', computed: true, formula: 'tien * 2' },
      { name: 'dat', type: 'checkbox', required: true },
    ],
  },
]

test('formulas see the fields before them as they are now, and rows see the form and their own cells', () => {
  // The second row's `gia: 99` is ignored because the table has no such column: 10 * 2.5 gives 25.
  const values: FormValues = { gia: 2.5, lo: [{ kg: 4 }, { kg: 10, gia: 99 }] }
  fmRecalcAll(fields, values)
  expect(values).toMatchObject({ sau: '0', truoc: '3.5', lo: [{ tien: '10', co_thue: '20' }, { tien: '25' }] })
  // The first run saw `truoc` empty and gave 0; this one sees 3.5 and gives 7.
  fmRecalcAll(fields, values)
  expect(values.sau).toBe('7')
})

test('a check says nothing before a figure has been taken', () => {
  const check: FormSchemaField[] = [
    { name: 'cho_phep', type: 'number' },
    {
      name: 'lan_do',
      type: 'table',
      columns: [
        { name: 'ngay' },
        { name: 't', type: 'number' },
        { name: 'lech', computed: true, formula: 't - 20' },
        { name: 'mat', computed: true, formula: 't <= 27' },
        { name: 'on', computed: true, formula: "IF(ABS(lech) < 30, 'Đạt', 'Không đạt')" },
        { name: 'co_ngay', computed: true, formula: "IF(ngay, 'Đạt', 'Không đạt')" },
      ],
    },
  ]
  // The first row lacks `t`, so `mat` stays blank, and so does `on`, which reaches `t` by way of
  // `lech`. `ngay` has no measured type, so `co_ngay` gives its verdict at once.
  const values: FormValues = { lan_do: [{ ngay: '1' }, { ngay: '2', t: 28 }] }
  fmRecalcAll(check, values)
  expect(values.lan_do).toMatchObject([
    { mat: '', on: '', co_ngay: 'Đạt' },
    { mat: 'Không đạt', on: 'Đạt', co_ngay: 'Đạt' },
  ])
})

test('a check passes once all figures are taken that the form demands, and fails at once', () => {
  const check: FormSchemaField[] = [
    { name: 't', type: 'number', required: true },
    { name: 'am', type: 'number', required: true },
    { name: 'them', type: 'number' },
    { name: 'mat', computed: true, formula: '(t <= 27) && (am <= 60) && (them <= 9)' },
  ]
  const said = (values: FormValues) => (fmRecalcAll(check, values), values.mat)
  // With `t` 25 a pass is held back while the required `am` is missing. With 28 the failure shows
  // at once. The optional `them` never holds back the last pass.
  expect([{ t: 25 }, { t: 28 }, { t: 25, am: 55 }].map(said)).toEqual(['', 'Không đạt', 'Đạt'])
})

test('a check whose reading was taken out of the form no longer passes every record', () => {
  const check: FormSchemaField[] = [
    { name: 'ghi_chu' },
    { name: 'mat', computed: true, formula: 'ROUND(t) <= 27' },
    { name: 'co', computed: true, formula: "IF(ghi_chu == 'x', true, false)" },
  ]
  // No field `t` exists, so it counts as a reading that is missing for good and `mat` stays blank.
  // `true` and `false` in the other formula are not taken for field names.
  const values: FormValues = { ghi_chu: 'x' }
  fmRecalcAll(check, values)
  expect(values).toMatchObject({ mat: '', co: 'Đạt' })
})

test('missing entries are named once, and rows in which nobody typed are left out', () => {
  const values = startForm(fields)
  fmRecalcAll(fields, values) // gives the empty row a computed 0
  expect(fmCollect(fields, values)).toEqual({
    data: { gia: '', sau: expect.any(String), truoc: '1', dong_y: false, lo: [] },
    missing: ['Giá', 'Đồng ý', 'Các lô'],
  })
  // A blank space counts as an entry, so `gia` is not missing. The third row holds only '' and
  // false, which do not count as typed, and is dropped. Two of the remaining rows lack `ma`, yet
  // the column is named once.
  const typed = { gia: ' ', dong_y: true, lo: [{ kg: 1 }, { kg: 2 }, { ma: '', dat: false }, { ma: 'L3' }] }
  const { data, missing } = fmCollect(fields, typed)
  expect(missing).toEqual(['Các lô → Mã lô'])
  expect(data.lo).toHaveLength(3)
  // Columns that were not typed come back as '', as `kg` does in the last row.
  expect(data).toMatchObject({ gia: ' ', lo: [{ ma: '', kg: 1, dat: false }, {}, { ma: 'L3', kg: '' }] })
})

test('values read as people write them', () => {
  // A unit, if there is one, decides on its own whether thousands are parted; the label is
  // consulted only without one. So `đ/kg` and "Số lượng" get points, while "Năm" leaves 2026
  // whole.
  const cases: [Partial<FormSchemaField>, unknown, string][] = [
    [{ type: 'number' }, 27.5, '27,5'],
    [{ computed: true }, '393.75', '393,75'],
    [{ computed: true, unit: 'đ/kg' }, '48144.5', '48.144,5'],
    [{ type: 'number', label: 'Số lượng' }, 1500, '1.500'],
    [{ type: 'number', label: 'Năm' }, 2026, '2026'],
    [{ type: 'text' }, '7.5', '7.5'], // a clause
    [{ type: 'date' }, '2026-09-21', '21/09/2026'],
    [{ type: 'checkbox' }, undefined, '☐'],
    [{}, null, ''],
  ]
  for (const [field, value, text] of cases) expect(shownValue({ name: 'x', ...field }, value)).toBe(text)
})
