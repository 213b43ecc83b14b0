/*
 * Tries the completion of a time when its field is left, and the mask that shapes one key by key.
 */
import { expect, test, vi } from 'vitest'
import { modules, publish } from '#utils/modules'
import { fixTime, maskEntry } from './time-masks'

test('a time of rolling is completed when its field is left; what is no time is taken out', () => {
  const told = vi.fn()
  const { showToast } = modules
  publish({ showToast: told })
  const input = document.createElement('input')
  const fixed = (typed: string) => {
    input.value = typed
    fixTime(input)
    return input.value
  }
  expect(['7', '23h5', '0407', '4h7', ''].map(fixed)).toEqual(['07:00', '23:05', '04:07', '04:07', ''])
  expect(told).not.toHaveBeenCalled()
  // "407" is split greedily into hour 40 and minute 7, hence refused like hour 24.
  expect(['24:00', '407'].map(fixed)).toEqual(['', ''])
  expect(told).toHaveBeenCalledTimes(2)
  publish({ showToast })
})

test.each([
  ['407', '04:07'],
  ['1275', '12:59'],
  ['2400', '23:00'],
  ['1:30', '01:30'],
  ['1h30', '01:30'],
  ['0615', '06:15'],
])('%s typed key by key in a table is %s', (typed, time) => {
  // Each result is typed on, so the mask must cope with its own output.
  expect(typed.split('').reduce((text, key) => maskEntry(text + key), '')).toBe(time)
})
