import { expect, test } from 'vitest'
import { convertVoiceToLotName, pronounceLotName, voiceToLotQuery } from './spoken'

test.each([
  ['lô một trăm lẻ năm', '105'],
  ['hai mươi tư', '24'],
  ['tư mười', 'tu 10'],
  ['một trăm hai mươi', '120'],
  ['Đi đến lô hai trăm Veloa', '200 va'],
  ['về lô 112', '112'],
  ['vê loa một một hai', 'va 112'],
  ['đến lô 11 chấm 2 đội sa vên', '11 2 sv'],
  ['bê 12', 'b12'],
  ['VA109', 'va 109'],
  ['cho tôi đi đến', ''],
])('heard "%s" searches "%s"', (heard, query) => expect(voiceToLotQuery(heard)).toBe(query))

test('numbers and teams become names of lots, and names become words', () => {
  const said = ['112 veloa', 'Sarvel 7', 'quen bi 3', 'đội nào đó', 'JV 4', '5 xyz abc']
  expect(said.map(convertVoiceToLotName)).toEqual(['VA-112', 'SV-7', 'QB-3', null, 'JV-4', null])
  expect(['VA-109', 'XY-1', 'Nhà máy'].map(pronounceLotName)).toEqual(['Veloa lô 109', 'XY lô 1', 'Nhà máy'])
})
