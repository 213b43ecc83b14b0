// What a workbook of tapping panels brings, to be looked at before it is written: its rows with their faults, and the plan.
import { html, nothing } from 'lit-html'
import { capped } from '#components/tables/unroll'
import type { Panel } from '#records/panels'
import { toName, workerName } from '#sanluong/core/names'
import {
  dayBefore,
  oldDayDoubts,
  PLAN_KINDS,
  showValue,
  type ImportPlan,
  type PlanItem,
  type PlanKind,
} from '#sanluong/panels/core/panel-plan'
import type { ImportRow } from '#sanluong/panels/core/panel-sheet'
import { showDay } from '#utils/dates'
import { byText } from '#utils/text'

const head = (...names: string[]) =>
  html`<thead>
    <tr>
      ${names.map((name) => html`<th>${name}</th>`)}
    </tr>
  </thead>`

/**
 * The 11 matches the headings here and the cells in checkRow; a new column has to be added in each
 * of the three. Callers decide the order, and rows beyond 800 are summed up in a closing line.
 */
export const checkTable = (rows: readonly ImportRow[]) =>
  html`<div class="k-scroll mt-2" style="max-height:45vh">
    <table class="table k-table">
      ${head('Dòng', 'Kiểm tra', 'Mã phần cạo', 'Lô', 'Đội', 'Điểm tiếp nhận', 'Loại', 'Phiên', 'STT', 'Mã CN', 'Lỗi, ghi chú')}
      <tbody id="pcImpRows">
        ${capped(rows, 800, 11, checkRow, (rest) => `… và ${rest} dòng nữa — tải kết quả kiểm tra để xem hết.`)}
      </tbody>
    </table>
  </div>`

/**
 * Used by the table and by the exported check result, so both show the same word.
 */
export const rowKindName = ({ isPhu }: ImportRow) => (isPhu ? 'Phụ' : 'Chính')

function checkRow(row: ImportRow) {
  // Errors outrank warnings: a row with both is marked as faulty, while one with warnings alone
  // still reads OK, in line with what blocks the plan. Both lists share the last cell, with a
  // semicolon between them only when neither is empty.
  const { errs, warns } = row
  return html`<tr class=${errs.length ? 'table-danger' : nothing}>
    <td>${row.idx}</td>
    <td>${errs.length ? '✖ Lỗi' : warns.length ? '⚠ OK' : '✓ OK'}</td>
    <td><b>${row.ma}</b></td>
    <td>${row.loCode}</td>
    <td>${row.doiNm}</td>
    <td>${row.toNm}</td>
    <td>${rowKindName(row)}</td>
    <td>${row.phien}</td>
    <td>${row.stt}</td>
    <td>${row.cn}</td>
    <td class="k-wrap">
      <span class="text-danger">${errs.join('; ')}</span>${errs.length && warns.length ? '; ' : ''}<span
        class="text-warning-emphasis"
        >${warns.join('; ')}</span
      >
    </td>
  </tr>`
}

/**
 * The key order of PLAN_KINDS fixes the order of the badges, the groups and the lines of the
 * confirmation. The cast is needed because Object.keys returns plain strings.
 */
export const planKinds = Object.keys(PLAN_KINDS) as PlanKind[]

/**
 * Badges are drawn for empty kinds too, so a zero is visible, while groups appear only where there
 * are items. Items dated back are counted in the red line and also stay in the group of their
 * kind.
 */
export const planView = (plan: ImportPlan) => {
  const { by, errs } = plan
  return html`<div class="alert alert-info">
      <b>Cập nhật theo kỳ hiệu lực — KHÔNG xoá phần cạo nào.</b> Kỳ cũ được đóng lại (giữ làm lịch sử), kỳ mới mở từ
      ngày hiệu lực trong file. Sản lượng đã cân giữ nguyên. Ghi xong vẫn hoàn tác được.
      <div class="d-flex flex-wrap gap-2 mt-2">
        ${planKinds.map(
          (kind) => html`<span class=${PLAN_KINDS[kind].look}>${by[kind].length} ${PLAN_KINDS[kind].label}</span>`,
        )}
      </div>
    </div>
    ${
      errs.length
        ? html`<p class="text-danger fw-bold">
            ⛔ ${errs.length} dòng nhập lùi ngày (trước kỳ đang có, hoặc trước ngày giao phần cạo) — sửa ngày trong file
            rồi nhập lại.
          </p>`
        : nothing
    }
    ${oldDayDoubts(plan).map((doubt) => html`<p class="text-danger fw-bold">⚠ ${doubt}</p>`)}
    ${planKinds.map((kind) => (by[kind].length ? group(kind, by[kind]) : nothing))}`
}

