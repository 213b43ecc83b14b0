// The change history of a batch or line record.
import { html } from 'lit-html'
import type { TimelineEntry } from '#records/production-stages'
import { parameterLabels } from '#sanxuat/core/parameters'
import { timelineInOrder } from '#sanxuat/trace/core/trace'
import { actionBadge, actionLabel } from '#sanxuat/labels'
import { showDayTime } from '#utils/dates'
import { getStageLabel } from '#sanxuat/stages'

/**
 * Turns the timeline of a record into an lit-html list. The entries are put in order first; each
 * then becomes a row with time, action badge, stage, user, what changed and note. Stage codes and
 * parameter ids become labels by lookups that fall back step by step, so an unknown code still
 * leaves a row. Nothing is stored here: the output depends on the record passed in.
 */
const ends: Record<string, string> = { completed: 'Hoàn thành', taodong_done: 'TĐ xong' }
export const stageLabel = (stage: string) => ends[stage] ?? getStageLabel(stage)
const listLabels: Record<string, string> = {
  channels: 'Mương',
  muongRanges: 'Dải mương',
  canmuChannels: 'Giờ cán từng mương',
  trolleys: 'Thùng đã xếp',
  muongThung: 'Số thùng từng mương',
  trolleyDrying: 'Thùng sấy',
  tempLog: 'Nhiệt độ lò',
  cratePack: 'Đóng kiện',
  crateAllocations: 'Bành từng kiện',
  exitInterval: 'Chu kỳ ra lò',
  shift: 'Ca',
  shiftIn: 'Ca vào',
  shiftOut: 'Ca ra',
  ovenStartTime: 'Mở lò',
  ovenReadyTime: 'Lò đạt nhiệt',
  ovenShutdownTime: 'Tắt lò',
  ovenOffTime: 'Ngưng lò',
  ovenId: 'Lò sấy',
  ovenTrolleys: 'Số thùng trong lò',
  ovenChanges: 'Đổi chu kỳ, số thùng',
  ovenDays: 'Giờ lò từng ngày',
  productionEndTime: 'Hết sản xuất',
  overnightFrom: 'Thùng qua đêm',
  shiftHandovers: 'Giao ca',
}
/**
 * The first list that has the id wins, so an entry of `listLabels` has no effect once
 * `parameterLabels` has it too. An id in neither loses its first "param": "paramX" shows as "X".
 */
const parameterName = (id: string) => parameterLabels[id] ?? listLabels[id] ?? id.replace('param', '')

/**
 * Keyed by what `actionBadge` returns, not by the action itself; a key that is absent gets the
 * plain 'k-st'.
 */
const looks: Record<string, string> = {
  created: 'k-st info created',
  saved: 'k-st saved',
  advanced: 'k-st ok advanced',
  reverted: 'k-st warn reverted',
  completed: 'k-st ok completed',
  deleted: 'k-st bad deleted',
}

function change({ details }: TimelineEntry) {
  if (!details) return ''
  const { fromStage, toStage, fromStatus, toStatus = '', changedParams = [] } = details
  // A move between stages needs both ends and hides a change of status in the same entry. With
  // neither, the empty string makes the template below leave out its div.
  const move =
    fromStage && toStage
      ? `${stageLabel(fromStage)} → ${stageLabel(toStage)}`
      : fromStatus
        ? `${fromStatus} → ${toStatus}`
        : ''
  return html`${move && html`<div>${move}</div>`}
  ${changedParams.length ? html`<div class="text-secondary">✏️ ${changedParams.map(parameterName).join(', ')}</div>` : ''}`
}

export function renderAuditLog(entity: { timeline?: TimelineEntry[] } | undefined) {
  const entries = timelineInOrder(entity?.timeline)
  if (!entries.length) return html`<p class="text-secondary m-0">Chưa có nhật ký hoạt động cho bản ghi này.</p>`
  return html`<ol class="list-unstyled d-grid gap-2 m-0">
    ${entries.map(
      (entry) =>
        html`<li class="border-bottom pb-2">
          <div class="k-bar align-items-center">
            <span class="text-secondary text-nowrap">${entry.time && showDayTime(entry.time)}</span>
            <span class=${looks[actionBadge(entry.action)] ?? 'k-st'}>${actionLabel(entry.action)}</span>
            ${entry.stage && html`<b>${stageLabel(entry.stage)}</b>`}
            <span>${entry.userName} ${entry.userRole && `(${entry.userRole})`}</span>
          </div>
          ${change(entry)} ${entry.note && html`<div>${entry.note}</div>`}
        </li>`,
    )}
  </ol>`
}
