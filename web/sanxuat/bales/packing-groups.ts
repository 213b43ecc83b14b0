// The tanks whose bales are packed together, and what both ways of packing them share.
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { forgetCompartmentBalances } from '#sanxuat/compartments/compartment-balance'
import { html, nothing } from 'lit-html'
import { workingLabel } from '#components/page/at-work'
import { busyButton } from '#components/busy-button'
import { askOnce } from '#components/dialog'
import { redraw } from '#components/screens'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { factoriesOfStore, isTestedAsIs, lotBales, lotCode, lotNumber } from '#sanxuat/lots/core/finished-lots'
import { hasLeft } from '#sanxuat/bales/core/tank-balance'
import {
  type BalesTaken,
  leftOf,
  lotsOfTanks,
  type PackedTank,
  type PackingGroup,
  packingGroups,
  type TankInWork,
  trolleysOfRun,
} from '#sanxuat/bales/core/tank-lots'
import { logChange } from '#sanxuat/audit'
import { baleTypeOf, bookRead, catalogs, loadLots, lots, sourceOf } from '#sanxuat/lots/lot-book'
import { packInOrder, slotDay, slotOfNew } from '#sanxuat/lots/core/lot-planner'
import { createAutoLots } from '#sanxuat/lots/lot-making'
import { type CreateOptions, lastDayOf, oddNumber } from '#sanxuat/lots/lots'
import { SxPerm } from '#sanxuat/perm'
import { lineName } from '#sanxuat/drying/drying-cross'
import { coagulationDay } from '#sanxuat/processing/shift-windows'
import { PRODUCT_LABELS, productLabel } from '#sanxuat/lots/factory-lots'
import { holdView } from '#sanxuat/view-held'
import { batches, processing } from '#sanxuat/processing/processing-state'
import { wholeList } from '#sanxuat/batches/batch-list'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { addDays, thisYear } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { usualBaleType } from '#sanxuat/bales/core/bales'
import {
  balanceSettings,
  loadBalanceSettings,
  shiftGroupsOf,
  isUntraced,
  tankName,
  tankOf,
  tanksOfWeek,
} from './day-tanks'
import { readEarlier, sheetOfWeek } from './week-sheets'
import { selectStage } from '#sanxuat/processing/process-chain-bar'

export const mayPack = () => SxPerm.can('donggoi', 'create')

function tanksInWork(): TankInWork[] {
  return Object.entries(tanksOfWeek()).flatMap(([id, tank]) => {
    const found = tankOf(id)
    const batch = found && { ...found, baleTypeId: found.baleTypeId || usualBaleType(balanceSettings.baleTypes)?.id }
    const out = Object.values(tank.thungs).filter((trolley) => hasLeft(trolley, processing.date)).length
    return batch ? [{ batch, tank, name: tankName(batch), out, isUntraced: () => isUntraced(batch) }] : []
  })
}

/** After a holiday the bales of the days before still wait for their lots. */
const LONGEST_WAIT = 60
export async function readWaitingTanks(): Promise<void> {
  await Promise.race([wholeList(), new Promise((done) => setTimeout(done, 10_000))])
  if (!bookRead || !processing.date) return
  const held = lotsOfTanks(lots, batches)
  const waiting = batches.filter((batch) => leftOf(batch, held.get(batch.id)) > 0)
  const days = new Set(waiting.map(batchDay))
  const first = addDays(processing.date, -LONGEST_WAIT)
  await readEarlier([...days].filter((day) => day >= first && day < processing.date).sort())
}

/** Nothing is known of what is packed until the lot book was read. */
export const groupsHere = (keep?: (tank: PackedTank) => boolean) =>
  bookRead ? packingGroups(tanksInWork(), lots, keep) : new Map<string, PackingGroup>()

/** The latex of an earlier day than that which is pressed now. */
export const isFromEarlierDay = ({ date }: Pick<PackedTank, 'date'>) => !!date && date < coagulationDay()

/** Does a live lot of the store have this number in the series? */
export function isTaken(
  { grade, source }: Pick<PackingGroup, 'grade' | 'source'>,
  number: string | number,
  year = thisYear(),
): boolean {
  const here = factoriesOfStore(modules.currentFactory ?? '')
  return lots.some(
    (lot) =>
      !lot.deletedAt &&
      here.includes(lot.factory ?? '') &&
      lot.product === grade &&
      (lot.materialSource ?? '') === source &&
      (!lot.year || Number(lot.year) === year) &&
      lotNumber(lot) === Number(number),
  )
}

const colours = ['--k-c1', '--k-c2', '--k-c3', '--k-c4', '--k-c5', '--k-c6']
/** The cards of a day look alike but for their grade. */
export const gradeEdge = ({ grade }: PackingGroup) => {
  const place = Object.keys(PRODUCT_LABELS).indexOf(grade)
  return `border-left:.4rem solid var(${colours[Math.max(0, place) % colours.length]})`
}

export function groupTitle({ grade, source, baleTypeId, line, untraced }: PackingGroup) {
  const type = baleTypeOf(baleTypeId)
  return html`<b class="fs-5">${productLabel(grade)}</b>
    <span class="text-secondary"
      >${sourceOf(source)?.name || source || '—'} · ${type ? type.name || type.code || 'Bành' : '—'}
      ${line ? html`· <span class="text-nowrap">🏭 ${lineName(line)}</span>` : nothing}</span
    >
    ${
      untraced
        ? html`<span class="k-st warn" title="Hồ có xe mủ mua không rõ vườn: không tự lấp vào lô đã truy xuất đủ"
            >chưa rõ vườn: đóng lô riêng</span
          >`
        : nothing
    }`
}

