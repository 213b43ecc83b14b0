// The form of a line record: the sheet of one line and shift, opened at one of its stages.
import { html } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { LINE_STAGES, type StageParams } from '#records/production-stages'
import { SxPerm } from '#sanxuat/perm'
import { stageGroups, stagesTogether } from '#src/sanxuat/form/fields'
import { type Entry, sheet, stageRows } from '#src/sanxuat/form/rows'
import { clearForm, form, misread, put, text } from '#src/sanxuat/form/state'
import { collectStageParamsFor, fieldsOf, populateStageParams, toggleStageParams } from '#src/sanxuat/form/stages'
import { lineRecords } from '#src/sanxuat/mes/state'
import { applyRemoteUpdates } from '#src/sanxuat/mes/tab'
import { db, doc, getDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { changedHead, fillHead, headProblem, headView } from './head'
import { newRecordId, shownEntry, type StageSheet, storeLineRecord } from './save'
import './stages'

/**
 * Set only while the form is open; `saveLineRecord` and `turnTo` go by it.
 */
let dialog: Dialog | undefined
/** Where a new sheet will be stored. */
let newId = ''

const stage = () => text('batchStage')
const entryOf = (record: LineRecord | undefined, at: string) =>
  (record?.stageData as Record<string, Entry> | undefined)?.[at]

// ---- opening

/** The form of a saved record, or an empty one, at a stage; ready when all its rows are there. */
export async function openLineRecordModal(id?: string | null, at?: string): Promise<void> {
  // Only the records in `lineRecords` can be opened. An unknown id ends here, before the form that
  // may be open is touched.
  const record = lineRecords.find((one) => one.id === id)
  if (id && !record) return notify('Không tìm thấy phiếu này trong danh sách của ngày.', 'warning')
  // Closing empties the form through `closed`, so the old dialog has to go before anything is
  // filled in for the new one.
  dialog?.close()
  clearForm()
  // A deep copy, so that later changes to the entries of `lineRecords` do not reach the state that
  // the save is given as its starting point.
  sheet.record = record && (JSON.parse(JSON.stringify(record)) as LineRecord)
  // Made at opening and not at saving: a new sheet that is saved again from the same form goes to
  // the same document.
  newId = newRecordId()
  // Has to stand before `fillStage`, which reads the stage from the form. The stage asked for wins
  // over the record's own, and a new sheet starts at 'canmu'.
  put('batchStage', at ?? record?.currentStage ?? 'canmu')
  await fillHead(sheet.record)
  await fillStage()
  dialog = openDialog({
    id: 'batchModal',
    size: 'xl',
    title: html`<span id="batchModalTitle">${title()}</span>`,
    body,
    save: { label: '💾 Lưu phiếu', run: save, id: 'btnSaveBatch' },
    // `applyRemoteUpdates` comes last, when no record is held by the form any more.
    closed() {
      dialog = undefined
      sheet.record = undefined
      clearForm()
      applyRemoteUpdates()
    },
  })
}

const title = () => (sheet.record ? `Phiếu ${sheet.record.recordCode ?? ''}` : 'Tạo phiếu dây chuyền')

/**
 * Fills the chosen stage first and then those shown with it. Each `load` is awaited, so the dialog
 * opens only when all rows are there.
 */
async function fillStage() {
  const { record } = sheet
  populateStageParams(entryOf(record, stage())?.params, stage())
  for (const one of stagesTogether()) {
    if (one !== stage()) populateStageParams(entryOf(record, one)?.params, one, true)
    for (const rows of stageRows[one] ?? []) await rows.load(entryOf(record, one))
  }
  // Stages outside this group that already have at least one parameter; an entry with empty
  // `params` counts as not filled.
  form.review = LINE_STAGES.filter(
    (one) => !stagesTogether().includes(one) && Object.keys(entryOf(record, one)?.params ?? {}).length,
  )
  toggleStageParams()
}

export const editLineRecordAtStage = (id: string, at: string) => openLineRecordModal(id, at)

// ---- saving

async function problem() {
  // The first hindrance found is the answer and an empty string means none: first the head, then
  // numbers that cannot be read, then the rows' own checks.
  const said = headProblem()
  if (said) return said
  // A text that cannot be read blocks the saving only while its field is on the page, since the
  // person could not correct it otherwise.
  const wrong = Object.keys(form.texts).filter((id) => misread(id) && document.getElementById(id))
  if (wrong.length) {
    document.getElementById(wrong[0]!)?.focus()
    return `✕ Còn ${wrong.length} ô chưa phải là số.`
  }
  for (const one of stagesTogether())
    for (const rows of stageRows[one] ?? []) {
      const hindrance = await rows.check?.()
      if (hindrance) return hindrance
    }
  return ''
}

/**
 * Takes the parameters and rows of all stages shown together and stores them in one call. The
 * sheets are returned too, because `saveLineRecord` needs them to rebuild what the form shows.
 */
async function store() {
  const stages = stagesTogether().map((one): StageSheet => ({
    stage: one,
    fields: fieldsOf(one),
    params: collectStageParamsFor(one) as StageParams,
    rows: (stageRows[one] ?? []).map((rows) => ({ rows, collected: rows.collect() })),
    shift: {},
  }))
  const together = stagesTogether().flatMap((one) => (stageRows[one] ?? []).flatMap((rows) => rows.together ?? []))
  const id = sheet.record?.id ?? newId
  await storeLineRecord(id, sheet.record, changedHead(), stages, together)
  return { id, stages }
}

async function save(open: Dialog) {
  // `false` means that nothing was stored, be it for a missing right or for the problem now set on
  // the dialog.
  if (!SxPerm.guard('mes', sheet.record ? 'edit' : 'create', stage())) return false
  open.problem = await problem()
  redraw()
  if (open.problem) return false
  await store()
  notify('Đã lưu phiếu.', 'success')
}

/** For whoever saves the open form without its button: it stays open. Rejects when nothing was saved. */
export async function saveLineRecord(): Promise<void> {
  if (!dialog) throw new Error('Chưa mở phiếu nào.')
  if (!SxPerm.guard('mes', sheet.record ? 'edit' : 'create', stage())) throw new Error('Không có quyền lưu phiếu.')
  const hindrance = await problem()
  if (hindrance) throw new Error(hindrance)
  const { id, stages } = await store()
  // What is typed from now on is held against what the form has just stored.
  const stored = { ...(await getDoc(doc(db, LINE_RECORDS, id))).data(), id } as LineRecord
  // Only the stages of this form go through `shownEntry`; the others are taken over as they were
  // stored.
  const shown = stages.map((one) => [one.stage, shownEntry(one, entryOf(stored, one.stage))] as const)
  // The form may have been closed during the awaits. `closed` has then dropped the record, and it
  // must not come back.
  if (dialog) sheet.record = { ...stored, stageData: { ...stored.stageData, ...Object.fromEntries(shown) } }
}

// ---- the view

function body() {
  return html`<input type="hidden" id="lineRecordId" .value=${sheet.record?.id ?? ''} />
    <input type="hidden" id="batchStage" .value=${stage()} />
    <input type="hidden" id="batchProduct" .value=${text('batchProduct')} />
    ${headView()}
    <div class="d-grid gap-3 mt-3">
      ${stageGroups((one) => entryOf(sheet.record, one)?.params, sheet.record ? turnTo : undefined)}
    </div>`
}

/**
 * The id is read before `leave`, because closing clears `sheet.record`. If `dialog` is still set
 * afterwards, the form was not left and no other stage is opened.
 */
async function turnTo(at: string) {
  const id = sheet.record?.id
  await dialog?.leave()
  if (!dialog) await openLineRecordModal(id, at)
}

publish({ saveLineRecord, openLineRecordModal, editLineRecordAtStage })
declare module '#utils/modules' {
  interface Modules {
    openLineRecordModal: typeof openLineRecordModal
    saveLineRecord: typeof saveLineRecord
    editLineRecordAtStage: typeof editLineRecordAtStage
  }
}
