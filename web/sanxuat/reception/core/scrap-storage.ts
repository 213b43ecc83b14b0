// Scrap latex on its way from the trucks into storage compartments: its kinds, which weight of a truck each takes, and what
// of a truck lies in a compartment already.
import { type HarvestRecord, weighedPlate } from '#records/harvest'
import type { ScrapEntry } from '#records/scrap-storage'
import { round, sum } from '#utils/numbers'

/** The weights of scrap that a truck's record has. */
export const scrapWeights = ['chen', 'day', 'dong'] as const
export type ScrapWeight = (typeof scrapWeights)[number]

interface Kind {
  label: string
  short: string
  column: ScrapWeight
  /** Proposed product, and why. */
  target: string
  hint: string
}

export const scrapKinds: Readonly<Record<string, Kind>> = {
  dong: { label: 'Mủ Đông', short: 'Đông', column: 'dong', target: 'SVR10', hint: 'Mủ đông → SVR 10' },
  chen: { label: 'Mủ Chén', short: 'Chén', column: 'chen', target: 'SVR10', hint: 'Mủ chén → SVR 10' },
  day: { label: 'Mủ Dây', short: 'Dây', column: 'day', target: 'SVR20', hint: 'Mủ dây → SVR 20' },
  dam: { label: 'Mủ Dăm', short: 'Dăm', column: 'dong', target: 'ngoaile', hint: 'Mủ dăm → Ngoại lệ' },
  dat: { label: 'Mủ Đất', short: 'Đất', column: 'dong', target: 'ngoaile', hint: 'Mủ đất → Ngoại lệ' },
  tanthu: {
    label: 'Tận Thu',
    short: 'T.Thu',
    column: 'dong',
    target: '',
    hint: 'Tận thu - xác định theo chất lượng',
  },
}

/** A kind that is none of ours shows under its own code. */
export const scrapKindOf = (code: string): Kind =>
  Object.hasOwn(scrapKinds, code)
    ? scrapKinds[code]!
    : { label: code, short: code, column: 'dong', target: '', hint: 'TCCS 102 Điều 4' }

const targets: Record<string, string> = { SVR10: 'SVR 10', SVR20: 'SVR 20', ngoaile: 'Ngoại lệ' }
export const targetLabel = (target: string | undefined) => targets[target ?? ''] ?? (target || '-')

export interface ScrapTruck {
  ticket: string
  vehicleNo: string
  farm: string
  /** Fresh and dry kg by column. */
  fresh: Record<ScrapWeight, number>
  dry: Record<ScrapWeight, number>
}

/** The day's trucks with scrap, each ticket once; `isHere` tells whether a record belongs to the factory's reception area. */
export function scrapTrucks(
  records: readonly (HarvestRecord & { id: string })[],
  isHere: (record: HarvestRecord) => boolean,
): ScrapTruck[] {
  const trucks = new Map<string, ScrapTruck>()
  for (const record of records) {
    const { id, soCt, source, muChen = 0, muDay = 0, muDong = 0, qkMuChen = 0, qkMuDay = 0, qkMuDong = 0 } = record
    const ticket = soCt || id
    if (source === 'WEX_PURCHASE' || !isHere(record) || trucks.has(ticket)) continue
    trucks.set(ticket, {
      ticket,
      vehicleNo: weighedPlate(record),
      farm: record.plantation || record.nongTruong || record.donVi || '',
      fresh: { chen: muChen, day: muDay, dong: muDong },
      dry: { chen: qkMuChen, day: qkMuDay, dong: qkMuDong },
    })
  }
  return [...trucks.values()].filter(({ fresh }) => scrapWeights.some((column) => fresh[column] > 0))
}

/** The compartment that holds this weight of a truck; '' while it is free. */
export const holderOf = (
  entries: readonly Pick<ScrapEntry, 'sourceReceipts' | 'miscType' | 'compartment'>[],
  ticket: string,
  column: ScrapWeight,
) =>
  entries.find(
    ({ sourceReceipts = [], miscType }) => sourceReceipts.includes(ticket) && scrapKindOf(miscType).column === column,
  )?.compartment ?? ''

/** What the ticked trucks fill into the form; null leaves a field empty. */
export function truckTotals(trucks: readonly ScrapTruck[], column: ScrapWeight) {
  const fresh = sum(trucks.map((truck) => truck.fresh[column]))
  const dry = sum(trucks.map((truck) => truck.dry[column]))
  return {
    weight: round(fresh, 2) || null,
    drcPercent: fresh > 0 && dry > 0 ? round((dry / fresh) * 100, 1) : null,
    dryWeight: round(dry, 2) || null,
  }
}
