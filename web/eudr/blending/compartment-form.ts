// The form of a storage compartment: its number, what it holds and from whom, and its intakes. Everything changes a working
// copy; saving the form stores it.
import { factoryNow } from '#eudr/factories'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw, type View } from '#components/screens'
import { type BinCategory, BLENDING, type Fill, type Tank, type TankStatus } from '#records/blending'
import { breaksCategory, nextCycle } from '#eudr/blending/core/compartments'
import type { FillEntry } from '#eudr/blending/core/fills'
import { EudrToll } from '#eudr/toll/toll'
import { thisYear } from '#utils/dates'
import { collection, db, doc } from '#utils/db'
import { modules } from '#utils/modules'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { askBalances } from './compartment-balances'
import { renewTanks } from './blending-frame'
import { mayOnTank } from './blending-rights'
import { NumberTaken, saveCompartment } from './save-compartment'
import { NotSaved } from './save-tank'
import { isPurchase, partnerOf, readSources, sourceOfTank } from './tank-sources'
import { tanks } from './tank-store'

export interface CompartmentForm {
  id: string
  loaded?: Tank
  factory: string
  number: string
  cycle: number
  year: number
  category: BinCategory | ''
  source: string
  origin: 'company' | 'toll'
  partner: string
  /** Its trucks are typed in: there are no garden lots. */
  noTrace: boolean
  status: TankStatus
  entries: FillEntry[]
}

/** The open form. */
export let bin: CompartmentForm | undefined
let dialog: Dialog | undefined

/** How the form and that of an intake look; loaded when the first one opens. */
export let formViews: { compartmentForm: View; fillForm: View }

export const binFills = (): Fill[] => bin?.entries.map(({ fill }) => fill) ?? []

export function changeFills(entries: FillEntry[]) {
  if (!bin) return
  bin.entries = entries
  if (dialog) dialog.changed = true
  redraw()
}

/** "28/3" */
export const binCode = () => (bin ? `${bin.number}/${bin.cycle}` : '')

/** A compartment that is older than the sources names its partner itself. */
export const picksPartner = () => bin?.source === 'toll' && !partnerOf(bin.source)
/** Only material that is not from the company's gardens may be entered by hand alone. */
export const mayBeUntraced = () => !!bin && (bin.origin === 'toll' || isPurchase(bin.source))

export async function openCompartmentForm(loaded: Tank | undefined) {
  ;[formViews] = await Promise.all([import('./compartment-form-view'), readSources()])
  const source = sourceOfTank(loaded)
  const stored = loaded && (JSON.parse(JSON.stringify(loaded)) as Tank)
  bin = {
    id: loaded?.id ?? doc(collection(db, BLENDING)).id,
    loaded: stored,
    factory: loaded?.factory || factoryNow(),
    number: String(loaded?.binNumber ?? 1),
    cycle: loaded?.binCycle || 1,
    year: Number(loaded?.binYear) || thisYear(),
    category: loaded?.binCategory ?? (loaded ? '' : 'dongchen'),
    source,
    origin: loaded?.origin ?? 'company',
    partner: loaded?.tollPartnerId || modules.getTollPartner?.() || '',
    noTrace: !!loaded?.noTrace,
    status: loaded?.status ?? 'filling',
    entries: (stored?.fills ?? []).map((fill) => ({ fill, was: fill })),
  }
  compartmentForm.onBinNumberChange()
  compartmentForm.onCoagSourceChange(source)
  dialog = openDialog({
    id: 'blendingModal',
    size: 'xl',
    title: '🟤 Ngăn lưu trữ',
    body: formViews.compartmentForm,
    save: { label: '💾 Lưu ngăn', run: () => save() },
    closed: () => {
      bin = dialog = undefined
    },
  })
  // The lists of an intake are there when it is opened; nobody waits for them here.
  const vehicles = import('#eudr/toll/toll-delivery').then(({ EudrTollDelivery }) => EudrTollDelivery.ensureLoaded())
  for (const one of [EudrToll.ensureLoaded(), vehicles])
    one.then(redraw, (error: Error) => console.warn('[EUDR]', error.message))
}

