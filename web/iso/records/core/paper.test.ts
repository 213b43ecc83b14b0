/*
 * Pins stored check codes and the printed form to exact expected results. Codes have been stored
 * with records, so an expectation that has to change here means that the old ones no longer match.
 * The second test takes one set of fields through the markup and then through the choice of
 * signature cells, with and without signatures.
 */
import { expect, test } from 'vitest'
import type { FormSchemaField } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { textHash, stableText, checkCode } from './check-code'
import { fieldsForPaper, signers } from './paper'

test('check codes come out as they were stored', () => {
  // Keys come out sorted, and null leaves nothing behind its colon.
  expect(stableText({ b: 2, a: ['x', true], c: null })).toBe('{a:[x,true],b:2,c:}')
  const codes: [Record<string, unknown> | undefined, string][] = [
    [undefined, '5465b825'],
    [{ b: '2', a: ['x', true] }, '0d7c579e'],
    [{ ghi: 'Độ nhớt 😀' }, 'c58b726e'], // by code units, not by bytes
    [{ a: 2, B: 1 }, '61ec4b85'],
  ]
  expect(codes.map(([data]) => checkCode(data))).toEqual(codes.map(([, code]) => code))
  expect(textHash('')).toBe('811c9dc5')
})

test('the paper has the fields, rows to fill in by hand, and who signed', () => {
  const fields: FormSchemaField[] = [
    { name: 'kq', label: 'Kết quả <b>', unit: '°C' },
    { name: 'dat', label: 'Đạt', type: 'checkbox' },
    { name: 'rows', label: 'Lần đo', type: 'table', columns: [{ name: 'kg', label: 'Cân', unit: 'kg' }] },
    { name: 'kiem', label: 'Người kiểm tra', type: 'signature' },
  ]
  const blank = fieldsForPaper(fields, { kq: '<i>', dat: true })
  expect(blank).toContain('<th>Kết quả &lt;b&gt; (°C)</th><td>&lt;i&gt;</td>')
  expect(blank).toContain('<td>☑</td>')
  // Only numbered body cells match: the head cell of that column is a th and holds TT.
  expect(blank.match(/<td class="no">\d/g)).toHaveLength(5)
  expect(blank).not.toContain('Người kiểm tra')
  expect(fieldsForPaper(fields, { rows: [{ kg: 1 }, { kg: 2 }] }).match(/<td class="no">\d/g)).toHaveLength(2)

  const nameOf = (uid: string) => `tên ${uid}`
  const record = { id: 'r', documentId: 'd', filledBy: 'an', formData: { kiem: 'Chị Chi' } } as IsoRecord
  // No fields are passed, so the name in formData goes unread and filledBy stands in.
  expect(signers(record, [], nameOf)).toMatchObject([{ role: 'Người lập', name: 'tên an' }])
  const signatures = [
    { uid: 'b', role: 'người kiểm tra', name: 'Bình', at: '2026-10-01T00:00:00.000Z' },
    { uid: 'c', role: 'Trưởng phòng', name: 'Chi' },
    { uid: 'd', role: 'trưởng phòng', name: 'Dũng' },
  ]
  // The role of b matches the form's line despite its small letter, but the form names somebody
  // else, so b's name moves to `by`. The role of d is already taken by c.
  expect(signers({ ...record, signatures }, fields, nameOf)).toEqual([
    { role: 'Người kiểm tra', name: 'Chị Chi', at: signatures[0]!.at, by: 'Bình' },
    { role: 'Trưởng phòng', name: 'Chi', at: undefined },
  ])
})