/** Nobody knows how many of these bales a lot takes. */
export const noBaleType = () =>
  html`<div class="alert alert-warning m-0 py-2">
    ${
      catalogs.baleTypes.length
        ? html`Loại bành này chưa khai báo số bành một lô.
          ${button('Chọn loại khác ở Sấy → Cân đối theo Hồ', openBalance, { look: 'btn btn-link p-0' })}`
        : html`Chưa đọc xong danh mục loại bành.
            <button type="button" class="btn btn-link p-0" @click=${loadBalanceSettings}>↻ Đọc lại</button>`
    }
  </div>`

export function openBalance() {
  processing.dryingTab = 'ho'
  selectStage('say')
}

// ---- making the lots

/** What is being done for a group or a compartment, also where its button was drawn anew meanwhile. */
const steps = new Map<string, string>()
askBeforeLeaving(() => steps.size > 0)

export type TellProgress = NonNullable<CreateOptions['tell']>
/** The button that makes lots of the bales of `key`, and says how far it is. */
export function packButton(
  key: string,
  label: string,
  run: (tell: TellProgress) => Promise<unknown>,
  disabled: boolean,
) {
  const step = steps.get(key)
  const tell = (text: string) => {
    steps.set(key, text)
    redraw()
  }
  async function make() {
    tell('Đang tạo lô…')
    await holdView(() => run(tell)).finally(() => steps.delete(key))
    redraw()
  }
  return busyButton(step ? workingLabel(step) : label, make, { disabled: disabled || !!step, busy: step })
}

export interface TakenBales {
  tank: string
  bales: number
}

/** The trolleys from which these bales came. */
export function trolleysBehind(group: PackingGroup, taken: readonly TakenBales[]) {
  const works = tanksInWork()
  const from = taken.flatMap(({ tank, bales }): BalesTaken[] => {
    const work = works.find(({ batch }) => batch.id === tank)
    const line = group.hos.find(({ id }) => id === tank)
    return work && line ? [{ work, line, groups: shiftGroupsOf(work.tank).groups, bales }] : []
  })
  const run = trolleysOfRun(from)
  const day = lastDayOf(run.sourceLineRecordIds.flatMap((id) => sheetOfWeek(id) ?? []))
  return { ...run, day, soBanh: from.reduce((sum, { bales }) => sum + bales, 0) }
}

/** The years in which lots are numbered that take bales one after the other. */
export function yearsOfLots(group: PackingGroup, lots: readonly (readonly TakenBales[])[]): number[] {
  const { trolleys, dayOfTrolley, day } = trolleysBehind(group, lots.flat())
  const newLots = lots.map((from, at) => ({ nm: String(at), bales: from.reduce((sum, { bales }) => sum + bales, 0) }))
  const packed = packInOrder({ topUps: [], newLots, perPkg: Infinity, cap: 0 }, trolleys)
  return newLots.map(({ nm }) => Number(slotDay(packed.get(slotOfNew(nm))!, dayOfTrolley, day).slice(0, 4)))
}

/** False: nothing was made, and the person knows why. */
export async function packBales(
  group: PackingGroup,
  taken: readonly TakenBales[],
  options: Pick<
    CreateOptions,
    'rows' | 'topUpMode' | 'startNum' | 'wrapTypeId' | 'palletTypeId' | 'warehouseId' | 'tell'
  >,
): Promise<boolean> {
  if (!SxPerm.guard('donggoi', 'create')) return false
  const { grade, source, baleTypeId, line, untraced } = group
  const made = await makeLots({
    ...options,
    entered: { grade, source, baleTypeId, line, taken, ...options },
    ...trolleysBehind(group, taken),
    product: grade,
    materialSource: source,
    baleTypeId,
    productionLine: line,
    untraced,
  })
  return !!made
}

/** Undefined: nothing was made, and the person knows why. `told`: what earlier runs of the same press have made. */
export async function makeLots(options: CreateOptions, told: string[] = []): Promise<FinishedLot[] | undefined> {
  const before = new Map(lots.map((lot) => [lot.id, lot]))
  try {
    const odd = oddNumber(options)
    if (odd && !(await askOnce([odd], options))) return undefined
    const made = await createAutoLots(options)
    // Each grade has its own numbers: a press that packs several names the others.
    const grade = told.length && options.product ? ` ${productLabel(options.product)}` : ''
    told.push(...made.map((lot) => madeText(lot, before.get(lot.id)) + grade))
    const closed = lots.filter((lot) => isTestedAsIs(lot) && before.has(lot.id) && !isTestedAsIs(before.get(lot.id)!))
    const why = closed.length
      ? `\nKhông lấp lô ${closed.map(lotCode).join(', ')}: vừa kiểm nghiệm với số bành đã có.`
      : ''
    notify(`📦 ${told.join(' · ')}${why}`, 'success')
    for (const lot of made) {
      const old = before.get(lot.id)
      void logChange(old ? 'update' : 'create', FINISHED_LOTS, lot.id, old ?? null, lot)
    }
    return made
  } catch (error) {
    console.error('[lots]', error)
    notify([...told, `Chưa tạo được lô: ${reasonOf(error)}`].join('\n'), 'error')
    await loadLots().catch((reason: unknown) => console.warn('[lots]', reason)) // somebody else may have packed
    return undefined
  } finally {
    forgetCompartmentBalances()
    redraw()
  }
}

function madeText(lot: FinishedLot, before: FinishedLot | undefined) {
  const bales = lotBales(lot) ?? 0
  const more = bales - (lotBales(before ?? {}) ?? 0)
  if (!more) return `Đã lưu lô ${lotCode(lot)}: ${bales} bành` // by an earlier press, whose answer got lost
  return before ? `Lấp lô ${lotCode(lot)} +${more} = ${bales} bành` : `Lô mới ${lotCode(lot)}: ${bales} bành`
}