async function save() {
  const open = bin
  if (!open || !mayOnTank('edit', { materialType: 'coagulum', factory: open.factory })) return false
  if (!(Number(open.number) > 0)) throw new NotSaved('Nhập số ngăn.')
  if (open.origin === 'toll' && !open.partner) throw new NotSaved('Chọn đối tác gia công.')
  const { id, loaded, entries } = open
  try {
    const { stored, lost } = await saveCompartment({
      id,
      loaded,
      entries,
      fields: {
        materialType: 'coagulum',
        code: binCode(),
        factory: open.factory,
        status: open.status,
        binNumber: Number(open.number),
        binCycle: open.cycle,
        binYear: open.year,
        binCategory: open.category,
        sourceType: open.source,
        origin: open.origin,
        tollPartnerId: open.origin === 'toll' ? open.partner : '',
        noTrace: open.noTrace,
      },
    })
    keepTank(stored)
    notify(`Đã lưu ngăn ${stored.code} · ${showNumber(stored.totalWeight ?? 0)} kg`, 'success')
    if (lost)
      notify(`Người khác vừa sửa ${lost} đợt nhập mà bạn cũng sửa: giữ bản của họ. Mở lại ngăn để xem.`, 'warning')
    return true
  } catch (error) {
    if (error instanceof NotSaved) await renewTanks() // the lists show who was faster
    if (!(error instanceof NumberTaken)) throw error
    if (loaded) throw new NotSaved(`${error.message} Chọn số ngăn khác.`)
    compartmentForm.onBinNumberChange()
    throw new NotSaved(
      `${error.message} Nếu đây là lần chứa mới, lưu lại với mã ${binCode()}; nếu không, mở ngăn đã có.`,
    )
  }
}

/** Puts a stored record into the lists that pages hold. */
export function keepTank(stored: Tank) {
  const known = tanks.findIndex(({ id }) => id === stored.id)
  if (known < 0) tanks.unshift(stored)
  else tanks[known] = stored
  changed('tanks')
  changed('compartments')
  redraw()
  askBalances()
}

export const compartmentForm = {
  /** The cycle follows the number; a stored compartment keeps its own. */
  onBinNumberChange(number = bin?.number ?? '1') {
    if (!bin) return
    bin.number = number || '1'
    if (!bin.loaded?.binCycle) bin.cycle = nextCycle(tanks, bin)
    redraw()
  },

  onBinCategoryChange(category: string = bin?.category ?? '') {
    if (!bin) return
    bin.category = category as BinCategory | ''
    if (breaksCategory(binFills(), category))
      notify('⚠ Ngăn đã có lần chứa khác loại — đổi loại ngăn có thể vi phạm quy tắc tương thích', 'warning')
    redraw()
  },

  onCoagSourceChange(source = bin?.source ?? '') {
    if (!bin) return
    bin.source = source
    const partner = partnerOf(source)
    bin.origin = partner || source === 'toll' ? 'toll' : 'company'
    if (partner) bin.partner = partner
    if (!mayBeUntraced()) bin.noTrace = false
    else if (isPurchase(source) && !bin.loaded && !bin.entries.length) bin.noTrace = true
    redraw()
  },

  /** The partner of an older compartment, picked by hand. */
  onOriginChange(partner = bin?.partner ?? '') {
    if (bin) bin.partner = partner
    redraw()
  },

  onNoTraceChange(ticked = !bin?.noTrace) {
    if (!bin) return
    const { length } = bin.entries
    if (length) notify(`Đã có ${length} đợt nhập trong ngăn — xoá hết rồi mới đổi được kiểu nhập`, 'warning')
    else bin.noTrace = ticked
    redraw()
  },

  /** What stands against saving the open form, as far as this page knows. */
  checkConflicts(): string[] {
    if (!bin) return []
    const { id, number, cycle, year } = bin
    const twin = tanks.some(
      (tank) =>
        tank.materialType === 'coagulum' &&
        tank.id !== id &&
        String(tank.binNumber) === number &&
        (tank.binCycle || 1) === cycle &&
        Number(tank.binYear) === year,
    )
    return twin ? [`Ngăn ${binCode()} năm ${year} đã có rồi.`] : []
  },

  closeModal: () => dialog?.close(),
  save: () => dialog?.save(),
}
