/*
 * Pins down how heard Vietnamese becomes a search for a lot, and how lot names become speakable
 * words. Sentences go through voiceToLotQuery alone or, where digits are ambiguous, through
 * lotsHeard with a search over three made-up lots. The last test covers reception points and the
 * ends of a route.
 */
import { expect, test } from 'vitest'
import { laCauDiemGiao } from '#danduong/search/places'
import { findLots, lotEntry } from '#danduong/search/lot-search'
import { lotsHeard } from './heard-lots'
import { convertVoiceToLotName, pronounceLotName, spokenEnd, spokenPoint, voiceToLotQuery } from './spoken'

// "tư" is four only after a number: "hai mươi tư" gives 24, while "tư mười" keeps "tu" and gives
// 10. Request words such as "về" and "lô" fall away, so a sentence made only of them leaves an
// empty query.
test.each([
  ['lô một trăm lẻ năm', '105'],
  ['hai mươi tư', '24'],
  ['tư mười', 'tu 10'],
  ['một trăm hai mươi', '120'],
  ['Đi đến lô hai trăm Veloa', '200 va'],
  ['về lô 112', '112'],
  ['lấy mủ lô ba chấm sáu Tirnu', '3 6 tr'],
  ['dẫn em vô lô 3.6 đội sản xuất Tirnu nha', '3 6 tr'],
  ['chạy vào lô ba chấm sáu tê rờ', '3 6 tr'],
  ['V A 109', 'va 109'],
  ['về tổ 3', 'to 3'],
  ['về sa ven lô 7', 'sv 7'],
  ['lô 109 vê lô a', '109 va'],
  ['vê loa một một hai', 'va 112'],
  ['đến lô 11 chấm 2 đội sa vên', '11 2 sv'],
  ['bê 12', 'b12'],
  ['VA109', 'va 109'],
  ['lo so 3.6 doi Tiru', '3 6 tr'],
  ['lô 3.6 trồng năm 1997', '3 6 1997'],
  ['cho tôi đi đến', ''],
])('heard "%s" searches "%s"', (heard, query) => expect(voiceToLotQuery(heard)).toBe(query))

// A name without a number gives null, as do words that match no team. In the other direction an
// unknown code is spoken as it stands, and a name without a hyphen comes back unchanged.
test('numbers and teams become names of lots, and names become words', () => {
  const said = ['112 veloa', 'Sarvel 7', 'quen bi 3', 'đội nào đó', 'JV 4', '5 xyz abc']
  expect(said.map(convertVoiceToLotName)).toEqual(['VA-112', 'SV-7', 'QB-3', null, 'JV-4', null])
  expect(['VA-109', 'XY-1', 'Nhà máy'].map(pronounceLotName)).toEqual(['Veloa lô 109', 'XY lô 1', 'Nhà máy'])
})

test('"ba sáu" is lot 36 and lot 3.6: where both are there, the person chooses', () => {
  const lot = (doi: string, so: string) =>
    lotEntry({
      f: null,
      name: `${doi}-${so}`,
      malo: `${doi}-${so}-2010`,
      doi,
      so,
      to: '',
      nam: '',
      dt: 0,
      giong: '',
      center: null,
    })
  const lots = [lot('VA', '36'), lot('TR', '3.6'), lot('VA', '136')]
  const heard = (text: string) => {
    const { results, isOpen } = lotsHeard(text, (query) => findLots(query, lots))
    return [results.map(({ name }) => name), !!isOpen]
  }
  // Two digits said one by one may be 3.6 as well as 36, so both lots are offered. Naming the team
  // settles it, while "36" in figures or "ba mươi sáu" is one number and also finds 136.
  expect(heard('lô ba sáu')).toEqual([['VA-36', 'TR-3.6'], true])
  expect(heard('lô ba sáu Tirnu')).toEqual([['TR-3.6'], false])
  expect(heard('lô 36 Tirnu')).toEqual([['TR-3.6'], false])
  expect(heard('lô 36')).toEqual([['VA-36', 'VA-136'], false])
  expect(heard('lô ba mươi sáu')[0]).toEqual(['VA-36', 'VA-136'])
})

test('a hundred is no station; places are heard with their numbers', () => {
  expect(['lô một trăm lẻ năm', 'trạm số ba'].map(laCauDiemGiao)).toEqual([false, true])
  expect(['trạm số ba', 'Tổ mười hai', 'tổ 1.2'].map(spokenPoint)).toEqual(['diem so 3', 'to 12', 'tổ 1.2'])
  expect(['lô ba chấm sáu Tirnu', 'đội Veloa'].map(spokenEnd)).toEqual(['3 6 tr', 'đội Veloa'])
})
