// The form of a line record: the sheet of one line and shift, opened at one of its stages.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { askOnce, type Dialog } from '#components/dialog'
import { openFieldForm } from '#components/forms/field-form'
import { drawNow, failure, redraw, skeleton } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import { LINE_STAGES, type LineStage } from '#records/production-stages'
import { oddParameters } from '#sanxuat/core/usual-parameters'
import { SxPerm } from '#sanxuat/perm'
import { stageGroups, stagesTogether } from '#sanxuat/processing/form-fields'
import { createFinishedLotFromBaogoi } from '#sanxuat/lots/ways-to-lots'
import {
  type CollectedRows,
  type StoredStage,
  openedSheet,
  stageRows,
  tickedTroughs,
} from '#sanxuat/processing/form-rows'
import { collectShiftData, loadShiftData, shiftSelector } from '#sanxuat/processing/stage-shift'
import {
  clearForm,
  formState,
  isMisread,
  setField,
  restoreTyped,
  fieldText,
  type TypedFields,
  typedSince,
} from '#sanxuat/processing/form-state'
import {
  proposeGrade,
  materialSourceOf,
  predictedGrade,
  collectStageParamsFor,
  fieldsOf,
  populateStageParams,
  toggleStageParams,
} from '#sanxuat/processing/stage-parameters'
import { daySheets, readSheet } from '#sanxuat/processing/day-sheets'
import { applyRemoteUpdates } from '#sanxuat/processing/stage-in-view'
import { dryingSheet, refreshHandover } from '#sanxuat/shifts/shift-handover'
import { whenSent } from '#utils/network'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { takeCompartment } from './line-compartment'
import {
  headSummary,
  changedHead,
  fillHead,
  headProblem,
  headView,
  newCompartment,
  readHead,
  rememberHead,
} from './line-head'
import { newRecordId, shownEntry, type StageSheet, storeLineRecord, typedOver } from './line-save'
import { troughsOfRows } from './line-rolling'
import { offerTroughs } from './line-troughs'
import './line-stages'
import { LINE_FORM, openLineRecordTrace } from '#sanxuat/processing/forms'
import { releaseCompartment, deleteLineRecord } from '#sanxuat/processing/record-removal'
import { getStageLabel } from '#sanxuat/stages'
import { thisMoment } from '#utils/dates'
import { changed } from '#utils/news'

/**
 * The open form, if there is one. Each opening compares it with its own dialog after waiting, to
 * notice that it was closed or replaced.
 */
let dialog: Dialog | undefined
/** Where a new sheet will be stored. */
let newId = ''
/** Nothing is typed before all is there. */
let reading: 'reading' | 'failed' | 'ready' = 'ready'

const stage = () => fieldText('batchStage')
/**
 * What the sheet has stored for a stage; undefined for a new sheet or a stage without entries.
 */
const entryOf = (record: LineRecord | undefined, at: string) =>
  (record?.stageData as Record<string, StoredStage> | undefined)?.[at]

// ---- opening

/** The form of a saved record, or an empty one, at a stage; ready when all its rows are there. */
export async function openLineRecordModal(id?: string | null, at?: string): Promise<void> {
  dialog?.close()
  let record: LineRecord | undefined
  try {
    // Read before the form is shown, so an unreadable or deleted sheet ends in a notice and not in
    // an empty form.
    record = id ? await readSheet(id) : undefined
  } catch (error) {
    console.error('[phiếu]', error)
    return notify('Không đọc được phiếu. Kiểm tra mạng rồi thử lại.', 'error')
  }
  if (id && !record) return notify('Phiếu này đã bị xóa.', 'warning')
  dialog?.close() // another one may have been opened meanwhile
  clearForm()
  openedSheet.batch = undefined
  openedSheet.record = record
  // Drawn once per opening. If a new sheet is saved again from the same form, it goes to the same
  // document instead of making a second one.
  newId = newRecordId()
  setField('batchStage', at ?? record?.currentStage ?? 'canmu')
  fillHead(record)
  // Has to come before openFieldForm: restore may put a kept draft into back from then on, and a
  // later reset would lose it.
  before = back = undefined
  const mine = openFieldForm(typedIn(record?.id ?? ''), {
    id: 'batchModal',
    size: 'xl',
    title: html`<span id="batchModalTitle">${title()}</span>`,
    body,
    buttons: moreButtons,
    save: { label: '💾 Lưu phiếu', run: save, id: 'btnSaveBatch', disabled: () => reading !== 'ready' },
    closed() {
      // A form that has already been replaced must not wipe the fields and the record of its
      // successor.
      if (dialog !== mine) return
      dialog = openedSheet.record = undefined
      clearForm()
      applyRemoteUpdates()
    },
  })
  // Set before readAll, which takes any other dialog as a sign to stop.
  dialog = mine
  await readAll(mine)
}

