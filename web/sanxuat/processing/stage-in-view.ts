// The stage in view of the processing tab: whoever turns to another one, or has read or saved what it shows, says it here.
import { redraw } from '#components/screens'
import { BATCH_STAGES, type BatchStage, type Stage } from '#records/production-stages'
import { changed } from '#utils/news'
import { liveLists, processing, publishState } from './processing-state'

declare module '#utils/news' {
  interface News {
    /** Another stage is in view, or what it shows was read or saved anew: its dashboard opens its tables again. */
    stageInView: void
  }
}

export const isBatchStage = (stage: string): stage is BatchStage => (BATCH_STAGES as readonly string[]).includes(stage)

/** Rows do not change under a form that is open. */
export const formOpen = () => !!document.querySelector('#batchModal, #lineRecordModal')

/** Without a stage: the one in view, anew. */
export function showStage(stage: string = processing.stage) {
  processing.stage = stage as Stage
  publishState()
  changed('stageInView')
  redraw()
}

/** What other machines changed while somebody typed in the table that is left now. */
export function takeWaiting() {
  for (const list of Object.values(liveLists)) if (list.waiting) list.apply()
}

/** Takes in what other machines changed: for the banner's button, and when a form has been closed. */
export function applyRemoteUpdates() {
  liveLists.batches?.apply()
  liveLists.records?.apply()
  liveLists.batchSheets?.apply()
  showStage()
}
