// What the factories made of the latex of the last days: a batch for each blending tank, line records that roll its troughs
// on the next day, a campaign on a compartment of coagulum, and the shifts that did it. The tanks are stored before.
import type { Backend } from '#backend/services'
import { BLENDING, type Tank } from '#records/blending'
import { COAGULUM_STORAGE, type CoagulumStorage, coagulumStorageId } from '#records/coagulum-storage'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { BOXES_OF_TROLLEY, factories, type FactoryCode, lineGroups, ovens } from '#records/factories'
import { type DryingTrolley, LINE_RECORDS, type LineRecord, type LineStageData } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch, type Trough } from '#records/production-batches'
import { type BaleCounts, LINE_STAGES, type LineStage, type TimelineEntry } from '#records/production-stages'
import {
  CREWS,
  type CrewList,
  FACTORY_SETTINGS,
  SHIFT_SCHEDULES,
  type ShiftEntry,
  type ShiftSchedule,
  shiftScheduleId,
} from '#records/shift-schedules'
import { balesByTrolley } from '#sanxuat/bales/core/bales'
import { timeAfter } from '#sanxuat/core/clock'
import { pushedOut } from '#sanxuat/campaigns/core/campaign-oven'
import { exitShift } from '#sanxuat/drying/core/trolley-shift'
import { planDays } from '#sanxuat/shifts/core/moments'
import {
  absoluteMinutes,
  addDays,
  daysBetween,
  daysFrom,
  fromAbsoluteMinutes,
  showDay,
  timeNow,
  today,
  weekStart,
} from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { round } from '#utils/numbers'
import { compareText } from '#utils/text'
import { dice } from '#backend/seed/dice'
import { olderBatches, packedInto } from './older-batches'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Tanks from this many days back get the full detail; those before that day are left to
 * `olderBatches`.
 */
const DAYS = 16
const crews = ['Kíp A', 'Kíp B', 'Kíp C']
const who = { id: 'sanxuat', name: 'Nguyễn Thị Ca' }

/** Dry rubber in a trough, kg; trolleys filled from it; kg of a bale. */
const TROUGH_KG = 350
/**
 * Also sets the pace of the oven: two trolleys from a trough of 38 minutes are 19 minutes apart.
 */
const TROLLEYS_PER_TROUGH = 2
const BALE_KG = 33.33
/** Minutes: rolling a trough, until its first trolley is in the oven, and there. */
const ROLLING_MINUTES = 38
const DRAINING_MINUTES = 45
const DRYING_MINUTES = 210
/** The coagulum line: trolleys a day and in the oven, minutes between two of them. */
const CAMPAIGN = { days: 3, trolleys: 18, inside: 12, cycle: 20 }

const times = [
  ['SX-1', 'Ca 1', '06:00', '14:00'],
  ['SX-2', 'Ca 2', '14:00', '22:00'],
  ['SX-3', 'Ca 3', '22:00', '06:00'],
] as const

/** The shifts that begin on a day. */
function shiftsOf(factory: FactoryCode, day: string): ShiftEntry[] {
  // Weeks since Monday 1 January 2024 turn the crews by one place: in week 0 the first shift has
  // Kíp A, in week 1 Kíp B, and in week 3 Kíp A again.
  const week = daysBetween('2024-01-01', weekStart(day)) / 7
  return times.map(([code, name, startTime, endTime], at) => {
    const shift = { code, name, startTime, endTime, active: true, crew: crews[(at + week) % crews.length] }
    // Outside the coagulum line a shift rolls what was coagulated the day before, so it points
    // back to that day.
    if (factories[factory].line !== 'coagulum') return { ...shift, coagDate: addDays(day, -1), dayOffset: 1 }
    // An end before the start means that the shift runs past midnight. On the coagulum line such a
    // night counts for the next day: the one that begins on 7 March has 8 March as its production
    // day.
    const night = endTime < startTime
    return { ...shift, prodDate: addDays(day, night ? 1 : 0), dayOffset: night ? -1 : 0 }
  })
}

/**
 * Clock times are local, seven hours ahead of UTC, so 12:20 is stored as 05:20Z. The stage is the
 * one that was left, if the details name it.
 */
