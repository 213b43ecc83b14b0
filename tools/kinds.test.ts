/*
 * Compares the kinds freshly derived from the types with those stored in the JSON.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { KINDS, readKinds } from './kinds'

test('the kinds follow the types of the records', () => {
  expect(readKinds(), 'a type has changed: npm run kinds').toEqual(JSON.parse(readFileSync(KINDS, 'utf8')))
})
