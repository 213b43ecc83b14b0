// The batches of the processing date at the treatment or the coagulation, a card each.
import { batchParams } from './core/batch-params'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { menuButton } from '#components/page/menu'
import type { ProductionBatch } from '#records/production-batches'
import { BATCH_STAGES, type BatchStage } from '#records/production-stages'
import { isWithin } from '#sanxuat/core/limits'
import { NOT_APPLICABLE } from '#sanxuat/core/stages'
import { troughPh, troughsOf } from '#sanxuat/rolling/core/troughs'
import { waitingTanks } from '#sanxuat/labels'
import { SxPerm } from '#sanxuat/perm'
import { SanxuatStages } from '#sanxuat/stages'
import { TCCSSpecs } from '#sanxuat/standards'
import { processing, mesTankData } from '#sanxuat/processing/processing-state'
import { advanceBatch, advancing, revertBatch, revertTaodongDone } from './batch-moves'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { mayAt, parameterGrid, parameterItems, progressSteps, sideBySide } from '#sanxuat/processing/card-items'
import { editBatchAtStage, openTraceabilityTimeline } from '#sanxuat/processing/forms'
import { deleteBatch } from '#sanxuat/processing/record-removal'
import { batchOfTank } from '#sanxuat/processing/tanks-in-view'
import { getFactoryProducts } from '#sanxuat/page'

/**
 * Gives -1 for a stage that is not in BATCH_STAGES; the tracker and batchesAt take that as past
 * all of them.
 */
const placeOf = (stage: string) => (BATCH_STAGES as readonly string[]).indexOf(stage)
const isFinished = ({ status }: ProductionBatch) => status === 'taodong_done' || status === 'completed'

/** How far a batch has come; without one: nowhere. */
export function renderBatchProgressTracker(batch?: ProductionBatch) {
  const product = batch?.product ?? processing.product
  const steps = BATCH_STAGES.map((stage) => SanxuatStages.getStageLabelByProduct(stage, product))
  const used = steps.filter((label) => label !== NOT_APPLICABLE)
  // Older batches went through the later stages themselves.
  const at = !batch
    ? -1
    : isFinished(batch) || placeOf(batch.processStage) < 0
      ? used.length
      : placeOf(batch.processStage)
  // The position is -1 before the first step and used.length once all are done: with four steps
  // shown, a finished batch gets 4.
  return progressSteps(used, at)
}

function troughTable(batch: ProductionBatch) {
  const limit = TCCSSpecs.getForProduct(batch.product).taodong?._phSpec
  const troughs = troughsOf(batch)
  // Where the product has no pH limit, any value fits and nothing is marked red.
  const fits = (ph: number) => !limit || isWithin(ph, limit)
  // Troughs not measured yet are no mistake: of one that fits, one without a pH and one outside
  // the limit, the badge counts 1.
  const wrong = troughs.map(troughPh).filter((ph) => ph !== null && !fits(ph)).length
  const ph = (value: number | null) =>
    value === null
      ? html`<span class="text-secondary">—</span>`
      : html`<b class=${fits(value) ? 'text-success' : 'text-danger'}>${showNumber(value)}</b>`
  return sideBySide(
    html`Mương
    (${troughs.length})${wrong ? html` <span class="k-st bad">${wrong} mương pH ngoài chuẩn</span>` : nothing}`,
    ['Mương', 'pH', 'KL tươi', 'KL khô'],
    troughs,
    (trough) => [`Mương ${trough.muong}`, ph(troughPh(trough)), weight(trough.klTuoi), weight(trough.klKho)],
  )
}
/**
 * Zero is a weight and is shown; only a missing one becomes a dash. It may stand below troughTable
 * because that runs only once the module has loaded.
 */
const weight = (kg: number | null | undefined) => (typeof kg === 'number' ? showNumber(kg) : '—')

