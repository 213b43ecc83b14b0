// The form of a production batch: from a tank, with the parameters of its treatment or coagulation.
import { batchParams } from './core/batch-params'
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { askOnce, type Dialog, type DialogOptions, openDialog, showConfirm } from '#components/dialog'
import { openFieldForm } from '#components/forms/field-form'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { LINE_STAGES, STAGES, type StageParams } from '#records/production-stages'
import { oddParameters } from '#sanxuat/core/usual-parameters'
import { batchCode } from '#sanxuat/batches/core/batch-tanks'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { SxPerm } from '#sanxuat/perm'
import { dayInput, numberInput, selectInput, stageGroups, textInput } from '#sanxuat/processing/form-fields'
import { type StoredStage, openedSheet, stageRows } from '#sanxuat/processing/form-rows'
import { collectShiftData, loadShiftData } from '#sanxuat/processing/stage-shift'
import {
  clearForm,
  onFieldChange,
  formState,
  isMisread,
  fieldNumber,
  setField,
  fieldText,
  typedSince,
} from '#sanxuat/processing/form-state'
import {
  collectStageParamsFor,
  gradeChoices,
  populateStageParams,
  productInForm,
  proposeAnew,
} from '#sanxuat/processing/stage-parameters'
import { toggleStageParams } from '#sanxuat/processing/stage-parameters'
import { batches, processing, mesTankData, workspace } from '#sanxuat/processing/processing-state'
import { applyRemoteUpdates } from '#sanxuat/processing/stage-in-view'
import { recordCodeOf, recordsOfBatch } from '#sanxuat/processing/record-uses'
import { timeNow, today } from '#utils/dates'
import { whenSent } from '#utils/network'
import { changedFields } from '#utils/together/merged-members'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import {
  collectMuongData,
  getMuongRanges,
  takeBackBatch,
  troughsByRow,
  type TypedBatch,
  validateMuongDuplicate,
} from './coagulation-channels'
import { storeBatch } from './batch-save'
import {
  chooseTank,
  chosenTank,
  firstChoice,
  fullTanks,
  isNew,
  loadTankChoices,
  needsTank,
  sourceTanks,
  tankInfo,
  tankIsFixed,
  tankList,
  tankWeightIsFixed,
} from './tank-choice'
import { calcDoses, materialSource, prefillKLPhaLoang, recognizeDoses, showXulymuEndTime } from './batch-treatment'
import { getMaterialSources, loadMaterialSources, loadTscDrcFactors } from './material-sources'
import { changed, onChanged } from '#utils/news'
import { getStageLabel } from '#sanxuat/stages'

let dialog: Dialog | undefined
/** Only the parameters of one stage are entered: the head is a line of text. */
let short = false
/** The parameters with which the stage was opened. */
let opened: StageParams = {}
/** The head with which it was opened. */
let head: Record<string, unknown> = {}
/** When the stage was done, as it was opened; nothing for a stage that was never saved. */
let when: ReturnType<typeof collectShiftData> = {}

const batchInForm = () => batches.find(({ id }) => id === fieldText('batchId'))
const stage = () => fieldText('batchStage')

// ---- opening

