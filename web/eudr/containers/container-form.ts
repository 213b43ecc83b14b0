// Packing lots into the containers of a delivery instruction, slot by slot. Each slot keeps a draft until all are saved.
import { askToDrop, showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import type { Container, ContainerStatus } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import { bookOrder } from '#sanxuat/lots/core/finished-lots'
import type { Instruction } from '#records/orders'
import { EudrChannels, randomSigns } from '#eudr/channels'
import { leftBeside } from '#eudr/containers/core/beside'
import { type ContainerPlan, containerPlan } from '#eudr/containers/core/container-plan'
import { linesOf, unitsByHand, unitsOf, unitWeight } from '#eudr/containers/core/shipped'
import { packableOf } from '#eudr/delivery/core/grade-stock'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { lotById, lots } from '#eudr/lots/lot-store'
import { containerSettled, deliverySettled } from '#eudr/settled'
import { instructionBook, channelOf, factoryOf } from '#eudr/delivery/instruction-store'
import { storageTanks } from '#eudr/latex-storage/storage-store'
import { newCode } from '#utils/codes'
import { today } from '#utils/dates'
import { readAmount } from '#utils/numbers'
import type { Settled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import { compareText, unaccented } from '#utils/text'
import { lotCompliance } from './container-compliance'
import { containerBook, containers, shippedStock } from './container-store'

export interface Draft {
  seq: number
  id: string
  /** The saved container of the slot, as the form first showed it; none: a new one. */
  saved?: Container
  /** It has left, or was declared. Until the server has said so, a saved container is locked without a reason. */
  settled?: Settled
  code: string
  seal: string
  contNo: string
  bill: string
  dest: string
  status: ContainerStatus
  /** Units by lot. */
  entries: Map<string, number>
  /** What stands in the fields that were typed in, as long as it may still become another number. */
  typed: Map<string, string>
}

export interface PackForm {
  diId: string
  /** The statement that declared the chosen delivery: it takes no more containers. */
  declared?: string
  plan?: ContainerPlan
  open: Draft
  /** Of the slots that were left. */
  drafts: Map<number, Draft>
  lots: FinishedLot[]
  search: string
  product: string
  bale: string
  source: string
  eligible: boolean
}
export let form: PackForm | undefined

export const isLatex = () => EudrFactories.isLatexLine(factoryNow())
export const unitWord = () => (isLatex() ? 'kg' : 'bành')

export const instructionNow = (): Instruction | undefined => instructionBook.byId(form?.diId)

export function channelOfContainer(container: Pick<Container, 'diId' | 'channel'>) {
  const instruction = instructionBook.byId(container.diId)
  return instruction ? channelOf(instruction) : EudrChannels.channelOf(container)
}
export function formChannel() {
  const instruction = instructionNow()
  if (instruction) return channelOf(instruction)
  const saved = form?.open.saved
  return saved ? channelOfContainer(saved) : EudrChannels.defaultForNew()
}

/** Instructions of the chosen factory and channel; the container's own is always among them. */
export function offeredInstructions(): Instruction[] {
  return instructionBook.rows.filter((one) => {
    if (one.id === form?.diId) return true
    const factory = factoryOf(one)
    return (
      (!factoryNow() || !factory || factory === factoryNow()) &&
      one.status !== 'cancelled' &&
      EudrChannels.match({ channel: channelOf(one) })
    )
  })
}

/** Codes are read over the telephone: date and three signs. */
const newContainerCode = () => `CONT-${today().slice(2).replaceAll('-', '')}-${randomSigns(6)}`

export const unitsSaved = (container: Container | undefined) =>
  new Map(container ? linesOf(container, lotById).map(({ lotId, bales }) => [lotId, Math.round(bales)]) : [])

function draftOf(seq: number, saved?: Container): Draft {
  const typed = [...(form?.drafts.values() ?? [])].find(({ bill }) => bill)?.bill
  const sibling = containers.find(({ diId, billNo }) => form?.diId && diId === form.diId && billNo)
  return {
    seq,
    id: saved?.id ?? newCode(),
    saved: saved && { ...saved },
    settled: saved && { by: '', fields: [] },
    code: saved?.containerCode ?? newContainerCode(),
    seal: saved?.sealCode ?? '',
    contNo: saved?.containerNo ?? '',
    bill: saved?.billNo ?? (saved ? '' : (typed ?? sibling?.billNo ?? '')),
    dest: saved?.destination ?? '',
    status: saved?.status ?? 'packing',
    entries: unitsSaved(saved),
    typed: new Map(),
  }
}

const isWhole = (text: string) => !text.trim() || /^\d+$/.test(String(readAmount(text)))
/** "12,5" bales are none: the person has to say how many. */
export const isRefused = ({ typed }: Draft, lotId: string) => !isWhole(typed.get(lotId) ?? '')

const picks = ({ entries, typed }: Draft) =>
  [...entries.values()].some((units) => units > 0) || [...typed.values()].some((text) => !isWhole(text))

/** The open slot's content stays; a slot that was opened and left empty keeps nothing. */
export function keepDraft() {
  const { open, drafts } = form!
  if (open.saved || picks(open)) drafts.set(open.seq, open)
  else drafts.delete(open.seq)
}

/** Units that drafts of the other slots take beyond what is saved, by lot. */
export function heldByDrafts(): Map<string, number> {
  const held = new Map<string, number>()
  for (const draft of form?.drafts.values() ?? []) {
    if (draft.seq === form!.open.seq) continue
    const saved = unitsSaved(containerBook.byId(draft.id))
    for (const id of new Set([...draft.entries.keys(), ...saved.keys()]))
      held.set(id, (held.get(id) ?? 0) + (draft.entries.get(id) ?? 0) - (saved.get(id) ?? 0))
  }
  return held
}

/** What the open slot may take of a lot at most. */
export const freeUnits = (lot: FinishedLot, held: ReadonlyMap<string, number>) =>
  Math.max(
    0,
    unitsOf(lot) -
      shippedStock.lotShippedBales(lot.id, form?.open.id ?? '') -
      unitsByHand(lot) -
      leftBeside(lot, instructionNow()?.diCode) -
      (held.get(lot.id) ?? 0),
  )

export const packableLots = () => packableOf(lots, storageTanks(), { factory: factoryNow(), latex: isLatex() })

export function packedTotals() {
  const sum = { units: 0, kg: 0, lots: 0, bad: 0 }
  for (const [id, units] of form?.open.entries ?? []) {
    const lot = lotById(id)
    if (!(units > 0)) continue
    sum.units += units
    sum.kg += units * (lot ? unitWeight(lot) : 0)
    sum.lots++
    if (!lot || !lotCompliance(lot).ok) sum.bad++
  }
  return sum
}

export const passesFilter = (lot: FinishedLot) => {
  const { search, product, bale, source, eligible } = form!
  return (
    (!search || unaccented(lot.code).includes(unaccented(search))) &&
    (!product || lot.product === product) &&
    (!bale || String(lot.baleWeight ?? '') === bale) &&
    (!source || (lot.materialSource ?? '') === source) &&
    (!eligible || lotCompliance(lot).ok)
  )
}

/** Lots that still have something, and those of the open container. */
function offer() {
  if (!instructionNow()) return // they are shown for one alone
  const held = heldByDrafts()
  form!.lots = packableLots()
    .filter((lot) => freeUnits(lot, held) > 0 || form!.open.entries.has(lot.id))
    .sort(bookOrder)
  for (const id of form!.open.entries.keys())
    if (!form!.lots.some((lot) => lot.id === id)) {
      const lot = lotById(id)
      if (lot) form!.lots.unshift(lot)
    }
}

/** Lots of which slips of other deliveries, or of none, took latex; the latest first. */
export const takenBySlips = () =>
  packableLots()
    .filter((lot) => lot.latexStorage && leftBeside(lot, instructionNow()?.diCode) > 0)
    .sort((one, other) => compareText(other.date, one.date))

/** Lots that somebody looks for and the store's vouchers gave out whole: they are not offered. */
export const takenByVouchers = () =>
  form!.search
    ? packableLots().filter((lot) => leftBeside(lot) > 0 && passesFilter(lot) && !form!.lots.includes(lot))
    : []

/**
 * The same of a lot that lies whole in other containers: who corrects what was loaded looks for it. Numbers begin again each
 * year: of an older one nothing is said where its number is offered.
 */
export function packedElsewhere(): string[] {
  const { search, lots: offered, open } = form!
  const isMeant = (lot: FinishedLot | undefined) =>
    !!lot && unaccented(lot.code) === unaccented(search) && passesFilter(lot)
  if (!search || offered.some(isMeant)) return []
  return containers.flatMap(({ id, containerCode, lotIds = [] }) => {
    const lot = id === open.id ? undefined : lotIds.map(lotById).find(isMeant)
    return lot ? [`${lot.code} đã ở trong ${containerCode}`] : []
  })
}

async function lookUp(draft: Draft) {
  if (!draft.saved) return
  const unknown = (): Settled => ({ by: 'chưa đọc được tờ khai, kiểm tra mạng rồi mở lại', fields: [] })
  draft.settled = await settledNow(containerSettled, draft.saved).catch(unknown)
  redraw()
}

export const declaredFault = (statement: string) =>
  `Chỉ thị này đã khai trong ${statement}: không đóng thêm, không đổi hàng được. Hàng còn lại cần một chỉ thị giao hàng mới.`

/** Told before somebody has picked the lots; without an answer it is asked again at saving. */
async function askDeclared() {
  const mine = form!
  const { diId } = mine
  mine.declared = undefined
  const found = diId ? await settledNow(deliverySettled, { diId }).catch(() => undefined) : undefined
  if (!found || mine.diId !== diId) return
  mine.declared = found.by
  redraw()
}

function openSlot(seq: number, saved?: Container) {
  const mine = form!
  const instruction = instructionNow()
  mine.plan = instruction && containerPlan(instruction, containers, saved?.id, seq)
  const slot = mine.plan?.seq ?? (seq || 1)
  mine.open = mine.drafts.get(slot) ?? draftOf(slot, saved)
  void lookUp(mine.open)
  offer()
  redraw()
}

export const packing = {
  /** Opens the form's state for a container, or for the next free slot of an instruction. */
  begin(saved?: Container) {
    const empty = { search: '', product: '', bale: '', source: '', eligible: false }
    form = { diId: saved?.diId ?? '', drafts: new Map(), lots: [], open: draftOf(saved?.contSeq || 1, saved), ...empty }
    form.product = instructionNow()?.product ?? '' // lots of other grades bear the same numbers
    openSlot(saved?.contSeq || 0, saved)
    void askDeclared()
  },
  end: () => void (form = undefined),

  /** Another instruction: the drafts of the former one's other slots go, what stands in the open one stays. */
  onDiChange(id: string) {
    const mine = form!
    mine.diId = id
    mine.drafts.clear()
    const instruction = instructionNow()
    mine.plan = instruction && containerPlan(instruction, containers, mine.open.id)
    mine.open.seq = mine.plan?.seq ?? 1
    if (!mine.open.saved) mine.open.bill ||= containers.find(({ diId, billNo }) => diId === id && billNo)?.billNo ?? ''
    if (instruction?.product && !picks(mine.open)) mine.product = instruction.product
    offer()
    redraw()
    void askDeclared()
  },

  _moO(seq: number) {
    if (!instructionNow() || seq === form!.open.seq) return
    keepDraft()
    openSlot(seq, form!.plan?.slots.find((slot) => slot.seq === seq)?.container)
    document.querySelector('#containerModal .modal-body')?.scrollTo({ top: 0 })
  },

  /** The number is cut back to what the lot still has. */
  setUnits(lot: FinishedLot, text: string) {
    const { entries, typed } = form!.open
    const most = freeUnits(lot, heldByDrafts())
    const wanted = (isWhole(text) && readAmount(text)) || 0
    if (wanted > most) typed.delete(lot.id)
    else typed.set(lot.id, text)
    if (wanted) entries.set(lot.id, Math.min(wanted, most))
    if (!Math.min(wanted, most)) entries.delete(lot.id)
    redraw()
  },
  /** All that is left of a lot, or what the container still has room for. */
  takeRest(lot: FinishedLot) {
    const { plan, open } = form!
    const own = open.entries.get(lot.id) ?? 0
    const room = plan?.target ? plan.target - packedTotals().units : Infinity
    packing.setUnits(lot, String(Math.min(freeUnits(lot, heldByDrafts()), own + Math.max(0, room)) || ''))
  },
  /** The field was left: what was understood stands there. */
  settleUnits(lot: FinishedLot, field: HTMLInputElement) {
    const { open } = form!
    if (!isRefused(open, lot.id)) {
      open.typed.delete(lot.id)
      field.value = String(open.entries.get(lot.id) ?? '') // a row whose lot keeps its units is not drawn again
    }
    redraw()
  },

  set(change: Partial<Omit<PackForm, 'open' | 'drafts' | 'lots'>>) {
    Object.assign(form!, change)
    redraw()
  },

  /** May the form be closed? */
  async mayClose() {
    if (!form) return true
    keepDraft()
    const drafts = [...form.drafts.values()].filter(isDraftChanged)
    if (drafts.length < 2) return !drafts.length || askToDrop()
    return showConfirm(
      `Đóng form?\n\nĐang giữ nháp ${drafts.length} container CHƯA LƯU. Đóng là mất hết phần đã chọn.\n\nVẫn đóng?`,
    )
  },
}

/** Does the draft say something else than what is saved? */
export function isDraftChanged(draft: Draft) {
  const { saved } = draft
  if (!saved) return picks(draft)
  const old = unitsSaved(saved)
  const picked = [...draft.entries].filter(([, units]) => units > 0)
  return (
    [...draft.typed.values()].some((text) => !isWhole(text)) ||
    saved.diId !== form?.diId ||
    picked.length !== old.size ||
    picked.some(([id, units]) => old.get(id) !== units) ||
    (saved.containerCode ?? '') !== draft.code ||
    (saved.sealCode ?? '') !== draft.seal ||
    (saved.containerNo ?? '') !== draft.contNo.toUpperCase() ||
    (saved.billNo ?? '') !== draft.bill.toUpperCase() ||
    (saved.destination ?? '') !== draft.dest ||
    (saved.status ?? 'packing') !== draft.status
  )
}
