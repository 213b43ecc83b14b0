// The form that puts scrap latex into a storage compartment: trucks of the day are ticked, their weights fill the fields.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dataset } from '#components/fields/dataset'
import { askOnce, type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { numberField, readTyped, typedNumber } from '#components/fields/number-field'
import { failure, redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { SCRAP_ENTRY_FIELDS } from '#records/scrap-storage'
import { SxPerm } from '#sanxuat/perm'
import { showDay, today } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { notify } from '#utils/notify'
import { scrapCompartments } from './constants'
import { scrapWeights, holderOf, scrapKindOf, scrapKinds, type ScrapTruck, truckTotals } from './core/scrap-storage'
import { followDay } from './reception-day'
import {
  addEntry,
  isFull,
  loadMiscStorage,
  miscStorageLogs,
  partnersRubber,
  readScrapTrucks,
  scrapStorage,
} from './scrap-storage'

/**
 * Weights are read and written with the same option, so that a text turns back into the number it
 * came from. DRC goes without it.
 */
const KG = { amount: true } as const
const targets = [
  { value: 'SVR10', label: 'SVR 10' },
  { value: 'SVR20', label: 'SVR 20' },
  { value: 'SVR20*', label: 'SVR 20*' },
  { value: 'ngoaile', label: 'Ngoại lệ' },
]

/** What stands in the fields, by their names. */
let values: Record<string, string> = {}
/**
 * The day asked for last, which is also how a late answer for another day is recognised.
 */
let day = ''
let trucks: ScrapTruck[] = []
let reading: 'loading' | 'ready' | 'failed' = 'ready'
let problem = ''
/**
 * Holds ticket ids instead of truck objects, since every reading brings new objects. Ids that are
 * not among the loaded trucks may remain; totals and saving pass them over.
 */
const ticked = new Set<string>()
let dialog: Dialog | undefined

/**
 * The weight column that belongs to the kind now chosen; it is looked up at each call, so it
 * follows `values.type` at once.
 */
const column = () => scrapKindOf(values.type ?? '').column
/**
 * Names the compartment in which this truck's weight of a column already lies. It goes by the
 * entries read last, so addEntry asks the server again.
 */
const holder = ({ ticket }: ScrapTruck, of = column()) => holderOf(miscStorageLogs, ticket, of)

/** The trucks of a day; what is ticked already stays. */
async function loadMiscVehicles(wanted: string) {
  // Set before the wait: if day B is asked for while day A is still being read, A's answer finds
  // `day` changed and is thrown away, whichever arrives first.
  day = wanted
  reading = 'loading'
  redraw()
  try {
    const found = await readScrapTrucks(wanted)
    if (day !== wanted) return
    trucks = found
    reading = 'ready'
  } catch (error) {
    console.error('[scrap trucks]', error)
    // A late failure is logged but must not put an error over the list of the newer day.
    if (day !== wanted) return
    problem = reasonOf(error)
    reading = 'failed'
  }
  redraw()
}

/** The ticked trucks fill the three weights. */
function updateMiscTotals() {
  // Only trucks that are both ticked and in the loaded list count, the same choice that `save`
  // makes for the tickets it stores.
  const { weight, drcPercent, dryWeight } = truckTotals(
    trucks.filter(({ ticket }) => ticked.has(ticket)),
    column(),
  )
  // Overwrites weight, DRC and dry weight even where they were typed by hand; compartment, kind
  // and target stay.
  Object.assign(values, {
    weight: typedNumber(weight, KG),
    drc: typedNumber(drcPercent),
    dry: typedNumber(dryWeight, KG),
  })
  redraw()
}

function updateMiscTargetProduct() {
  // A product picked by hand before gives way to the one that goes with the new kind.
  values.target = scrapKindOf(values.type ?? '').target
  redraw()
}

/** After another kind: trucks whose weight of that kind lies in a compartment already are left out. */
function updateMiscVehicleHighlight() {
  // Relies on `values.type` holding the new kind already, because `holder` looks in the column of
  // that kind.
  for (const truck of trucks) if (holder(truck)) ticked.delete(truck.ticket)
  updateMiscTotals()
}

/**
 * Hears every field of the form. The tick boxes lie inside it too, but carry no name and are
 * therefore passed over here; `tick` handles them.
 */
function type({ target }: Event) {
  const { name, value } = target as HTMLInputElement
  if (!name || values[name] === value) return
  // Stored first, as the functions called below read the kind, the weight and the DRC from
  // `values`.
  values[name] = value
  if (name === 'type') {
    updateMiscTargetProduct()
    // Without a ticked truck the totals are left alone, so that weights typed by hand survive a
    // change of kind.
    if (ticked.size) updateMiscVehicleHighlight()
  }
  // Whoever corrects weight or DRC by hand gets the dry weight that goes with them.
  if (name === 'weight' || name === 'drc') {
    // For example, 120 kg at 50 % give 60 kg dry.
    const dry = dryRubber(readTyped(values.weight ?? '', KG) ?? 0, readTyped(values.drc ?? '') ?? 0)
    // A result of 0 is passed on as null, so the field gets no calculated zero while weight or DRC
    // is still missing.
    values.dry = typedNumber(dry || null, KG)
  }
  redraw()
}

function tick({ ticket }: ScrapTruck, on: boolean) {
  if (on) ticked.add(ticket)
  else ticked.delete(ticket)
  // The ticks live outside `values`, so the dialog is told of the change here. A box can only be
  // ticked while the dialog is open, hence the assertion.
  dialog!.changed = true
  updateMiscTotals()
}

// ---- screens

const names = { chen: 'Chén', day: 'Dây', dong: 'Đông' }

/**
 * One line of the list. A truck whose weight of the chosen kind is already stored stays visible,
 * but faded, disabled and with the name of its compartment.
 */
function truckLine(truck: ScrapTruck) {
  const { ticket, vehicleNo, farm, fresh, dry } = truck
  const taken = holder(truck)
  // Each weight column gives three attributes: for a column `chen` the keys are `chen`, `qkchen`
  // and `usedChen`. The last is asked for every column, not just the chosen one.
  const data = {
    vehicle: vehicleNo,
    ...Object.fromEntries(
      scrapWeights.flatMap((one) => [
        [one, fresh[one]],
        [`qk${one}`, dry[one]],
        [`used${one[0]!.toUpperCase()}${one.slice(1)}`, holder(truck, one)],
      ]),
    ),
  }
  return html`<label
    class="d-flex flex-wrap gap-2 align-items-center px-2 py-1 border-bottom ${taken ? 'opacity-50' : ''}"
  >
    <input
      class="form-check-input ms-receipt-check m-0"
      type="checkbox"
      value=${ticket}
      ${dataset(data)}
      ?disabled=${!!taken}
      .checked=${ticked.has(ticket)}
      @change=${({ target }: Event) => tick(truck, (target as HTMLInputElement).checked)}
    />
    <strong>${vehicleNo || ticket}</strong>
    <span class="text-secondary me-auto">${farm}</span>
    ${scrapWeights.map((one) =>
      fresh[one] > 0
        ? html`<span
            class=${one === column() ? 'fw-bold' : ''}
            style=${one === column() ? '' : 'opacity:.4'}
            data-misc-col=${one}
            >${names[one]} ${showNumber(fresh[one], 0)} kg</span
          >`
        : nothing,
    )}
    ${taken ? html`<span class="k-st">đã ở ngăn ${taken}</span>` : nothing}
  </label>`
}

/**
 * A day without trucks is no failure: the weight can be typed by hand, and the entry is then
 * stored without tickets.
 */
const truckList = () =>
  reading === 'failed'
    ? failure(`Lỗi tải dữ liệu: ${problem}`, '', () => void loadMiscVehicles(day))
    : reading === 'loading'
      ? html`<div class="p-2 text-secondary">Đang tải danh sách xe...</div>`
      : trucks.length
        ? repeat(trucks, ({ ticket }) => ticket, truckLine)
        : html`<div class="p-2 text-secondary">Không có xe mủ tạp ngày ${showDay(day)}: nhập khối lượng bằng tay.</div>`

/**
 * `required` only changes the look of the label; the check itself is made in `save`. The id must
 * be that of the input for the label to belong to it.
 */
const field = (id: string, label: string, input: unknown, required = false) =>
  html`<div class="col-6 col-lg-4">
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>${input}
  </div>`

/**
 * Full compartments stay in the list but cannot be picked. A factory without an entry in
 * `scrapCompartments` gets an empty choice.
 */
const body = () =>
  html`<div class="row g-3" id="miscStorageForm" @input=${type} @change=${type}>
    <input type="hidden" id="miscStorageId" />
    ${field(
      'msCompartment',
      'Ngăn',
      html`<select class="form-select" id="msCompartment" name="compartment">
        ${choices(
          (scrapCompartments[modules.currentFactory ?? ''] ?? []).map((name) => ({
            value: name,
            label: isFull(name) ? `${name} (đã đầy)` : name,
            disabled: isFull(name),
          })),
          values.compartment ?? '',
          '-- Chọn ngăn --',
        )}
      </select>`,
      true,
    )}
    ${field(
      'msMiscType',
      'Loại mủ',
      html`<select class="form-select" id="msMiscType" name="type">
        ${choices(
          Object.entries(scrapKinds).map(([value, { label }]) => ({ value, label })),
          values.type,
        )}
      </select>`,
    )}
    ${field(
      'msTargetProduct',
      'Sản phẩm',
      html`<select class="form-select" id="msTargetProduct" name="target">
          ${choices(targets, values.target ?? '', '-- Chưa định --')}
        </select>
        <div class="form-text" id="msTargetHint">${scrapKindOf(values.type ?? '').hint}</div>`,
    )}
    <div class="col-12">
      <div class="form-label">Xe ngày ${showDay(day)}</div>
      <div class="border rounded overflow-auto" style="max-height:15rem" id="msAvailableReceipts">${truckList()}</div>
    </div>
    ${field(
      'msWeight',
      'Khối lượng tươi',
      numberField({
        id: 'msWeight',
        name: 'weight',
        unit: 'kg',
        value: readTyped(values.weight ?? '', KG),
        ...KG,
        ...bounds(SCRAP_ENTRY_FIELDS, 'weight'),
      }),
      true,
    )}
    ${field('msDRC', 'DRC', numberField({ id: 'msDRC', name: 'drc', unit: '%', value: readTyped(values.drc ?? ''), ...bounds(SCRAP_ENTRY_FIELDS, 'drcPercent') }))}
    ${field(
      'msDryWeight',
      'Quy khô',
      numberField({
        id: 'msDryWeight',
        name: 'dry',
        unit: 'kg',
        value: readTyped(values.dry ?? '', KG),
        ...KG,
        ...bounds(SCRAP_ENTRY_FIELDS, 'dryWeight'),
      }),
    )}
  </div>`

// ---- saving

async function save() {
  const { compartment = '', type: miscType = 'dong', target = '' } = values
  const number = (name: string, form = {}) => readTyped(values[name] ?? '', form) ?? 0
  const [weight, drcPercent] = [number('weight', KG), number('drc')]
  // Tells the person and hands back false, the same answer `save` gives when the question further
  // down is declined.
  const refuse = (text: string) => {
    notify(text, 'error')
    return false
  }
  if (!compartment || !(weight > 0)) return refuse('Vui lòng chọn ngăn và nhập trọng lượng')
  // A quick answer from the list read last; addEntry checks the stored status again inside its
  // transaction.
  if (isFull(compartment)) return refuse(`Ngăn ${compartment} đã đầy, không thể nhập thêm!`)
  // An empty or zero dry weight is calculated: 200 kg at 52 % give 104 kg. A figure typed by hand
  // takes precedence.
  const dryWeight = number('dry', KG) || dryRubber(weight, drcPercent)
  // Also stops a DRC above 100 %, whose calculated dry weight would exceed the fresh one.
  if (dryWeight > weight) return refuse('Quy khô nặng hơn khối lượng tươi')
  // Undefined where partners have nothing in the compartment, and then there is no question to
  // ask.
  const partners = partnersRubber.get(compartment)
  const mixes = `Ngăn ${compartment} đang có ${showNumber(partners, 0)} kg mủ gia công của đối tác`
  if (!(await askOnce(partners ? [mixes] : [], dialog!))) return false
  // Ticks left from another day drop out here, so the tickets belong to the trucks loaded last.
  const from = trucks.filter(({ ticket }) => ticked.has(ticket))
  // A rejection is not caught here, so the success message and the reload are skipped and the
  // caller of `save` receives the reason.
  await addEntry({
    compartment,
    date: day,
    sourceReceipts: from.map(({ ticket }) => ticket),
    sourceReceipt: from.map(({ ticket }) => ticket).join(', '),
    vehicleNos: from.map(({ vehicleNo }) => vehicleNo),
    vehicleNo: from.map(({ vehicleNo }) => vehicleNo).join(', '),
    miscType,
    weight,
    drcPercent,
    dryWeight,
    targetProduct: target,
  })
  notify('Đã lưu!', 'success')
  // Not awaited: the entry is stored by now, and a failed reading is dealt with in
  // loadMiscStorage.
  void loadMiscStorage()
}

export function openMiscStorageModal() {
  if (!SxPerm.guard('tiepnhan', 'create')) return
  // A new object, so nothing typed in an earlier dialog comes back.
  values = { type: 'dong', target: scrapKindOf('dong').target }
  ticked.clear()
  trucks = []
  // Has to come before the next line, which reads `scrapStorage.day`. An empty day there means all
  // days, but trucks are read for a single one, so today is taken.
  followDay(scrapStorage)
  void loadMiscVehicles(scrapStorage.day || today())
  const mine = openDialog({
    id: 'miscStorageModal',
    title: 'Nhập mủ tạp vào ngăn',
    size: 'lg',
    body,
    save: { label: '💾 Lưu', run: save },
    // If an older dialog reports its closing after a newer one was opened, the newer one's handle
    // must stay.
    closed() {
      if (dialog === mine) dialog = undefined
    },
  })
  dialog = mine
}

publish({
  openMiscStorageModal,
  // Without an open dialog this and the next one do nothing.
  closeMiscStorageModal: () => dialog?.close(),
  saveMiscStorage: () => dialog?.save(),
  loadMiscVehicles,
  updateMiscVehicleHighlight,
  updateMiscTotals,
  updateMiscTargetProduct,
})
