// Small pieces that the factory's screens share: labels of the change history, badges, limits of a stage, cards of tanks
// that nobody has worked on yet.
import { html, type TemplateResult } from 'lit-html'
import { markupOf } from '#components/print/markup'
import type { LineRecord } from '#records/line-records'
import { teams } from '#records/teams'
import type { StoredDate } from '#records/values'
import { instantOf } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { rightNow } from '#utils/server/server-clock'
import { MauDoi } from '#utils/map/team-colours'
import { limitText, type StageLimits } from './core/limits'
import { parameterLabel } from './core/parameters'
import { stageText } from './core/stages'
import { createBatchFromTank, editLineRecordAtStage } from './processing/forms'

// ---- change history

const actions: Record<string, string> = {
  batch_created: 'Tạo hồ',
  record_created: 'Tạo phiếu',
  stage_saved: 'Lưu',
  batch_advanced: 'Chuyển bước',
  record_advanced: 'Chuyển bước',
  batch_reverted: 'Quay lại',
  record_reverted: 'Quay lại',
  batch_completed: 'Hoàn thành',
  record_completed: 'Hoàn thành',
  tank_corrected: 'Hồ phối liệu được sửa',
}
/**
 * The order decides where an action contains several of these words: 'saved_advanced' gives
 * 'saved'.
 */
const badges = ['created', 'saved', 'advanced', 'reverted', 'completed', 'deleted']

/**
 * An action without a label is shown by its own key.
 */
export const actionLabel = (action: string) => actions[action] ?? action
/**
 * Looks for the word anywhere in the action, so 'batch_created' and 'record_created' share a
 * badge. 'tank_corrected' contains none of them and gets 'saved'.
 */
export const actionBadge = (action: string) => badges.find((badge) => action.includes(badge)) ?? 'saved'

// ---- age of a delivery

const HOUR = 3_600_000

/** Latex spoils: how long ago it was tapped, and whether that is too long for its product. */
export function deliveryAge(delivery: { tappingTime?: StoredDate; productType?: string }, now = new Date(rightNow())) {
  const tapped = instantOf(delivery.tappingTime)
  // Without a usable tapping time there is no age to judge, so the badge is neutral.
  if (!tapped) return html`<span class="badge fs-6 fw-semibold text-bg-light time-ok">--</span>`
  // Minutes are rounded where somebody notes the tapping: a load is never younger than nothing.
  const hours = Math.max(0, (now.getTime() - tapped.getTime()) / HOUR)
  // Only the exact value 'svr' has 10 hours; other products, and a missing one, get the stricter
  // 8.
  const limit = delivery.productType === 'svr' ? 10 : 8
  // Rounded for display only. The comparisons below use the exact hours: 8.04 hours of latex reads
  // "8,0h" and still counts as over 8.
  const shown = `${showNumber(round(hours, 1), 1)}h`
  // Exactly at the limit is not over it yet; that falls to the warning below.
  if (hours > limit)
    return html`<span class="badge fs-6 fw-semibold bg-danger-subtle text-danger-emphasis time-warning critical"
      >⚠️ ${shown} (Quá ${limit}h)</span
    >`
  // The warning begins after 7.5 hours for svr and after 6 for the rest. It must come after the
  // test for the full limit, which would otherwise never be reached.
  if (hours > 0.75 * limit)
    return html`<span class="badge fs-6 fw-semibold bg-warning-subtle text-warning-emphasis time-warning warning"
      >⏰ ${shown}</span
    >`
  return html`<span class="badge fs-6 fw-semibold bg-success-subtle text-success-emphasis time-ok">✓ ${shown}</span>`
}

// ---- colours of teams

const NO_TEAM = '#64748b'
/**
 * Also published as TEAM_FILL_COLORS, the same array: a change to it from outside changes the
 * colours given out here.
 */
const palette = ['#2b8a3e', '#862e9c', '#e67700', '#364fc7', '#a61e4d', '#5c940d', '#087f5b', '#495057']
/** The company's own teams have the same colour everywhere. */
const teamColours = new Map(
  Object.entries(teams).flatMap(([prefix, name]) =>
    [prefix, name].map((one) => [one.toUpperCase(), MauDoi.of(prefix)] as const),
  ),
)

/** Other names get the palette's colours in turn, and keep theirs as long as the page is open. */
export function teamColour(name: string | null | undefined): string {
  // Keys are trimmed and in capitals, like those of the company's teams, so ' đội 9 ' and 'ĐỘI 9'
  // are one team.
  const key = (name ?? '').trim().toUpperCase()
  // Leaves before the map is touched, so that blank names and '-' use up no colour.
  if (!key || key === '-') return NO_TEAM
  let colour = teamColours.get(key)
  // The map grows by one with each new name, which moves the next one on in the palette. With 16
  // entries the index is 16 % 8 = 0, with 17 it is 1; after eight new names the colours repeat.
  // Which colour a name gets thus depends on the order in which names are first asked for.
  if (!colour) teamColours.set(key, (colour = palette[teamColours.size % palette.length]!))
  return colour
}

// ---- limits of a stage

