/*
 * Checks the rules by which readings are judged, summed up, drawn and turned into alerts, on small
 * series whose results can be worked out by hand. One judge with known limits serves all the
 * tests, and a small builder makes most of the readings from bare values. Functions that depend on
 * the present time are given it, so no result hangs on the clock of the machine. The last test
 * hands the state of one check to the next: its steps must keep their order.
 */
import { expect, test } from 'vitest'
import type { ReadingDay } from '#records/environment'
import { compliance, decimateSeries, forecastETA, sparkPoints, stats, stStatus } from './analytics'
import { checkSince, checkStation } from './alert-check'
import { buildSummary, episodes } from './episodes'
import { chartSeries, rebuildCategoryAxis } from './series'
import { flatten, judgeBy, plausible, standardOf, thText, tsMs } from './limits'

/**
 * COD and TSS both come to 100 × 0.9 × 1.1 = 99. TSS has its own early warning at 70%, so that a
 * share of one parameter can be told from the general 85%.
 */
const judge = judgeBy(standardOf({ COD: { max: 100 }, TSS: { max: 100, pre: 0.7 }, coef: { Kq: 0.9, Kf: 1.1 } }))
const day = '2026-03-02'
/**
 * Minutes of the day as HH:MM: 600 gives 10:00. The hour does not wrap at midnight.
 */
const clock = (minute: number) =>
  `${String(Math.floor(minute / 60)).padStart(2, '0')}:${String(minute % 60).padStart(2, '0')}`
/**
 * `first` is the minute of the day of the first value, `step` the minutes between two. The values
 * pass through flatten as a day's document would.
 */
const readings = (values: object[], first = 600, step = 1) => {
  const points = values.map((one, at) => ({ t: clock(first + at * step), ...one }))
  return flatten([{ tag: 'A', date: day, points }]).get('A')!
}

test('values are held against C × Kq × Kf; early warning begins below it, and broken sensors say nothing', () => {
  expect(judge.THRESHOLDS).toMatchObject({
    COD: { max: 99 },
    pH: { min: 6, max: 9 },
    Temp: { max: 40 },
    Color: { max: 50 },
  })
  expect(judge.cmaxText('COD')).toEqual(['Cmax = C × Kq × Kf = 100,00 × 0,90 × 1,10 = ', '99,00 mg/L'])
  expect(judgeBy(standardOf(null)).cmaxText('COD')).toEqual(['Cmax = ', '75,00 mg/L'])
  const says = (p: 'COD' | 'TSS' | 'pH', v: number) =>
    judge.evalParam(p, v) === 'bad' ? 'bad' : judge.preAlarm(p, v) ? 'early' : 'ok'
  // Both edges count: 99 × 0.85 = 84.15 and 99 × 0.7 = 69.3 already warn, while 99 itself does not
  // exceed yet. pH 0 and COD -5 are no measurements, so they are 'ok' and not 'bad'.
  for (const [p, v, said] of [
    ['COD', 99, 'early'],
    ['COD', 99.01, 'bad'],
    ['COD', 84.15, 'early'],
    ['COD', 84, 'ok'],
    ['TSS', 69.3, 'early'],
    ['TSS', 69.2, 'ok'],
    ['pH', 5.9, 'bad'],
    ['pH', 0, 'ok'],
    ['COD', -5, 'ok'],
  ] as const)
    expect([p, v, says(p, v)]).toEqual([p, v, said])
  expect([plausible('pH', 0), plausible('pH', 72), plausible('COD', 0)]).toEqual([false, false, true])
  expect([303, 41].map((v) => [plausible('Temp', v), judge.evalParam('Temp', v)])).toEqual([
    [false, 'ok'],
    [true, 'bad'],
  ])
  expect([judge.prePct('TSS'), judge.prePct(), judge.preMixed(), thText(judge, 'pH')]).toEqual([70, 85, true, '6 – 9'])
  // A share of 0, of 1 or above 1 is not taken; the general 0.85 stands in.
  for (const preAlarmPct of [0, 1, 1.2]) expect(standardOf({ preAlarmPct }).PRE_PCT).toBe(0.85)
  expect(standardOf({ coef: { Kq: 0 } }).COEF).toEqual({ Kq: 1, Kf: 1 })
})

