/*
 * Checks the time reckoning of the coagulum line without a page or a store. `campaignWindows`
 * turns the shifts of three production days into the windows that typed times, production days and
 * the nearest shift are then read against. The later tests reckon which oven setting holds at a
 * moment and when a trolley leaves, the latter from the same windows. The expected values are
 * written as day of the month and time, so that a slip over midnight shows at once.
 */
import { expect, test } from 'vitest'
import type { DryingTrolley } from '#records/line-records'
import { absoluteMinutes, fromAbsoluteMinutes } from '#utils/dates'
import { ovenDayOf, productionDayAt, shiftNear, typedMinute } from './campaign-clock'
import { type CampaignTrolley, campaignTimes, ovenSettings, settingAt } from './campaign-oven'
import { dayNumber } from '#sanxuat/core/clock'
import { campaignWindows } from './campaign-windows'

/**
 * Both shifts belong to the production day on which they end. For the 10th, SX-3 runs from 22:00
 * on the 9th to 06:00, and SX-1 from there to 14:00. From 14:00 to 22:00 there is no shift, and
 * several cases below need that gap.
 */
const shifts = (day: string) => [
  { code: 'SX-3', name: 'Ca 3', startTime: '22:00', endTime: '06:00', prodDate: day },
  { code: 'SX-1', name: 'Ca 1', startTime: '06:00', endTime: '14:00', prodDate: day },
]
const days = ['2026-03-09', '2026-03-10', '2026-03-11']
const windows = campaignWindows(new Map(days.map((day) => [day, shifts(day)])))
const at = (day: string, time: string) => absoluteMinutes(`2026-03-${day}`, time)!
const shown = (minute: number | null) => {
  if (minute === null) return '—'
  const { day, time } = fromAbsoluteMinutes(minute)
  return `${day.slice(8)} ${time}`
}

test('a production day begins in the evening before, with its first shift', () => {
  // The remainder by 1440 drops the date, so `typedMinute` gets a bare time of day and must find
  // the date itself. 23:15 falls into SX-3 and so on the 9th; 21:00 lies in no shift and stays on
  // the 10th.
  const typed = (time: string) => shown(typedMinute(windows, dayNumber('2026-03-10'), at('10', time) % 1440))
  expect(['23:15', '05:00', '21:00', '22:00'].map(typed)).toEqual(['09 23:15', '10 05:00', '10 21:00', '09 22:00'])
  // Turns the day number into a day of the month. 14:10 lies in the gap and still counts to the
  // 10th, while 22:00 opens the 11th.
  const day = (date: string, time: string) => productionDayAt(windows, at(date, time)) - dayNumber('2026-03-01') + 1
  expect([day('09', '22:00'), day('10', '13:59'), day('10', '14:10'), day('10', '22:00')]).toEqual([10, 10, 10, 11])
  const near = (date: string, time: string) => {
    const found = shiftNear(windows, at(date, time))
    return found && `${found.exact ? '' : '~'}${found.window.code}`
  }
  // The tilde marks a time outside the shift found. 14:10 is ten minutes after SX-1 and 21:50 ten
  // minutes before the next SX-3; the 20th is days away from the last window, so nothing is found.
  expect([near('10', '03:40'), near('10', '14:10'), near('10', '21:50'), near('20', '08:00')]).toEqual([
    'SX-3',
    '~SX-1',
    '~SX-3',
    undefined,
  ])
  // The outer times lie 20 minutes before the first shift begins and after the last one ends.
  expect(Object.values(ovenDayOf(shifts('2026-03-10'))!)).toEqual(['21:40', '22:00', '14:00', '14:20'])
})