const entry = (action: string, day: string, time: string, details?: TimelineEntry['details']): TimelineEntry => ({
  action,
  stage: details?.fromStage ?? '',
  userId: who.id,
  userName: who.name,
  userRole: 'user',
  userDepartment: 'nha-may',
  timestamp: new Date(`${day}T${time}:00+07:00`).toISOString(),
  ...(details && { details }),
})

/**
 * Stamps of a whole record hold Date objects, whereas `saved` below gives a stage its time as
 * text.
 */
const stamps = (day: string, time: string) => {
  const at = new Date(`${day}T${time}:00+07:00`)
  return { createdAt: at, updatedAt: at, createdBy: who.id, updatedBy: who.id }
}
const saved = (day: string, time: string) => ({
  updatedAt: new Date(`${day}T${time}:00+07:00`).toISOString(),
  updatedBy: who.id,
  updatedByName: who.name,
})

/**
 * Writes the shifts first, then batches and line records for the field latex, then the froth
 * gathered on the way, and last the coagulum campaign. `records` is more than the result: later
 * tanks read in it what earlier ones have put into a lot.
 */
export function sample({ documents }: Backend): SampleRecords {
  const records: SampleRecords = {
    [`${FACTORY_SETTINGS}/${CREWS}`]: { crews } satisfies CrewList,
  }
  const now = today()
  const chance = dice(710)
  const between = (low: number, high: number, decimals = 1) => round(low + (high - low) * chance(), decimals)

  // Schedules reach to tomorrow, one for each line group of a factory, and use the same `shiftsOf`
  // that later decides the shift of a trolley.
  for (const factory of Object.keys(factories) as FactoryCode[])
    for (const date of daysFrom(addDays(now, -DAYS), addDays(now, 1)))
      records[`${SHIFT_SCHEDULES}/${shiftScheduleId(factory, date)}`] = {
        factory,
        date,
        lineSchedules: Object.fromEntries(lineGroups[factory].map(({ id }) => [id, shiftsOf(factory, date)])),
        updatedBy: who.id,
        updatedByName: who.name,
        updatedAt: new Date(`${addDays(date, -1)}T09:00:00+07:00`),
      } satisfies ShiftSchedule

  /** The trolley on its way through the oven, with the day and shift of its bales. */
  function dried(factory: FactoryCode, trolleyNo: number, start: number): DryingTrolley {
    // Minutes on one running scale, so that passing midnight needs no special case. A trolley
    // whose rolling starts at 06:05 enters at 06:50 and leaves at 10:20.
    const [entered, left] = [start + DRAINING_MINUTES, start + DRAINING_MINUTES + DRYING_MINUTES]
    const [into, out] = [fromAbsoluteMinutes(entered), fromAbsoluteMinutes(left)]
    // The shift in which the trolley leaves owns its bales, not the one that filled it. `balesOf`
    // builds its keys from the day and shift found here.
    const shift = exitShift(left, new Map(planDays(left).map((day) => [day, shiftsOf(factory, day)])))
    return {
      trolleyNo,
      xhTime: fromAbsoluteMinutes(start + 20).time,
      dateIn: into.day,
      timeIn: into.time,
      dateOut: out.day,
      timeOut: out.time,
      entryAbs: entered,
      exitAbs: left,
      exitConfirmed: true,
      ngaySanXuat: shift.date,
      raLoCa: shift.ca,
    }
  }
  // Five readings of two hours each follow 40 minutes of heating: from 06:00 they run from 06:40
  // to 16:40. The second burner is set 5 degrees below the first.
  const oven = (ovenId: string, from: string, heat: number) => ({
    ovenId,
    ovenStartTime: from,
    ovenReadyTime: timeAfter(from, 40),
    exitInterval: ROLLING_MINUTES / TROLLEYS_PER_TROUGH,
    tempLog: Array.from({ length: 5 }, (_, row) => ({
      from: timeAfter(from, 40 + row * 120),
      to: timeAfter(from, 160 + row * 120),
      burner1: heat + Math.round(between(-3, 2)),
      burner2: heat - 5 + Math.round(between(-3, 2)),
    })),
  })
  /** What the sheet of a shift at work says of its oven so far, if it has begun to dry. */
  function ovenAtWork(ovenId: string, day: string, from: string, heat: number, trolleys: readonly DryingTrolley[]) {
    // The state depends on the present minute, so seeding at another hour gives another sheet. The
    // readings vary by row number and not by chance.
    const minute = absoluteMinutes(now, timeNow())!
    const entered = trolleys.filter(({ entryAbs }) => entryAbs! <= minute)
    // Without a trolley inside there is nothing to report, and the caller leaves the drying stage
    // out.
    if (!entered.length) return
    const readings = [40, 70, 100, 130, 160].map((since, row) => ({
      from: timeAfter(from, since),
      to: timeAfter(from, since + 30),
      burner1: heat - (row % 3),
      burner2: heat - 5 + (row % 2),
    }))
    // Only readings that have ended are shown. A trolley still inside comes without its exit time
    // and shift; these are added once its exit has passed.
    return {
      ovenId,
      ovenStartTime: from,
      ovenReadyTime: timeAfter(from, 40),
      exitInterval: ROLLING_MINUTES / TROLLEYS_PER_TROUGH,
      tempLog: readings.filter((row) => absoluteMinutes(day, row.to)! <= minute),
      trolleyDrying: entered.map(({ trolleyNo, muongNos, xhTime, dateIn, timeIn, entryAbs, ...left }) => ({
        trolleyNo,
        muongNos,
        xhTime,
        dateIn,
        timeIn,
        entryAbs,
        ...(left.exitAbs! <= minute && left),
      })),
    }
  }
  /** Bales by day and shift of the trolleys that they came out of. */
  function balesOf(trolleys: readonly DryingTrolley[], dry: number): BaleCounts {
    const counts: BaleCounts = {}
    // Only whole bales are shared out, with equal weight for each trolley: 1 400 kg makes 42 of
    // them. The shares are read by position, so the order of the trolleys must not change in
    // between.
    const shares = balesByTrolley(
      trolleys.map(({ trolleyNo }) => ({ trolleyNo, dryKg: 1 })),
      Math.floor(dry / BALE_KG),
    )
    for (const [at, { ngaySanXuat, raLoCa }] of trolleys.entries()) {
      // Day and shift form the key, and trolleys that left in the same shift add up under it.
      const key = `${ngaySanXuat}|${raLoCa}`
      counts[key] = (counts[key] ?? 0) + shares[at]!.bales
    }
    return counts
  }
  const countedBy = (counts: BaleCounts) =>
    Object.fromEntries(
      Object.keys(counts).map((key) => {
        // The count is signed at 07:30 on the day after the production day, which is the first ten
        // characters of the key.
        const luc = `${addDays(key.slice(0, 10), 1)}T07:30:00+07:00`
        return [key, { luc, boi: who.name, boiId: who.id }]
      }),
    )

  // ---- field latex: coagulated on its day, rolled on the next

  const lots = documents
    .list<FinishedLot>(FINISHED_LOTS)
    .sort((one, other) => compareText(one.data.productionDate, other.data.productionDate))
  // What this run has changed on a lot so far, or undefined. Later tanks must build on it, because
  // writing the path again replaces the whole entry.
  const packed = (lot: string) => records[`${FINISHED_LOTS}/${lot}`] as Partial<FinishedLot> | undefined
  const tanks = documents.list<Tank>(BLENDING).map(({ id, data }) => ({ ...data, id }))
  const byDay = new Map<string, Tank[]>()
  const froth = new Map<FactoryCode, number>()
  for (const tank of tanks) {
    const { factory, date, materialType, origin } = tank
    // The same kinds of tank are left out as in `olderBatches`, and the day limit is its exact
    // opposite, so no tank gets a batch from both.
    if (materialType === 'coagulum' || origin === 'toll' || !factory || date < addDays(now, -DAYS)) continue
    if (factories[factory as FactoryCode]?.line !== 'field-latex') continue
    byDay.set(`${factory}|${date}`, [...(byDay.get(`${factory}|${date}`) ?? []), tank])
  }
  // Has to come before the loop: it writes whole entries for lots, and running it later would wipe
  // out the bales and trolleys that the loop adds to the same ones.
  Object.assign(records, olderBatches(tanks, lots, addDays(now, -DAYS)))
  for (const [key, ofDay] of byDay) {
    const [factory, day] = key.split('|') as [FactoryCode, string]
    const next = addDays(day, 1)
    // Troughs are numbered on through the tanks of a day, so the second tank starts after the last
    // trough of the first.
    let trough = 1
    const filled: Record<string, number> = {} // trolleys by line
    // Sorted as numbers, so that tank 10 follows 9 and not 1. The place in this order decides
    // trough, line, shift and oven.
    ofDay.sort((a, b) => Number(a.tankNo) - Number(b.tankNo))
    for (const [at, tank] of ofDay.entries()) {
      const { id, code = '', tankNo, grade = 'SVR3L', totalWeight = 0, inputDryKg = 0, drc = 28, sourceType } = tank
      // For the tanks to be rolled today only the first one goes on.
      if (next === now && at) {
        // Yesterday's second tank waits for its batch.
        if (at === 1) records[`${BLENDING}/${id}`] = { status: 'full' }
        continue
      }
      if (next === now) records[`${BLENDING}/${id}`] = { status: 'processing' }
      // Rolled the day before yesterday or earlier: the bales are out of the oven and counted, and
      // batch and sheet are completed.
      const past = next < addDays(now, -1)
      const drcAfter = between(19.5, 22)
      // 1 400 kg dry brought down to 20 % makes 7 000 kg of diluted latex. Of that, 28 kg is
      // skimmed off as foam.
      const diluted = Math.round((inputDryKg / drcAfter) * 100)
      const foam = Math.round(diluted * 0.004)
      // Gathered over the batches of a factory and written as one storage record after the loop.
      froth.set(factory, (froth.get(factory) ?? 0) + foam)
      // A small tank still gets one trough; 1 400 kg gets four.
      const count = Math.max(1, Math.round(inputDryKg / TROUGH_KG))
      const each = round((diluted - foam) / count, 1)
      // The last trough takes what rounding leaves, so that the fresh weights add up to the latex
      // without its foam. 6 972 kg in four troughs is 1 743 kg each.
      const channels = Array.from({ length: count }, (_, row): Trough => ({
        muong: trough + row,
        ph: between(5.2, 5.5, 2),
        klTuoi: row < count - 1 ? each : round(diluted - foam - each * (count - 1), 1),
        klKho: dryRubber(each, drcAfter, 1),
      }))
      trough += count
      // Pouring begins at 13:00, 45 minutes later for each further tank, and takes six minutes a
      // trough: four troughs of the first tank end at 13:24.
      const begin = absoluteMinutes(day, '13:00')! + at * 45
      const clock = (minutes: number) => fromAbsoluteMinutes(begin + minutes).time

      // One line record a shift; the last tank of the day before yesterday still waits for its own.
      const line = at % 2 ? 'MN2' : 'MN1'
      // The first two tanks share SX-1 on MN1 and MN2, the next two SX-2, then SX-3. Line and
      // shift name the sheet, so up to six tanks a day have one each.
      const shift = times[Math.floor(at / 2) % times.length]!
      const rolled = next < addDays(now, -1) || next === now || at < ofDay.length - 1 || !at
      const start = absoluteMinutes(next, shift[2])! + 5
      // Of today's tank at most four troughs are under way, and its sheet lists no others. The
      // batch still has them all.
      const started = next === now ? Math.min(4, count) : count
      const numbers = channels.map(({ muong }) => muong)
      // Trolleys are numbered on along a line through the day. If four troughs filled 1 to 8, the
      // next tank on that line begins with 9.
      const firstTrolley = (filled[line] ?? 0) + 1
      filled[line] = firstTrolley - 1 + started * TROLLEYS_PER_TROUGH
      // Troughs follow each other every 38 minutes and the second trolley comes 19 minutes after
      // the first: 06:05, 06:24, 06:43 in the early shift.
      const trolleys = numbers.slice(0, started).flatMap((trough, row) =>
        Array.from({ length: TROLLEYS_PER_TROUGH }, (_, second) => ({
          ...dried(
            factory,
            firstTrolley + row * TROLLEYS_PER_TROUGH + second,
            start + row * ROLLING_MINUTES + second * (ROLLING_MINUTES / 2),
          ),
          muongNos: [trough],
        })),
      )
      // 98.5 % of the dry rubber becomes bales, so 1 400 kg gives 41. Until the tank counts as
      // past there are none, and the output weight of the batch is 0.
      const counts = past ? balesOf(trolleys, inputDryKg * 0.985) : {}

      const batchId = `me-${factory}-${day}-${tankNo}`
      // The part after the slash is the number between '/' and '-' in the tank code, or 1 if the
      // code has none. Both numbers get two digits, and the year is shortened by cutting its '20'.
      const batchNo = `H${String(tankNo).padStart(2, '0')}/${(/\/(\d+)-/.exec(code)?.[1] ?? '1').padStart(2, '0')}_${showDay(day).replace('/20', '/')}`
      // The same object serves as `techParams` and as the parameters of the coagulation stage,
      // which keeps the two alike.
      const coagulation = {
        paramKLPhaLoang_TD: diluted,
        paramKLBotDayHo: foam,
        paramSoMuong: count,
        paramKLMoiMuong: each,
        paramLoaiAxit: 'acetic',
        paramNongDoAxit: 2.5,
        paramKLAxit: round(inputDryKg * 0.006, 1),
        paramKLDungDichAxit: Math.round(inputDryKg * 0.24),
        paramTGBatDauMuong: clock(0),
        paramTGKetThucMuong: clock(count * 6),
        paramTGCanDuKien: shift[2],
        channels,
      }
      // The batch ends with coagulation; rolling and drying are told by the line record. Counts by
      // shift and bale type are added only to past batches.
      records[`${PRODUCTION_BATCHES}/${batchId}`] = {
        ...stamps(day, '12:20'),
        batchNo,
        date: new Date(day),
        product: grade,
        processStage: 'taodong',
        status: past ? 'completed' : 'taodong_done',
        inputWeight: totalWeight,
        outputWeight: past ? round(Object.values(counts).reduce((sum, bales) => sum + bales, 0) * BALE_KG, 0) : 0,
        notes: '',
        techParams: coagulation,
        sourceTankId: id,
        sourceTankCode: code,
        sourceTankNo: Number(tankNo),
        factory,
        lineGroup: 'muNuoc',
        materialSource: sourceType,
        stageData: {
          xulymu: {
            ...saved(day, '12:20'),
            stageTimeStart: '11:30',
            stageTimeEnd: '12:45',
            completedAt: new Date(`${day}T12:50:00+07:00`),
            completedBy: who.id,
            completedByName: who.name,
            params: {
              paramTGTiepNhan: 5,
              paramMauSacMu: 'Trắng',
              paramMeshLoc: 60,
              paramKLHoThucTe: totalWeight,
              paramDRCTruoc: drc,
              paramPHTruocPL: between(6.6, 7.2),
              paramNuocPhaLoang: Math.max(0, diluted - Math.round(totalWeight)),
              paramDRCSau: drcAfter,
              paramKLSauPhaLoang: diluted,
              paramQuyKhoSauPL: Math.round(inputDryKg),
              paramNa2S2O5: round((inputDryKg / 1000) * 1.2, 2),
              ...(grade.startsWith('SVRCV') && {
                paramHAS: round((inputDryKg / 1000) * 1.5, 2),
                paramMooneyTarget: 60,
              }),
            },
          },
          taodong: {
            ...saved(day, '16:30'),
            stageTimeStart: clock(0),
            stageTimeEnd: clock(count * 6),
            completedAt: new Date(`${day}T16:40:00+07:00`),
            completedBy: who.id,
            completedByName: who.name,
            params: coagulation,
          },
        },
        timeline: [
          entry('batch_created', day, '12:20'),
          entry('batch_advanced', day, '12:50', { fromStage: 'xulymu', toStage: 'taodong' }),
          entry('batch_advanced', day, '16:40', { fromStage: 'taodong', toStage: 'taodong_done' }),
        ],
        ...(past && { soBanhByCa: counts, soBanhByCaGhi: countedBy(counts), baleTypeId: 'b3333' }),
      } satisfies Omit<ProductionBatch, 'id'>
      // The bales of the last day are still to be packed.
      const own = lots.filter(({ data }) => data.blendingRefs?.includes(id))
      // One day stricter than `past`: what was rolled the day before yesterday is counted but not
      // yet in a lot.
      const isPacked = next < addDays(now, -2)
      if (!isPacked)
        for (const one of own) {
          // Starts from the references left by an earlier tank of this run, so that removing a
          // second tank does not bring the first back.
          const known = packed(one.id)
          const blendingRefs = (known?.blendingRefs ?? one.data.blendingRefs!).filter((tank) => tank !== id)
          records[`${FINISHED_LOTS}/${one.id}`] = { ...known, blendingRefs }
        }
      const bales = Object.values(counts).reduce((sum, count) => sum + count, 0)
      // Lots point to the sheet by this id. A packed tank is old enough to count as rolled, so the
      // sheet they name is written below.
      const sheet = `phieu-${factory}-${next}-${line}-${shift[0]}`
      let before = 0
      // The lots are sorted by production date, so the oldest is filled first. A packed tank keeps
      // its place in their references.
      for (const { id: lot, taken, hoBanh } of isPacked ? packedInto(own, bales, records) : []) {
        const { sourceLineRecordIds = [], packedTrolleys = [], ...known } = packed(lot) ?? {}
        // Translates a number of bales into a place along the trolleys. Of 41 bales on 8 trolleys,
        // a lot taking the first 20 reaches 3.9 and gets trolleys 1 to 4; the next, from 3.9 to 8,
        // gets 4 to 8. A trolley on the border belongs to both.
        const place = (count: number) => (count / bales) * trolleys.length
        // The start is worked out before `before` is raised within the second argument; swapping
        // the two would shift the range.
        const inside = trolleys.slice(Math.floor(place(before)), Math.ceil(place((before += taken))))
        records[`${FINISHED_LOTS}/${lot}`] = {
          ...known,
          hoBanh: { ...hoBanh, [batchId]: taken },
          sourceLineRecordIds: [...sourceLineRecordIds, sheet],
          packedTrolleys: [
            ...packedTrolleys,
            ...inside.map(({ trolleyNo }) => ({ recId: sheet, trolleyNo: String(trolleyNo), date: next })),
          ],
        }
      }
      // The batch exists by now, but without a sheet its latex shows as waiting to be rolled.
      if (!rolled) continue

      // Past sheets have reached packing and today's is at crumbling. Of yesterday's, the first
      // tank is being pressed and the others are still drying.
      const stage: LineStage = past ? 'baogoi' : next === now ? 'taohat' : at ? 'say' : 'epbanh'
      // Compares places in `LINE_STAGES`, so a stage gets its data once the sheet is at it or
      // beyond it.
      const reached = (one: LineStage) => LINE_STAGES.indexOf(stage) >= LINE_STAGES.indexOf(one)
      const shiftName = { code: shift[0], name: shift[1] }
      const rolling = (row: number) => fromAbsoluteMinutes(start + row * ROLLING_MINUTES)
      const heat = grade.startsWith('SVRCV') ? 128 : 118
      // The oven goes with the line, the first for MN1 and the second for MN2, so a factory with
      // this line needs two.
      const { id: ovenId } = ovens[factory][at % 2]!
      // Today's sheet has not reached drying as its stage, yet its first trolleys may be in the
      // oven. Their data then comes from here and not from the full drying entry.
      const drying = next === now && ovenAtWork(ovenId, next, shift[2], heat, trolleys)
      // Rolling of a trough ends when the next one begins, so the last has no end time. Entries
      // under a condition that does not hold spread nothing and leave no key.
      const stageData: LineStageData = {
        canmu: {
          ...saved(next, shift[2]),
          shift: shiftName,
          params: {
            paramDayCanKeo: 60,
            paramKheCan1: 5,
            paramKheCan2: 2,
            paramKheCan3: 0.5,
            paramDayTruocBam: 6,
            canmuChannels: numbers.slice(0, started).map((muong, idx) => ({
              idx,
              muong,
              tgBatDau: rolling(idx).time,
              tgKetThuc: idx < started - 1 ? rolling(idx + 1).time : null,
              canDate: rolling(idx).day,
            })),
          },
        },
        taohat: {
          ...saved(next, shift[2]),
          shift: shiftName,
          params: {
            paramKichThuocHat: 5,
            paramTGDeRao: 0.5,
            paramTGXepHoc: trolleys[0]?.xhTime,
            trolleys: trolleys.map(({ trolleyNo, muongNos, xhTime }) => ({ trolleyNo, muongNo: muongNos[0], xhTime })),
            muongThung: numbers.slice(0, started).map((muong) => ({ muong, soThung: TROLLEYS_PER_TROUGH })),
          },
        },
        ...(reached('say') && {
          say: {
            ...saved(next, shift[2]),
            ...oven(ovenId, shift[2], heat),
            shiftIn: shiftName,
            params: {
              paramNhienLieu: 'biomass',
              paramNhietDoSay: heat,
              paramThoiGianSay: DRYING_MINUTES,
              paramSoThungSayDC: trolleys.length,
              paramMauSacSay: 'Vàng sáng',
              paramKQSauSay: 'Đạt',
            },
            trolleyDrying: trolleys,
          },
        }),
        ...(drying && { say: { ...saved(next, shift[2]), ...drying } }),
        ...(reached('epbanh') && {
          epbanh: { ...saved(next, shift[2]), params: { paramNhietDoNguoi: between(45, 55, 0) } },
        }),
        ...(reached('baogoi') && {
          baogoi: { ...saved(next, shift[2]), params: { paramPhanHang: grade, paramKhoiLuongBanh: BALE_KG } },
        }),
      }
      // `date` is the day on which the shift ends, so SX-3 gets the day after `shiftStartDate`.
      // The linked batch names only the troughs that were started, as `muongNumbers` does.
      records[`${LINE_RECORDS}/${sheet}`] = {
        ...stamps(next, shift[2]),
        recordCode: `${line}-${shift[0].replace('-', '')}-${next.replaceAll('-', '')}`,
        factory,
        productionLine: line,
        lineGroup: 'muNuoc',
        shift: shift[0],
        crew: shiftsOf(factory, next).find(({ code: one }) => one === shift[0])?.crew,
        date: addDays(next, shift[3] < shift[2] ? 1 : 0), // the day on which the shift ends
        shiftStartDate: next,
        taodongDate: day,
        product: grade,
        muongNumbers: numbers.slice(0, started),
        linkedBatches: [{ batchId, batchNo, muongs: numbers.slice(0, started) }],
        currentStage: stage,
        status: past ? 'completed' : 'processing',
        stageData,
        timeline: [entry('record_created', next, shift[2])],
      } satisfies Omit<LineRecord, 'id'>
    }
  }

  // One record for each factory that had a batch in the loop, with the foam of the period added
  // up.
  for (const [factory, totalKl] of froth)
    records[`${COAGULUM_STORAGE}/${coagulumStorageId(factory, 'muNuoc')}`] = {
      factory,
      lineGroup: 'muNuoc',
      status: 'tich_luy',
      totalKl,
      createdAt: `${addDays(now, -DAYS)}T09:30:00.000Z`,
      updatedAt: `${addDays(now, -1)}T09:30:00.000Z`,
      updatedBy: who.id,
    } satisfies CoagulumStorage

  // ---- coagulum: one compartment is being worked off

  const bin = tanks.find(
    ({ factory, materialType, status }) => factory === 'A4' && materialType === 'coagulum' && status === 'full',
  )
  // Without a full compartment of coagulum in A4 there is no campaign, and the field latex alone
  // is the result.
  if (!bin) return records
  // Today is the last of the three days, so the campaign opened the day before yesterday.
  const opened = addDays(now, 1 - CAMPAIGN.days)
  const minute = absoluteMinutes(now, timeNow())!
  // A day's 18 trolleys enter from 06:10 to 11:50, one every 20 minutes. Those whose time is still
  // to come today are filtered out, so the list grows with the hour.
  const entries = daysFrom(opened, now)
    .flatMap((date) =>
      Array.from({ length: CAMPAIGN.trolleys }, (_, row) => ({
        date,
        trolleyNo: row + 1,
        entryAbs: absoluteMinutes(date, '06:10')! + row * CAMPAIGN.cycle,
      })),
    )
    .filter(({ entryAbs }) => entryAbs <= minute)
  // This reckons in seconds, hence the factor 60 here and the division below. The setting holds
  // from the very beginning, and the exits are matched to the entries by position.
  const exits = pushedOut(
    entries.map(({ entryAbs }) => entryAbs * 60),
    [{ from: -Infinity, cycle: CAMPAIGN.cycle * 60, trolleys: CAMPAIGN.inside }],
  )
  const clock = (absolute: number) => `${fromAbsoluteMinutes(absolute).time}:00`
  const trolleys = entries.map((trolley, at): DryingTrolley => {
    const { entryAbs } = trolley
    const into = { ...trolley, dateIn: fromAbsoluteMinutes(entryAbs).day, timeIn: clock(entryAbs), timeOut: '' }
    // A trolley without an exit is still inside and gets no production day or shift, which keeps
    // it out of the bale count.
    if (!exits[at]) return into
    const exitAbs = exits[at] / 60
    const shift = exitShift(exitAbs, new Map(planDays(exitAbs).map((day) => [day, shiftsOf('A4', day)])))
    const dateOut = fromAbsoluteMinutes(exitAbs).day
    return { ...into, exitAbs, dateOut, timeOut: clock(exitAbs), ngaySanXuat: shift.date, raLoCa: shift.ca }
  })
  /** Kilograms of wet crumb, so that most of the compartment is used up. */
  const drc = bin.drc || 50
  // Nine tenths of the dry rubber are spread over 3 × 18 = 54 trolleys and their boxes, then
  // raised to wet weight by the dry content. With 50 000 kg in the compartment a trolley carries
  // 45 000 / 54 = 833 kg dry.
  const box = round(
    ((bin.inputDryKg ?? 0) * 0.9) / ((CAMPAIGN.trolleys * CAMPAIGN.days * BOXES_OF_TROLLEY * drc) / 100),
    1,
  )
  // Bales are counted up to yesterday's production day. The night shift belongs to the day after
  // it begins, so last night's trolleys are left for today.
  const out = trolleys.filter(({ ngaySanXuat }) => ngaySanXuat && ngaySanXuat < now)
  // Goes back from wet crumb to dry rubber with the same box weight and dry content, so the bales
  // agree with what the trolleys carried.
  const counts = balesOf(out, (out.length * BOXES_OF_TROLLEY * box * drc) / 100)
  const label = `Ngăn ${bin.binNumber} · Lần ${bin.binCycle ?? 1}`
  records[`${BLENDING}/${bin.id}`] = { status: 'processing' }
  // The whole campaign is one sheet dated on its first day. It names the compartment in place of
  // batches and troughs. Drying takes 12 trolleys × 20 minutes = 240 minutes, and temperatures are
  // logged for the days before today, each row with its own date.
  records[`${LINE_RECORDS}/phieu-A4-${bin.id}`] = {
    ...stamps(opened, '05:50'),
    recordCode: `MT1-SX1-${opened.replaceAll('-', '')}`,
    factory: 'A4',
    productionLine: 'MT1',
    lineGroup: 'muTap',
    shift: 'SX-1',
    date: opened,
    shiftStartDate: opened,
    taodongDate: opened,
    product: 'SVR10',
    muongNumbers: [],
    linkedBatches: [],
    storageCompartment: bin.id,
    storageBinLabel: label,
    storageInfo: {
      binId: bin.id,
      binLabel: label,
      weight: bin.totalWeight,
      dry: bin.inputDryKg,
      drc,
      category: bin.binCategory === 'chen' ? 'Mủ chén' : 'Mủ dây',
      coc: bin.coc === 'CS' ? 'XP' : (bin.coc ?? '—'),
      source: 'Công ty',
    },
    currentStage: 'say',
    status: 'processing',
    soBanhByCa: counts,
    soBanhByCaGhi: countedBy(counts),
    baleTypeId: 'b3333',
    stageData: {
      taohat: {
        ...saved(opened, '18:00'),
        params: { paramKichThuocHat: 6, paramChieuSauBon: 55, paramKLHoc: box, paramTGDeRao: 2 },
      },
      say: {
        ...saved(addDays(now, -1), '21:40'),
        ovenId: ovens.A4[0]!.id,
        exitInterval: CAMPAIGN.cycle,
        ovenTrolleys: CAMPAIGN.inside,
        tempLog: daysFrom(opened, addDays(now, -1)).flatMap((date) =>
          oven('', '06:00', 115).tempLog.map((row) => ({ ...row, date })),
        ),
        params: { paramNhienLieu: 'biomass', paramNhietDoSay: 115, paramThoiGianSay: CAMPAIGN.inside * CAMPAIGN.cycle },
        trolleyDrying: trolleys,
      },
    },
    timeline: [entry('record_created', opened, '05:50')],
  } satisfies Omit<LineRecord, 'id'>
  return records
}
