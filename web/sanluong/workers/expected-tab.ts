// "QK dự kiến CN": the dry rubber that each weighing of a day should hold, by the field's own coefficients.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dataTable, type Column } from '#components/tables/data-table'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { dayInAddress } from '#components/page/place'
import { empty, failure, skeleton, typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { NGUON_LABEL } from '#sanluong/workers/core/latex-sources'
import type { ExpectedLine } from '#sanluong/workers/core/worker-lines'
import { sumKinds } from '#sanluong/yield/core/yield-factors'
import { hasScope } from '#sanluong/rights'
import { cycleStart } from '#sanluong/yield/cycle-start'
import { SanluongYield } from '#sanluong/yield/yield'
import { expectedLines, initQkdk, loadQkdk, qkdkExport, expectedTab, expectedUnits } from './expected-latex'
import {
  tableRefresher,
  kiloColumn,
  showKilos,
  NO_SCOPE_TEXT,
  nameAndCode,
  searchField,
  sessionSelect,
  unitLine,
} from './worker-parts'
import { updatingNotice } from '#sanluong/scoped'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'

const percent = (key: string, header: string, decimals: number): Column<ExpectedLine> => ({
  key,
  header,
  type: 'number',
  // In TSC and DRC a 0 stands for a value that is not known, so null is handed on instead and the
  // cell does not pass for a measured zero.
  format: (value: number) => showNumber(value || null, decimals),
})

/** What is special about a weighing. */
const marks = ({ nguon, isTap, choang }: ExpectedLine) => [
  nguon === 'thuong' ? nothing : html` <span class="badge text-bg-secondary">${NGUON_LABEL[nguon] ?? nguon}</span>`,
  isTap ? html` <span class="badge text-bg-secondary" title="Mủ tạp của phiên trước">mủ tạp</span>` : nothing,
  choang ? html` <small class="text-secondary">choàng: ${choang}</small>` : nothing,
]

const wide: Column<ExpectedLine>[] = [
  {
    key: 'ten',
    header: 'Công nhân',
    sortable: true,
    // The value under the key serves for sorting by name; what is drawn comes from the whole line,
    // with the code and the marks beside the name.
    format: (_, line) => html`${nameAndCode(line.idnhanvien, line.ten)}${marks(line)}`,
  },
  { key: 'toId', header: 'Đội · điểm tiếp nhận', sortable: true, format: (_, line) => unitLine(line.doiId, line.toId) },
  { key: 'pc', header: 'Phần cạo', sortable: true, format: (pc, { lo }) => pc || lo },
  { key: 'phien', header: 'Phiên' },
  kiloColumn('qk', 'QK tổng (kg)', true),
  kiloColumn('kg.nuoc', 'Nước (kg)'),
  percent('tsc', 'TSC (%)', 1),
  percent('drc.nuoc', 'DRC (%)', 2),
  kiloColumn('dry.nuoc', 'QK nước'),
  kiloColumn('kg.chen', 'Chén (kg)'),
  kiloColumn('dry.chen', 'QK chén'),
  kiloColumn('kg.dong', 'Đông (kg)'),
  kiloColumn('dry.dong', 'QK đông'),
  kiloColumn('kg.day', 'Dây (kg)'),
  kiloColumn('dry.day', 'QK dây'),
]
/**
 * The narrow set leaves out the columns of each kind: fresh kg are added up over the four kinds in
 * one cell, and the panel, or the lot where there is none, moves under the name.
 */
const phone: Column<ExpectedLine>[] = [
  {
    key: 'ten',
    header: 'Công nhân',
    sortable: true,
    style: 'white-space:normal',
    format: (_, line) =>
      html`${nameAndCode(line.idnhanvien, line.ten)}${marks(line)}<br /><small>${line.pc || line.lo}</small>`,
  },
  { key: 'kg', header: 'Tươi (kg)', type: 'number', format: (kg: ExpectedLine['kg']) => showKilos(sumKinds(kg)) },
  kiloColumn('qk', 'QK (kg)', true),
]
/**
 * The table's own search is off because the bar has its own field, which expectedLines reads along
 * with the other filters.
 */
const table = dataTable<ExpectedLine>({
  showSearch: false,
  pageSize: 50,
  emptyText: 'Không có phiếu cân khớp lọc',
  emptyIcon: '⚖️',
  columns: wide,
})
/**
 * Ties the table to its two sets of columns; view calls it with the filter and the values the
 * filter depends on.
 */
const refresh = tableRefresher(table, { wide, phone })

function bar() {
  // Sources are collected from the whole day and not from the filtered rows, or choosing one would
  // take the others out of the list. The field also stays while a source is chosen: if the next
  // day has a single source, the filter could otherwise hide its rows with nothing left to reset
  // it.
  const sources = [...new Set((expectedTab.lines ?? []).map(({ nguon }) => nguon))]
  return html`<div class="k-bar" role="search">
    ${expectedUnits.select('team', { id: 'qkdkDoi' })} ${expectedUnits.select('point', { id: 'qkdkTo' })}
    <div>
      <label class="form-label" for="qkdkNgay">Ngày</label>
      ${dateField({ id: 'qkdkNgay', value: expectedTab.day, change: (day) => void loadQkdk(day) })}
    </div>
    ${sessionSelect('qkdkPhien', expectedTab)}
    ${
      sources.length > 1 || expectedTab.source
        ? selectField(
            'qkdkNguon',
            'Nguồn',
            choices(
              sources.map((value) => ({ value, label: NGUON_LABEL[value] ?? value })),
              expectedTab.source,
              'Mọi nguồn',
            ),
            (value) => (expectedTab.source = value),
          )
        : nothing
    }
    ${searchField('qkdkSearch', '🔍 Tên, mã công nhân')}
    ${busyButton('📥 Xuất Excel', qkdkExport, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
  </div>`
}

/**
 * Works on the rows it is given, so the tiles follow the filters. Workers are counted by distinct
 * code: three weighings of one worker and one of another give 2 workers and 4 weighings.
 */
function figures(lines: readonly ExpectedLine[]) {
  const sum = (of: (line: ExpectedLine) => number) => lines.reduce((total, line) => total + of(line), 0)
  // Field latex is summed on its own, and the mixed rubber is what remains of the total. With 100
  // kg in all and 70 kg from latex, the third tile shows 30.
  const latex = sum(({ dry }) => dry.nuoc)
  // Counts weighings that hold latex but have no TSC, as their latex cannot be reckoned from a
  // measurement. 120 kg of latex with TSC 0 counts; a weighing of cup lump alone does not.
  const unmeasured = lines.filter(({ kg, tsc }) => kg.nuoc > 0 && !tsc).length
  return tiles([
    { label: '📊 QK dự kiến', value: sum(({ qk }) => qk), decimals: 0, unit: 'kg' },
    {
      label: '💧 QK mủ nước',
      value: latex,
      decimals: 0,
      unit: 'kg',
      note: html`TSC → DRC
      ${showNumber(SanluongYield.getHesoTsc())}${unmeasured ? html`<br /><span class="text-danger">${unmeasured} phiếu chưa có TSC</span>` : nothing}`,
    },
    { label: '🥣 QK mủ tạp', value: sum(({ qk }) => qk) - latex, decimals: 0, unit: 'kg' },
    {
      label: '👷 Công nhân',
      value: new Set(lines.map(({ idnhanvien }) => idnhanvien)).size,
      note: `${showNumber(lines.length)} phiếu cân`,
    },
  ])
}

function nothingThatDay() {
  // Days are compared as text, which gives the order of time because year, month and day stand in
  // that order with leading zeros. A day before the cycle gets its own message, so that nobody
  // waits for weighings there.
  return expectedTab.day < cycleStart
    ? empty('Ngày này trước chu kỳ sản lượng.', `Chu kỳ đang tính từ ${showDay(cycleStart)}.`, '📅')
    : empty('Chưa có phiếu cân nào ngày này.', nothing, '⚖️')
}

/**
 * Without a scope nothing else is drawn. After that, lines decides: rows or the empty-day message
 * once it is set, and the skeleton while it is undefined and no problem is known. A problem with
 * lines still present shows the failure above the older rows.
 */
export function view() {
  if (!hasScope()) return empty(NO_SCOPE_TEXT, nothing, '')
  const { lines, problem, loading, day, session, source } = expectedTab
  const { team, point } = expectedUnits
  // Has to come before table.filtered is read for the tiles below, or they would add up the rows
  // of the drawing before. The values after the function are those of the tab that the filter
  // works with, so a new filter needs its value added here too.
  if (lines) refresh(expectedLines, lines, team, point, session, source, typed('qkdkSearch'))
  return html`${bar()} ${problem ? failure(`Lỗi tải: ${problem}`, '', () => void loadQkdk(day)) : nothing}
  ${
    lines
      ? lines.length
        ? html`${loading ? updatingNotice : nothing} ${figures(table.filtered)} ${table.view()}`
        : nothingThatDay()
      : problem
        ? nothing
        : html`<div class="card">${skeleton()}</div>`
  }`
}

// Runs when the module loads, before open is called. A day found here is already in the state when
// initQkdk comes to its default, and is therefore kept.
expectedTab.day = dayInAddress('qkdk', () => expectedTab.day, loadQkdk) || expectedTab.day

export const open = initQkdk