/**
 * Lists the items of one kind, refused ones first and each part sorted by code, so that the cap of
 * 400 does not push a refusal behind hundreds of ordinary changes. Both filters make new arrays,
 * so sorting in place leaves the plan's order alone. Groups that need consent start open, as does
 * one with a refusal. The lot falls back to the current record for items such as stopped panels,
 * which have no row in the file.
 */
function group(kind: PlanKind, items: readonly PlanItem[]) {
  const { label, text } = PLAN_KINDS[kind]
  const wrong = items.filter(({ err }) => err)
  const sorted = [
    ...wrong.sort(byText(({ ma }) => ma)),
    ...items.filter(({ err }) => !err).sort(byText(({ ma }) => ma)),
  ]
  return html`<details class="mb-2" ?open=${kind === 'ngung' || kind === 'chuyento' || wrong.length > 0}>
    <summary><b>${label} — ${items.length}</b> · ${text}</summary>
    <div class="k-scroll" style="max-height:40vh">
      <table class="table k-table">
        ${head('Mã phần cạo', 'Lô', 'Thay đổi')}
        <tbody>
          ${capped(
            sorted,
            400,
            3,
            (item) =>
              html`<tr>
                <td><b>${item.ma}</b></td>
                <td>${item.nv?.idvc_danhmuc_lo || item.cur?.idvc_danhmuc_lo}</td>
                <td class="k-wrap">${_pciItemDesc(item)}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
  </details>`
}

/**
 * The catalog's name comes before the one stored in the record, giving for example "Công nhân 5
 * (CN5)". Without a worker the result is empty, and callers put their own words for a vacant
 * panel.
 */
const tapper = (panel: Pick<Panel, 'idnhanvien' | 'ten_congnhan'> | undefined) =>
  panel?.idnhanvien ? `${workerName(panel.idnhanvien) || panel.ten_congnhan || ''} (${panel.idnhanvien})` : ''

/** What the plan does with one panel. */
function _pciItemDesc({ kind, err, D, nv, x, cur, curD, diff = [], why, huy, sameDay }: PlanItem) {
  // A refusal replaces the description, since the change will not be made.
  if (err) return html`<span class="text-danger">${err}</span>`
  const known = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ')
  if (kind === 'giu') return 'không đổi'
  // The name typed in the file stands in when the worker catalog has none for the code.
  if (kind === 'moi')
    return `${tapper({ ...nv, ten_congnhan: x?.tencn }) || '(phần cạo trống)'} · ${toName(nv?.idbophan)} · từ ${showDay(D)}`
  // A period that has not begun goes to the trash; one that runs ends the day before D, so a D of
  // 10 March shows 9 March as its last day.
  if (kind === 'ngung')
    return html`${known(why, tapper(cur) || '(phần cạo trống)', toName(cur?.idbophan))} ·
    ${huy ? html`<b>kỳ chưa bắt đầu → đưa vào Thùng rác</b>` : `hết hiệu lực ${dayBefore(D)}`}`
  // The remaining kinds list each changed field as old and new value. With an old period from 1
  // March and a D of 10 March, the line ends with 1 March → 9 March; on the same start day no
  // period is closed and the record is edited in place.
  return html`${diff.map(
    ({ f, l, a, b }, place) => html`${place ? ' · ' : ''}${l}: <s>${showValue(f, a)}</s> → ${showValue(f, b)}`,
  )}${sameDay ? ` (cùng ngày hiệu lực ${showDay(D)} — sửa tại chỗ)` : ` · kỳ cũ ${showDay(curD)} → ${dayBefore(D)}`}`
}