test('statistics, compliance and the status of a station', () => {
  expect(stats([])).toBeNull()
  expect(stats([5])).toMatchObject({ n: 1, mean: 5, chg: 0 })
  // The first half has a mean of 0, from which no percentage can be reckoned: the change is given
  // as 0.
  expect(stats([0, 0, 2, 2])?.chg).toBe(0)
  expect(stats([0, 7, -1, null], 'pH')).toMatchObject({ n: 1, min: 7, max: 7 })
  const half = readings(Array(50).fill({ COD: 50 }), 600, 100 / 49)
  expect(compliance([half[0]!], judge)).toEqual({ rate: 100, uptime: 100, exceed: 0 })
  const spread = readings([{ COD: 50 }, { COD: 120 }, { Flow: 3 }, { pH: 0 }], 600, 2)
  // COD 50 and 120 are the two values that count, one of them beyond 99: 50%. Four readings over a
  // span of six minutes give the uptime of 4 / 6.
  expect(compliance(spread, judge)).toMatchObject({ rate: 50, exceed: 1, uptime: (4 / 6) * 100 })
  const [last] = readings([{ COD: 120 }])
  const after = (minutes: number) => tsMs(last!.ts) + minutes * 60_000
  // Sixty minutes of silence are still allowed; the status turns at more than that.
  expect([60, 61].map((minutes) => stStatus(last, judge, after(minutes)))).toEqual(['danger', 'off'])
  // Times of the stations are read as UTC+7, whatever the zone of the machine.
  expect(tsMs(`${day} 05:50`)).toBe(Date.parse('2026-03-01T22:50:00Z'))
})

test('a forecast needs eight rising values below the limit; long series keep their peaks', () => {
  const rising = (count: number, from = 50) => readings(Array.from({ length: count }, (_, at) => ({ COD: from + at })))
  const eta = (list: ReturnType<typeof rising>) => forecastETA(list, 'COD', judge, tsMs(`${day} 10:30`))
  expect(eta(rising(7))).toBeNull()
  // From 50 to 57 at one a minute is 60 an hour; the 42 left to 99 take 0.7 hours.
  expect(eta(rising(8))).toBeCloseTo((99 - 57) / 60, 5)
  // 92 to 99 has reached the limit already, and a level line never will.
  expect([eta(rising(8, 92)), eta(readings(Array(9).fill({ COD: 50 })))]).toEqual([null, null])
  // The three hours before 13:08 begin at 10:08, one minute after the last reading.
  expect(forecastETA(rising(8), 'COD', judge, tsMs(`${day} 13:08`))).toBeNull()
  expect(sparkPoints(readings([{ pH: 7 }, { pH: 0 }, { pH: 8 }]), 'pH', tsMs(`${day} 12:00`))).toBe(
    '0.0,22.0 100.0,0.0',
  )

  const series = Array.from({ length: 1000 }, (_, x) => ({ x, y: x === 501 ? 99 : x % 7 }))
  const thin = decimateSeries(series, 600)
  // 1000 points in stretches of 3 make 334 stretches, with at most two points kept of each: 668, a
  // little above the 600 asked for.
  expect(thin.length).toBeLessThanOrEqual(668)
  expect(thin).toContainEqual({ x: 501, y: 99 })
  expect(thin.every(({ x }, at) => !at || x > thin[at - 1]!.x)).toBe(true)
  expect(decimateSeries(series.slice(0, 600), 600)).toHaveLength(600)
})

test('limits stand in a chart of one station and at most two parameters, and all lines share one axis', () => {
  const one = readings([{ COD: 50, pH: 7, TSS: 20 }, { COD: 60 }])
  const other = readings([{ COD: 40 }], 602)
  const drawn = (tags: [string, typeof one][], ...ticked: ('COD' | 'pH' | 'TSS')[]) =>
    chartSeries(new Map(tags), new Set(ticked), judge, (tag) => `Trạm ${tag}`)
  const labels = (...given: Parameters<typeof drawn>) => drawn(...given).map(({ label }) => label)
  // The lines keep the order of the parameters, not that in which they were ticked.
  expect(labels([['A', one]], 'pH', 'COD')).toEqual(['COD', 'pH', 'COD — ngưỡng', 'pH — ngưỡng'])
  expect(labels([['A', one]], 'pH', 'COD', 'TSS')).toEqual(['COD', 'pH', 'TSS'])
  const both: [string, typeof one][] = [['B', other], ['A', one]] // prettier-ignore
  expect(labels(both, 'COD')).toEqual(['Trạm A · COD', 'Trạm B · COD'])
  // The axis joins the times of both stations; a line has null where its station sent nothing.
  expect(rebuildCategoryAxis(drawn(both, 'COD'))).toEqual({
    labels: ['10:00 03-02', '10:01 03-02', '10:02 03-02'],
    values: [
      [50, 60, null],
      [null, null, 40],
    ],
  })
})