/** The form of a saved batch, or an empty one. With `at` only the parameters of that stage are asked for. */
export function openBatchModal(id?: string | null, at?: string) {
  const batch = batches.find((one) => one.id === id)
  if (id && !batch) return notify('Không tìm thấy lô này trong danh sách.', 'warning')
  dialog?.close()
  clearForm()
  openedSheet.record = undefined
  openedSheet.batch = batch
  const day = batch ? batchDay(batch) : processing.date || today()
  short = !!batch && !!at && at !== 'xulymu'
  const fields: Record<string, unknown> = {
    batchId: batch?.id,
    batchDate: day,
    batchNo: batch?.batchNo ?? batchCode(day),
    batchProduct: batch?.product ?? (processing.product || gradeChoices()[0]),
    batchStage: at ?? batch?.processStage ?? 'xulymu',
    batchInputWeight: batch?.inputWeight,
    batchOutputWeight: batch?.outputWeight || '',
    batchMaterialSource: batch?.materialSource,
    batchNotes: batch?.notes,
    batchHoSelect: batch?.sourceTankId,
    savedTank: batch?.sourceTankId,
    savedTankCode: batch?.sourceTankCode,
  }
  for (const [field, value] of Object.entries(fields)) setField(field, value)
  fillStage()
  head = headNow()
  const options: DialogOptions = {
    id: 'batchModal',
    size: 'xl',
    title: html`<span id="batchModalTitle">${title(batch)}</span>`,
    body,
    save: { label: '💾 Lưu lô', run: save, id: 'btnSaveBatch' },
    closed() {
      dialog = openedSheet.batch = undefined
      clearForm()
      applyRemoteUpdates()
    },
  }
  // A new batch takes its figures from a tank that is read first.
  dialog = batch ? openFieldForm(typedIn(batch.id), options) : openDialog(options)
  void loadMaterialSources()
  void loadTscDrcFactors()
  if (!short) void loadTankChoices()
}

function typedIn(id: string) {
  const since = typedSince()
  const read = (): TypedBatch => ({ ...since(), troughs: troughsByRow() })
  return { name: `sanxuat/lo/${id}/${stage()}`, read, restore: takeBackBatch }
}

function title(batch?: ProductionBatch) {
  if (!batch) return 'Tạo lô sản xuất'
  const step = STAGES.findIndex((one) => one === stage()) + 1
  return short ? `Nhập Thông Số — Bước ${step}: ${getStageLabel(stage())}` : `Sửa lô ${batch.batchNo}`
}

/** The fields of the chosen stage, and what was saved at the others to look back at. */
function fillStage() {
  const batch = batchInForm()
  opened = (batch && batchParams(batch, stage())) ?? {}
  populateStageParams(opened, stage())
  if (stage() === 'xulymu') recognizeDoses()
  fillOtherStageParams(fieldText('batchId'), stage())
  const entry = batch?.stageData?.[stage()]
  if (stage() === 'xulymu' && !entry) setField('stageTimeStart', timeNow())
  loadShiftData(entry, stage())
  when = entry ? collectShiftData(stage()) : {}
  if (batch && stage() === 'taodong') {
    prefillKLPhaLoang(batch.id)
    showXulymuEndTime(batch.id)
  }
  if (batch)
    for (const rows of tables()) void rows.load({ ...entry, params: { ...batch.techParams, ...opened } } as StoredStage)
}

/** Rows of a line stage, through which only older batches went themselves. */
const tables = () => stageRows[stage()] ?? []

export function fillOtherStageParams(batchId: string, at: string) {
  formState.review = []
  const batch = batches.find(({ id }) => id === batchId)
  for (const one of STAGES) {
    const params = one === at ? undefined : (batch?.stageData?.[one]?.params as StageParams | undefined)
    if (!params || !Object.keys(params).length) continue
    populateStageParams(params, one, true)
    formState.review.push(one)
  }
  toggleStageParams()
}

export async function editBatchAtStage(id: string, at: string) {
  if ((LINE_STAGES as readonly string[]).includes(at)) await import('#sanxuat/lines/line-stages')
  openBatchModal(id, at)
}

/** From the parameters that are shown to look back at. */
async function turnTo(at: string) {
  const id = fieldText('batchId')
  await dialog?.leave()
  if (!dialog) openBatchModal(id, at)
}

export async function createBatchFromTank(tankId: string) {
  const tank = mesTankData.find(({ id }) => id === tankId)
  if (!tank) return
  openBatchModal()
  setField('batchDate', processing.date || today())
  await loadTankChoices()
  if (dialog && isNew()) await chooseTank(tankId)
}

