// A table with search, filters, order, pages and Excel. In a view: `const lots = dataTable({ columns })`, then
// `${lots.view()}` and `lots.setData(rows)`. In an element of its own: `DataTable.create('lots', { columns })`.
import { html, nothing, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { showDay, type StoredDate } from '#utils/dates'
import { fieldAt } from '#utils/documents/field-at'
import { whenIdle } from '#utils/page/idle'
import { modules, publish } from '#utils/modules'
import { readNumber, showNumber } from '#utils/numbers'
import { mapInSlices } from '#utils/page/slices'
import { alone } from './alone'
import { choices, type Choice } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { narrow } from '#components/page/narrow'
import { onPaper } from '#components/print/paper'
import { cardsClass, phoneClass, phoneLabel, tightClass, type PhonePlace } from './plain-table'
import { failure, redraw, show, skeleton } from '#components/screens'
import { steadyRows } from './steady-rows'
import { chosenRows, pageOfRows, rowSearch, type TableChoice } from './table-rows'
import { unroll } from './unroll'

export interface Action<Row = any> {
  icon: unknown
  /** `edit` and `delete` are left out where a page is open for reading only. */
  cls?: string
  title?: string
  onClick: (row: Row) => unknown
  visible?: (row: Row) => boolean
}

export interface Column<Row = any> {
  /** Dotted path of the value. */
  key: string
  header?: unknown
  type?: 'text' | 'number' | 'percent' | 'date' | 'badge' | 'html' | 'actions'
  sortable?: boolean
  searchable?: boolean
  /** A text, or a template where more than text is shown. */
  format?: (value: any, row: Row) => unknown
  /** Fixed decimals of a number. */
  decimals?: number
  style?: string
  bold?: boolean
  truncate?: boolean
  /** `cls`: `ok`, `warn`, `bad` or `info` colour the badge. */
  badgeMap?: Record<string, { label?: string; cls?: string }>
  badgeFn?: (value: any, row: Row) => unknown
  actions?: Action<Row>[]
  width?: number
  exportWidth?: number
  exportFormat?: (value: any, row: Row) => unknown
  phone?: PhonePlace
}

export interface Filter<Row = any> {
  key: string
  /** Read aloud; the first option, without a value, tells everybody else what the filter is about. */
  label?: string
  options: readonly Choice[] | (() => readonly Choice[])
  filterFn?: (row: Row, chosen: string) => boolean
}

export interface TableConfig<Row = any> {
  columns: Column<Row>[]
  filters?: Filter<Row>[]
  dateFilter?: { key: string; label?: string }
  showSearch?: boolean
  searchPlaceholder?: string
  showExport?: boolean
  toolbar?: {
    onCreate?: () => unknown
    createLabel?: string
    buttons?: { label: unknown; cls?: string; onClick: () => unknown }[]
  }
  /** Element id of the rows, where others know them by name. */
  bodyId?: string
  /** Rows per page; 0 shows all. */
  pageSize?: number
  emptyIcon?: string
  emptyText?: string
  rowClass?: (row: Row) => string | undefined
  /** On a phone each row is a card: its first column, then the values with the heads of theirs. */
  stack?: boolean
  onRowClick?: (row: Row) => unknown
  exportFileName?: string
  exportSheetName?: string
  exportTitle?: string
  /** Somebody searches or filters: for who shows the newest rows alone. */
  onLookUp?: () => unknown
}

export interface Table<Row> {
  view: () => unknown
  setData: (rows: readonly Row[]) => void
  updateColumns: (columns: Column<Row>[]) => void
  /** Reads the rows and shows how that goes: old rows stay, a failure offers to try again, a late answer is dropped. */
  load: (read: () => Promise<readonly Row[]>) => Promise<void>
  /** The rows that search and filters leave, in their order, of all pages. */
  readonly filtered: readonly Row[]
  /** The same of other rows: for a file that holds more than the page does. */
  chosenOf: (rows: readonly Row[]) => readonly Row[]
}

/** Rows whose texts are folded in less than a tap takes. */
const MANY_ROWS = 300

export function dataTable<Row extends object>(config: TableConfig<Row>): Table<Row> {
  const { filters = [], dateFilter, pageSize = 25, toolbar = {}, emptyIcon = '📭' } = config
  let { columns } = config
  const choice: TableChoice = { search: '', filters: {}, day: '', sort: undefined }
  let rows: readonly Row[] | undefined
  let found = rowSearch<Row>(columns)
  let filtered: readonly Row[] = []
  let page = 1
  let reading = 0
  let state: 'quiet' | 'loading' | 'failed' = 'quiet'
  let retry = () => {}
  let exporting = false
  let waiting: ReturnType<typeof setTimeout> | undefined
  const steady = steadyRows()
  /** Cards are as high as three lines: a phone draws them as somebody scrolls. */
  const more = narrow.matches ? unroll(undefined, false) : undefined
  /** What somebody chooses in the table draws it alone. */
  const own = alone()
  /** Other rows than those that were drawn last. */
  let isNew = false
  /** Does something beside the table follow its search and filters? */
  let isFollowed = false

  const chosenOf = (list: readonly Row[]) =>
    chosenRows(list, choice, columns, { filters, dateKey: dateFilter?.key, found })
  function choose() {
    filtered = chosenOf(rows ?? [])
    page = pageOfRows(filtered, page, pageSize).page
  }
  /** Thousands of rows that no search has looked at: their texts are folded in slices, before the first letter needs them. */
  let unfolded: readonly Row[] | undefined
  const toFold = () => (unfolded = config.showSearch !== false && rows && rows.length >= MANY_ROWS ? rows : undefined)
  async function fold() {
    const mine = found
    await mapInSlices(unfolded ?? [], (row) => mine === found && mine(row, ''))
    if (mine === found) unfolded = undefined
    return mine === found
  }
  /** Views hand over the rows while they are drawn, and draw the table behind that: it needs no second time. */
  function renew() {
    choose()
    isNew = true
    queueMicrotask(() => isNew && redraw())
  }
  function turnTo(wanted: number) {
    page = pageOfRows(filtered, wanted, pageSize).page
    if (isFollowed) redraw()
    else own.redraw()
  }
  /** The buttons stand under the rows: whoever presses one begins to read above them, on a phone twenty screens higher. */
  function turnPage(wanted: number, { currentTarget }: Event) {
    turnTo(wanted)
    const list = (currentTarget as Element).closest('.dt-wrapper')?.querySelector('.dt-table-wrap')
    if (list && list.getBoundingClientRect().top < 0) list.scrollIntoView()
  }
  /** After a change of what is looked for: from the first page. */
  function again() {
    choose()
    turnTo(1)
    if (choice.search || choice.day || Object.values(choice.filters).some(Boolean)) config.onLookUp?.()
  }

  function search({ target }: Event) {
    clearTimeout(waiting)
    waiting = setTimeout(() => {
      const { value } = target as HTMLInputElement
      choice.search = value
      if (!unfolded) return again()
      void fold().then(() => choice.search === value && again())
    }, 200)
  }
  function sortBy(key: string) {
    choice.sort = { key, down: choice.sort?.key === key && !choice.sort.down }
    again()
  }

  async function save() {
    if (exporting) return
    exporting = true
    redraw()
    try {
      const service = modules.ExportService ?? (await import('#utils/papers/export-service')).ExportService
      await service.toExcel({
        data: filtered.length ? filtered : (rows ?? []),
        columns: columns
          .filter(({ type }) => type !== 'actions')
          .map(({ key, header, width, exportWidth, format, exportFormat }) => {
            const shown = exportFormat ?? format
            return {
              key,
              header: String(asText(header) ?? ''),
              width: exportWidth ?? width,
              format: shown && ((value: unknown, row: Row) => asText(shown(value, row))),
            }
          }),
        fileName: config.exportFileName ?? 'Danh-sach',
        sheetName: config.exportSheetName ?? 'Danh sách',
        title: config.exportTitle,
      })
    } finally {
      exporting = false
      redraw()
    }
  }

  const bar = () => {
    const { onCreate, createLabel = '+ Thêm mới', buttons = [] } = toolbar
    const { showSearch = true, showExport, searchPlaceholder = 'Tìm kiếm…' } = config
    if (!showSearch && !filters.length && !dateFilter && !showExport && !onCreate) return nothing
    return html`<div class="dt-toolbar k-bar mb-2" role="search">
      ${
        showSearch
          ? html`<div class="dt-search input-group w-auto">
              <span class="dt-search-icon input-group-text" aria-hidden="true">🔍</span>
              <input
                class="dt-search-input form-control"
                type="search"
                size=${Math.min(40, Math.max(20, searchPlaceholder.length))}
                placeholder=${searchPlaceholder}
                aria-label=${searchPlaceholder}
                @input=${search}
              />
            </div>`
          : nothing
      }
      ${
        filters.length || dateFilter
          ? html`<div class="dt-filter-group">
              ${filters.map(
                ({ key, label, options }) =>
                  html`<select
                    class="dt-filter form-select w-auto"
                    data-filter=${key}
                    aria-label=${label ?? 'Lọc'}
                    @change=${({ target }: Event) => {
                      choice.filters[key] = (target as HTMLSelectElement).value
                      again()
                    }}
                  >
                    ${choices(typeof options === 'function' ? options() : options, choice.filters[key] ?? '')}
                  </select>`,
              )}
              ${
                dateFilter
                  ? html`<div class="dt-filter-date" title=${dateFilter.label ?? 'Ngày'}>
                      ${dateField({
                        label: dateFilter.label ?? 'Ngày',
                        value: choice.day,
                        change: (day) => {
                          choice.day = day
                          again()
                        },
                      })}
                    </div>`
                  : nothing
              }
            </div>`
          : nothing
      }
      <div class="dt-actions-right k-push d-flex flex-wrap gap-2">
        ${
          showExport
            ? button('📥 Xuất Excel', save, {
                look: 'dt-btn dt-btn-secondary dt-export-btn btn btn-outline-secondary',
                title: 'Xuất Excel',
                disabled: exporting,
              })
            : nothing
        }
        ${
          onCreate
            ? button(createLabel, () => onCreate(), {
                look: 'dt-btn dt-btn-primary dt-create-btn btn btn-primary',
                writes: true,
              })
            : nothing
        }
        ${buttons.map(({ label, cls = 'dt-btn-secondary', onClick }) =>
          button(label, () => onClick(), {
            look: `dt-btn dt-custom-btn btn ${cls.includes('dt-btn-primary') ? 'btn-primary' : 'btn-outline-secondary'} ${cls}`,
          }),
        )}
      </div>
    </div>`
  }

  const heading = (column: Column<Row>) => {
    const { key, header, sortable } = column
    const look = [isNumber(column) && 'k-num', column.type === 'actions' && 'text-end no-print']
      .filter(Boolean)
      .join(' ')
    if (!sortable) return html`<th class=${look}>${header}</th>`
    const sorted = choice.sort?.key === key ? choice.sort : undefined
    const mark = sorted ? (sorted.down ? 'dt-sort-desc' : 'dt-sort-asc') : ''
    return html`<th
      class="dt-sortable ${mark} ${look}"
      aria-sort=${sorted ? (sorted.down ? 'descending' : 'ascending') : nothing}
    >
      <button type="button" class="k-sort" @click=${() => sortBy(key)}>
        ${header} <span class="dt-sort-icon" aria-hidden="true">${sorted ? (sorted.down ? '↓' : '↑') : '⇅'}</span>
      </button>
    </th>`
  }

  const line = (row: Row, place: number) => {
    const { onRowClick, rowClass } = config
    const press = (event: Event) => {
      if ((event.target as Element).closest('.action-btn, a, button, input, select, label')) return
      void onRowClick?.(row)
    }
    return html`<tr
      class=${rowClass?.(row) ?? ''}
      data-row=${place}
      style=${onRowClick ? 'cursor:pointer' : nothing}
      tabindex=${onRowClick ? 0 : nothing}
      @click=${press}
      @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && event.target === event.currentTarget && press(event)}
    >
      ${columns.map((column, at) => cell(row, column, !!at))}
    </tr>`
  }

  const body = (shown: readonly Row[]) => {
    if (shown.length) return more ? more(shown, columns.length, line) : repeat(shown, steady(shown), line)
    if (!rows) return nothing
    return html`<tr class="dt-empty">
      <td colspan=${columns.length}>
        <div class="k-state">
          <span class="dt-empty-icon k-icon" aria-hidden="true">${emptyIcon}</span>
          <strong class="dt-empty-text">${config.emptyText ?? 'Không có dữ liệu'}</strong>
        </div>
      </td>
    </tr>`
  }

  const foot = ({ page: now, pages, numbers }: ReturnType<typeof pageOfRows>) => {
    const first = (now - 1) * pageSize + 1
    const last = Math.min(now * pageSize, filtered.length)
    const turn = (to: number, label: string, look: string, name: string, off: boolean) =>
      html`<li class=${off ? 'page-item disabled' : to === now ? 'page-item active' : 'page-item'}>
        <button
          type="button"
          class="page-link dt-page-btn ${look}"
          aria-label=${name}
          aria-current=${look === 'dt-active' ? 'page' : nothing}
          ?disabled=${off}
          @click=${(event: Event) => turnPage(to, event)}
        >
          ${label}
        </button>
      </li>`
    return html`<div class="dt-footer card-footer bg-white k-bar align-items-center">
      <span class="dt-page-info" role="status"
        >${filtered.length ? `Hiển thị ${first}-${last} / ${filtered.length}` : 'Không có dữ liệu'}</span
      >
      <ul class="dt-pagination pagination k-push">
        ${turn(now - 1, '‹', 'dt-prev-btn', 'Trang trước', now <= 1)}
        ${numbers.map((number) => turn(number, String(number), number === now ? 'dt-active' : '', `Trang ${number}`, false))}
        ${turn(now + 1, '›', 'dt-next-btn', 'Trang sau', now >= pages)}
      </ul>
    </div>`
  }

  const content = () => {
    isNew = false
    const part = pageOfRows(filtered, page, onPaper.matches ? 0 : pageSize)
    return html`<div class="dt-wrapper">
      ${bar()}
      <div class="card">
        ${
          state === 'failed'
            ? html`<div class="card-body">
                ${failure('Không tải được số liệu.', 'Kiểm tra mạng rồi thử lại.', retry)}
              </div>`
            : nothing
        }
        ${state === 'loading' ? (rows ? html`<p class="m-0 px-3 py-1 text-secondary" role="status">Đang cập nhật…</p>` : skeleton()) : nothing}
        <div class="dt-table-wrap k-scroll" ?hidden=${!rows && state !== 'quiet'}>
          <table class="dt-table table table-hover k-table ${cardsClass(columns, config.stack)} ${tightClass(columns)}">
            <thead>
              <tr>
                ${columns.map(heading)}
              </tr>
            </thead>
            <tbody id=${config.bodyId ?? nothing}>
              ${body(part.shown)}
            </tbody>
          </table>
        </div>
        ${pageSize > 0 && rows && !onPaper.matches ? foot(part) : nothing}
      </div>
    </div>`
  }

  const table: Table<Row> = {
    view: () => own.part(content),
    setData(list) {
      reading++ // an answer that is still on its way is older
      state = 'quiet'
      rows = list
      found = rowSearch(columns)
      // What is looked for stays in sight until the new rows have been looked through.
      if (toFold() && choice.search) return void fold().then((isLatest) => isLatest && renew())
      renew()
      if (unfolded) void whenIdle(2000).then(fold)
    },
    updateColumns(list) {
      columns = list
      choice.sort = undefined
      found = rowSearch(columns)
      toFold()
      renew()
    },
    async load(read) {
      const mine = ++reading
      const turn = (to: typeof state) => {
        if (mine !== reading) return
        state = to
        redraw()
      }
      const slow = setTimeout(() => turn('loading'), 300)
      try {
        const list = await read()
        if (mine === reading) table.setData(list)
      } catch (error) {
        console.error('[DataTable]', error)
        retry = () => void table.load(read)
        turn('failed')
      } finally {
        clearTimeout(slow)
      }
    },
    get filtered() {
      isFollowed = true
      return filtered
    },
    chosenOf,
  }
  return table
}

const isNumber = ({ type }: Column) => type === 'number' || type === 'percent'

function cell<Row>(row: Row, column: Column<Row>, labelled: boolean) {
  const { key, header, type, style = nothing, bold, truncate, phone } = column
  const value = fieldAt(row, key)
  const content = contentOf(value, row, column)
  const isEmpty = content === '' || content === null || content === undefined || content === nothing
  const named = labelled && !isEmpty && typeof header === 'string' && header && !bold && type !== 'actions'
  const look = [
    isNumber(column) && 'dt-num k-num',
    type === 'actions' && 'text-end no-print',
    truncate && 'dt-truncate',
    phoneClass(phone),
  ]
  return html`<td
    class=${look.filter(Boolean).join(' ')}
    data-label=${named ? phoneLabel(header, phone) : nothing}
    style=${style}
    title=${truncate ? String(value ?? '') : nothing}
  >
    ${content}
  </td>`
}

function contentOf<Row>(value: unknown, row: Row, column: Column<Row>) {
  const { type, format, bold, decimals } = column
  if (type === 'actions') return actions(row, column)
  if (type === 'badge') return badge(value, row, column)
  const shown = format?.(value, row)
  if (type === 'number') return shown ?? showNumber(value, decimals)
  if (type === 'percent') return shown ?? percent(value)
  if (type === 'date') return shown ?? showDay(value as StoredDate)
  const content = format ? shown : typeof value === 'object' && type !== 'html' ? asText(value) : value
  return bold ? html`<strong>${content}</strong>` : content
}

function percent(value: unknown) {
  const number = readNumber(value)
  return number === null ? '' : `${showNumber(number, 1)}%`
}

function badge<Row>(value: unknown, row: Row, { badgeMap = {}, badgeFn }: Column<Row>) {
  const known = Object.hasOwn(badgeMap, String(value)) ? badgeMap[String(value)] : undefined
  if (known) return html`<span class="status-badge k-st ${known.cls ?? ''}">${known.label ?? value}</span>`
  return badgeFn ? badgeFn(value, row) : value || nothing
}

const actions = <Row>(row: Row, { key, actions: list = [] }: Column<Row>) =>
  html`<div class="action-btns">
    ${list.map(({ icon, cls = '', title, onClick, visible }, place) =>
      visible && !visible(row)
        ? nothing
        : html`<button
            type="button"
            class="btn btn-link action-btn dt-action-btn ${cls}"
            data-action=${place}
            data-column=${key}
            title=${title ?? nothing}
            aria-label=${title ?? nothing}
            @click=${(event: Event) => {
              event.stopPropagation()
              void onClick(row)
            }}
          >
            ${icon}
          </button>`,
    )}
  </div>`

/** What a template says, without its markup. */
function asText(content: unknown) {
  if (content === nothing) return ''
  if (typeof content !== 'object' || content === null || content instanceof Date || 'toDate' in content) return content
  if (!('_$litType$' in content) && !Array.isArray(content)) return JSON.stringify(content)
  const box = document.createElement('div')
  render(content, box)
  return box.textContent!.replace(/\s+/g, ' ').trim()
}

export const DataTable = {
  create<Row extends object>(containerId: string, config: TableConfig<Row>) {
    const table = dataTable(config)
    show(containerId, table.view)
    return table
  },
}

publish({ DataTable })
