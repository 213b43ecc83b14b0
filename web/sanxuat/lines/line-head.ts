// The head of a line record's form: its line, shift and days, and the latex or coagulum that it takes.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import { recordTroughs } from '#sanxuat/rolling/core/troughs'
import { LineRecordProcessor } from './line-record-processor'
import { shiftName } from '#sanxuat/shifts/shift-plans'
import { SxPerm } from '#sanxuat/perm'
import { getStageLabel, SanxuatStages } from '#sanxuat/stages'
import { beganAt } from './core/line-days'
import { ORIGIN_FIELDS } from './late-sheets'
import { dayInput, selectInput } from '#sanxuat/processing/form-fields'
import { openedSheet, tickedTroughs } from '#sanxuat/processing/form-rows'
import { shiftCodeOf } from '#sanxuat/processing/stage-shift'
import { predictedGrade, gradeChoices, proposeAnew } from '#sanxuat/processing/stage-parameters'
import { onFieldChange, formState, setField, fieldText } from '#sanxuat/processing/form-state'
import { processing } from '#sanxuat/processing/processing-state'
import { lotsOfRecord } from '#sanxuat/processing/record-uses'
import { addDays, showDay, showShortDay, today } from '#utils/dates'
import { networkIsAway } from '#utils/network'
import { modules, publish } from '#utils/modules'
import {
  compartmentInForm,
  compartmentFields,
  compartmentView,
  fillCompartments,
  takesCompartment,
} from './line-compartment'
import { offerShifts, chosenShift, shiftInput, shiftOfChoice } from './line-shifts'
import { offerTroughs, batchInfo, batchOf, linkedBatches, onTroughs, troughList, troughProblem } from './line-troughs'
import { resolveTrolleyShifts } from '#sanxuat/drying/drying-shifts'
import { isEqual } from '#utils/together/merge'

/** Finished lots of the record: what they come from is printed on them. */
const lots = { codes: [] as readonly string[], locked: false, unread: false }
/** Without a network the lots are asked for when the record arrives. */
const locked = () => lots.locked || (lots.unread && !networkIsAway())

/** The days and troughs that lots come from cannot be changed any more. */
export function lockOrigin(locked: boolean, codes: readonly string[] = []) {
  Object.assign(lots, { codes, locked, unread: false })
  redraw()
}

const lines = () => SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '')

/** What can be filled at once; the rest is read by `readHead`. */
export function fillHead(record: LineRecord | undefined) {
  lockOrigin(false)
  const day = processing.date || today()
  const fields: Record<string, unknown> = {
    lineRecordId: record?.id,
    lineRecordDCLine: record?.productionLine ?? lines()[0]?.id,
    lineRecordProductionDate: record?.date ?? day,
    lineRecordShiftStartDate: record ? (record.shiftStartDate ?? record.date) : day,
    lineRecordTaodongDate: record ? (record.taodongDate ?? record.date) : addDays(day, -1),
    lineRecordStorageBin: record?.storageCompartment,
    lineRecordStorageBinSaved: record?.storageCompartment,
    lineRecordStorageBinSavedLabel: record?.storageBinLabel,
    lineRecordTapProduct: record?.storageCompartment ? record.product : '',
    batchProduct: predictedGrade(record) || record?.product || processing.product || gradeChoices()[0],
  }
  for (const [field, value] of Object.entries(fields)) setField(field, value)
}

export async function readHead(record: LineRecord | undefined) {
  await Promise.all([
    offerShifts(record?.shift ?? null),
    takesCompartment() ? fillCompartments() : offerTroughs(record && recordTroughs(record)),
    readLots(),
  ])
}

/** As long as the lots are not known, the origin cannot be changed either. */
async function readLots() {
  if (!openedSheet.record) return
  try {
    const codes = await lotsOfRecord(openedSheet.record.id)
    lockOrigin(codes.length > 0, codes)
  } catch (error) {
    console.error('[lô]', error)
    lots.unread = true
    redraw()
  }
}

// ---- what follows from a change

onFieldChange({
  lineRecordShift: onLineRecordShiftChange,
  lineRecordDCLine: () => {
    void offerShifts(null, chosenShift()?.value)
    void fillCompartments()
  },
  lineRecordTaodongDate: () => void onLatexDayChange(),
  lineRecordProductionDate: () => {
    formState.hints.lineRecordProdDateHint = ''
    void onLineRecordDateChange()
  },
})

/** Another production day has other shifts, also to choose from and for the trolleys in the oven. */
export async function onLineRecordDateChange() {
  await Promise.all([fillCompartments(), offerShifts(null), resolveTrolleyShifts()])
}

/** The shift that the head named last. */
let shiftBefore = ''

