/*
 * Checks the rules behind the minutes without a page or a database: reading typed times, building
 * and counting codes, joining what two people entered, and telling when a paper is too old to
 * sign. The expected values are written out by hand, so a change to a rule shows up here as a
 * changed example.
 */
import { expect, test } from 'vitest'
import { initialsOf, pointPart, teamPart, shortName, codeStart, lastNumber, withNumber } from './code'
import { laidOver } from './entered'
import { type Minutes, staleToSign } from './rights'
import { readTime, minutesStamp } from './values'

test('a typed time becomes HH:MM, or none', () => {
  // Object keys arrive as strings, so 7 is tested as '7'. The colon in '12:5' carries no weight:
  // the digits 125 are read as 01:25. Hour 24 and minute 60 give undefined, while an empty entry
  // stays empty.
  const cases = { '': '', 7: '07:00', 730: '07:30', 1230: '12:30', '12:5': '01:25', 2400: undefined, 1260: undefined }
  for (const [typed, time] of Object.entries(cases)) expect(readTime(typed), typed).toBe(time)
})

test('the code of minutes names day, team, point and group, and counts on', () => {
  expect([initialsOf('Đội Cây Xanh', 1), initialsOf('Đội Cây Xanh', 2), initialsOf('Đội 3', 1)]).toEqual([
    'CX',
    'CAXA',
    '3',
  ])
  // pointPart cuts at the underscore first, so nothing after it can enter the code.
  expect([shortName('Điểm giao mủ Số 5'), shortName('Tổ 12'), pointPart('Tổ SX 12_Veloa')]).toEqual(['SO5', '12', '12'])

  const teams = [
    { idphongban: 'A', ten_doi: 'Đội Cây Xanh', prefix: '' },
    { idphongban: 'B', ten_doi: 'Đội Cầu Xây', prefix: '' },
    { idphongban: 'C', ten_doi: 'Đội Chợ Xưa', prefix: ' cx ' },
  ]
  // C has a prefix, which is trimmed and put in capitals, and is left out when initials are
  // compared. A and B both shorten to CX, so each takes two letters a word.
  expect(teams.map(({ idphongban }) => teamPart(idphongban, teams))).toEqual(['CAXA', 'CAXA', 'CX'])

  const start = codeStart('2026-11-19', 'CX', 'SO5', 'tgs2')
  expect(start).toBe('GS-261119-CX-SO5-T2-')
  // "bis" is no number and counts as 0, and T1-09 belongs to another group, so 7 is the largest.
  expect(lastNumber(start, [`${start}01`, `${start}07`, `${start}bis`, 'GS-261119-CX-SO5-T1-09', undefined])).toBe(7)
  expect([withNumber(start, 8), withNumber(start, 100)]).toEqual([`${start}08`, `${start}100`])
})

test('of two people who entered the same item, one of them without a network, neither loses a word', () => {
  const stored = {
    gioCao: '02:30',
    gioTrut: '',
    nhanXet: 'Đủ người',
    vuon: 'sach|co',
    _boi: 'an',
    _ten: 'An',
    _luc: '2026-11-19T07:00:00',
  }
  const by = { uid: 'binh', ten: 'Bình' }
  // With nothing in `seen`, any stored value counts as news to him; only the fourth case says that
  // he knew 02:30.
  const entered = (block: string, fields: object, luc: string, seen = {}) =>
    laidOver(block, stored, { fields: { ...fields }, seen, luc }, by)
  // One hour on either side of the stored 07:00. Such stamps compare correctly as plain text.
  const [later, earlier] = ['2026-11-19T08:00:00', '2026-11-19T06:00:00']
  const note = 'Đủ người\nGiờ bắt đầu cạo: '
  const cases: [ReturnType<typeof laidOver>, object][] = [
    [entered('m1', { gioTrut: '09:00' }, earlier), { gioTrut: '09:00' }],
    [entered('m1', { gioCao: '02:45' }, later), { gioCao: '02:45', nhanXet: `${note}02:30 (An)` }],
    [entered('m1', { gioCao: '02:45' }, earlier), { gioCao: '02:30', nhanXet: `${note}02:45 (Bình)` }],
    [entered('m1', { gioCao: '02:45' }, later, { gioCao: '02:30' }), { gioCao: '02:45' }], // he has seen it
    [entered('m1', { nhanXet: 'Mở cửa muộn' }, earlier), { nhanXet: 'Đủ người\nMở cửa muộn' }],
    [entered('m1', { nhanXet: 'Đủ người' }, later), { nhanXet: 'Đủ người' }],
    [entered('m2', { vuon: 'co|benh' }, later), { vuon: 'sach|co|benh' }],
  ]
  for (const [found, expected] of cases) expect(found).toEqual(expected)
})

test('a paper from before a change is not signed; a phone whose clock runs ahead keeps nobody from signing', () => {
  // Built a minute ago, so that a change 30 seconds later still lies in the past, while one nine
  // hours later can only come from a wrong clock.
  const built = Date.now() - 60_000
  const changed = (at: number) =>
    !!staleToSign({ trangThai: 'choKy', pdfLuc: built, m1: { _luc: minutesStamp(at) } } as Minutes)
  expect([built - 60_000, built + 30_000, built + 9 * 3_600_000].map(changed)).toEqual([false, true, false])
})
