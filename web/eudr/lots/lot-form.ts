// The form of a finished lot: its tanks give grade, factory and origin, and the typed bales are planned into lots.
import { redraw } from '#components/screens'
import type { Tank } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import type { MaterialSource } from '#records/material-sources'
import type { BaleType } from '#records/packaging'
import { EudrCompliance } from '#eudr/compliance'
import { type LotPlan, nextNumber, planLots, suggestedNumber } from '#eudr/lots/core/lot-plan'
import { isCompartment, union } from '#eudr/blending/core/tanks'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { EudrSettings } from '#eudr/settings'
import { tankList, tanks } from '#eudr/blending/tank-list'
import { partnerOfSource } from '#eudr/blending/tank-sources'
import { workDate } from '#eudr/blending/work-day'
import { EudrToll } from '#eudr/toll/toll'
import { capacityOf, lotPlots } from '#sanxuat/lots/core/finished-lots'
import { today } from '#utils/dates'
import { modules } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import type { Settled } from '#utils/documents/settled'
import { normCode } from '#utils/text'
import { reasonOf } from '#utils/reason'
import { lotById, lots, lotStore, materialSources, suffixOf } from './lot-store'

export interface LotForm {
  /** Which opening this is: another one may say the same. ms */
  opened: number
  /** As it was at the opening. */
  lot?: FinishedLot
  /** It has left, or was declared. */
  settled?: Settled
  number: string
  /** The number follows what is chosen, until somebody types one. */
  auto: boolean
  product: string
  grades: readonly string[]
  hsCode: string
  source: string
  day: string
  baleTypeId: string
  baleWeight: number | null
  bales: number | null
  weight: number | null
  notes: string
  /** Codes of garden lots, of a lot from before the tanks were in the books. */
  gardens: string
  ticked: Set<string>
  /** Tanks ticked at the opening: offered whatever their state. */
  first: readonly string[]
  wex: string
}
export let form: LotForm | undefined

/** Those that were not found are missing. */
const tickedTanks = (): Tank[] => [...(form?.ticked ?? [])].flatMap((id) => tankList.byId(id) ?? [])

/** The factory in whose series the lot is numbered. */
export const lotFactory = () =>
  tickedTanks().find(({ factory }) => factory)?.factory || form?.lot?.factory || factoryNow()

export const chosenSource = () => materialSources().find(({ id }) => id === form?.source)

const series = (source: string, suffix?: string) => ({
  suffix: suffix ?? suffixOf(source),
  factory: lotFactory(),
  product: form?.product,
  year: Number(form?.day.slice(0, 4)) || undefined,
})
export const nextLotNumber = (source: string, suffix?: string) => String(nextNumber(lots, series(source, suffix)))
export const suggestedLotNumber = (source: string, suffix?: string) =>
  suggestedNumber(lots, series(source, suffix), form?.baleTypeId)

const baleType = (): BaleType | undefined => lotStore.getBaleTypes().find(({ id }) => id === form?.baleTypeId)

export function plannedLots(): LotPlan | undefined {
  if (!form || form.lot) return undefined
  const { perPackage, packages } = capacityOf(baleType())
  return planLots(lots, {
    total: form.bales ?? 0,
    balesPerPackage: perPackage,
    packagesPerLot: packages,
    baleWeight: form.baleWeight ?? 0,
    baleTypeId: form.baleTypeId,
    materialSource: form.source,
    typed: form.auto ? '' : form.number, // by itself it may name an unfinished lot of last year
    series: series(form.source),
  })
}

function renumber() {
  if (form?.auto) form.number = suggestedLotNumber(form.source, chosenSource()?.suffix ?? '')
}

// ---- material sources and partners

export function likelySource(): string {
  const all = materialSources()
  const named = (test: (name: string) => boolean) => all.find(({ name }) => test(normCode(name)))?.id
  const first = all[0]?.id ?? ''
  if ((modules.getEudrMode?.() ?? 'company') === 'toll') {
    const partner = normCode(EudrToll.nameOf(modules.getTollPartner?.() ?? ''))
    const own = partner && named((name) => !!name && (name.includes(partner) || partner.includes(name)))
    return own || named((name) => name.includes('GIACONG')) || first
  }
  return all.find(({ id, name }) => id === 'cty' || normCode(name).includes('CONGTY'))?.id ?? first
}

export function partnerBySource(given: MaterialSource | string): string | undefined {
  const source = typeof given === 'string' ? materialSources().find(({ id }) => id === given) : given
  return (source && partnerOfSource(source)) || undefined
}

// ---- what the ticked tanks say

const dayOfTank = ({ date, lastInputDate, startDate }: Tank) => date || lastInputDate || startDate || ''

export function tankFigures() {
  const tanks = tickedTanks()
  const days = [...new Set(tanks.map(dayOfTank))].filter(Boolean).sort()
  return {
    count: form?.ticked.size ?? 0,
    /** Day of the last latex tank. A compartment goes on taking in rubber after its first lots. */
    poured: tanks.reduce((last, tank) => (!isCompartment(tank) && tank.date > last ? tank.date : last), ''),
    plotCodes: form?.ticked.size
      ? union(tanks.map(({ plotCodes }) => plotCodes))
      : union([form?.gardens.split(/[\s,;]+/)]),
    factory: tanks.find(({ factory }) => factory)?.factory ?? '',
    coagulum: tanks.some(isCompartment),
    grades: [...new Set(tanks.flatMap(({ grade }) => grade || []))],
    days,
    dryKg: tanks.reduce((sum, { inputDryKg = 0 }) => sum + inputDryKg, 0),
    coc: EudrCompliance.deriveCoc(tanks.map(({ coc }) => coc)),
  }
}

