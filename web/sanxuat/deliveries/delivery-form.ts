// The form of a delivery note: dry weight and quality while somebody types, and the plots that the load comes from.
import { html, nothing } from 'lit-html'
import { choices, type Choice, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { askOnce, type Dialog } from '#components/dialog'
import { openFieldForm } from '#components/forms/field-form'
import { numberField, type NumberForm, readTyped, typedNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { timeField } from '#components/fields/time-cell'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { DELIVERY_FIELDS } from '#records/delivery-fields'
import {
  type CoagulumKind,
  type DeliveryNote,
  deliveryStatuses,
  TAPPING_SESSIONS,
  type TappingSession,
} from '#records/delivery-notes'
import {
  COAG_QUALITY_111,
  coagulumKinds,
  concentrateGrade,
  concentrateMarks,
  type LatexReadings,
} from '#sanxuat/deliveries/core/delivery-notes'
import { SxPerm } from '#sanxuat/perm'
import { gardenChoices } from '#sanxuat/gardens/garden-choices'
import { gardens } from '#sanxuat/gardens/supplier-gardens'
import { mapPlots } from '#sanxuat/gardens/company-plots'
import { collection, db, getDocs, limit, query, where } from '#utils/db'
import { dayOf, instantOf, timeNow, timeOf, today } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { merge } from '#utils/together/merge'
import { changedFields } from '#utils/together/merged-members'
import { showNumber } from '#utils/numbers'
import { compareText, normCode } from '#utils/text'
import { clearPlots, plotPicker, plotsOf, selectedPlots } from './delivery-plots'
import { allNotes, deliveries, type StoredNote, saveDelivery } from './deliveries'
import { makesConcentrate } from '#sanxuat/page'
import { datedCode } from '#utils/codes'

/** Whole kilograms, unless the stored note has parts of one. */
const kilograms = (): NumberForm => ({ amount: true, decimals: (stored?.grossWeight ?? 0) % 1 ? 2 : 0 })
const SESSIONS = ['A', 'B', 'C', 'D']
const products = { concentrate: 'Latex cô đặc', svr: 'SVR', latex_rss: 'Latex/RSS' }
const grades = { grade1: 'Loại 1', grade2: 'Loại 2', grade3: 'Loại 3' }
const seals = { sealed: 'Còn nguyên', unsealed: 'Đã mở', broken: 'Bị hỏng' }
const seasons = { dry: 'Mùa khô', rainy: 'Mùa mưa' }
const options = (names: Record<string, string>): Choice[] =>
  Object.entries(names).map(([value, label]) => ({ value, label }))

/** What stands in the fields, by their names. */
type Values = Record<string, string>

/**
 * Undefined while a new note is written. The number form of the weights, the plot names, the check
 * of the time and the search for a twin depend on it, so openDelivery sets it before anything
 * else.
 */
let stored: StoredNote | undefined
/** The stored note as the form first had it. */
let opened: DeliveryNote | undefined
/**
 * Text as typed, not numbers. A key that was never set counts as empty, and weights and readings
 * are parsed from here whenever they are needed.
 */
let values: Values = {}
let dialog: Dialog | undefined

// ---- plots

export function onPlotCheckboxChange({ value, checked }: HTMLInputElement) {
  if (checked) selectedPlots.add(value)
  else selectedPlots.delete(value)
  plotsChanged()
}
/**
 * Plots are kept in selectedPlots and not in values, and their checkboxes have no name, so the
 * type listener passes them over. The change is therefore marked on the dialog here.
 */
function plotsChanged() {
  if (dialog) dialog.changed = true
  redraw()
}

/** The plots that a session of the chosen team taps become the selection. */
export async function loadPlotsForSession(session: string) {
  const { place } = values
  // A session name such as A is looked up within one place, so there is nothing to ask for until
  // both are known.
  if (!place || !session) return
  try {
    const conditions = [where('gardenId', '==', place), where('name', '==', session), where('isActive', '==', true)]
    const { docs } = await getDocs(query(collection(db, TAPPING_SESSIONS), ...conditions, limit(1)))
    // No matching session, or one without plots, gives an empty list here, and the present
    // selection then stays as it is.
    const { plotIds = [] } = (docs[0]?.data() ?? {}) as Partial<TappingSession>
    // Place and session may have changed while the query ran. If B is chosen before the answer for
    // A has come, values.session is B by then, and the plots of A are dropped instead of
    // overwriting those of B.
    if (!plotIds.length || place !== values.place || session !== values.session) return
    // The session replaces the selection, ticks made by hand included. The set is emptied and
    // filled again rather than exchanged, because the plot picker holds the same object.
    selectedPlots.clear()
    for (const id of plotIds) selectedPlots.add(id)
    redraw()
    showToast(`Đã chọn ${selectedPlots.size} lô theo phiên ${session}`, 'success')
  } catch (error) {
    // The error ends here, so the promise that save waits for still resolves: a failed lookup
    // leaves the plots as they were and does not keep the note from being stored.
    console.warn('[tapping sessions]', (error as Error).message)
  }
}

/** Of the session chosen last: a note that is saved before they have come would have none. */
let plotsOnTheirWay: Promise<void> | undefined

// ---- what follows the typing

const number = (name: string, form: NumberForm = {}) => readTyped(values[name] ?? '', form) ?? 0
/**
 * Any type other than coagulum counts as latex, an unset one too; noteNow stores it as latex in
 * the same way.
 */
const isLatex = () => values.materialType !== 'coagulum'
const isConcentrate = () => values.productType === 'concentrate'
/**
 * Latex and coagulum keep their weight and DRC under separate names, so a switch of the material
 * and back loses nothing typed. Only the pair of the present material counts for the dry weight,
 * the check before saving and the stored note.
 */
const weights = () =>
  isLatex()
    ? { gross: number('latexGross', kilograms()), drc: number('latexDrc') }
    : { gross: number('coagGross', kilograms()), drc: number('coagDrc') }
/**
 * A reading that gives no number counts as 0 for the grade and the tiles. In the stored note it is
 * not turned into 0: noteNow reads the same fields without that fallback.
 */
const readings = (): LatexReadings => ({
  drc: number('latexDrc'),
  nh3: number('nh3'),
  vfa: number('vfa'),
  ph: number('ph'),
})

/**
 * The one listener for the whole form, bound to both input and change. It puts the new text into
 * values first, then adjusts what depends on it, then redraws, so that grade, tiles and dry weight
 * are worked out from the new text.
 */
function type({ target }: Event) {
  const { name, value } = target as HTMLInputElement
  // The plot checkboxes and the plot search have no name, and their events bubble up to here as
  // well. The second test drops the change event that follows an input event with the same value;
  // without it a session would be looked up twice.
  if (!name || values[name] === value) return
  values[name] = value
  // The grade is worked out anew only when one of these five changes. A grade picked by hand
  // therefore stands until the next change of a reading or of the product.
  if (['latexDrc', 'nh3', 'vfa', 'ph', 'productType'].includes(name) && isConcentrate())
    values.grade = concentrateGrade(readings())
  if (name === 'place') {
    // Only an emptied place drops the selected plots. After a change from one place to another
    // they stay selected, and the plot picker lists them as plots from elsewhere.
    if (!value) selectedPlots.clear()
    // The former place's group is not the new one's; without one the note names the place itself.
    Object.assign(values, { session: '', team: '' })
  }
  // The promise is kept so that save can wait for it. Only the newest one matters, as the answer
  // to an earlier session is dropped when it comes. An emptied session resolves at once and leaves
  // the plots alone.
  if (name === 'session') plotsOnTheirWay = loadPlotsForSession(value)
  redraw()
}

// ---- fields

const field = (id: string, label: string, input: unknown, { wide = false, required = false, hint = '' } = {}) =>
  html`<div class=${wide ? 'col-12' : 'col-6 col-lg-4'}>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    ${input}${hint ? html`<div class="form-text" id="${id}_hint">${hint}</div>` : nothing}
  </div>`
const text = (id: string, name: string, label: string, more?: { wide?: boolean; required?: boolean }) =>
  field(
    id,
    label,
    html`<input class="form-control" autocomplete="off" id=${id} name=${name} .value=${unlessTyped(values[name])} />`,
    more,
  )
const select = (id: string, name: string, label: string, list: Choice[], first?: string, required = false) =>
  field(
    id,
    label,
    html`<select class="form-select" id=${id} name=${name}>
      ${choices(list, values[name] ?? '', first)}
    </select>`,
    { required },
  )
/**
 * The name is the key in values, while held names the member of the stored note whose bounds
 * apply. They differ where two inputs feed one member: latexGross and coagGross both take the
 * bounds of grossWeight. The bounds are spread last, so they win over the same keys in more.
 */
const figure = (
  id: string,
  name: string,
  label: string,
  held: keyof DeliveryNote,
  more: NumberForm & { unit?: string; placeholder?: string; required?: boolean } = {},
) =>
  field(
    id,
    label,
    numberField({ id, name, value: readTyped(values[name] ?? '', more), ...more, ...bounds(DELIVERY_FIELDS, held) }),
    more,
  )

function concentrateTiles() {
  // These are numbers and hide the module's values, which are text, for the rest of the function.
  const values = readings()
  const marks = concentrateMarks(values)
  // A mark is the index into both lists: 0 gives a red ✕, 1 a ▲ in the warning colour, 2 a green
  // ✓. The two lists have to keep the same order.
  const looks = ['text-danger', 'text-warning-emphasis', 'text-success']
  const signs = ['✕', '▲', '✓']
  const tile = (label: string, key: keyof LatexReadings, limits: string, unit = '') =>
    html`<div class="k-kpi">
      ${label}<b class=${looks[marks[key]]!}
        ><small aria-hidden="true">${signs[marks[key]]}</small> ${showNumber(values[key])}${unit}</b
      >${limits}
    </div>`
  return html`<div class="col-12 k-kpis" id="concentrateValidation">
    ${tile('DRC', 'drc', 'L1:≥23 L2:≥20', '%')} ${tile('NH₃', 'nh3', 'L1:≤0.3 L2:≤0.2', '%')}
    ${tile('VFA', 'vfa', 'L1:<0.04 L2:<0.05')} ${tile('pH', 'ph', '≥ 9.0')}
  </div>`
}

/**
 * The grade is drawn in one of two places, depending on the product, but under the same name in
 * values, so it outlasts a change of the product.
 */
function latexFields() {
  const concentrate = isConcentrate()
  const hint = values.season === 'rainy' ? 'Mùa mưa: NH₃ ~5% (m/m)' : 'Mùa khô: NH₃ ~3% (m/m)'
  return html`<div class="row g-3" id="latexFields">
    ${figure('deliveryLatexGross', 'latexGross', 'Trọng lượng thô', 'grossWeight', { ...kilograms(), unit: 'kg', required: true })}
    ${figure('deliveryLatexDRC', 'latexDrc', 'DRC', 'drcPercent', { unit: '%' })}
    ${select('deliveryLatexPurpose', 'productType', 'Dùng cho', options(products))}
    ${select('deliverySeasonType', 'season', 'Mùa', options(seasons))}
    ${figure('deliveryLatexNH3', 'nh3', 'NH₃', 'nh3Percent', { unit: '%', placeholder: concentrate ? '≤ 0.3% (Latex cô đặc)' : '≤ 0.03% (SVR/RSS)' })}
    ${figure('deliveryLatexPH', 'ph', 'pH', 'phValue', { placeholder: concentrate ? '≥ 9.0 (Bảng 9.8)' : '6.5-8.0 (Bảng 9.6)' })}
    <div class="col-12 form-text mt-1" id="nh3ConcHint">${hint}</div>
    ${
      concentrate
        ? html`<div class="col-12">
            <div class="row g-3" id="latexConcentrateFields">
              ${figure('deliveryVFA', 'vfa', 'VFA', 'vfa')}
              ${select('deliveryConcentrateGrade', 'grade', 'Phân loại', options(grades), '-- Chưa phân loại --')}
              ${concentrateTiles()}
            </div>
          </div>`
        : select('deliveryLatexGrade', 'grade', 'Phân loại', options(grades), '-- Chưa phân loại --')
    }
  </div>`
}

function coagulumFields() {
  // An unset kind is shown as block. A kind without criteria leaves the panel empty instead of
  // failing.
  const criteria = COAG_QUALITY_111[(values.coagType || 'block') as CoagulumKind]
  return html`<div class="row g-3" id="coagulumFields">
    ${select('deliveryCoagType', 'coagType', 'Loại mủ đông', options(coagulumKinds))}
    ${figure('deliveryCoagGross', 'coagGross', 'Trọng lượng thô', 'grossWeight', { ...kilograms(), unit: 'kg', required: true })}
    ${figure('deliveryCoagDRC', 'coagDrc', 'DRC', 'drcPercent', { unit: '%' })}
    <div class="col-12 row g-2 mx-0 px-1" id="coagQualityCriteria">
      ${
        criteria
          ? html`<div class="col-md-6">
                <div class="alert alert-success h-100 m-0 py-2"><strong>Loại 1</strong><br />${criteria.grade1}</div>
              </div>
              <div class="col-md-6">
                <div class="alert alert-warning h-100 m-0 py-2"><strong>Loại 2</strong><br />${criteria.grade2}</div>
              </div>`
          : nothing
      }
    </div>
  </div>`
}

/**
 * Everything is drawn from values and selectedPlots, so a redraw after either has changed brings
 * the whole form up to date. The dry weight stays hidden until the DRC is above 0.
 */
function body() {
  const { gross, drc } = weights()
  // Suggestions for the team come from the plots of the chosen place: teams of B, none, A and B
  // leave just A and B. The field itself takes any text, as a datalist does not restrict it.
  const teams = [...new Set(plotsOf(values.place).map(({ team }) => team))].filter(Boolean).sort(compareText)
  const place = mapPlots.length ? ['Đội SX', '-- Chọn Đội SX --'] : ['Vườn / đội', '-- Chọn vườn/đội --']
  return html`<div id="deliveryForm" @input=${type} @change=${type}>
    <div class="row g-3">
      ${text('deliveryNo', 'deliveryNo', 'Số phiếu', { required: true })}
      ${field('deliveryDate', 'Ngày cạo', dateField({ id: 'deliveryDate', name: 'date', value: values.date, ...bounds(DELIVERY_FIELDS, 'tappingTime') }), { required: true })}
      ${field('deliveryTime', 'Giờ cạo', timeField({ id: 'deliveryTime', name: 'time', value: values.time }), { required: true })}
      ${select('deliveryGardenId', 'place', place[0]!, gardenChoices(values.place), place[1], true)}
      <datalist id="deliveryTeams">${suggestions(teams)}</datalist>
      ${field(
        'deliveryTeam',
        'Tổ',
        html`<input
          class="form-control"
          id="deliveryTeam"
          name="team"
          list="deliveryTeams"
          autocomplete="off"
          .value=${unlessTyped(values.team)}
        />`,
      )}
      ${select(
        'deliverySession',
        'session',
        'Phiên cạo',
        SESSIONS.map((value) => ({ value, label: `Phiên ${value}` })),
        '-- Chọn phiên --',
      )}
      ${select('deliveryMaterialType', 'materialType', 'Loại mủ', [
        { value: 'latex', label: 'Mủ nước' },
        { value: 'coagulum', label: 'Mủ đông' },
      ])}
      ${text('deliveryVehicle', 'vehicleNo', 'Biển số xe')}
      ${select('deliveryStatus', 'status', 'Trạng thái', options(deliveryStatuses))}
    </div>
    <hr />
    ${isLatex() ? latexFields() : coagulumFields()}
    <div class="alert alert-success mt-3 mb-0" id="deliveryDryResult" ?hidden=${!(drc > 0)}>
      Quy khô: <strong id="deliveryDryWeight">${showNumber(dryRubber(gross, drc, 1))} kg</strong>
    </div>
    ${plotPicker(values.place, { choose: onPlotCheckboxChange, changed: plotsChanged })}
    <div class="row g-3 mt-1">
      ${text('deliveryPerson', 'deliveryPerson', 'Người giao')}
      ${select('deliverySeal', 'sealStatus', 'Niêm phong', options(seals))}
      ${text('deliveryNotes', 'notes', 'Ghi chú', { wide: true })}
    </div>
  </div>`
}

// ---- opening and saving

const isRainy = (day: string) => +day.slice(5, 7) >= 5 && +day.slice(5, 7) <= 11

/**
 * The way from a stored note to the texts of the fields; noteNow goes the other way, and a member
 * added to one usually needs its counterpart in the other. A new note begins without a place, so
 * it can't be saved before one is chosen. The season follows the month: 05 to 11 is rainy, 12 to
 * 04 is dry.
 */
function valuesOf(note: StoredNote | undefined): Values {
  if (!note)
    return {
      deliveryNo: datedCode('GN'),
      date: today(),
      time: timeNow(),
      materialType: 'latex',
      productType: makesConcentrate() ? 'concentrate' : 'svr',
      season: isRainy(today()) ? 'rainy' : 'dry',
      status: 'pending',
      coagType: 'block',
      sealStatus: 'sealed',
    }
  // Only the weight and DRC of the note's own material are filled in. After a switch to the other
  // material its weight is empty, counts as 0 and has to be typed before the note can be saved.
  const latex = note.materialType !== 'coagulum'
  // The number form depends on the stored weight: 1250.5 has a remainder of 0.5 and gets two
  // decimals, 3900 has none and is shown whole. That is why stored must be set before this runs.
  const [gross, drc] = [typedNumber(note.grossWeight, kilograms()), typedNumber(note.drcPercent)]
  // With company plots the place is the stored code itself. Without them it is the id of the
  // supplier's garden with that code, or the code again if no garden has it.
  return {
    deliveryNo: note.deliveryNo ?? '',
    date: dayOf(note.tappingTime),
    time: timeOf(note.tappingTime),
    place: mapPlots.length
      ? note.gardenCode
      : (gardens.find(({ code }) => code === note.gardenCode)?.id ?? note.gardenCode),
    team: note.team ?? '',
    session: note.tappingSession ?? '',
    materialType: note.materialType,
    vehicleNo: note.vehicleNo ?? '',
    status: note.status ?? 'pending',
    ...(latex ? { latexGross: gross, latexDrc: drc } : { coagGross: gross, coagDrc: drc }),
    productType: note.productType || 'concentrate',
    season: note.season || (isRainy(dayOf(note.tappingTime)) ? 'rainy' : 'dry'),
    nh3: typedNumber(note.nh3Percent),
    ph: typedNumber(note.phValue),
    vfa: typedNumber(note.vfa),
    grade: note.grade ?? '',
    coagType: note.coagType || 'block',
    sealStatus: note.sealStatus || 'sealed',
    deliveryPerson: note.deliveryPerson ?? '',
    notes: note.notes ?? '',
  }
}

/** As it is stored. */
function noteNow(): DeliveryNote {
  const { gross, drc } = weights()
  const { place = '' } = values
  const latex = isLatex()
  // The place may be an id or a code, as valuesOf falls back to the code. Where no garden matches,
  // the place itself is stored as the code and also stands in for a missing team.
  const garden = gardens.find(({ id, code }) => id === place || code === place)
  // One array gives both plotIds and plotNames, so the two lists match index by index, which
  // nameOf relies on when it reads them from a stored note.
  const plotIds = [...selectedPlots]
  // A plot that has left the map keeps its stored name: with plotIds p1, p2 and plotNames 1.1,
  // 1.2, the id p2 is at index 1 and gives 1.2. If there is no such name either, the id is used.
  const nameOf = (id: string) =>
    mapPlots.find((plot) => plot.id === id)?.name || stored?.plotNames?.[stored.plotIds?.indexOf(id) ?? -1] || id
  const trimmed = (name: string) => (values[name] ?? '').trim()
  // Coagulum has no such readings. Null is stored even if some were typed before the material was
  // switched, as they are still in values.
  const reading = (name: string) => (latex ? readTyped(values[name] ?? '') : null)
  // Product, grade and season are emptied for coagulum instead of left out, so a note whose
  // material was changed doesn't keep those of latex. For eudrCompliant the garden's status
  // decides where a garden matches; otherwise it is true as soon as one plot is selected.
  return {
    deliveryNo: trimmed('deliveryNo'),
    tappingTime: instantOf(`${values.date} ${values.time || '00:00'}`),
    gardenCode: garden?.code ?? place,
    team: trimmed('team') || (garden?.ownerName ?? place),
    tappingSession: values.session ?? '',
    plotIds,
    plotNames: plotIds.map(nameOf),
    eudrCompliant: garden ? garden.eudrStatus === 'compliant' : plotIds.length > 0,
    materialType: latex ? 'latex' : 'coagulum',
    grossWeight: gross,
    drcPercent: drc,
    dryWeight: dryRubber(gross, drc),
    status: values.status as DeliveryNote['status'],
    vehicleNo: trimmed('vehicleNo'),
    deliveryPerson: trimmed('deliveryPerson'),
    notes: trimmed('notes'),
    sealStatus: values.sealStatus,
    productType: latex ? values.productType : '',
    grade: latex ? (values.grade ?? '') : '',
    season: latex ? values.season : '',
    phValue: reading('ph'),
    nh3Percent: reading('nh3'),
    vfa: reading('vfa'),
    ...(latex ? {} : { coagType: values.coagType as CoagulumKind }),
  }
}

/** Written down by two people a load would come in twice. */
const isSameLoad = (one: DeliveryNote, other: DeliveryNote) =>
  one.gardenCode === other.gardenCode &&
  one.materialType === other.materialType &&
  one.grossWeight === other.grossWeight &&
  normCode(one.vehicleNo) === normCode(other.vehicleNo) &&
  dayOf(one.tappingTime) === dayOf(other.tappingTime)

/**
 * Gives false when nothing was stored, because something required is missing or the question about
 * a twin was declined. The steps depend on their order: the fields are checked, the plots awaited,
 * the note built from both, and only then is it compared and stored.
 */
async function save(mine: Dialog) {
  // At midnight the latex would count as old. Older notes may have a day alone.
  const hasTime = !!values.time || (!!stored && !timeOf(stored.tappingTime))
  if (!values.deliveryNo?.trim() || !values.date || !hasTime || !values.place || !(weights().gross > 0)) {
    mine.problem = '✕ Vui lòng nhập đầy đủ thông tin bắt buộc'
    return false
  }
  // noteNow copies the selection, so it can't be called before this wait is over.
  await plotsOnTheirWay
  const note = noteNow()
  // Only a new note is compared. An edited one is itself among the deliveries and would be found
  // as its own twin.
  const twin = stored ? undefined : deliveries.find((one) => isSameLoad(one, note))
  const known = twin && `Phiếu ${twin.deliveryNo} đã ghi ${showNumber(twin.grossWeight)} kg của nơi này trong ngày.`
  if (known && !(await askOnce([known], mine))) return false
  // Of a stored note only what differs from its first state is handed on, so that members nobody
  // touched here don't overwrite what others have changed meanwhile. A new note goes whole,
  // without an id.
  await saveDelivery(opened ? changedFields(note, opened) : note, stored?.id, opened)
}

/** With the id of its note: the name under which the form keeps what is typed. */
export const DELIVERY_FORM = 'sanxuat/giaonhan/'
/** Without an id for a new note. */
export function openDelivery(id?: string) {
  stored = id ? allNotes().find((note) => note.id === id) : undefined
  // An id that is not among the notes read so far opens nothing; going on would show the empty
  // form of a new note in its place.
  if (id && !stored) return
  if (!SxPerm.guard('giaonhan', id ? 'edit' : 'create')) return
  // Needs stored, through the number form of the weights. The plots below need these values in
  // turn, as older notes are matched by the plots of their place.
  values = valuesOf(stored)
  clearPlots()
  // Names are used only if plotIds is missing; an empty list means no plots. A name that no plot
  // of the place has is passed over. A new note has neither, so nothing is selected.
  const { plotIds, plotNames = [] } = stored ?? {}
  // Older notes have the names alone.
  for (const one of plotIds ??
    plotsOf(values.place)
      .filter(({ name }) => plotNames.includes(name))
      .map((plot) => plot.id))
    selectedPlots.add(one)
  // Built by the same way through the fields as the note that is saved later. Defaults and
  // rounding that the form brings in are thus in both and don't look like changes. It has to come
  // after values and selectedPlots are filled.
  opened = stored && noteNow()
  // A copy, since type writes into values itself. For a new note it is empty, so the defaults
  // count as typed and are kept along with the rest.
  const before: Values = stored ? { ...values } : {}
  // Kept as a list in order of selection. Unticking p1 of p1, p2 and ticking it again gives p2,
  // p1, which counts as changed.
  const plotsBefore = [...selectedPlots]
  // What the field form needs to keep unsaved input and bring it back: read takes the difference
  // from the state at opening, restore lays it over the note as it is now.
  const typed = {
    name: DELIVERY_FORM + (stored?.id ?? ''),
    // Of a stored note only what was typed: others may have corrected the rest by the time that it comes back.
    read: () => ({
      values: Object.fromEntries(Object.entries(values).filter(([name, text]) => text !== before[name])),
      plots: [...selectedPlots].join() === plotsBefore.join() ? undefined : [...selectedPlots],
      plotsBefore,
    }),
    restore(kept: { values: Values; plots: string[] | undefined; plotsBefore?: string[] }) {
      Object.assign(values, kept.values)
      const { plots: mine, plotsBefore: shown = [] } = kept
      // No list means that the plots were not touched, so the ones of the stored note stay.
      if (!mine) return
      // Three lists are needed to tell a plot that was unticked here from one that somebody else
      // has added to the note since: what the form first showed, what was ticked, and what is
      // stored now.
      const now = merge({ shown, mine, stored: [...selectedPlots] })
      selectedPlots.clear()
      for (const id of now) selectedPlots.add(id)
    },
  }
  dialog = openFieldForm(typed, {
    id: 'deliveryModal',
    title: stored ? `Phiếu giao nhận ${stored.deliveryNo}` : 'Tạo Phiếu Giao Nhận',
    size: 'lg',
    body,
    save: { label: '💾 Lưu phiếu', run: save },
  })
}
