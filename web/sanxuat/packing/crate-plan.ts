// Packing in the form of a line record whose factory presses and packs in one go: which trolleys gave the bales, how they are
// wrapped, and how they will fill the lots.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import type { LineRecord, PackingStage } from '#records/line-records'
import type { Warehouse } from '#records/warehouses'
import { balesByTrolley } from '#sanxuat/bales/core/bales'
import {
  carriedTrolleys,
  eachOnce,
  expectedBales,
  ownTrolleys,
  type PackTrolley,
  proposedTrolleys,
} from '#sanxuat/packing/core/crates'
import { dryingTrolleys, isCampaign } from '#sanxuat/lines/core/line-days'
import { packageCells, packInOrder } from '#sanxuat/lots/core/lot-planner'
import { mergedStages } from '#sanxuat/core/stages'
import { recordsBefore } from '#sanxuat/drying/earlier-records'
import { baleTypeOf, bookRead, catalogs, loadLots, loadPackaging, loadWarehouses } from '#sanxuat/lots/lot-book'
import { type CatalogEntry, catalogOptions, lotPlanTable } from '#sanxuat/lots/lot-plan'
import { planAutoLots, trolleyDryWeights } from '#sanxuat/lots/lots'
import { textInput } from '#sanxuat/processing/form-fields'
import { type StoredStage, registerRows, openedSheet } from '#sanxuat/processing/form-rows'
import { materialSourceOf, predictedGrade } from '#sanxuat/processing/stage-parameters'
import {
  onFieldChange,
  formState,
  fieldNumber,
  setField,
  setFieldList,
  leaveField,
  fieldText,
  typeInField,
} from '#sanxuat/processing/form-state'
import { lineRecords, processing } from '#sanxuat/processing/processing-state'
import { addDays, showShortDay } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'

/**
 * The pack without its null, which is what collect stores to clear an earlier one.
 */
type CratePack = NonNullable<PackingStage['cratePack']>

/**
 * The trolleys on offer for the opened sheet, refilled at each opening: first its own, then those
 * carried over from days before. A carried one has a key with its day, such as 9~0305, so that it
 * cannot be mistaken for today's number 9.
 */
let trolleys: readonly PackTrolley[] = []
let warehouses: readonly Warehouse[] = []
/** What could not be read. */
const unread = { catalogs: false, carried: false, book: false }
/** As it was stored when the stage was opened. */
let opened: Pick<PackingStage, 'cratePack' | 'crateAllocations'> = {}
/**
 * Keys that were ticked without anybody choosing them. chosenPack compares the ticks with these to
 * tell an untouched form from a decision.
 */
let proposed: readonly string[] = []

/** Pressing and packing are one stage. */
const isShown = () => mergedStages(modules.currentFactory ?? '', fieldText('batchProduct')).packing

const baleType = () => baleTypeOf(fieldText('crateBaleType'))
/**
 * 0 stands for no type chosen or no usable weight, and callers test for it before they divide.
 */
const baleWeight = () => Number(baleType()?.baleWeight) || 0
const bales = () => round(fieldNumber('paramSoLuongBanh') ?? 0)
const tickedKeys = () => (formState.lists.crateTrolleys ?? []) as readonly string[]
/**
 * Follows the order of the list, not that of ticking: whoever ticks 2 and then 1 still gets 1, 2.
 * Packages are filled in this order. Ticked keys that have no trolley in the list drop out here,
 * and chosenPack adds them again after a failed read.
 */
const ticked = () => trolleys.filter(({ trolleyNo }) => tickedKeys().includes(trolleyNo))

// ---- opening

/** Trolleys of the days before that left the oven on the day of packing, with the line's sheets around it. */
async function readCarried(record: LineRecord) {
  const { factory, productionLine = '', date = '' } = record
  const day = processing.date || date
  const around = await recordsBefore(factory, productionLine, day, [addDays(day, 1)]) // where its last ones may have left
  const ofDay = lineRecords.filter((one) => one.productionLine === productionLine)
  const carried = carriedTrolleys(around, record.id, day, trolleyDryWeights, ofDay)
  // The sheets go back too, the opened one among them, because eachOnce needs them beside the
  // carried trolleys.
  return { carried, sheets: [...around, ...ofDay, record] }
}
/**
 * For callers outside this form. A failed read rejects here, while readTrolleys catches it and
 * raises a flag.
 */
const trolleysCarriedTo = async (record: LineRecord) => (await readCarried(record)).carried

async function readCatalogs() {
  try {
    warehouses = await loadWarehouses()
    await loadPackaging()
    unread.catalogs = false
  } catch (error) {
    console.error('[packing]', error)
    // The flag brings up the warning with its retry button, and a retry reads both the warehouses
    // and the packaging again.
    unread.catalogs = true
  }
  redraw()
}