/** Fresh and dry kilograms by kind of material, in the order of the tanks. */
export function materialShares() {
  const kinds = new Map<string, { fresh: number; dry: number }>()
  const add = (kind: string, fresh = 0, dry = 0) => {
    const sum = kinds.get(kind) ?? { fresh: 0, dry: 0 }
    kinds.set(kind, { fresh: sum.fresh + (Number(fresh) || 0), dry: sum.dry + (Number(dry) || 0) })
  }
  for (const tank of tickedTanks())
    if (isCompartment(tank)) for (const fill of tank.fills ?? []) add(fill.subtype || '?', fill.freshKg, fill.dryKg)
    else add('nuoc', tank.totalWeight, tank.inputDryKg)
  return kinds
}

function offerGrades(factory: string) {
  if (!form) return
  const made = factory ? EudrFactories.products(factory) : []
  if (!made.length) return
  form.grades = form.lot?.product && !made.includes(form.lot.product as never) ? [form.lot.product, ...made] : made
  if (!form.grades.includes(form.product)) form.product = form.grades[0]!
}

const weigh = () => {
  if (form?.baleWeight && form.bales) form.weight = round(form.baleWeight * form.bales, 2)
}

export const lotForm = {
  /** For a lot, or for a new one. Answers false when there is no such lot. */
  fill(id?: string, settled?: Settled): boolean {
    const lot = lotById(id)
    if (id && !lot) return false
    form = {
      opened: Date.now(),
      lot: lot && { ...lot },
      settled,
      number: String(lot?.batchNM || lot?.code || ''),
      auto: !lot,
      product: lot?.product ?? '',
      grades: [],
      hsCode: lot?.hsCode ?? (EudrSettings.get().hsCode || '4001.22'),
      source: lot?.materialSource || likelySource(),
      day: lot?.productionDate || workDate || today(),
      baleTypeId: lot?.baleTypeId ?? '',
      baleWeight: lot?.baleWeight ?? null,
      bales: lot?.totalBales ?? null,
      weight: lot?.totalWeight ?? null,
      notes: lot?.notes ?? '',
      gardens: lotPlots(lot ?? {}).join(', '),
      ticked: new Set(lot?.blendingRefs),
      first: lot?.blendingRefs ?? [],
      wex: '',
    }
    offerGrades(lot?.factory || factoryNow())
    if (!form.grades.length) form.grades = [form.product || 'SVR3L']
    form.product ||= form.grades[0]!
    renumber()
    return true
  },
  end: () => void (form = undefined),

  onSrcChange: (source: string) => {
    form!.source = source
    renumber()
    redraw()
  },
  onProductChange: (product: string) => {
    form!.product = product
    renumber()
    redraw()
  },
  onBaleChange: (id: string) => {
    form!.baleTypeId = id
    form!.baleWeight = Number(baleType()?.baleWeight) || null
    weigh()
    renumber()
    redraw()
  },
  onDay: (day: string) => {
    form!.day = day
    renumber()
    redraw()
  },
  onNumber: (typed: string) => {
    form!.number = typed
    form!.auto = false
    redraw()
  },
  onBales: (bales: number | null) => {
    form!.bales = bales
    weigh()
    redraw()
  },
  onBaleWeight: (weight: number | null) => {
    form!.baleWeight = weight
    weigh()
    redraw()
  },
  tick(id: string, on: boolean) {
    if (on) form!.ticked.add(id)
    else form!.ticked.delete(id)
    lotForm._recalc()
  },
  /** Factory, grade and number follow the ticked tanks. */
  _recalc() {
    const { factory, grades } = tankFigures()
    offerGrades(factory)
    if (grades.length === 1 && form!.grades.includes(grades[0]!)) form!.product = grades[0]!
    renumber()
    redraw()
  },

  /** What the outside weighing recorded on the production day, as a reference. */
  suggestWex: async () => {
    const mine = form
    if (!mine) return
    const say = (text: string) => {
      mine.wex = text
      redraw()
    }
    if (!mine.day) return say('Chọn ngày SX để tra WEX')
    say('⏳ Đang tra WEX...')
    try {
      const { EudrWex } = await import('#eudr/trucks/wex')
      const { total } = await EudrWex.summary(mine.day, mine.day)
      say(`WEX ngày ${mine.day}: quy khô ${showNumber(total.quyKho)} kg (${total.records} bản ghi) — tham chiếu KL`)
    } catch (error) {
      say(`Không tra được WEX: ${reasonOf(error)}`)
    }
  },
}

/** Full tanks of the chosen source, those of the chosen factory first, and the lot's own. */
export function offeredTanks(): Tank[] {
  if (!form) return []
  if (form.settled) return tickedTanks()
  const factory = factoryNow()
  const partner = partnerBySource(form.source)
  const fits = ({ sourceType, origin, tollPartnerId }: Tank) =>
    !sourceType || sourceType === form!.source || !materialSources().some(({ id }) => id === sourceType)
      ? origin === 'toll'
        ? tollPartnerId === partner
        : !partner
      : false
  return tanks
    .filter((tank) => form!.first.includes(tank.id) || (tank.status === 'full' && fits(tank)))
    .sort(
      (one, other) =>
        Number(form!.first.includes(other.id)) - Number(form!.first.includes(one.id)) ||
        Number(other.factory === factory) - Number(one.factory === factory) ||
        (dayOfTank(one) < dayOfTank(other) ? 1 : -1),
    )
}