/** A truck that goes out of a tank while its batch is written down: the doses are reckoned for what is left. */
onChanged('tanks', async () => {
  const was = dialog && isNew() ? chosenTank() : undefined
  if (!was) return
  await loadTankChoices()
  const is = dialog && isNew() ? chosenTank() : undefined
  if (is?.id !== was.id || (is.totalWeight === was.totalWeight && is.avgDRC === was.avgDRC)) return
  await chooseTank(is.id)
  const [before, now] = [was, is].map(({ totalWeight }) => showNumber(totalWeight))
  notify(`Hồ ${is.batchCode} vừa được sửa: ${before} → ${now} kg. Xem lại số liệu xử lý.`, 'warning')
})

/** Reads the tanks of the open form's day anew; with an id that one is chosen, unless a saved batch has its own. */
export async function offerTanks(id?: string) {
  if (!dialog) return
  await loadTankChoices()
  if (dialog && id !== undefined && id !== fieldText('batchHoSelect') && !tankIsFixed()) await chooseTank(id)
}

/** Opens at once; whether later records rest on the batch is asked meanwhile. */
export async function editBatch(id: string) {
  openBatchModal(id)
  const batch = batchInForm()
  if (!batch) return
  let linked: LineRecord[]
  try {
    linked = await recordsOfBatch(batch)
  } catch (error) {
    return console.warn('[batch]', error) // a warning less, but the work goes on
  }
  const mine = () => !!dialog && fieldText('batchId') === id
  if (!linked.length || !mine()) return
  const codes = linked.slice(0, 5).map(recordCodeOf)
  const question = [
    `⚠ Hồ này ĐÃ có ${linked.length} phiếu DC/lô liên kết (${codes.join(', ')}${linked.length > 5 ? '…' : ''}).`,
    '',
    'SỬA hồ sẽ KHÔNG cập nhật lô/phiếu đã tạo → có thể LỆCH dữ liệu (KL khô, vườn EUDR, cấp hạng…).',
    'Chỉ nên sửa thông tin phụ (ghi chú), tránh đổi KL mương / nguồn / cấp hạng.',
    '',
    'Vẫn tiếp tục sửa?',
  ].join('\n')
  if (!(await showConfirm(question)) && mine()) dialog?.close()
}

// ---- saving

/** As it is stored, by field. */
const headNow = (): Record<string, unknown> => ({
  batchNo: fieldText('batchNo'),
  date: fieldText('batchDate'),
  product: fieldText('batchProduct'),
  inputWeight: fieldNumber('batchInputWeight') ?? 0,
  outputWeight: fieldNumber('batchOutputWeight') ?? 0,
  materialSource: materialSource(),
  notes: fieldText('batchNotes'),
  sourceTankId: fieldText('batchHoSelect') || null,
})

function changedHead(): Partial<ProductionBatch> {
  const now = headNow()
  const changed = Object.fromEntries(Object.entries(now).filter(([field, value]) => isNew() || value !== head[field]))
  const tank = chosenTank()
  if ('sourceTankId' in changed)
    Object.assign(changed, { sourceTankCode: tank?.batchCode ?? '', sourceTankNo: tank?.tankNo ?? null })
  if (isNew()) Object.assign(changed, { factory: modules.currentFactory, lineGroup: workspace()?.lineGroup ?? '' })
  return changed
}

function problem() {
  if (!fieldText('batchDate')) return '✕ Chọn ngày của lô.'
  if (!fieldText('batchProduct')) return '✕ Chọn sản phẩm.'
  if (isNew() && needsTank() && !chosenTank()) return '✕ Chọn số hồ: lô lấy số liệu từ hồ.'
  if (isNew() && chosenTank() && !fieldText('batchNo'))
    return '✕ Chưa biết hồ này đã có mấy lô trong ngày. Kiểm tra mạng rồi chọn lại số hồ.'
  if (stage() === 'taodong' && fieldNumber('boSungKL') && !fieldText('boSungBatchId'))
    return '✕ Chọn hồ đã bổ sung vào mương cuối.'
  const wrong = Object.keys(formState.texts).filter((id) => isMisread(id) && document.getElementById(id))
  if (!wrong.length) return ''
  document.getElementById(wrong[0]!)?.focus()
  return `✕ Còn ${wrong.length} ô cần sửa: số không đọc được, hoặc không thể có.`
}

