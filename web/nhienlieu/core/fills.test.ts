/*
 * Runs the catalogue and the fill lists together on one small set of groups, cards and days. The
 * cards come out of `fullCards`, so the first two tests also cover how a card finds its group and
 * team before its litres are summed, sorted or listed one by one. The last test needs no days: it
 * merges a form with a catalogue that a colleague has changed since it was opened. The shared data
 * are only read, so the tests do not depend on their order.
 */
import { expect, test } from 'vitest'
import { type FuelDay, holderFinder } from '#records/fuel'
import { fullCards } from '#nhienlieu/catalogue/cards'
import { mergedCatalogue } from '#nhienlieu/catalogue/changes'
import { gomLuot, groupByCustomer, gomTheoThe, isLive, daysWithoutFills, orderCards } from './fills'

/**
 * The second group claims no customer, so no card falls into it.
 */
const nhom = [
  { id: 'xe', ten: 'Đội xe', khop: ['ĐỘI XE'] },
  { id: 'sau', ten: 'Máy phát', lamSau: true },
]
/**
 * A and B find their team although the plates have a dash and the keys have none. C has no vehicle
 * entry and so no team; D has neither a plate nor a group of the company.
 */
const cards = fullCards(
  [
    { rfid: 'A', bienSo: '61C-1', nhom: 'Đội xe' },
    { rfid: 'B', bienSo: '61C-2', nhom: 'Đội xe' },
    { rfid: 'C', bienSo: '61C-3', nhom: 'Đội xe' },
    { rfid: 'D', taiXe: 'An', nhom: 'Khách lẻ' },
  ],
  { nhom, xe: { '61C1': { to: 'Tổ 2' }, '61C2': { to: 'Tổ 10' } } },
)
/**
 * One day with sums and fills, one with fills only, one with just a count. Card 0 stands for no
 * card, Z is missing from the catalogue, and the litres include a decimal comma and an unreadable
 * 'x'.
 */
const days: FuelDay[] = [
  {
    date: '2026-01-01',
    soLuot: 4,
    theoDonVi: { A: { lit: 5, tien: 50, luot: 1 }, B: { lit: 3 }, 0: { lit: 7 }, Z: { lit: 1, ten: 'Xe cũ' } },
    gd: [
      { g: '23:50:00', cot: '3', loai: 9, lit: '1,5', the: 'Z' },
      { g: '05:10:00', cot: '1', loai: 1, lit: 7, the: '0' },
    ],
  },
  { date: '2026-01-02', soLuot: 1, gd: [{ g: '00:10:00', cot: '1', loai: 1, lit: 'x', the: 'A' }] },
  { date: '2026-01-03', soLuot: 2 },
]

test('cards by group and team; lost cards and fills without a card come last', () => {
  const rows = gomTheoThe(days, cards)
  const groups = groupByCustomer(rows, nhom).map(({ id, ten, soThe, lit }) => [id, ten, soThe, lit])
  // The 8 litres are 5 of A and 3 of B; C counts as a card without any. The empty second group
  // stays because it is configured, and fills without a card add litres but no card.
  expect(groups).toEqual([
    ['xe', 'Đội xe', 3, 8],
    ['sau', 'Máy phát', 0, 0],
    ['_tram-khach le', 'Khách lẻ', 1, 0],
    ['_khac', 'Thẻ không còn trong danh mục', 1, 1],
    ['_khongthe', 'Không quẹt thẻ', 0, 7],
  ])
  const inGroup = orderCards(
    rows.filter(({ nhomId }) => nhomId === 'xe'),
    true,
  )
  // C comes first because the mark for no team sorts before letters, and "Tổ 10" stands before "Tổ
  // 2" because digits are compared one by one.
  expect(inGroup.map((row) => ('rfid' in row ? row.rfid : `${row.to}: ${row.xe} xe, ${row.lit}`))).toEqual([
    'C',
    '(chưa xếp tổ): 1 xe, 0',
    'B',
    'Tổ 10: 1 xe, 3',
    'A',
    'Tổ 2: 1 xe, 5',
  ])
  // Outside a group the litres decide, and 7 is the most.
  expect(orderCards(rows, false)[0]).toMatchObject({ rfid: '0', bienSo: '(không quẹt thẻ)' })
})

test('fills one by one, the newest first', () => {
  const rows = gomLuot(days, {
    cards,
    holderThen: holderFinder([
      { hoTen: 'Bình', the: ['A'] },
      { hoTen: 'An', the: [], giuThe: [{ the: 'A', tu: '', den: '2026-01-02 00:10' }] },
      { hoTen: 'Ca', giuThe: [{ the: 'Z', tu: '', den: '2026-01-02 08:00' }] },
    ]),
    typeName: (id) => (id === 1 ? 'DO' : ''),
    columns: new Map([['3', 'Xăng']]),
  })
  // An's time with card A ends at the very minute of the fill, which therefore goes to Bình. Type
  // 9 has no name, so column 3 supplies it, and 'x' counts as 0 litres.
  expect(rows.map(({ gio, loai, lit, nguoi, bienSo, nhomId }) => [gio, loai, lit, nguoi, bienSo, nhomId])).toEqual([
    ['00:10:00', 'DO', 0, 'Bình', '61C-1', 'xe'],
    ['23:50:00', 'Xăng', 1.5, 'Ca', 'Thẻ Z', '_khac'],
    ['05:10:00', 'DO', 7, '', '(không quẹt thẻ)', '_khongthe'],
  ])
  // Only the third day has a count but no list of fills.
  expect(daysWithoutFills(days)).toBe(1)
  const now = new Date('2026-01-01T00:10:00Z')
  // Exactly 600 seconds is too old; 599 is still live.
  expect(['2026-01-01T00:00:00Z', '2026-01-01T00:00:01Z'].map((at) => isLive(new Date(at), now))).toEqual([false, true])
})

test('two people in the catalogue keep each other’s work', () => {
  const before = { nhom, xe: { A1: { to: 'Tổ 1' }, B1: { to: 'Tổ 2' }, OLD: { to: 'x' } } }
  const stored = {
    nhom: [{ ...nhom[0]!, kieuThe: 'Mỗi xe 1 thẻ' }, nhom[1]!, { id: 'moi', ten: 'Mới' }],
    xe: { ...before.xe, A1: { to: 'Tổ 7' } },
  }
  // Against `before`, this form removes the second group, empties the team of B1 and adds C1. A1
  // is as it was shown.
  const form = {
    nhom: [{ ...nhom[0]!, kieuThe: '', khop: ['ĐỘI XE'], lamSau: false }],
    xe: { A1: { to: 'Tổ 1', soCho: '', ghiChu: '' }, B1: { to: ' ', soCho: '' }, C1: { ghiChu: ' mới ' } },
  }
  const { nhom: groups, xe } = mergedCatalogue({ shown: before, mine: form, stored })
  expect(groups.map(({ id, kieuThe }) => [id, kieuThe])).toEqual([
    ['xe', 'Mỗi xe 1 thẻ'],
    ['moi', ''],
  ])
  // A1 takes the colleague's team because the form did not change it. B1 goes, as a lone space is
  // trimmed to nothing, and OLD stays because the form does not mention it.
  expect(xe).toEqual({ A1: { to: 'Tổ 7' }, OLD: { to: 'x' }, C1: { ghiChu: 'mới' } })
})
