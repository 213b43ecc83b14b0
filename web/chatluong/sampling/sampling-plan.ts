// The sampling plan of each combination as it stands: its seasons, its history, its phase and its inspection mode.
import { showToast } from '#components/toast'
import { SAMPLING_TRACKING } from '#records/laboratory'
import { type InspectionMode, SAMPLING_SEASONS, type SamplingSeason, type Tracking } from '#records/laboratory-plan'
import { getGradeIndicatorsAt, hasFixedMooney, isInternalGrade } from '#chatluong/terms/core/constants'
import { flagOf, svrIndicators } from '#chatluong/terms/core/indicators'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import {
  chainOf,
  type ChainEntry,
  onePerLot,
  modeOf,
  phaseOf,
  seasonStart,
  lotOfTracking,
} from '#chatluong/sampling/core/sampling-chain'
import { labList } from '#chatluong/frame/lists'
import { labLots, samples } from '#chatluong/samples/samples'
import { countFilledSamples } from '#chatluong/sheets/sheets'
import { isReducedSource } from '#chatluong/samples/sources'
import { addDays, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { groupsBy } from '#utils/lists/groups'
import { mapInSlices } from '#utils/page/slices'

const renewed = () => forgetPlan()
export const trackingList = labList<Tracking>(SAMPLING_TRACKING, { order: 'date', renewed, followed: true })
export const sampTrackingData = trackingList.rows
export const seasonList = labList<SamplingSeason>(SAMPLING_SEASONS, { order: 'startDate', renewed })
export const samplingSeasons = seasonList.rows

// ---- answers are remembered until the work at hand is done: bulk work asks the same thing thousands of times

let memo = new Map<string, unknown>()
let planned = false
let turn = 0
/** Rises when samples, results, records or seasons have changed. */
export const planTurn = () => turn
export function forgetPlan() {
  memo = new Map()
  turn++
}
onChanged('samples', forgetPlan)
onChanged('sheetsRead', forgetPlan)
onChanged('sheets', forgetPlan)
onChanged('standards', forgetPlan)

function once<Value>(key: string, make: () => Value): Value {
  if (!planned) {
    planned = true
    queueMicrotask(() => {
      planned = false
      memo = new Map()
    })
  }
  if (!memo.has(key)) memo.set(key, make())
  return memo.get(key) as Value
}

// ---- seasons

export const getActiveSeasonStart = (factory: string, day?: string) =>
  seasonStart(samplingSeasons, factory, (day || today()).slice(0, 10))

// ---- the history

/** So many results of each indicator earn a lot its place in the run. */
const FULL_RESULTS = 13

function isFullyTested(key: LotKey): boolean {
  const sample = labLots().get(key)
  if (!sample || sample.deletedAt) return false
  if (isInternalGrade(sample.grade)) return true
  const set = getGradeIndicatorsAt(sample.grade, sample.sampleDate)
  return svrIndicators.every((indicator) => {
    const flag = flagOf(indicator)
    if (!sample[flag] || (set && !set[flag])) return true
    // Its viscosity has a number of samples of its own.
    if (flag === 'chkML' && hasFixedMooney(sample.grade, sample.sampleDate)) return true
    return countFilledSamples(lotKey(sample), indicator).filled >= FULL_RESULTS
  })
}
export const isLotFullyTested = (key: LotKey) => once(`full|${key}`, () => isFullyTested(key))

const onePlanPerLot = () => once('records', () => onePerLot(sampTrackingData))

/** Without a day the whole season counts; `before`: only what lies before this lot. */
export function inspectionChain(factory = '', grade = '', source = '', day = '', before?: LotKey): ChainEntry[] {
  const from = getActiveSeasonStart(factory, day)
  const to = day || addDays(`${today().slice(0, 4)}-12-31`, 1)
  return once(['chain', factory, grade, source, from, to, before].join('|'), () =>
    chainOf(
      { factory, grade, source },
      { from, to, before },
      {
        records: onePlanPerLot(),
        samples,
        isInternal: isInternalGrade,
        isFullyTested: isLotFullyTested,
      },
    ),
  )
}

export const beginsReduced = (grade = '', source = '') => !isInternalGrade(grade) && isReducedSource(source)

export function getPhaseForFactoryGrade(factory = '', grade = '', source = '', day = '', before?: LotKey): 1 | 2 {
  if (beginsReduced(grade, source)) return 2
  return phaseOf(inspectionChain(factory, grade, source, day, before))
}

export function getCurrentInspectionMode(
  factory = '',
  grade = '',
  source = '',
  day = '',
  before?: LotKey,
): InspectionMode {
  if (beginsReduced(grade, source)) return 'reduced'
  return modeOf(inspectionChain(factory, grade, source, day, before))
}

/** The console shows the first; the answer has all. */
const MAX_SHOWN = 50
const livingRecords = () => sampTrackingData.filter(({ deletedAt }) => !deletedAt)
const twins = () => {
  const { groups, add } = groupsBy(lotOfTracking)
  livingRecords().forEach(add)
  return groups
}
/** Two records of one lot: readers take one of them, but somebody must find out where the other came from. */
function validateSamplingTrackingIntegrity({ silent = false } = {}, groups = twins()) {
  const dupGroups = [...groups]
    .filter(([, records]) => records.length > 1)
    .map(([key, records]) => ({
      key,
      docs: records.map(({ id, date, updatedAt, createdAt }) => ({ id, date, updatedAt: updatedAt ?? createdAt })),
    }))
  const ok = !dupGroups.length
  if (silent) return { ok, dupGroups }
  if (ok) console.warn(`[integrity] qualitySamplingTracking sạch — ${groups.size} lô.`)
  else {
    console.error(`🚨 [integrity] ${dupGroups.length} lô có nhiều bản ghi theo dõi — báo bộ phận IT.`)
    console.table(
      dupGroups
        .slice(0, MAX_SHOWN)
        .map(({ key, docs }) => ({ key, count: docs.length, ids: docs.map((one) => one.id).join(' | ') })),
    )
    showToast(`⚠️ Data tracking phát hiện ${dupGroups.length} lô trùng — liên hệ IT`, 'error')
  }
  return { ok, dupGroups }
}

export async function loadSampTracking() {
  void trackingList.showCopy()
  await trackingList.load()
  const { groups, add } = groupsBy(lotOfTracking)
  await mapInSlices(livingRecords(), add)
  validateSamplingTrackingIntegrity({}, groups)
}
export const loadSampTrackingFromStorage = () => trackingList.showCopy()
export const loadSamplingSeasons = () => seasonList.load()

publish({
  sampTrackingData,
  samplingSeasons,
  loadSampTracking,
  loadSampTrackingFromStorage,
  loadSamplingSeasons,
  validateSamplingTrackingIntegrity,
  getActiveSeasonStart,
  getPhaseForFactoryGrade,
  getCurrentInspectionMode,
  _isLotFullyEvaluatedAtN13: isLotFullyTested,
  _getDedupedSampTrackingData: onePlanPerLot,
  _invalidateQualifiesLiveCache: forgetPlan,
})