test('hits are summed up by station, parameter and kind, and joined to episodes', () => {
  const values = [{ pH: 5 }, { pH: 5.5 }, { pH: 0 }, { pH: 7 }, { COD: 99 }, { COD: 100 }, { COD: 130 }]
  const points = values.map((one, at) => ({ t: clock(600 + at), ...one }))
  const docs: ReadingDay[] = [
    { tag: 'A', date: day, points },
    { tag: '', date: day, points },
  ]
  const items = buildSummary(docs, judge)
  // pH 0 is dropped and 7 is fine, so pH has two hits, both under its lower limit, with the lowest
  // as the worst. The document without a tag adds nothing.
  expect(items.map(({ key, count, under, worst }) => [key, count, under, worst.v])).toEqual([
    ['s|A|COD|exceed', 2, 0, 130],
    ['s|A|COD|prealarm', 1, 0, 99],
    ['s|A|pH|exceed', 2, 2, 5],
  ])
  const hit = (t: string, v = 1) => ({ ts: `${day} ${t}`, v })
  const found = episodes([
    hit('23:58'),
    hit('23:59', 3),
    { ts: '2026-03-03 00:01', v: 2 },
    { ts: '2026-03-03 00:07', v: 1 },
  ])
  // Midnight does not part an episode. 23:58 to 00:01 lasts 4 minutes with both ends counted;
  // 00:07 comes six minutes later, more than the five allowed, and begins a new one.
  expect(found.map(({ n, dur, mx }) => [n, dur, mx])).toEqual([
    [3, 4, 3],
    [1, 1, 1],
  ])
})

test('the check reports a change for the worse, and what lasts only once', () => {
  let state = { to: `${day} 09:59` }
  const look = (t: string, point: object) => {
    const checked = checkStation(state, [{ t, ts: `${day} ${t}`, ...point }], judge, tsMs(`${day} ${t}`))
    state = checked.state
    return checked.found.map(({ kind, param, direction }) => [kind, param, direction].filter(Boolean).join(' '))
  }
  expect(look('10:00', { COD: 90 })).toEqual(['prealarm COD'])
  expect(look('10:15', { COD: 110, pH: 5 })).toEqual(['exceed COD', 'exceed pH under'])
  expect(look('10:30', { COD: 112, pH: 0 })).toEqual(['sensor pH'])
  // pH 5 is not told again: the broken sensor at 10:30 left the violation of 10:15 standing.
  expect(look('10:45', { COD: 'Lỗi', pH: 5 })).toEqual(['sensor COD'])
  // COD falls from exceeding to a warning, which is no change for the worse. Both states are
  // lowered here, so the next look reports them anew.
  expect(look('11:00', { COD: 90, pH: 7 })).toEqual([])
  expect(look('11:15', { COD: 110, pH: 5 })).toEqual(['exceed COD', 'exceed pH under'])
  const silent = (minutes: number) => checkStation(state, [], judge, tsMs(`${day} 11:15`) + minutes * 60_000)
  expect([60, 61].map((minutes) => silent(minutes).found.map(({ value }) => value))).toEqual([[], [61]])
  expect(checkStation(silent(61).state, [], judge, tsMs(`${day} 15:00`)).found).toEqual([])

  // Dealt with before its sensor fell silent for two hours, and exceeded again after that.
  const known = { to: `${day} 11:15`, water: { COD: 'exceed' as const } }
  // Other sensors go on sending from 11:30 to 13:15, so the station itself is not silent. The gap
  // must be found from the last time of COD, not from the last reading of all.
  const silence = Array.from({ length: 8 }, (_, at) => ({ t: '', ts: `${day} ${clock(690 + at * 15)}`, pH: 7 }))
  const back = { t: '13:16', ts: `${day} 13:16`, COD: 120 }
  for (const readings of [[back], [...silence, back]])
    expect(checkSince(known, readings, judge, tsMs(back.ts)).found.map(({ kind, value }) => [kind, value])).toEqual([
      ['exceed', 120],
    ])

  // A day that a broken network held up has two exceedances, and ends clean.
  const held = ([['00:10', 110], ['03:00', 50], ['15:00', 120], ['15:40', 130], ['23:00', 50]] as const).map(
    ([t, COD]) => ({ t, ts: `2026-03-03 ${t}`, COD }),
  ) // prettier-ignore
  const before = { to: `${day} 23:50`, water: { COD: 'exceed' as const }, silent: true }
  const { found, state: now } = checkSince(before, held, judge, tsMs('2026-03-03 23:10'))
  // 110 comes 20 minutes after the last check and goes on with the known exceedance. 50 at 03:00
  // ends it, so 120 is new, and 130 belongs to that one.
  expect(found.map(({ kind, value }) => [kind, value])).toEqual([['exceed', 120]])
  expect(now).toMatchObject({ to: '2026-03-03 23:00', water: {}, silent: false })
})
