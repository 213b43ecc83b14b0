// The forms and dialogs that cards and tables of the processing tab open; the file of each comes with its first call.
import { formsOpenBy } from '#components/forms/field-form'
import { fieldFile, later } from '#utils/modules'

// The shifts go on without a network.
const batchForm = fieldFile(() => import('#sanxuat/batches/batch-form'))
const lineForm = fieldFile(() => import('#sanxuat/lines/line-form'))

export const { createBatchFromTank, editBatch, editBatchAtStage, fillOtherStageParams, offerTanks, openBatchModal } =
  later(
    batchForm,
    'createBatchFromTank',
    'editBatch',
    'editBatchAtStage',
    'fillOtherStageParams',
    'offerTanks',
    'openBatchModal',
  )
export const { editLineRecordAtStage, openLineRecordModal } = later(
  lineForm,
  'editLineRecordAtStage',
  'openLineRecordModal',
)
/** Begins the name of what is typed in a sheet's form; its id and stage follow. */
export const LINE_FORM = 'sanxuat/phieu/'
let opening: Promise<unknown> | undefined
// The form reads first, and a second one would take its place.
formsOpenBy(LINE_FORM, (name) => {
  const [id, stage] = name.split('/')
  opening ??= openLineRecordModal(id, stage).finally(() => (opening = undefined))
})
export const { lockOrigin } = later(() => import('#sanxuat/lines/line-head'), 'lockOrigin')
/** Where a record, a trolley, a trough or a batch came from, with its history. */
export const { openLineRecordTrace, openTraceabilityTimeline } = later(
  () => import('#sanxuat/trace/trace-dialog'),
  'openLineRecordTrace',
  'openTraceabilityTimeline',
)