/** A shift counts for the day on which it ends; a stored sheet keeps its day as long as it keeps its shift. */
export function onLineRecordShiftChange() {
  const shift = chosenShift()
  if (!shift) return
  const { startDate, code } = shift
  const { record } = openedSheet
  const isKept = record?.shift === code && record.shiftStartDate === startDate
  const endDate = (isKept && record.date) || shift.endDate
  setField('lineRecordShiftStartDate', startDate)
  // Who begins a sheet also does its stage, until somebody says that another shift did it.
  if (!fieldText('lineRecordId') || fieldText('shiftCode') === shiftBefore) setField('shiftCode', code)
  shiftBefore = code
  if (fieldText('lineRecordProductionDate') !== endDate) {
    setField('lineRecordProductionDate', endDate)
    void fillCompartments()
    void resolveTrolleyShifts()
    formState.hints.lineRecordProdDateHint =
      endDate === startDate
        ? 'Tự điền = ngày kết thúc ca (theo lịch)'
        : `Ngày KẾT THÚC ca cán (ca xuyên đêm — bắt đầu ${showShortDay(startDate)})`
  }
  redraw()
}

export async function onLatexDayChange() {
  await Promise.all([offerTroughs(), offerShifts(null)])
}

/** The latex decides what is made. */
onTroughs(() => {
  const grade = linkedBatches()
    .map(({ batchId }) => batchOf(batchId)?.product)
    .find(Boolean)
  if (!grade || grade === fieldText('batchProduct')) return
  setField('batchProduct', grade)
  proposeAnew()
})

// ---- what is stored

const headNow = (): Partial<LineRecord> => {
  const line = fieldText('lineRecordDCLine')
  const shift = shiftOfChoice(fieldText('lineRecordShift'))
  const date = fieldText('lineRecordProductionDate')
  const scrap = takesCompartment()
  return {
    productionLine: line,
    lineGroup: lines().find(({ id }) => id === line)?.lineGroup,
    shift,
    date,
    shiftStartDate: fieldText('lineRecordShiftStartDate') || date,
    taodongDate: scrap ? openedSheet.record?.taodongDate || date : fieldText('lineRecordTaodongDate'),
    muongNumbers: scrap ? [] : [...tickedTroughs()],
    product: fieldText('batchProduct'),
    ...(scrap && compartmentFields()),
  }
}

let opened: Partial<LineRecord> = {}
/** What stands in the head now is what is stored. */
export function rememberHead() {
  opened = headNow()
  shiftBefore = opened.shift ?? ''
}

/** The stage that began the sheet was done by the sheet's shift, whichever stage is open when that is corrected. */
function shiftOfFirstStage(record: LineRecord, code: string) {
  const began = beganAt(record)
  const known = began && began !== fieldText('batchStage') && shiftCodeOf(record.stageData?.[began]?.shift)
  return known && known === record.shift ? { [`stageData.${began}.shift`]: { code, name: shiftName(code) } } : {}
}

/** The fields of a new record, or those that were changed. */
export function changedHead(): Partial<LineRecord> {
  const now = headNow()
  const { record } = openedSheet
  const stays = (key: string) => isEqual(now[key as 'shift'], opened[key as 'shift'])
  const changed: Partial<LineRecord> = Object.fromEntries(
    Object.entries(now).filter(([key, value]) => value !== undefined && (!record || !stays(key))),
  )
  const codeOf = ({ productionLine = '', shift, date }: Partial<LineRecord>) =>
    LineRecordProcessor.generateRecordCode(productionLine, shift, date)
  if ('muongNumbers' in changed || 'taodongDate' in changed) changed.linkedBatches = linkedBatches()
  if (!record || 'shift' in changed) changed.crew = chosenShift()?.crew ?? ''
  if (record && changed.shift) Object.assign(changed, shiftOfFirstStage(record, changed.shift))
  // The code tells line, shift and day; one that was given otherwise stays.
  if (!record || (record.recordCode === codeOf(opened) && codeOf(now) !== codeOf(opened)))
    changed.recordCode = codeOf(now)
  if (!record) Object.assign(changed, { factory: modules.currentFactory, status: 'processing' })
  return changed
}

/** The compartment that the record takes with this save. */
export const newCompartment = () => {
  const id = takesCompartment() ? fieldText('lineRecordStorageBin') : ''
  return id && id !== openedSheet.record?.storageCompartment ? id : ''
}