/** Nothing may be planned from a book that was not read. */
async function readBook() {
  try {
    // The book is shared with the lots module, so it is loaded only if nobody has read it yet.
    if (!bookRead) await loadLots()
    unread.book = false
  } catch (error) {
    console.error('[packing]', error)
    unread.book = true
  }
  redraw()
}

async function readTrolleys() {
  const { record } = openedSheet
  if (!record) return
  // Set before the first wait, so the sheet's own trolleys are there at once and remain if the
  // carried ones cannot be read.
  trolleys = ownTrolleys(trolleyDryWeights(record))
  try {
    const { carried, sheets } = await readCarried(record)
    // Another sheet may have been opened during the wait. Its list must not be overwritten with
    // trolleys of this one.
    if (openedSheet.record?.id !== record.id) return
    trolleys = eachOnce([...trolleys, ...carried], record.id, sheets, opened.cratePack?.trolleys?.map(String) ?? [])
    unread.carried = false
  } catch (error) {
    console.error('[packing]', error)
    unread.carried = true
  }
  // Also runs after a failed read, and then proposes from the sheet's own trolleys alone.
  proposed = proposedTrolleys(trolleys)
  // A stored pack keeps the ticks it was saved with. Only a sheet without one starts from the
  // proposal.
  if (!opened.cratePack) setFieldList('crateTrolleys', proposed)
}

/**
 * Fills the form from the stored stage, then starts the reads. Fields and ticks are set before the
 * first wait, so the form never shows the new sheet with the old one's trolleys while the reads
 * are under way.
 */
async function renderCratePackUI(entry: StoredStage | undefined) {
  trolleys = []
  const { cratePack, crateAllocations } = (entry ?? {}) as PackingStage
  // The measure for collect: a pack equal to this one keeps its stored cells.
  opened = { cratePack, crateAllocations }
  const { baleTypeId, wrapTypeId, palletTypeId, warehouseId, startNum } = cratePack ?? {}
  const fields = {
    crateBaleType: baleTypeId,
    crateWrapType: wrapTypeId,
    cratePalletType: palletTypeId,
    crateWarehouse: warehouseId,
    crateStartNum: startNum,
  }
  for (const [id, value] of Object.entries(fields)) setField(id, value)
  // The count in the stage's own parameters wins. The one in the pack only fills an empty field.
  if (cratePack?.soBanh && !fieldText('paramSoLuongBanh')) setField('paramSoLuongBanh', cratePack.soBanh)
  // Keys are compared as strings throughout, so stored ones are converted before they are ticked.
  setFieldList('crateTrolleys', cratePack?.trolleys?.map(String) ?? [])
  proposed = []
  // Where packing is a stage of its own, nothing is read, and view and collect stay empty as well.
  if (!isShown()) return
  // Not awaited, so the form can be used while the book loads. The preview says that it is being
  // read until readBook redraws. Errors are caught inside, so no rejection is left unhandled.
  void readBook()
  await Promise.all([readCatalogs(), readTrolleys()])
}

/**
 * Repeats only the reads that failed. Each one lowers its own flag on success, so a second failure
 * leaves the warning in place. The last redraw is for readTrolleys, which does not redraw by
 * itself.
 */
async function readAgain() {
  if (unread.catalogs) await readCatalogs()
  if (unread.book) await readBook()
  if (unread.carried) await readTrolleys()
  redraw()
}

// ---- what is stored

const plain = (value: unknown) => (Array.isArray(value) ? value.join() : String(value ?? ''))

/** Nothing while only the proposed trolleys are ticked: they would count as packed. */
function chosenPack(): CratePack | null {
  const chosen = {
    baleTypeId: fieldText('crateBaleType'),
    wrapTypeId: fieldText('crateWrapType'),
    palletTypeId: fieldText('cratePalletType'),
    warehouseId: fieldText('crateWarehouse'),
  }
  // Trolleys that could not be read stay chosen.
  const hidden = unread.carried ? tickedKeys().filter((key) => !trolleys.some((one) => one.trolleyNo === key)) : []
  const keys = [...ticked().map(({ trolleyNo }) => trolleyNo), ...hidden]
  // With 1, 2 and 9~0305 proposed and still ticked, both sides read "1,2,9~0305", and without
  // types or bales the result is null. Unticking 2 is already a choice and gives a pack.
  if (!Object.values(chosen).some(Boolean) && !bales() && plain(keys) === plain(proposed)) return null
  return { ...chosen, trolleys: keys, soBanh: bales() || null, startNum: fieldText('crateStartNum') || null }
}

/**
 * What stands in the form goes first, and the record is asked only where a field is empty. Preview
 * and stored cells both come from this function, so they follow the same rules.
 */