async function readAll(mine: Dialog) {
  reading = 'reading'
  redraw()
  try {
    await readHead(openedSheet.record)
    // After each wait the dialog is compared again, so a slow read cannot fill the fields of a
    // form opened later.
    if (dialog === mine) await fillStage()
    if (dialog !== mine) return
    rememberHead()
    // The rows of the drying are there: whose they are, and who works on.
    if (stage() === 'say') await refreshHandover()
    if (dialog !== mine) return
    // The stored state is noted before the draft is put back. The other way round, the draft would
    // count as stored, and its changes would go unnoticed.
    remember()
    if (back) await putBack(back)
    reading = 'ready'
  } catch (error) {
    console.error('[phiếu]', error)
    if (dialog === mine) reading = 'failed'
  }
  // Drawn at once, because the field to be focused does not exist until the skeleton has given
  // way. A saved sheet starts in the first field of its stage, a new one at the line.
  drawNow()
  const first = `#params_${stage()} :is(input:not([type=hidden]), select)`
  mine.element.querySelector<HTMLElement>(openedSheet.record ? first : '#lineRecordDCLine')?.focus()
}

// ---- what is typed, until it is stored

interface TypedSheet extends TypedFields {
  /** By stage and table, as they would be stored. */
  rows: Record<string, CollectedRows>
  /** The same tables as they were before. */
  were?: Record<string, CollectedRows>
  /** The troughs of the rows in which times were typed. */
  troughs?: string
}
/** The form as it was opened or saved; nothing while it is being read. */
let before: { since: ReturnType<typeof typedSince>; rows: Record<string, string> } | undefined
/** What came back before all was read. */
let back: TypedSheet | undefined

/**
 * The tables of the stages shown, named by stage and place, such as "say 0" for the first one of
 * say. Drafts find their table by this name.
 */
const tables = () =>
  stagesTogether().flatMap((one) => (stageRows[one] ?? []).map((rows, at) => ({ name: `${one} ${at}`, one, rows })))

function remember() {
  // Kept as text, so later edits to the same row objects cannot change the state they are compared
  // with.
  const rows = Object.fromEntries(tables().map(({ name, rows }) => [name, JSON.stringify(rows.collect())]))
  before = { since: typedSince(), rows }
}

const typedIn = (id: string) => ({
  name: `${LINE_FORM}${id}/${stage()}`,
  read(): TypedSheet {
    // While the sheet is still being read, the fields do not yet hold what was typed. The draft
    // that came back is passed on as it is, so that it is not overwritten by an empty one.
    if (!before) return back ?? { texts: {}, lists: {}, rows: {} }
    const now = tables().map(({ name, rows }) => [name, rows.collect()] as const)
    // Only tables that differ from the noted state go into the draft, each with its former rows,
    // so that putBack can tell typed cells from untouched ones.
    const changed = now.filter(([name, rows]) => JSON.stringify(rows) !== before!.rows[name])
    const were = changed.map(([name]) => [name, JSON.parse(before!.rows[name]!) as CollectedRows] as const)
    return {
      ...before.since(),
      rows: Object.fromEntries(changed),
      were: Object.fromEntries(were),
      troughs: String(troughsOfRows()),
    }
  },
  restore(kept: TypedSheet) {
    back = kept
    // Before all is read, readAll picks the draft up from back; afterwards it is put in here.
    if (before) void putBack(kept).then(redraw)
  },
})