async function save(open: Dialog) {
  if (!SxPerm.guard('mes', isNew() ? 'create' : 'edit', stage())) return false
  open.problem = problem()
  for (const rows of tables()) open.problem ||= (await rows.check?.()) ?? ''
  if (open.problem) return false
  const params = collectStageParamsFor(stage())
  const coagulating = stage() === 'taodong'
  // Rolling finds a trough by its number: of two tanks in it, it would show one.
  const twice = coagulating && validateMuongDuplicate().warning.replace('⚠️ ', '')
  if (!(await askOnce([...oddParameters(params, opened), ...(twice ? [twice] : [])], open))) return false
  const known = new Set(Object.keys(params))
  // What the form has no field for stays as it is stored.
  for (const key of Object.keys(opened)) if (!known.has(key) && !document.getElementById(key)) params[key] = opened[key]
  if (coagulating && document.getElementById('muongRangeBuilder')) {
    const channels = collectMuongData()
    Object.assign(params, { channels, muongRanges: getMuongRanges() })
    if (!channels.length) for (const list of ['channels', 'muongRanges']) delete params[list]
  }
  const beside: Record<string, unknown> = changedFields(collectShiftData(stage()), when)
  for (const rows of tables()) {
    const { params: lists, ...others } = rows.collect()
    Object.assign(params, lists)
    Object.assign(beside, others)
  }
  const name = fieldText('batchNo')
  const isStored = await storeBatch(fieldText('batchId'), changedHead(), { stage: stage(), params, opened, beside })
  if (isStored) notify(`Đã lưu lô ${name}.`, 'success')
  else notify(`Đã lưu tạm lô ${name} trên máy, sẽ gửi ${whenSent()}.`, 'warning')
  changed('froth')
}

/** For whoever saves the open form without its button. */
export const saveBatch = () => dialog?.save()
export const closeBatchModal = () => dialog?.close()

// ---- the view

const labelled = (
  id: string,
  label: string,
  field: unknown,
  look = 'col-6 col-md-4 col-lg-3',
  hint: unknown = nothing,
) => html`<div class=${look}><label class="form-label" for=${id}>${label}</label>${field}${hint}</div>`

export async function onBatchDateChange() {
  if (!tankIsFixed()) setField('batchHoSelect', '')
  if (isNew()) {
    await chooseTank('')
    if (fieldText('batchDate')) setField('batchNo', batchCode(fieldText('batchDate')))
  }
  await loadTankChoices()
}

