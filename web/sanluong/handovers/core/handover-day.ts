// The hand-overs of a day as people read them: one row for each vehicle, trip and reception point, with what the factory
// has accepted and what the driver has confirmed.
import type { DriverConfirmation, Handover } from '#records/handovers'
import type { HarvestRecord } from '#records/harvest'
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import { handoverCode } from './handover-code'
import { handoverKey, loadKey, newestHandovers, tripNumber } from './newest-handovers'
import { kgOf, zeroKg, type KgByKind } from '#sanluong/yield/core/yield-factors'
import { vehicleKey, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'

export interface HandoverRow {
  id: string
  code: string
  plate: string
  trip: number
  idphongban: string
  idbophan: string
  /** Outside garden whose latex it is. */
  garden: string
  kg: KgByKind
  tsc: number
  ammonia: number
  pefc: KgByKind
  cs: KgByKind
  /** Of the latex: certified, controlled sources, or both. */
  mix: string
  /** The factory has accepted the vehicle that day. */
  matched: boolean
  /** Missing while the driver has not answered. */
  answer?: DriverConfirmation
  /** Documents of the same hand-over that corrections at the station left behind. */
  older: number
}

type Stored<Data> = Data & { id: string }

export interface DayOfHandovers {
  handovers: readonly Stored<Handover>[]
  harvest: readonly HarvestRecord[]
  confirmations: readonly Stored<DriverConfirmation>[]
  /** Of the points where a hand-over may have been corrected. */
  weighings?: readonly Weighing[]
}

const byKind = (kg: { [kind in Loai]?: unknown } = {}): KgByKind => {
  const read = zeroKg()
  for (const kind of LOAI) read[kind] = kgOf(kg[kind])
  return read
}

function mixOf({ chungChi, certified }: Handover, pefc: KgByKind, cs: KgByKind) {
  const some = (kg: KgByKind) => LOAI.some((kind) => kg[kind] > 0)
  if (chungChi) return chungChi
  if (some(cs)) return some(pefc) ? 'PEFC+CS' : 'CS'
  return some(pefc) || certified ? 'PEFC' : 'CS'
}

export function handoverRows({ handovers, harvest, confirmations, weighings }: DayOfHandovers): HandoverRow[] {
  const accepted = new Set(
    harvest
      .filter(({ source }) => source !== 'WEX_PURCHASE')
      .map((record) => vehicleKey(vehicleOfHarvest(record).plate)),
  )
  const answers = new Map(confirmations.map((answer) => [answer.id, answer]))
  const current = newestHandovers(handovers, weighings)
  const documents = new Map(current.map((one) => [handoverKey(one), 0]))
  const corrected = new Map(current.map((one) => [loadKey(one), handoverKey(one)]))
  for (const one of handovers) {
    const key = documents.has(handoverKey(one)) || !loadKey(one) ? handoverKey(one) : corrected.get(loadKey(one))
    const count = documents.get(key ?? '')
    if (count !== undefined && !one.deleted) documents.set(key!, count + 1)
  }
  return current.map((one) => {
    const [pefc, cs] = [byKind(one.pefc), byKind(one.cs)]
    const plate = vehicleKey(one.vehicleNo)
    return {
      id: one.id,
      code: handoverCode(one),
      plate: one.vehicleNo ?? '',
      trip: tripNumber(one),
      idphongban: one.idphongban ?? '',
      idbophan: one.idbophan ?? '',
      garden: one.ma_vuon ?? '',
      kg: byKind(one),
      tsc: kgOf(one.nuoc_tsc),
      ammonia: kgOf(one.amoniac),
      pefc,
      cs,
      mix: mixOf(one, pefc, cs),
      matched: !!plate && accepted.has(plate),
      answer: answers.get(one.id),
      older: documents.get(handoverKey(one))! - 1,
    }
  })
}

/** What the driver's answer says now: `again` once the point has changed the figures after it. */
export function answerState({ answer }: Pick<HandoverRow, 'answer'>): 'none' | 'again' | 'nhan' | 'lech' {
  if (!answer) return 'none'
  if (answer.hieuLuc === false) return 'again'
  return answer.ketQua === 'lech' ? 'lech' : 'nhan'
}