/** These follow from the troughs of the sheet: their rows may be those of others by now. */
const byRow = /^(canBD_|canmu)/
const withoutRows = <Value>(all: Record<string, Value>) =>
  Object.fromEntries(Object.entries(all).filter(([name]) => !byRow.test(name)))

/** Others may have stored troughs, rows and figures since it was typed: what was not typed here stays theirs. */
async function putBack(kept: TypedSheet) {
  // Collected before the typed texts return, so these are the stored rows without anything from
  // the draft.
  const stored = new Map(tables().map(({ name, rows }) => [name, rows.collect()]))
  const fields = { ...kept, texts: withoutRows(kept.texts), lists: withoutRows(kept.lists) }
  restoreTyped(fields)
  // The rows depend on the troughs, so a changed choice is offered before the tables are filled.
  if ('lineRecordMuongs' in kept.lists || 'lineRecordTaodongDate' in kept.texts) await offerTroughs(tickedTroughs())
  const said: string[] = []
  for (const { name, one, rows } of tables()) {
    const typed = kept.rows[name]
    if (!typed) continue
    const entry = entryOf(openedSheet.record, one)
    const now = stored.get(name)!
    // Typed cells go on top of the rows stored now. A draft without former rows takes the stored
    // ones as its base. Cells that both sides changed are gathered for the notice at the end.
    const all = typedOver(rows, kept.were?.[name] ?? now, typed, now, (words) => said.push(words))
    const updatedAt = thisMoment().toISOString()
    await rows.load({ ...entry, ...all, params: { ...entry?.params, ...all.params }, updatedAt } as StoredStage)
  }
  restoreTyped(fields) // the tables have filled their fields anew
  // Row numbers may have shifted, so a rolling time is carried by its trough. If the draft had
  // rows 4, 5, 6 and now 5, 6 are left, the time from canBD_1 belongs to trough 5 and goes to
  // canBD_0. The time of a trough that is gone is dropped.
  for (const [row, trough] of (kept.troughs?.split(',') ?? []).entries()) {
    const [time, at] = [kept.texts[`canBD_${row}`], troughsOfRows().indexOf(Number(trough))]
    if (time !== undefined && at >= 0) setField(`canBD_${at}`, time)
  }
  if (said.length) notify(`Lúc bạn nhập, người khác đã ghi: ${said.join('; ')}. Hãy kiểm tra trước khi lưu.`, 'warning')
}

const title = () => {
  // The first stage of LINE_STAGES is step 3, hence the offset.
  const step = `Bước ${LINE_STAGES.indexOf(stage() as LineStage) + 3}: ${getStageLabel(stage())}`
  return `${openedSheet.record ? openedSheet.record.recordCode || openedSheet.record.recordNo || 'Phiếu' : 'Tạo phiếu dây chuyền'} — ${step}`
}

async function fillStage() {
  const { record } = openedSheet
  // The first stage leads: its shift is the one shown. The others are filled in along with it.
  const [at, ...others] = stagesTogether() as [string, ...string[]]
  populateStageParams(entryOf(record, at)?.params, at)
  for (const one of others) populateStageParams(entryOf(record, one)?.params, one, true)
  if (others.includes('baogoi')) proposeGrade(predictedGrade(record))
  loadShiftData(entryOf(record, at), at)
  // The sheet's own shift, until somebody says that another one did the stage.
  if (!entryOf(record, at) && record?.shift) setField('shiftCode', record.shift)
  // One table after the other, and after the parameters, which the tables may overwrite with their
  // own.
  for (const one of [at, ...others]) for (const rows of stageRows[one] ?? []) await rows.load(entryOf(record, one))
  const entered = (one: string) => fieldsOf(one).some((id) => entryOf(record, one)?.params?.[id] !== undefined)
  // Stages with at least one stored parameter that are not in the form itself; they can be looked
  // back at.
  formState.review = LINE_STAGES.filter((one) => one !== at && !others.includes(one) && entered(one))
  toggleStageParams()
}

export const editLineRecordAtStage = (id: string, at: string) => openLineRecordModal(id, at)