const plan = () =>
  planAutoLots({
    soBanh: bales(),
    product: fieldText('batchProduct') || predictedGrade(openedSheet.record),
    materialSource: fieldText('batchMaterialSource') || materialSourceOf(openedSheet.record),
    baleTypeId: fieldText('crateBaleType'),
    startNum: fieldText('crateStartNum'),
  })

/** Which trolley lies in which package, for the labels. */
function allocations(): PackingStage['crateAllocations'] {
  // The cells need a type, a count, a ticked trolley and the book. If one is missing, collect
  // stores null for them.
  if (!baleType() || !bales() || !ticked().length || !bookRead) return undefined
  // Shares the bales among the trolleys and lays them into the planned lots one after another. For
  // 14 bales from 300, 100 and 300 kg, with six to a package and two packages to a lot: 6 go to A,
  // 2 and 4 to B, and 2 to A of the next lot.
  const parts = [...packInOrder(plan(), balesByTrolley(ticked(), bales())).values()].flat()
  return { cells: packageCells(parts) as NonNullable<PackingStage['crateAllocations']>['cells'] }
}

/**
 * An empty object leaves the stage without packing data, nulls clear what was stored, and
 * otherwise pack and cells are returned together, so that they cannot drift apart.
 */
function collect() {
  if (!isShown()) return {}
  const before = opened.cratePack
  const pack = chosenPack()
  if (!pack) return before ? { cratePack: null, crateAllocations: null } : {}
  // The lots of an unchanged selection may be packed and labelled; planned anew it would fall into others.
  const changed = (Object.keys(pack) as (keyof CratePack)[]).some((key) => plain(pack[key]) !== plain(before?.[key]))
  // The comparison goes through plain, where null, undefined and an empty text are equal, and so
  // are 14 and "14". Merely reopening and saving therefore does not count as a change.
  return changed ? { cratePack: pack, crateAllocations: allocations() ?? null } : { ...opened }
}

// ---- the view

/** Where the boxes were not weighed: what the bales of the record say about a trolley. */
const estimate = () =>
  isCampaign(openedSheet.record ?? {}) && ticked().length ? (bales() * baleWeight()) / ticked().length : 0

function weightLabel({ trolleyNo, dryKg, carried }: PackTrolley) {
  // The weight known for the trolley comes first. For a ticked one without it, the estimate
  // spreads the bales evenly: 14 bales of 35 kg on 3 trolleys give 490 ÷ 3, about 163 kg each. An
  // unticked one has no share in it.
  const kg = dryKg || (tickedKeys().includes(trolleyNo) ? estimate() : 0)
  if (kg > 0) return `~${showNumber(kg, 0)} kg khô`
  if (carried) return '⚠ chưa tra được KL khô'
  return isCampaign(openedSheet.record ?? {}) ? 'KL theo hộc' : '~0 kg khô'
}

function tick(key: string, on: boolean) {
  // Taking the key out first keeps it from being listed twice when it is ticked again.
  const keys = tickedKeys().filter((one) => one !== key)
  setFieldList('crateTrolleys', on ? [...keys, key] : keys)
  redraw()
}

function trolleyBox(trolley: PackTrolley) {
  const { trolleyNo, carried } = trolley
  const entered = carried && showShortDay(carried.day)
  return html`<label
    class=${carried ? 'd-block border border-warning rounded px-2 py-1' : 'd-block border rounded px-2 py-1'}
    data-trolley=${trolleyNo}
  >
    <input
      type="checkbox"
      class="form-check-input"
      value=${trolleyNo}
      .checked=${tickedKeys().includes(trolleyNo)}
      @change=${({ target }: Event) => tick(trolleyNo, (target as HTMLInputElement).checked)}
    />
    ${
      carried
        ? `⏭ Thùng ${carried.trolleyNo} (vào lò ${entered}${carried.packed ? ' — ĐÃ đóng kiện ở phiếu đó' : carried.packedToday ? ' — ĐÃ đóng kiện ở phiếu khác cùng ngày' : ''})`
        : `🔥 Thùng ${trolleyNo}`
    }
    <small class="text-secondary">(${weightLabel(trolley)})</small>
  </label>`
}

