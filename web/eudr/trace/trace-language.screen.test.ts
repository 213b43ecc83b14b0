/*
 * Holds trolleyName to a number with its day, month first in English and day first in Vietnamese.
 */
import { expect, test } from 'vitest'
import { trolleyName, setLanguage } from './trace-language'

test('buyers read of which day a trolley is, not the key under which its package keeps it', () => {
  // Called anew after each setLanguage, as the text depends on it.
  const names = () => ['73~0213', '73~0213~5', 73].map(trolleyName)
  setLanguage('en')
  expect(names()).toEqual(['73 (02-13)', '73 (02-13)', '73'])
  setLanguage('vi')
  expect(names()).toEqual(['73 (13/02)', '73 (13/02)', '73'])
})