/** From the parameters that are shown to look back at. */
async function turnTo(at: string) {
  // Taken before leaving, because closing the form clears the record.
  const id = openedSheet.record?.id
  await dialog?.leave()
  // If the form is still there after the question, the user stayed, and nothing else is opened.
  if (!dialog) await openLineRecordModal(id, at)
}

/** Without a question. */
export const closeLineRecordModal = () => dialog?.close()

// ---- saving

async function problem() {
  // A misread text counts only while its field is on the page; otherwise the user would be held up
  // by something that cannot be corrected.
  const wrong = Object.keys(formState.texts).filter((id) => isMisread(id) && document.getElementById(id))
  if (wrong.length) {
    document.getElementById(wrong[0]!)?.focus()
    return `✕ Còn ${wrong.length} ô cần sửa: số không đọc được, hoặc không thể có.`
  }
  const said = await headProblem()
  if (said) return said
  // The tables are asked one by one, and the first hindrance is the one shown.
  for (const one of stagesTogether())
    for (const rows of stageRows[one] ?? []) {
      const hindrance = await rows.check?.()
      if (hindrance) return hindrance
    }
  return ''
}

async function store() {
  const stages = stagesTogether().map((one): StageSheet => ({
    stage: one,
    fields: fieldsOf(one),
    params: collectStageParamsFor(one),
    rows: (stageRows[one] ?? []).map((rows) => ({ rows, collected: rows.collect() })),
    shift: collectShiftData(stage()),
  }))
  // Further steps that the tables want carried out in the same transaction as the sheet.
  const together = stagesTogether().flatMap((one) => (stageRows[one] ?? []).flatMap((rows) => rows.together ?? []))
  const [id, taken, left] = [openedSheet.record?.id ?? newId, newCompartment(), openedSheet.record?.storageCompartment]
  // The compartment changes its status together with the sheet: if it was deleted meanwhile, the
  // sheet is not stored either.
  if (taken) together.push((transaction) => takeCompartment(transaction, taken))
  const head = changedHead()
  // A saved sheet keeps its stage here, so correcting an earlier stage does not set it back.
  if (!openedSheet.record) head.currentStage = stage() as LineStage
  const arrived = await storeLineRecord(id, openedSheet.record, head, stages, together, taken)
  // The former compartment is let go after the sheet has been stored with the new one. A save that
  // fails leaves it where it was.
  if (taken && left) await releaseCompartment(left, id)
  if (taken) {
    changed('tanks')
    changed('compartments')
  }
  return { id, stages, arrived }
}

/**
 * Returning false keeps the form open, with the reason in its footer or the question unanswered. A
 * sheet that waits for the network counts as saved and is merely announced differently.
 */
async function save(open: Dialog) {
  if (!SxPerm.guard('mes', openedSheet.record ? 'edit' : 'create', stage())) return false
  open.problem = await problem()
  redraw()
  if (open.problem) return false
  // Compared with what was stored for the stage, and asked after the hard checks, since these
  // values are unusual but allowed.
  const odd = stagesTogether().flatMap((one) =>
    oddParameters(collectStageParamsFor(one), entryOf(openedSheet.record, one)?.params),
  )
  if (!(await askOnce(odd, open))) return false
  if ((await store()).arrived) notify('Đã lưu phiếu.', 'success')
  else notify(`Đã lưu tạm phiếu trên máy, sẽ gửi ${whenSent()}.`, 'warning')
}

