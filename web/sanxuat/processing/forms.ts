// The forms and dialogs that cards and tables of the processing tab open; the file of each comes with its first call.
import { fieldFile, later } from '#utils/modules'

// The shifts go on without a line.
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
export const { _setNguonGocLock } = later(() => import('#sanxuat/lines/line-head'), '_setNguonGocLock')
/** Where a record, a trolley, a trough or a batch came from, with its history. */
export const { openLineRecordTrace, openTraceabilityTimeline } = later(
  () => import('#sanxuat/trace/trace-dialog'),
  'openLineRecordTrace',
  'openTraceabilityTimeline',
)
