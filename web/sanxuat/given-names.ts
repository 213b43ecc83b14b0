// The factory's rules under the page-wide names by which other modules, the page and the console call them.
import { minutesOf, showMinutes, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { balesByTrolley, balesLeft, balesOf, compartmentBales, packLines } from './bales/core/bales'
import { dayNumber, dayOfNumber, secondsOf, timeAfter } from './core/clock'
import { campaignSpan, countingExitDay, fixExitDays, latestExit, mainCampaign } from './lines/core/line-days'
import { packingExitDay, productionDay } from './lines/core/line-days'
import {
  burnerStatistics,
  heatSummary,
  nearestIndex,
  nearestTemperatures,
  temperaturePoints,
} from './drying/core/oven-log'
import { temperatureSteps, temperatureTimeline } from './drying/core/oven-log'
import { isShiftOver, scheduleEnd, shiftAt, type ShiftWindow, windowAt } from './shifts/core/shifts'
import { availableTroughs, blockedClears, laterStep, savedRollings, troughRanges } from './rolling/core/troughs'

// Entries that name a function directly hand over that function itself, so arguments, defaults and
// results are the same under either name. Several names may share one rule: timeToMinutes,
// _ovenTimeToMins and _cmMinOf are all minutesOf, and a change to it reaches the callers of all
// three. The keys are what callers use, so a function can be renamed in its own module as long as
// its key here stays.
publish({
  // ---- clock and days
  timeToMinutes: minutesOf,
  _ovenTimeToMins: minutesOf,
  _cmMinOf: minutesOf,
  _ovenMinsToTime: showMinutes,
  _hmsToSec: secondsOf,
  _hmOffset: timeAfter,
  _sxDayNum: dayNumber,
  _sxNumToDate: dayOfNumber,
  // The arrow takes no arguments, so whatever a caller passes is dropped before today() runs.
  _bcToday: () => today(),
  // ---- shifts
  resolveShiftFromTime: shiftAt,
  _getScheduleEndTime: scheduleEnd,
  // Callers pass the time in third place. The second argument is accepted only to keep that
  // position; the answer depends on the windows and the time alone.
  _cmInferCaCode: (windows: readonly ShiftWindow[], _firstStart: unknown, time: string) => windowAt(windows, time),
  // Exactly two arguments go on, and a null shift is handed over as it is.
  _bcCaHet: (day: string, shift: { start?: string; end?: string } | null) => isShiftOver(day, shift),
  // ---- line records
  _thPhieuCanDay: productionDay,
  _crateExitDayOf: packingExitDay,
  _bcExitDay: countingExitDay,
  _syFixExitDates: fixExitDays,
  _maxTrolleyOutForGroup: latestExit,
  _mtDotDaySpan: campaignSpan,
  _mtMainRec: mainCampaign,
  // ---- oven
  _expandSavedTempLog: temperaturePoints,
  _findClosestIdx: nearestIndex,
  _nearestTemp: nearestTemperatures,
  _calcTempStats: burnerStatistics,
  _buildFullTimeline: temperatureTimeline,
  _stepSeries: temperatureSteps,
  getOvenHeatSummaryFromData: heatSummary,
  // ---- troughs
  _deriveMuongRangesFromNums: troughRanges,
  _extractMuongsFromBatches: availableTroughs,
  _cmSavedTimesForDc: savedRollings,
  _cmMuongDownstreamStep: laterStep,
  _cmBlockedClears: blockedClears,
  // ---- bales
  _hoEffBanh: balesOf,
  _lmHoLeft: balesLeft,
  _distributeTrolleyBales: balesByTrolley,
  _mtBanhOf: compartmentBales,
  _nganPackLines: packLines,
})