/** For whoever saves the open form without its button: it stays open. Rejects when nothing was saved; false while it waits. */
export async function saveLineRecord(): Promise<boolean> {
  // Both guards throw, so the caller cannot mistake a form that is not ready, or one that is
  // already saving, for a finished save. Unusual values are not asked about on this way.
  if (!dialog || reading !== 'ready') throw new Error('Chưa mở phiếu nào.')
  if (dialog.saving) throw new Error('Phiếu đang được lưu.')
  if (!SxPerm.guard('mes', openedSheet.record ? 'edit' : 'create', stage()))
    throw new Error('Không có quyền lưu phiếu.')
  const hindrance = await problem()
  if (hindrance) throw new Error(hindrance)
  const { id, stages, arrived } = await store()
  // What is typed from now on is held against what the form has just stored.
  const stored = await readSheet(id)
  // The form may have been closed while the sheet was stored or read again. There is then no state
  // to renew.
  if (!dialog || !stored) return arrived
  // The record is renewed from the store, but the stages keep the rows this form has shown. Had it
  // taken over a row added elsewhere, the next save would find that row missing here and take it
  // for a removal.
  const shown = stages.map((one) => [one.stage, shownEntry(one, entryOf(stored, one.stage))] as const)
  openedSheet.record = { ...stored, stageData: { ...stored.stageData, ...Object.fromEntries(shown) } }
  setField('lineRecordId', id)
  dryingSheet.recordId = id
  rememberHead()
  // From here on drafts hold what is typed after this save, and changed is cleared so that closing
  // has nothing to ask about.
  remember()
  dialog.changed = false
  redraw()
  return arrived
}

// ---- the view

/** What else is done with a record, as far as the page has it. */
function moreButtons() {
  const id = openedSheet.record?.id
  // A new sheet has nothing to trace, delete or make a lot from until it is stored.
  if (!id) return nothing
  const remove = async () => {
    await deleteLineRecord(id)
    // The form closes only if the sheet has really left the list of the day; after a deletion that
    // was not carried out it stays open.
    if (!daySheets().some((one) => one.id === id)) dialog?.close()
  }
  return html`${
    stagesTogether().includes('baogoi')
      ? html`<span data-write
          >${busyButton('📦 Tạo lô thành phẩm', createFinishedLotFromBaogoi, { look: 'btn btn-outline-secondary', busy: 'Đang mở…' })}</span
        >`
      : nothing
  }
  ${button('🔍 Truy xuất', () => openLineRecordTrace(id))}
  ${
    daySheets().some((one) => one.id === id) && SxPerm.offersDeletion('mes', stage())
      ? html`<span data-write
          >${busyButton('🗑️ Xóa phiếu', remove, { look: 'btn btn-outline-secondary', busy: 'Đang xóa…' })}</span
        >`
      : nothing
  }`
}

/**
 * The hidden fields carry values that are not typed in sight. Head and stage appear when reading
 * is over, so nothing can be entered into fields that are about to be filled. After a failure the
 * head stays a skeleton, and trying again repeats the whole reading in the same dialog.
 */
function body() {
  const recap = headSummary()
  return html`<input type="hidden" id="lineRecordId" .value=${fieldText('lineRecordId')} />
    <input type="hidden" id="batchStage" .value=${stage()} />
    <input type="hidden" id="batchProduct" .value=${fieldText('batchProduct')} />
    <input type="hidden" id="batchMaterialSource" .value=${materialSourceOf(openedSheet.record)} />
    <input type="hidden" id="lineRecordShiftStartDate" .value=${fieldText('lineRecordShiftStartDate')} />
    <details class="card" ?open=${!openedSheet.record || stage() === 'canmu'}>
      <summary class="card-header py-2" id="lineRecordHdrRecap">
        ${recap.length ? recap : 'Dây chuyền, ca, ngày và mương'}
      </summary>
      <div class="card-body">${reading === 'ready' ? headView() : skeleton()}</div>
    </details>
    ${
      reading === 'failed'
        ? html`<div class="mt-3">
            ${failure('Không đọc đủ dữ liệu của phiếu.', 'Kiểm tra mạng rồi thử lại.', () => dialog && void readAll(dialog))}
          </div>`
        : nothing
    }
    ${
      reading === 'ready'
        ? html`<div class="d-grid gap-3 mt-3">
            ${shiftSelector(stage())}
            ${stageGroups((one) => entryOf(openedSheet.record, one)?.params, openedSheet.record ? turnTo : undefined)}
          </div>`
        : nothing
    }`
}

publish({ saveLineRecord, openLineRecordModal, editLineRecordAtStage })
/**
 * Gives the published functions their types, so that other modules can call them through modules
 * without importing the form.
 */
declare module '#utils/modules' {
  interface Modules {
    openLineRecordModal: typeof openLineRecordModal
    saveLineRecord: typeof saveLineRecord
    editLineRecordAtStage: typeof editLineRecordAtStage
  }
}