test('from a moment on the oven is set otherwise; what the change leaves open is as in the beginning', () => {
  // The changes are given out of order, and one has no time. From 08:00 the cycle is 15 * 60 + 30
  // = 930 seconds, and the cap of 0 leaves the 24 trolleys. The change at 12:00 names no interval,
  // so the cycle goes back to 1200 instead of staying at 930.
  const settings = ovenSettings({ cycle: 1200, trolleys: 24 }, [
    { date: '2026-03-10', time: '12:00', cap: 20 },
    { date: '2026-03-10', time: '08:00', intMin: 15, intSec: 30, cap: 0 },
    { date: '2026-03-10', time: '' },
  ])
  // `settingAt` counts in seconds, `at` in minutes.
  const set = (time: string) => {
    const { cycle, trolleys } = settingAt(settings, at('10', time) * 60)
    return [cycle, trolleys]
  }
  expect(['07:59', '08:00', '12:00'].map(set)).toEqual([
    [1200, 24],
    [930, 24],
    [1200, 20],
  ])
})

test('a trolley that enters pushes the first one out; typed exits and those of earlier days stay', () => {
  const stored = (trolleyNo: number, date: string, timeIn: string, timeOut = '', exit = ''): CampaignTrolley => ({
    date: `2026-03-${date}`,
    trolleyNo,
    timeIn,
    stored: {
      trolleyNo,
      timeIn,
      timeOut,
      entryAbs: at(date, timeIn),
      ...(timeOut && { exitAbs: at(exit || date, timeOut) }),
    },
  })
  // The oven holds two trolleys, so the third entry, at 07:40, is what pushed out number 1 of the
  // 9th.
  const before = [
    stored(1, '09', '07:00:00', '07:40:00'), // left on an earlier production day
    stored(2, '09', '07:20:00', '08:00:00', '10'), // as reckoned: number 1 of the next day pushed it
    stored(3, '09', '07:40:00', '08:25:00', '10'), // typed
    stored(1, '10', '08:00:00'),
    stored(2, '10', '08:20:00'),
  ]
  const times = (rows: readonly CampaignTrolley[], anew = false) =>
    campaignTimes(rows, {
      windows,
      day: '2026-03-10',
      settings: ovenSettings({ cycle: 1200, trolleys: 2 }, []),
      before: {
        trolleys: before.map(({ date, stored: one }) => ({ date, stored: one as DryingTrolley })),
        settings: ovenSettings({ cycle: 1200, trolleys: 2 }, []),
      },
      anew,
    }).map(({ exit, timeOut }) => `${shown(exit)} ${timeOut}`.trim())
  const new3 = { date: '2026-03-10', trolleyNo: 3, timeIn: '08:40:30' }
  // The new trolley finds numbers 1 and 2 of the 10th inside and pushes out number 1 at its own
  // entry. The exit typed as 08:25 does not move.
  expect(times([...before, new3])).toEqual([
    '09 07:40 07:40:00',
    '10 08:00 08:00:00',
    '10 08:25 08:25:00',
    '10 08:40 08:40:30',
    '—',
    '—',
  ])
  // One entered in between, and the order of the rows does not matter.
  const late = { date: '2026-03-10', trolleyNo: 3, timeIn: '23:30' }
  // 23:30 belongs to the evening of the 9th, so the late row enters third from last. It pushes out
  // number 2 of the 9th, whose reckoned 08:00 gives way, and is itself pushed out at 08:20.
  expect(times([late, ...before])).toEqual([
    '10 08:20 08:20:00',
    '09 07:40 07:40:00',
    '09 23:30 23:30:00',
    '10 08:25 08:25:00',
    '—',
    '—',
  ])
  // Reckoned anew, the typed 08:25 is given up for 08:20, the entry of number 2 on the 10th.
  expect(times(before, true)[2]).toBe('10 08:20 08:20:00')
  // Typed over: the first such time after the entry, also on the next day.
  expect(times([{ ...before[4]!, typedOut: '06:10' }])).toEqual(['11 06:10 06:10'])
  // After a day without work it leaves on the day in view, not on the one after its entry.
  const rested = { date: '2026-03-08', trolleyNo: 9, timeIn: '10:10' }
  expect(times([{ ...rested, typedOut: '06:20' }])).toEqual(['10 06:20 06:20'])
})