export async function headProblem(): Promise<string> {
  if (!fieldText('lineRecordDCLine')) return '✕ Chọn dây chuyền.'
  if (!fieldText('lineRecordShift') && (!openedSheet.record || openedSheet.record.shift)) return '✕ Chọn ca.'
  if (!fieldText('lineRecordProductionDate')) return '✕ Chọn ngày sản xuất.'
  if (takesCompartment()) {
    if (!fieldText('lineRecordStorageBin')) return '✕ Chọn ngăn lưu trữ.'
  } else {
    if (!fieldText('lineRecordTaodongDate')) return '✕ Chọn ngày tạo đông.'
    const { date = '', taodongDate = '' } = headNow()
    if (date < taodongDate && (!openedSheet.record || 'date' in changedHead() || 'taodongDate' in changedHead()))
      return `✕ Ngày SX ${showDay(date)} trước ngày tạo đông ${showDay(taodongDate)}.`
    // Later stages may begin with trolleys of other sheets, and the centrifuge has no troughs at all.
    const rolls = ['canmu', 'taohat'].includes(fieldText('batchStage')) && headNow().lineGroup === 'muNuoc'
    if (!openedSheet.record && rolls && !tickedTroughs().length) return '✕ Chọn ít nhất một mương.'
  }
  const changed = changedHead()
  if (openedSheet.record && ORIGIN_FIELDS.some((key) => key in changed)) {
    await readLots()
    if (locked()) return '✕ Nguồn gốc của phiếu đã khóa: không đổi được ngày tạo đông, mương hay ngăn.'
  }
  return takesCompartment() ? '' : troughProblem()
}

// ---- the view

/** "Dây chuyền 1 · Ca: Ca 3 · Ngày SX: 06/03/2026 · Tạo đông: 05/03/2026" */
export function headSummary() {
  const line = fieldText('lineRecordDCLine')
  const shift = shiftOfChoice(fieldText('lineRecordShift'))
  const origin = takesCompartment() ? compartmentInForm()?.name : showDay(fieldText('lineRecordTaodongDate'))
  const parts = [
    line && html`<b>${lines().find(({ id }) => id === line)?.name ?? line}</b>`,
    shift && html`Ca: <b>${shiftName(shift)}</b>`,
    fieldText('lineRecordProductionDate') && html`Ngày SX: <b>${showDay(fieldText('lineRecordProductionDate'))}</b>`,
    origin && html`Tạo đông: <b>${origin}</b>`,
  ].filter(Boolean)
  return parts.map((part, at) => (at ? html`&nbsp;·&nbsp;${part}` : part))
}

function lockBanner() {
  if (lots.unread && networkIsAway())
    return html`<p class="text-secondary mb-2">
      Mất mạng: ngày tạo đông và mương đổi lúc này sẽ được đối chiếu với lô thành phẩm khi gửi.
    </p>`
  if (lots.unread)
    return html`<div class="alert alert-warning py-2 mb-2" role="alert">
      Chưa kiểm tra được lô thành phẩm của phiếu: ngày tạo đông và mương tạm khóa.
      <button type="button" class="btn btn-link p-0" data-again @click=${() => void readLots()}>↻ Thử lại</button>
    </div>`
  if (!lots.locked) return nothing
  return html`<div class="alert alert-warning py-2 mb-2" id="lineRecordLotLockBanner">
    🔒 Phiếu đã tạo lô (${lots.codes.join(', ')}). Ngày tạo đông/mương (nguồn gốc EUDR) đã khóa — sửa sẽ KHÔNG tự cập
    nhật lô/kiện đã in. Muốn đổi nguồn gốc: xóa lô trước.
  </div>`
}

const field = (id: string, label: string, input: unknown, hint: unknown = nothing, look = 'col-6 col-lg-3') =>
  html`<div class=${look}><label class="form-label k-req" for=${id}>${label}</label>${input}${hint}</div>`

export function headView() {
  const scrap = takesCompartment()
  const hint = formState.hints.lineRecordProdDateHint
  const begun = beganAt(openedSheet.record)
  const others = !scrap && !!begun && !SxPerm.can('mes', 'edit', begun)
  return html`${lockBanner()}
    ${others ? html`<p class="text-secondary mb-2">🔒 Dây chuyền, ca, ngày và mương do bước ${getStageLabel(begun)} ghi.</p>` : nothing}
    <fieldset class="row g-2" ?disabled=${others}>
      ${field(
        'lineRecordDCLine',
        'Dây chuyền',
        selectInput(
          'lineRecordDCLine',
          lines().map(({ id, name }) => ({ value: id, label: name ?? id })),
        ),
      )}
      ${
        scrap
          ? nothing
          : html`<div class="col-6 col-lg-3" id="lineRecordTaodongGroup">
              <label class="form-label k-req" for="lineRecordTaodongDate">Ngày tạo đông</label>
              ${dayInput('lineRecordTaodongDate', undefined, locked())}
              <div class="form-text">Ngày tạo đông để xác định mương</div>
            </div>`
      }
      ${field('lineRecordShift', 'Ca', shiftInput())}
      ${field(
        'lineRecordProductionDate',
        'Ngày SX',
        dayInput('lineRecordProductionDate'),
        html`<div class="form-text" id="lineRecordProdDateHint" ?hidden=${!hint}>${hint}</div>`,
      )}
      ${scrap ? compartmentView(locked()) : html`<div class="col-12">${troughList(locked())} ${batchInfo()}</div>`}
    </fieldset>`
}

publish({ onLineRecordDateChange, onLineRecordShiftChange })
