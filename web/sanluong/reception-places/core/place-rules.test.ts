/*
 * Checks the rules for reception points from stored or pasted text to the note shown beside a
 * place. Stored documents are reduced to usable coordinates, names are turned into map labels, and
 * a place is judged by its distance to lots built at known distances. The last tests follow a
 * copied table through cells, rows and coordinates, then match its loose team and point names.
 */
import { expect, test } from 'vitest'
import { copiedCells } from '#utils/page/clipboard'
import type { Plot } from '#records/plots'
import { checkPlace, docToaDo, fullLabelOfPoint, namesPoint, namesTeam, pastedPlaces, placesOf } from './place-rules'

test('stored places: those of today, the single one of older documents, none that is no place', () => {
  expect(placesOf({ lat: '11.2', lng: 106.7, ghiChu: 'cổng' })).toEqual([{ lat: 11.2, lng: 106.7, ten: 'cổng' }])
  // `Number` turns both '' and null into 0, so blanks must be refused first, or an empty field
  // would become a real place on the equator.
  const diem = [{ lat: 11, lng: 106 }, { lat: '', lng: 106 }, { lat: null, lng: 1 }, null] as never
  expect(placesOf({ diem })).toEqual([{ lat: 11, lng: 106, ten: '' }])
  expect(placesOf({})).toEqual([])
})

test('names on the map', () => {
  expect(fullLabelOfPoint('Tổ SX 2_Jalvo', 'Đội sản xuất jalvo')).toBe('Điểm tiếp nhận 2 · Jalvo')
  // The "to 5" inside "Auto 5" follows a letter, so it is no numbered point and the name stays
  // without a team.
  expect(fullLabelOfPoint('Trạm Auto 5', 'Đội Jalvo')).toBe('Trạm Auto 5')
})

const north = (metres: number) => 11 + metres / 111_195
/** A lot whose nearest corner lies so many metres north of the point 11, 106. */
const lot = (idphongban: string, metres: number) =>
  ({
    name: `lô ${idphongban}`,
    idphongban,
    geometry: { type: 'Polygon', coordinates: [[[106, north(metres)], [106, north(metres + 300)], [106.001, north(metres + 300)]]] }, // prettier-ignore
  }) as Plot
const check = (plots: Plot[], inside?: Plot) =>
  checkPlace({ lat: 11, lng: 106 }, 'J', inside, plots, (id) => `Đội ${id}`)

// At 700 m other teams are not looked at, since that starts beyond 800. At 900 a foreign lot must
// be three times nearer: 200 × 3 is, 400 × 3 is not. Beyond 2000 the warning comes regardless, and
// 1000 × 3 exceeds 2500, so no other team is named.
test.each([
  [[lot('J', 700), lot('V', 10)], 'ok', '✓ 11, 106 · cách lô của đội 700 m'],
  [[lot('J', 900), lot('V', 200)], 'warn', 'lại sát lô lô V của Đội V (200 m) — kiểm lại'],
  [[lot('J', 900), lot('V', 400)], 'ok', '900 m'],
  [[lot('J', 2500), lot('V', 1000)], 'warn', '⚠ Cách lô gần nhất của Đội J tới 2,5 km — kiểm lại đội/điểm tiếp nhận'],
])('a place far from the lots of its own team is told (%#)', (plots, tone, text) => {
  const note = check(plots)
  expect(note.tone).toBe(tone)
  expect(note.text).toContain(text)
})

test('a place in a lot of another team is told first', () => {
  expect(check([lot('J', 5)], lot('V', 0)).text).toContain('nằm trong lô lô V của Đội V')
  expect(check([lot('J', 5)], lot('J', 0)).text).toBe('✓ 11, 106 · trong lô lô J')
})

test('a copied table: cells with quotes and line breaks, teams written once, latitude and longitude in two cells', () => {
  // A spreadsheet puts a cell with a line break in quotes and doubles the quotes within it.
  const dms = '"10°45\'30.5""N\n106°40\'12""E"'
  expect(copiedCells(`a "b"\t${dms}\r\n\t\n c \t`)).toEqual([
    ['a "b"', '10°45\'30.5"N\n106°40\'12"E'],
    ['', ''],
    ['c', ''],
  ])
  // The heading goes because it has no digit after its first cell. The blank team takes Jalvo from
  // above, and its two decimal-comma cells are joined into one place.
  const text = `Đội\tTổ\tTên\tToạ độ\nJalvo\tTổ 2\tCổng\t${dms}\n\t03\t11,123456\t106,123456\t\nJ\t4`
  const rows = pastedPlaces(text)
  expect(rows.map(({ team, point, ten }) => [team, point, ten])).toEqual([
    ['Jalvo', 'Tổ 2', 'Cổng'],
    ['Jalvo', '03', ''],
    ['J', '4', ''],
  ])
  // 10 + 45/60 + 30.5/3600 = 10.7584722.
  expect(rows.map(({ place }) => docToaDo(place))).toEqual([
    { lat: 10.7584722, lng: 106.67 },
    { lat: 11.123456, lng: 106.123456 },
    null,
  ])
})

test('teams and reception points as people write them', () => {
  const team = (cell: string) => namesTeam(cell, 'Đội sản xuất Jalvo', 'DV.PB.J')
  expect(['jalvo', 'Đội Jalvo', 'J', 'dv.pb.j', 'JAL VO', 'Ja', ''].map(team)).toEqual([
    true,
    true,
    true,
    true,
    true,
    false,
    false,
  ])
  const point = (cell: string, code = 'DV.PB.J.BP.9') => namesPoint(cell, 'Tổ SX 2_Jalvo', code)
  // The name holds 2 and the code ends in 9, and either will do. Numbers are compared whole, so 12
  // does not match 2, while "1,2" equals the code ending 1.2.
  expect([point('Tổ 02'), point('9'), point('1'), point('12'), point('1,2', 'X.BP.1.2')]).toEqual([
    true,
    true,
    false,
    false,
    true,
  ])
})