function buttons(batch: ProductionBatch, stage: BatchStage) {
  const { id } = batch
  const may = mayAt(stage)
  const here = batch.processStage === stage
  // A finished batch can still have this stage as its processStage, so the status has to be asked
  // too, or the batch would be offered the next step.
  const open = here && !isFinished(batch)
  // At the last stage the same button reads as finishing instead of moving on; advanceBatch gets
  // only the id either way.
  const last = placeOf(stage) === BATCH_STAGES.length - 1
  // Entries that do not apply are false in this list. Going back needs an open batch beyond the
  // first stage, reopening needs taodong_done; as such a batch is not open, the two never stand
  // together.
  const more = [
    open &&
      placeOf(stage) > 0 &&
      may('edit') && {
        label: '↩ Quay lại bước trước',
        run: () => revertBatch(id),
      },
    here &&
      batch.status === 'taodong_done' &&
      may('edit') && {
        label: '↩ Mở lại để xử lý tiếp',
        run: () => revertTaodongDone(id),
      },
    {
      label: '🔍 Truy xuất & nhật ký',
      run: () => openTraceabilityTimeline(id),
    },
    SxPerm.offersDeletion('mes', stage) && {
      label: '🗑️ Xóa lô',
      run: () => deleteBatch(id),
      danger: true,
      apart: true,
    },
  ]
  // While one batch is advancing, the button is disabled on the cards of the others as well, but
  // only the card with that id says it is working.
  return html`<div class="k-push d-flex gap-2">
    ${
      may('edit')
        ? html`${button('✏️ Nhập thông số', () => editBatchAtStage(id, stage), {
            look: 'btn btn-sm btn-outline-secondary',
            writes: true,
          })}
          ${
            open
              ? button(
                  advancing.batch === id ? '⏳ Đang xử lý...' : last ? '✓ Hoàn thành' : 'Chuyển bước →',
                  () => advanceBatch(id),
                  { look: 'btn btn-sm btn-primary', disabled: !!advancing.batch, writes: true },
                )
              : nothing
          }`
        : nothing
    }
    ${menuButton(`Việc khác với lô ${batch.batchNo}`, more, 'btn btn-sm btn-outline-secondary')}
  </div>`
}

function card(batch: ProductionBatch, stage: BatchStage) {
  const { product, inputWeight, stageData } = batch
  const limits = TCCSSpecs.getForProduct(product)[stage]
  // What the treatment recorded goes along at whichever stage the card is drawn; params is
  // undefined for a batch that has none.
  const treated = { params: stageData?.xulymu?.params, inputWeight }
  const fields = SanxuatStages.getFieldsForStage(stage, product)
  // A missing product or tank code drops out together with its dot; a missing weight reads 0 kg.
  return html`<article class="card step-batch-card" data-batch=${batch.id}>
    <div class="card-body vstack gap-2">
      <div class="k-bar align-items-center">
        <h3 class="h6 m-0">${batch.batchNo}</h3>
        <span class="text-secondary"
          >${[product, batch.sourceTankCode && `Hồ ${batch.sourceTankCode}`, `NL: ${showNumber(inputWeight ?? 0)} kg`]
            .filter(Boolean)
            .join(' · ')}</span
        >
        ${renderBatchProgressTracker(batch)} ${buttons(batch, stage)}
      </div>
      ${parameterGrid(parameterItems(fields, batchParams(batch, stage), limits, treated))}
      ${stage === 'taodong' ? troughTable(batch) : nothing}
    </div>
  </article>`
}

/** Those that have reached the stage; what is at it now stands first. */
export function batchesAt(batches: readonly ProductionBatch[], stage: BatchStage) {
  const reached = batches.filter(({ processStage }) => {
    const place = placeOf(processStage)
    // Without the first half, -1 would be smaller than any place, and batches at a stage outside
    // BATCH_STAGES would vanish from the page.
    return place < 0 || place >= placeOf(stage)
  })
  const waits = (batch: ProductionBatch) => batch.processStage === stage && !isFinished(batch)
  // Filtering twice keeps the order within each half: A finished, B waiting, C waiting becomes B,
  // C, A.
  return [...reached.filter(waits), ...reached.filter((batch) => !waits(batch))]
}

/**
 * Keyed by id, so that lit moves a card together with its elements when the order changes, instead
 * of filling them with another batch.
 */
export const batchCards = (batches: readonly ProductionBatch[], stage: BatchStage) =>
  repeat(
    batches,
    ({ id }) => id,
    (batch) => card(batch, stage),
  )

/** Tanks of the day that are ready and have no batch. */
export const tanksWithoutBatch = () =>
  mesTankData.filter(
    ({ id, status, materialType }) => materialType !== 'coagulum' && status !== 'filling' && !batchOfTank(id),
  )

export function waitingCards(stage: BatchStage) {
  // The limits belong to one product; until one is chosen, the first of the factory serves.
  const product = processing.product || getFactoryProducts()[0]
  return waitingTanks(tanksWithoutBatch(), stage, TCCSSpecs.getForProduct(product)[stage])
}

publish({ renderBatchProgressTracker })
declare module '#utils/modules' {
  interface Modules {
    renderBatchProgressTracker: typeof renderBatchProgressTracker
  }
}