export function limitsPanel(
  stage: string,
  limits: StageLimits | null | undefined,
  fields: readonly string[],
): TemplateResult | '' {
  // Fields without a limit get no row. The filter also covers missing limits, which is why the
  // next step may read them without a check.
  const rows = fields
    .filter((field) => limits?.[field])
    .map((field): [string, unknown] => [parameterLabel(field), limitText(limits![field])])
  // At other stages, or without limits, this takes both from an empty object, so neither extra row
  // appears.
  const { _acidSpec: acid, _phSpec: ph } = (stage === 'taodong' && limits) || {}
  if (acid) {
    // Compared with undefined, so that a maximum of 0 is still shown; an acid without one gives
    // false and is filtered out below.
    const lines = [
      acid.acetic?.max !== undefined && `Acetic (CH₃COOH): ≤ ${acid.acetic.max}%`,
      acid.formic?.max !== undefined && `Formic (HCOOH): ≤ ${acid.formic.max}%`,
    ]
    rows.push(['Nồng độ axit pha', lines.filter(Boolean).map((line) => html`<div>${line}</div>`)])
  }
  if (ph) rows.push(['pH mương (đầu / giữa / cuối)', limitText(ph)])
  // The empty string lets callers place the result in a template without an empty frame.
  if (!rows.length) return ''
  return html`<details class="card card-body py-2">
    <summary class="fw-semibold">Thông số TCCS</summary>
    <div class="k-scroll">
      <table class="table table-sm k-table step-tccs-table mt-2 mb-0">
        <thead>
          <tr>
            <th>Thông số</th>
            <th>Yêu cầu TCCS</th>
          </tr>
        </thead>
        <tbody>
          ${rows.map(
            ([label, text]) =>
              html`<tr>
                <td>${label}</td>
                <td class="spec-val">${text}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
  </details>`
}

// ---- tanks without an entry

export interface WaitingTank {
  /**
   * Handed to createBatchFromTank when the button is pressed.
   */
  id: string
  /**
   * Heads the card; when it is missing or empty, the tank's number does.
   */
  batchCode?: string
  tankNo?: number | string
  product?: string
  /** Fresh latex in kg, its DRC in percent. */
  totalWeight?: number
  /**
   * Missing or 0, it is left off the card, whereas a missing weight is shown as 0 kg.
   */
  avgDRC?: number
}

/**
 * One card for each tank, in the order given. Unlike in limitsPanel, a field without a limit keeps
 * its place here, because the card shows what is still to be entered. `_stage` has no effect; it
 * holds the place of the arguments after it.
 */
export function waitingTanks(
  tanks: readonly WaitingTank[],
  _stage: string,
  limits: StageLimits | null | undefined,
  fields?: readonly string[],
): TemplateResult | '' {
  if (!tanks.length) return ''
  return html`${tanks.map(({ id, batchCode, tankNo, product, totalWeight, avgDRC }) => {
    const details = [product, tankNo && `Hồ ${tankNo}`].filter(Boolean).join(' · ')
    const drc = avgDRC ? ` · DRC ${showNumber(avgDRC, 1)}%` : ''
    return html`<article class="card step-batch-card">
      <div class="card-body d-grid gap-2">
        <div class="k-bar align-items-center">
          <h3 class="h6 m-0">${batchCode || `Hồ ${tankNo}`}</h3>
          ${details ? html`<span class="text-secondary">${details}</span>` : ''}
          <span class="k-st warn">Chưa nhập liệu</span>
        </div>
        <div>NL: ${showNumber(totalWeight ?? 0)} kg${drc}</div>
        ${modules.renderBatchProgressTracker?.()}
        ${
          fields?.length
            ? html`<dl class="row row-cols-2 row-cols-md-4 g-2 m-0">
                ${fields.map(
                  (field) =>
                    html`<div class="col">
                      <dt class="small fw-normal text-secondary">${parameterLabel(field)}</dt>
                      <dd class="m-0">— <small class="text-secondary">${limitText(limits?.[field])}</small></dd>
                    </div>`,
                )}
              </dl>`
            : ''
        }
        <div class="k-bar">
          <button
            class="btn btn-primary"
            type="button"
            data-write
            data-action="createBatchFromTank"
            @click=${() => createBatchFromTank(id)}
          >
            Nhập thông số
          </button>
        </div>
      </div>
    </article>`
  })}`
}

// ---- head of a record in the rolling sheet

export interface ShiftChip {
  name: string
  color: string
  bg: string
}

/**
 * The chip's colour serves for both text and border. The stage is passed through to the form, so
 * the record opens at the stage whose sheet shows this head.
 */
export const recordHead = ({ id, recordCode }: Pick<LineRecord, 'id' | 'recordCode'>, chip: ShiftChip, stage: string) =>
  html`<div class="k-bar align-items-center">
    <span class="k-ca" style="color:${chip.color};background:${chip.bg};border-color:${chip.color}">${chip.name}</span>
    <b class="small text-secondary">${recordCode || '—'}</b>
    <button
      class="btn btn-link btn-sm"
      type="button"
      title="Mở form đầy đủ (đổi ca/ngày/mương, truy xuất, xóa)"
      data-write
      data-action="editLineRecordAtStage"
      @click=${() => editLineRecordAtStage(id, stage)}
    >
      Sửa chi tiết
    </button>
  </div>`

// squadColorMap is the live map, not a copy: colours that teamColour gives out later appear in it,
// and entries set from outside are used by teamColour.
publish({
  _getAuditActionLabel: actionLabel,
  _getAuditBadgeClass: actionBadge,
  getStageText: stageText,
  // Passes on the delivery alone, so the age is always taken at the moment of the call. Being
  // markup, the badge does not grow older by itself.
  getTimeWarning: (delivery: Parameters<typeof deliveryAge>[0]) => markupOf(deliveryAge(delivery)),
  getSquadColor: teamColour,
  squadColorMap: teamColours,
  TEAM_FILL_COLORS: palette,
  // Takes the same arguments as limitsPanel; it can go through markupOf because the panel has no
  // listeners of its own.
  renderTCCSRequirements: (...limits: Parameters<typeof limitsPanel>) => markupOf(limitsPanel(...limits)),
  // Templates, because their buttons listen.
  renderHoEntryPlaceholders: waitingTanks,
  _cmRecHead: recordHead,
})