function fullHead() {
  const sources = getMaterialSources().map(({ id, name, suffix }) => ({
    value: id,
    label: `${name || id}${suffix ? ` (${suffix})` : ''}`,
  }))
  const [full, all] = [fullTanks(), sourceTanks()]
  const fixed = tankIsFixed()
  const tank = chosenTank()
  const waiting = waitsForTank()
  return html`<div class="row g-2" id="batchHeaderFields">
      ${labelled(
        'batchDate',
        'Ngày',
        dayInput('batchDate', () => void onBatchDateChange()),
      )}
      ${labelled(
        'batchHoSelect',
        'Số Hồ',
        selectInput('batchHoSelect', full, firstChoice(full.length, '-- Chọn hồ đầy --', 'Không có hồ đầy'), {
          disabled: fixed,
          title: fixed ? 'Không thể đổi hồ khi chỉnh sửa lô' : '',
        }),
        'col-12 col-md-8 col-lg-6',
      )}
      ${labelled('batchNo', 'Mã lô', textInput('batchNo', { readonly: isNew() && !!tank }))}
      ${labelled(
        'batchProduct',
        'Sản phẩm',
        selectInput(
          'batchProduct',
          gradeChoices().map((value) => ({ value, label: value })),
        ),
      )}
      <div class="col-12 col-md-8 col-lg-6" id="sourceTankRow" ?hidden=${!needsTank() || !fieldText('batchDate')}>
        <label class="form-label" for="batchSourceTank">Hồ phối liệu (cả hồ đang xử lý, đã xong)</label>
        <select
          class="form-select"
          id="batchSourceTank"
          title=${fixed ? 'Không thể thay đổi hồ phối liệu khi chỉnh sửa' : nothing}
          ?disabled=${fixed}
          @change=${({ target }: Event) => void chooseTank((target as HTMLSelectElement).value)}
        >
          ${choices(all, fieldText('batchHoSelect'), firstChoice(all.length, '-- Chọn hồ phối liệu --', 'Không có hồ khả dụng'))}
        </select>
      </div>
      ${labelled(
        'batchInputWeight',
        'KL đầu vào (kg)',
        numberInput('batchInputWeight', {
          readonly: tankWeightIsFixed(),
          title: tankWeightIsFixed() ? `Tự động từ hồ ${tank!.batchCode}` : '',
        }),
      )}
    </div>
    ${
      tankList.unread
        ? html`<div class="alert alert-warning py-2 mt-2 mb-0">
            Chưa đọc được danh sách hồ.
            <button type="button" class="btn btn-link p-0" data-again @click=${() => void loadTankChoices()}>
              ↻ Thử lại
            </button>
          </div>`
        : nothing
    }
    <div class="row g-2 mt-0" id="batchHoDepFields" ?hidden=${waiting}>
      <div class="col-12">${tankInfo()}</div>
      ${labelled(
        'batchMaterialSource',
        'Nguồn nguyên liệu',
        selectInput('batchMaterialSource', sources, '-- Theo nguồn hồ --'),
      )}
      ${isNew() ? nothing : labelled('batchOutputWeight', 'KL đầu ra (kg)', numberInput('batchOutputWeight'))}
      ${labelled('batchNotes', 'Ghi chú', textInput('batchNotes'), 'col-12 col-lg-6')}
    </div>`
}

/** A new batch takes all its figures from its tank. */
const waitsForTank = () => !short && isNew() && !fieldText('batchHoSelect')

function shortHead() {
  const batch = batchInForm()
  const diluted = Number(batch?.stageData?.xulymu?.params?.paramKLSauPhaLoang) || 0
  const weight = diluted ? `KL pha loãng: ${showNumber(diluted)} kg` : `NL: ${showNumber(batch?.inputWeight ?? 0)} kg`
  return html`<div class="alert alert-info py-2 m-0" id="batchParamOnlyHeader">
    <span id="batchParamOnlyInfo"
      ><b>${batch?.batchNo}</b> · ${batch?.product}${batch?.sourceTankCode ? ` · Hồ ${batch.sourceTankCode}` : ''} ·
      ${weight}</span
    >
    <input type="hidden" id="batchProduct" .value=${productInForm()} />
  </div>`
}

function body() {
  return html`<input type="hidden" id="batchId" .value=${fieldText('batchId')} />
    <input type="hidden" id="batchStage" .value=${stage()} />
    ${short ? shortHead() : fullHead()}
    <p class="alert alert-info py-2 mt-3 mb-0" id="batchHoNeedHint" ?hidden=${!waitsForTank()}>
      Chọn số hồ: KL, DRC và nguồn của lô lấy từ hồ, rồi nhập thông số.
    </p>
    <div class="d-grid gap-3 mt-3" id="batchHoDepParams" ?hidden=${waitsForTank()}>
      ${short ? nothing : html`<h3 class="h6 m-0">${getStageLabel(stage())}</h3>`}
      ${stageGroups((one) => batchInForm() && batchParams(batchInForm()!, one), turnTo)}
    </div>`
}

onFieldChange({
  batchProduct() {
    proposeAnew()
    if (stage() === 'xulymu') calcDoses()
  },
  batchHoSelect: () => void chooseTank(fieldText('batchHoSelect')),
})

publish({ closeBatchModal, fillOtherStageParams, onBatchDateChange, saveBatch })
declare module '#utils/modules' {
  interface Modules {
    saveBatch: typeof saveBatch
  }
}
