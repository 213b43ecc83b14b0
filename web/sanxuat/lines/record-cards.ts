// The line records of the processing date at one of their stages, a card each.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { menuButton } from '#components/page/menu'
import type { DryingTrolley, LineRecord, RolledTrough } from '#records/line-records'
import { LINE_STAGES, type LineStage, type StageEntry, type StageParams } from '#records/production-stages'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { mergedStages } from '#sanxuat/core/stages'
import { knownShifts } from '#sanxuat/shifts/shift-plans'
import { SxPerm } from '#sanxuat/perm'
import { SanxuatStages } from '#sanxuat/stages'
import { TCCSSpecs } from '#sanxuat/standards'
import { predictedGrade } from '#sanxuat/processing/stage-parameters'
import { modules } from '#utils/modules'
import { mayAt, parameterGrid, parameterItems, progressSteps, sideBySide } from '#sanxuat/processing/card-items'
import { editLineRecordAtStage, openLineRecordTrace } from '#sanxuat/processing/forms'
import { deleteLineRecord } from '#sanxuat/processing/record-removal'
import { advanceLineRecord, completeLineRecord, revertLineRecord } from './record-moves'

const placeOf = (stage: string | undefined) => (LINE_STAGES as readonly unknown[]).indexOf(stage)
const productOf = (record: LineRecord) => record.product || predictedGrade(record)
const labelOf = (stage: string, product: string) => SanxuatStages.getStageLabelByProduct(stage, product)

/** The stages that the factory runs as one, told by the one that stands for them. */
function stagesAsOne(stage: LineStage, product = ''): LineStage[] {
  const merged = mergedStages(modules.currentFactory ?? '', product)
  if (stage === 'epbanh' && merged.packing) return ['epbanh', 'baogoi']
  if (stage === 'say' && merged.mechanical) return ['canmu', 'taohat', 'say']
  return stage === 'canmu' && merged.crumbing ? ['canmu', 'taohat'] : [stage]
}

const rollings = ({ stageData }: LineRecord): RolledTrough[] => stageData?.canmu?.params?.canmuChannels ?? []

const tables: Partial<Record<LineStage, (record: LineRecord) => unknown>> = {
  canmu: (record) =>
    sideBySide(
      `Giờ cán (${rollings(record).length} mương)`,
      ['Mương', 'Bắt đầu', 'Kết thúc'],
      rollings(record),
      ({ muong, tgBatDau, tgKetThuc }) => [`Mương ${muong}`, tgBatDau || '—', tgKetThuc || '—'],
    ),
  say: (record) =>
    sideBySide(
      `Thùng sấy (${dryingTrolleys(record).length})`,
      ['Thùng sấy', 'Hộc', 'Mương'],
      dryingTrolleys(record),
      (trolley) => [`Thùng ${trolley.trolleyNo}`, boxes(record, trolley), trolley.muongNos?.join(', ') || '—'],
    ),
}

/** The boxes of the trolley, as it was filled. */
function boxes({ stageData }: LineRecord, { trolleyNo }: DryingTrolley) {
  const filled = stageData?.taohat?.params?.trolleys?.find((one) => String(one.trolleyNo) === String(trolleyNo))
  const ranges: { fromBox?: number | null; toBox?: number | null }[] = filled?.boxMappings ?? [filled ?? {}]
  return ranges.flatMap(({ fromBox, toBox }) => (fromBox && toBox ? `${fromBox}–${toBox}` : [])).join(', ') || '—'
}

function stagePart(record: LineRecord, stage: LineStage) {
  const product = productOf(record)
  const params = (record.stageData?.[stage] as StageEntry | undefined)?.params as StageParams | undefined
  const items = parameterItems(
    SanxuatStages.getFieldsForStage(stage, product),
    params,
    TCCSSpecs.getForProduct(product)[stage],
  )
  return html`${parameterGrid(stage === 'say' ? items.filter(({ look }) => look !== 'empty') : items)}
  ${tables[stage]?.(record)}`
}

function buttons(record: LineRecord, stage: LineStage) {
  const { id, currentStage, status } = record
  const may = mayAt(stage)
  const open = status !== 'completed'
  const next = LINE_STAGES[placeOf(currentStage) + 1]
  const here = stagesAsOne(stage, productOf(record)).includes(currentStage ?? 'canmu')
  const more = [
    may('edit') &&
      open &&
      !!next && {
        label: '✓ Hoàn thành phiếu',
        run: () => completeLineRecord(id),
      },
    may('edit') &&
      placeOf(currentStage) > 0 && {
        label: '↩ Quay lại bước trước',
        run: () => revertLineRecord(id),
      },
    { label: '🔍 Truy xuất & nhật ký', run: () => openLineRecordTrace(id) },
    SxPerm.offersDeletion('mes', stage) && {
      label: '🗑️ Xóa phiếu',
      run: () => deleteLineRecord(id),
      danger: true,
      apart: true,
    },
  ]
  return html`<div class="k-push d-flex gap-2">
    ${
      may('edit')
        ? button('✏️ Nhập thông số', () => editLineRecordAtStage(id, stage), {
            look: 'btn btn-sm btn-outline-secondary',
            writes: true,
          })
        : nothing
    }
    ${
      may('edit') && open && here
        ? html`<button type="button" class="btn btn-sm btn-primary" data-write @click=${() => advanceLineRecord(id)}>
            ${next ? 'Chuyển bước →' : '✓ Hoàn thành'}
          </button>`
        : nothing
    }
    ${menuButton(`Việc khác với phiếu ${record.recordCode ?? ''}`, more, 'btn btn-sm btn-outline-secondary')}
  </div>`
}

function card(record: LineRecord, stage: LineStage) {
  const { recordCode, recordNo, id, shift, muongNumbers = [], currentStage, status } = record
  const product = productOf(record)
  const steps = LINE_STAGES.map((one) => labelOf(one, product))
  const facts = [
    knownShifts().find(({ code }) => code === shift)?.name ?? shift,
    record.crew,
    product,
    record.storageBinLabel,
    muongNumbers.length ? `Mương ${muongNumbers.join(', ')}` : '',
  ]
  return html`<article class="card step-record-card" data-record=${id}>
    <div class="card-body vstack gap-2">
      <div class="k-bar align-items-center">
        <h3 class="h6 m-0">${recordCode || recordNo || id}</h3>
        <span class="text-secondary">${facts.filter(Boolean).join(' · ')}</span>
        ${buttons(record, stage)}
      </div>
      ${progressSteps(steps, status === 'completed' ? steps.length : placeOf(currentStage))}
      ${stagesAsOne(stage, product).map((one) => stagePart(record, one))}
    </div>
  </article>`
}

export const recordCards = (records: readonly LineRecord[], stage: LineStage) =>
  repeat(
    records,
    ({ id }) => id,
    (record) => card(record, stage),
  )
