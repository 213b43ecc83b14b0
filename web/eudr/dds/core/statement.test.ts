import { expect, test } from 'vitest'
import { countryCode } from './statement'

test.each([
  ['Mỹ', 'US'], // "MY" is Malaysia
  ['MY', 'MY'],
  ['Áo', 'AT'], // "AO" is Angola
  ['Ý', 'IT'],
  ['Campuchia', 'KH'],
  ['Đức ', 'DE'],
  ['Atlantis', ''],
])('buyers and authorities read %s as the country %s', (name, code) => expect(countryCode(name)).toBe(code))