function trolleyList() {
  // Two reasons for an empty list: the sheet has drying trolleys, but they leave the oven on
  // another sheet, or none have been entered yet. The user must do something different in each
  // case.
  if (!trolleys.length)
    return html`<p class="text-secondary m-0">
      ${
        dryingTrolleys(openedSheet.record).length
          ? 'Thùng của phiếu này ra lò ở phiếu khác của dây chuyền: đóng kiện ở phiếu đó.'
          : html`Chưa có <b>thùng sấy</b> ở khâu Sấy của phiếu này. Nhập thùng sấy trước rồi quay lại đóng kiện.`
      }
    </p>`
  return html`<div class="row row-cols-1 row-cols-sm-2 row-cols-lg-3 g-2" id="crateTrolleyList">
      ${trolleys.map((trolley) => html`<div class="col">${trolleyBox(trolley)}</div>`)}
    </div>
    ${
      trolleys.some(({ carried }) => carried)
        ? html`<p class="form-text m-0">
            ⏭ = <b>thùng qua đêm</b>: vào lò ngày trước, ra lò hôm nay ⇒ bành của chúng cân HÔM NAY. Bỏ tick nếu bành
            thùng đó đã đóng kiện ở phiếu khác.
          </p>`
        : nothing
    }
    ${
      isCampaign(openedSheet.record ?? {})
        ? html`<p class="form-text m-0">
            Mủ tạp: KL khô/thùng là <b>dự tính</b> — chia đều theo <b>Số bành × KL bành ÷ số thùng chọn</b> nếu chưa
            nhập KL hộc.
          </p>`
        : nothing
    }`
}

function balesHint() {
  const dry = ticked().reduce((sum, { dryKg }) => sum + dryKg, 0)
  // Without a bale weight there is nothing to divide by, and without dry weight nothing to divide.
  // The expected count is only shown and does not get into the field.
  if (!baleWeight() || !dry) return 'Nhập số bành thực tế đã đóng gói.'
  const [expected, kg] = [expectedBales(ticked(), baleWeight()), showNumber(dry, 0)]
  return `Dự tính tham khảo: ~${expected} bành (${kg} kg khô ÷ ${showNumber(baleWeight())}). Nhập số bành THỰC TẾ ở trên.`
}

function planPreview() {
  if (!baleType()) return html`<p class="text-secondary m-0">Chọn loại bành để xem kế hoạch lô.</p>`
  if (!bales()) return html`<p class="text-secondary m-0">Số bành = 0.</p>`
  // A plan made now could miss lots that the book already holds, so none is shown until it is
  // read.
  if (!bookRead) return html`<p class="text-secondary m-0">Đang đọc sổ lô…</p>`
  return lotPlanTable(plan())
}

const field = (id: string, label: string, input: unknown) =>
  html`<div class="col-6 col-lg-3"><label class="form-label" for=${id}>${label}</label>${input}</div>`

/**
 * A choice passes through the same two calls as typed text, so the hooks of onFieldChange run for
 * it: choosing a bale type also sets the bale weight.
 */
const choice = (id: string, label: string, entries: readonly CatalogEntry[]) =>
  field(
    id,
    label,
    html`<select
      class="form-select"
      id=${id}
      @change=${({ target }: Event) => {
        typeInField(id, (target as HTMLSelectElement).value)
        leaveField(id)
      }}
    >
      ${catalogOptions(entries, '-- Chọn --', fieldText(id))}
    </select>`,
  )

function view() {
  if (!isShown()) return nothing
  return html`<section class="card" id="cratePackSection">
    <h3 class="card-header h6 m-0">📦 Đóng kiện</h3>
    <div class="card-body d-grid gap-3">
      ${
        Object.values(unread).some(Boolean)
          ? html`<div class="alert alert-warning py-2 m-0" role="alert">
              Chưa đọc được ${unread.carried ? 'thùng qua đêm' : 'danh mục và sổ lô'}.
              <button type="button" class="btn btn-link p-0" data-again @click=${readAgain}>↻ Thử lại</button>
            </div>`
          : nothing
      }
      <div class="row g-2">
        ${choice('crateBaleType', 'Loại bành', catalogs.baleTypes)}
        ${choice('crateWrapType', 'Loại bao', catalogs.wrapTypes)}
        ${choice('cratePalletType', 'Loại kệ', catalogs.palletTypes)} ${choice('crateWarehouse', 'Kho', warehouses)}
        ${field('crateStartNum', 'Lô mới từ số', textInput('crateStartNum', { placeholder: 'Tự lấy số kế tiếp' }))}
        <p class="col form-text align-self-end" id="crateBanhHint">${balesHint()}</p>
      </div>
      ${trolleyList()}
      <div id="cratePlan">${planPreview()}</div>
    </div>
  </section>`
}

/** The weight of a bale follows from its type. */
onFieldChange({ crateBaleType: () => setField('paramKhoiLuongBanh', baleWeight() || '') })

// Ties the three functions to the stage baogoi as soon as the module is imported: load fills the
// state, view draws from it, and collect turns it into what is saved.
registerRows('baogoi', { view, load: renderCratePackUI, collect })
// The first name hands out the pack with its trolley keys and count, or null, and not the cells.
publish({ _collectCrateAllocations: chosenPack, _crateCarryTrolleys: trolleysCarriedTo })
