/*
 * Runs a table of single-document writes through `Holdings.offenceOf` and compares the one message
 * or field name that comes back, or its absence, with the expected one. Each row becomes a change
 * with a before and an after, while a small stub stands in for the store and answers the lookups
 * for boxes and bin entries. Rows share no state: change, stub and `Holdings` are built anew for
 * each.
 */
import { expect, test } from 'vitest'
import type { Data } from '#backend/contract'
import { toFields } from '#backend/documents/plain'
import type { Declaration } from '#records/declaration'
import { Holdings } from './held'

interface Sample {
  kg: number
  verdict: string
  signedAt: Date
  createdAt: Date
  place: string
  photos: string[]
  rows: { lot: string; kg: number; box?: string }[]
  boxes: string[]
}
/**
 * `orderedBy: 'createdAt'` is what switches on the check of the creation time. `note` is declared
 * nowhere and `others` is not set, so the row that adds it passes.
 */
const SAMPLES: Declaration<Sample> = {
  name: 'samples',
  orderedBy: 'createdAt',
  holds: {
    kg: { is: 'number', label: 'Khối lượng', min: 0, max: 100 },
    rows: { is: 'rows', label: 'Lô', by: ['lot'], of: { box: { is: 'reference', label: 'thùng', to: 'boxes' } } },
    boxes: { is: 'reference', label: 'Thùng', to: 'boxes', many: true },
  },
  texts: ['place'],
  lists: ['photos'],
  server: ['verdict', 'signedAt'],
}

test('only the server writes its fields; what stood there, also in the bin, is no reason to refuse a record', () => {
  const document = (data: Data) => ({ path: 'samples/a', fields: toFields(data), created: 1, updated: 1 })
  // Breaks two rules on purpose: -2 lies below the minimum of 0, and `verdict` belongs to the
  // server. It passes only where the same values stood before.
  const passed = { kg: -2, verdict: 'Đạt' }
  // `originalCollection` must equal the folder of the written path, or the entry is not taken for
  // the record's earlier state.
  const bin = [{ id: 't', originalCollection: 'samples', originalId: 'a', originalData: passed }]
  const late = 'createdAt: không phải là giờ của máy chủ'
  // `lot(5)` gives the text '7' and `lot(9)` the number 7; the two must still count as one lot
  // named twice.
  const lot = (kg: number) => ({ lot: kg > 5 ? 7 : '7', kg })
  const unboxed = 'Thùng: không có "gone". Khôi phục mục đó trước; nếu đã xóa hẳn thì lập lại từ đầu.'
  // With `before` null and a bin entry, the first judgement refuses the verdict, then a second
  // compares with `originalData`: kg -2 is unchanged and passes, -3 differs and is held to 0–100.
  const ways: [what: string, before: Data | null, after: Data, bin: Data[], offence?: string][] = [
    ['an old value stays', passed, { ...passed, note: 'x' }, []],
    ['an impossible one', { kg: 5 }, { kg: 101 }, [], 'Khối lượng: từ 0 đến 100'],
    ['a text that is none', null, { place: 5, photos: [] }, [], 'place: không phải là chữ'],
    ['a book in one field', null, { place: 'x'.repeat(20_001) }, [], 'place: dài hơn 20000 chữ'],
    ['a list without end', null, { photos: Array(5001).fill('x') }, [], 'photos: nhiều hơn 5.000 dòng'],
    ['a list of other things', null, { place: null, photos: [5] }, [], 'photos: không phải là danh sách chữ'],
    ['a thing named twice', { photos: ['a'] }, { photos: ['a', 'b', 'a '] }, [], 'photos: có hai lần "a"'],
    ['one that stood there twice', { photos: ['a', 'a'] }, { photos: ['a', 'a', 'b'] }, []],
    ['and now three times', { photos: ['a', 'a'] }, { photos: ['a', 'a', 'a'] }, [], 'photos: có hai lần "a"'],
    ['a lot with another weight', null, { rows: [lot(5), lot(9)] }, [], 'Lô: có hai lần "7"'],
    ['lots without a number', null, { rows: [{ kg: 5 }, { kg: 9 }] }, []],
    ['a box to come', null, { boxes: ['x', 'later'] }, [], 'Thùng: không có "later"'],
    ['one that is gone by now', { boxes: ['gone'] }, { boxes: ['gone', 'x'] }, []],
    ['a box in the bin', { boxes: ['old'] }, { boxes: ['old', 'old2'] }, [], 'Thùng: "H7" đã xóa'],
    ['back, without its box', { boxes: ['gone'], deletedAt: 'x' }, { boxes: ['gone'] }, [], unboxed],
    ['a box to come, in a row', null, { rows: [{ kg: 5, box: 'x' }, { box: 'a/b' }] }, [], 'thùng: không có "a/b"'],
    ['a verdict by hand', null, { kg: 5, verdict: 'Đạt' }, [], 'verdict'],
    ['a date by hand', { kg: 5 }, { kg: 5, signedAt: new Date(0) }, [], 'signedAt'],
    ['a verdict taken out', passed, { kg: 5 }, [], 'verdict'],
    ['empty fields of a form', { kg: 5 }, { kg: 6, verdict: '' }, []],
    ['first in all lists for ever', null, { createdAt: new Date('2099-01-01') }, [], late],
    ['behind which no time stands', null, { createdAt: '2026-01-01' }, [], late],
    ['made long ago', null, { createdAt: new Date(0) }, []],
    ['back from the bin', null, passed, bin],
    ['back with another verdict', null, { ...passed, verdict: 'Rớt' }, bin, 'verdict'],
    ['back with a worse value', null, { ...passed, kg: -3 }, bin, 'Khối lượng: từ 0 đến 100'],
  ]
  for (const [what, before, after, entries, expected] of ways) {
    const change = { path: 'samples/a', before: before && document(before), after: document(after) }
    const at = {
      // 'old' and 'old2' both lie in the bin, yet only 'old2' is reported, since the record
      // already named 'old'.
      after: (path: string) =>
        path.startsWith('boxes/old') ? { batchNo: 'H7', deletedAt: 'x' } : path === 'boxes/x' ? {} : null,
      earlier: () => entries,
      // Answers any path with the first bin entry, so rows with an empty bin find no earlier
      // state.
      inStore: () => (entries[0] ? document(entries[0]) : null),
    }
    const offence = new Holdings([change], at).offenceOf(SAMPLES, change)
    // An offence has a single key, `own` or `text`, so its first value is the field name or the
    // message.
    expect(offence && Object.values(offence)[0], what).toBe(expected)
  }
})
