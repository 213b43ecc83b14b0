// How far an analysis is: its steps, the batches that run at the same time, and the time it has taken.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'

/**
 * Steps use these four; a batch says 'running' where a step says 'active'.
 */
export type StepStatus = 'pending' | 'active' | 'done' | 'error'
export interface Batch {
  /** Names of the register's documents that it checks. */
  docs: string[]
  /**
   * A batch without a status is drawn as waiting, like 'pending'.
   */
  status?: 'pending' | 'running' | 'done' | 'error'
}

interface Step {
  label: string
  status: StepStatus
  extra?: string
}

/**
 * The panel's state belongs to the module, so it shows one analysis at a time; starting another
 * replaces the steps, batches and start time.
 */
let shown = false
let steps: Step[] = []
/** The analysis' own list: it changes a batch in place and asks for a redraw. */
let batches: Batch[] = []
let startTime = 0
let timer: ReturnType<typeof setInterval> | undefined

export function showAnalysisProgress(labels: readonly string[], batchInfo: Batch[] = []) {
  steps = labels.map((label) => ({ label, status: 'pending' }))
  batches = batchInfo
  startTime = Date.now()
  shown = true
  // An analysis may start while the last panel is still open. Without this the earlier interval
  // would go on redrawing with no handle left to stop it.
  clearInterval(timer)
  // The elapsed time is computed while drawing, so it only moves on when something redraws.
  timer = setInterval(redraw, 1000)
  redraw()
}

/** An empty `extra` leaves the earlier one. */
export function updateAnalysisStep(index: number, status: StepStatus, extra = '') {
  const step = steps[index]
  // An index outside the list is ignored, without a redraw.
  if (!step) return
  step.status = status
  if (extra) step.extra = extra
  redraw()
}

export function updateAnalysisBatch(index: number, status: Batch['status']) {
  const batch = batches[index]
  if (batch) batch.status = status
  redraw()
}

/**
 * Steps and batches are kept but no longer drawn; the next start overwrites them.
 */
export function hideAnalysisProgress() {
  shown = false
  clearInterval(timer)
  redraw()
}

/**
 * An active step counts half. With four steps, one done and one active, this is 100 * 1.5 / 4 =
 * 37.5, shown as 38. Failed and pending steps add nothing, and an empty list gives 0 instead of a
 * division by zero.
 */
export const percentDone = (all: readonly { status: StepStatus }[]) => {
  const count = (status: StepStatus) => all.filter((step) => step.status === status).length
  return all.length ? Math.round((100 * (count('done') + 0.5 * count('active'))) / all.length) : 0
}

/** "1:15" */
export const showElapsed = (ms: number) => {
  // 75,400 ms become 75 seconds, hence "1:15". Minutes are not carried into hours: a full hour
  // reads "60:00".
  const seconds = Math.floor(ms / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

const done = { sign: '✅', look: 'text-success' }
const working = { sign: '⏳', look: 'text-primary fw-bold' }
const failed = { sign: '❌', look: 'text-danger' }
const waiting = { sign: '⭕', look: 'text-secondary' }
/**
 * Serves steps and batches alike, so 'active' and 'running' share a look. 'pending' is absent on
 * purpose of the fallback in `line`, which draws whatever is not listed as waiting.
 */
const looks: Record<string, typeof done> = { done, active: working, running: working, error: failed }

const line = (status: string | undefined, text: unknown, extra?: string) => {
  const { sign, look } = looks[status ?? ''] ?? waiting
  return html`<li class="d-flex gap-2 ${look}">
    <span aria-hidden="true">${sign}</span><span class="flex-fill">${text}</span>
    ${extra ? html`<small class="text-secondary fw-normal">${extra}</small>` : nothing}
  </li>`
}

/** Stands above the tabs while an analysis runs. */
export function analysisProgress() {
  if (!shown) return nothing
  const percent = percentDone(steps)
  return html`<section class="card m-3 mb-0" id="analysisProgress" aria-labelledby="apTitle">
    <div class="card-body d-grid gap-2">
      <div class="d-flex gap-2">
        <span id="apIcon" aria-hidden="true">🔍</span>
        <strong class="flex-fill" id="apTitle">Đang phân tích chuyên sâu</strong>
        <span id="apTimer">${showElapsed(Date.now() - startTime)}</span>
      </div>
      <div class="progress" role="progressbar" aria-valuenow=${percent} aria-label="Tiến độ">
        <div class="progress-bar" id="apBar" style="width:${percent}%"></div>
      </div>
      <ul class="list-unstyled m-0" id="apSteps">
        ${steps.map(({ status, label, extra }) => line(status, label, extra))}
      </ul>
      ${
        batches.length > 1
          ? html`<div id="apBatchDetail">
              <strong>Chi tiết từng đợt:</strong>
              <ul class="list-unstyled m-0">
                ${batches.map(({ status, docs }, at) => line(status, `Đợt ${at + 1}: ${docs.join(', ')}`))}
              </ul>
            </div>`
          : nothing
      }
    </div>
  </section>`
}
