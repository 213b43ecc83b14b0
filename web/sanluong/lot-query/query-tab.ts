// "Tra cứu & Thống kê": criteria, and below them the lots that meet them, as a list or counted by a field.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { countedArea } from '#sanluong/lots/core/merged-lots'
import { SL_SCHEMA } from '#sanluong/lots/lot-schema'
import { whenPlotsRead } from '#sanluong/when-read'
import { showNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { pointName, teamName } from '#sanluong/core/names'
import { type Criterion, schemaField, isNumeric, needsValue, operatorsOf, fieldValues } from './core/lot-query'
import { DRAWING_HINT, lotsNow, MOST_CRITERIA, pointChoices, SanluongTraCuu, queryTab } from './lot-query'
import { lotList } from './query-list'
import { statistics } from './query-statistics'

const quiet = 'btn btn-outline-secondary'

export const open = () => whenPlotsRead(redraw)

/**
 * Drawn wholly from `queryTab` and the present lots. The controls change that state through
 * `SanluongTraCuu`, whose methods redraw.
 */
export const view = () =>
  html`<section class="card">
      <div class="card-body d-grid gap-3">
        <div class="k-bar" role="search">
          ${unitSelect('tcDoi', 'Đội', 'team', teamChoices(), 'Mọi đội')}
          ${unitSelect('tcTo', 'Điểm tiếp nhận', 'point', pointChoices(), 'Mọi điểm tiếp nhận')}
        </div>
        <div class="d-grid gap-2" id="tcCrit">${queryTab.criteria.map(criterionRow)}</div>
        <div class="k-bar align-items-center">
          <button type="button" class="btn btn-primary" @click=${() => SanluongTraCuu.run()}>🔎 Tra cứu</button>
          ${busyButton('📐 Vẽ vùng trên bản đồ', () => SanluongTraCuu.drawArea(), { look: quiet, busy: 'Đang mở bản đồ…' })}
          <button type="button" class=${quiet} @click=${() => SanluongTraCuu.reset()}>↺ Làm lại</button>
          <span id="tcSpatial" role="status">${areaTag()}</span>
        </div>
      </div>
    </section>
    <section class="card">
      ${queryTab.found ? head() : html`<span id="tcCount"></span>`}
      <div id="tcBody">${result()}</div>
    </section>`

/**
 * Each team that has a lot, once, ordered by the name shown and not by the code. Lots without a
 * team come through as '' or null and are filtered out.
 */
const teamChoices = () =>
  [...new Set([...lotsNow().values()].map(({ idphongban = '' }) => idphongban))]
    .filter(Boolean)
    .map((value) => ({ value, label: teamName(value) }))
    .sort(byText(({ label }) => label))

const unitSelect = (
  id: string,
  label: string,
  name: 'team' | 'point',
  items: ReturnType<typeof teamChoices>,
  first: string,
) =>
  selectField(id, label, choices(items, queryTab[name], first), (value) => {
    // The order matters: `fillTo` reads the new team and drops a point that its lots do not have.
    // Run earlier, the query would still ask for the old point and could find nothing.
    queryTab[name] = value
    if (name === 'team') SanluongTraCuu.fillTo()
    SanluongTraCuu.run()
  })

function areaTag() {
  const drop = html`<button type="button" class="btn btn-link" @click=${() => SanluongTraCuu.clearArea()}>✕ bỏ</button>`
  // The hint goes before an area drawn earlier, because `drawArea` leaves that area in place until
  // the new outline is closed. The button drops both, since `clearArea` ends the drawing too.
  if (queryTab.drawing) return html`${DRAWING_HINT} ${drop}`
  const { area } = queryTab
  return area ? html`📐 Vùng vẽ: ${showNumber(area.hectares, 2)} ha · ${area.count} lô giao với vùng ${drop}` : nothing
}

// ---- criteria

/** What people know a lot by; who wrote its record and when is no question of the garden. */
const FIELDS = SL_SCHEMA.fields('lo')
  .filter(({ t, ref }) => t !== 'time' && ref !== 'user')
  .map(({ k, n }) => ({ value: k, label: n }))

/**
 * `criterion` is the object in `queryTab.criteria` itself, so the handlers change the state in
 * place; `row` serves for ids and for calls that need the position.
 */
function criterionRow(criterion: Criterion, row: number) {
  const { f, o } = criterion
  // Stores the choice before it calls `then`: `onFieldChange` reads the new `f` to see whether the
  // operator still fits, and `run` reads the new `o`.
  const chosen = (name: 'f' | 'o', then: () => void) => (event: Event) => {
    criterion[name] = (event.target as HTMLSelectElement).value
    then()
  }
  const operators = operatorsOf(schemaField(f)).map(([value, label]) => ({ value, label }))
  // The value control is hidden, not emptied, for an operator that needs no value, so the value is
  // there again when the operator is changed back. A lone row has no ✕, and only the last row has
  // ＋, until `MOST_CRITERIA` is reached.
  return html`<div class="k-bar">
    <div>
      <select
        class="form-select"
        id="tcF${row}"
        aria-label="Tiêu chí ${row + 1}"
        @change=${chosen('f', () => SanluongTraCuu.onFieldChange(row))}
      >
        ${choices(FIELDS, f, '— Chọn tiêu chí —')}
      </select>
    </div>
    <div>
      <select
        class="form-select"
        id="tcO${row}"
        aria-label="Cách so"
        @change=${chosen('o', () => SanluongTraCuu.run())}
      >
        ${choices(operators, o)}
      </select>
    </div>
    <div id="tcVwrap${row}" style="width:16rem" ?hidden=${!needsValue(o)}>${valueControl(criterion, row)}</div>
    ${
      queryTab.criteria.length > 1
        ? button('✕', () => SanluongTraCuu.delCrit(row), { look: quiet, title: 'Bỏ tiêu chí' })
        : nothing
    }
    ${
      row === queryTab.criteria.length - 1 && queryTab.criteria.length < MOST_CRITERIA
        ? button('＋', () => SanluongTraCuu.addCrit(), { look: quiet, title: 'Thêm tiêu chí (tối đa 5)' })
        : nothing
    }
  </div>`
}

/** More values than these are typed. */
const MOST_VALUES = 60

function valueControl(criterion: Criterion, row: number) {
  const field = schemaField(criterion.f)
  // Counted over all lots, not the found ones, so the choices do not shrink with the result.
  // Without a field, or with a numeric one, the list is empty and the value is typed.
  const values = field && !isNumeric(field) ? fieldValues(lotsNow().values(), criterion.f) : []
  // 60 different values still make a select, 61 an input. A choice in the select runs the query at
  // once.
  if (values.length && values.length <= MOST_VALUES)
    return html`<select
      class="form-select"
      id="tcV${row}"
      aria-label="Giá trị"
      @change=${({ target }: Event) => {
        criterion.v = (target as HTMLSelectElement).value
        SanluongTraCuu.run()
      }}
    >
      ${choices(
        values.map(({ key, label, n }) => ({ value: key, label: `${label} (${n})` })),
        criterion.v,
        '— mọi giá trị —',
      )}
    </select>`
  // Typing only stores the value; Enter or the search button runs the query. `live` compares with
  // what the input holds now: after typing `abc` without a redraw, the last rendered value is
  // still '', and a reset to '' would otherwise look unchanged and leave `abc` standing.
  return html`<input
    class="form-control"
    id="tcV${row}"
    aria-label="Giá trị"
    placeholder=${field ? 'để trống = mọi giá trị' : 'giá trị…'}
    inputmode=${isNumeric(field) ? 'decimal' : 'text'}
    .value=${live(criterion.v)}
    @input=${({ target }: Event) => (criterion.v = (target as HTMLInputElement).value)}
    @keydown=${({ key }: KeyboardEvent) => key === 'Enter' && SanluongTraCuu.run()}
  />`
}

// ---- the result

function head() {
  // `view` calls this only once there is a result; the default for `found` merely satisfies the
  // type.
  const { found = [], team, point, asked, area, statistics: counted } = queryTab
  const hectares = found.reduce((sum, lot) => sum + countedArea(lot), 0)
  // Parts that are 0, '' or undefined drop out, so a query without criteria says nothing of them.
  // `asked` is the number at the last run, not that of the rows being edited now.
  const rest = [
    hectares && `${showNumber(hectares, 2)} ha`,
    teamName(team),
    pointName(point),
    asked && `${asked} tiêu chí`,
    area && 'trong vùng vẽ',
  ].filter(Boolean)
  const look = (view: string, label: string, on: boolean) =>
    html`<button
      type="button"
      class=${on ? 'btn btn-outline-secondary btn-sm active' : 'btn btn-outline-secondary btn-sm'}
      aria-pressed=${on}
      @click=${() => SanluongTraCuu.setView(view)}
    >
      ${label}
    </button>`
  return html`<div class="card-header k-bar align-items-center">
    <div class="btn-group" role="group" aria-label="Cách xem">
      ${look('list', '📋 Danh sách lô', !counted)} ${look('stats', '📊 Thống kê', counted)}
    </div>
    <span id="tcCount" role="status"><b>${showNumber(found.length, 0)}</b> lô${rest.map((one) => ` · ${one}`)}</span>
    <div class="k-push">
      ${busyButton('📥 Xuất Excel', () => SanluongTraCuu.exportXlsx(), { look: 'btn btn-outline-secondary btn-sm', busy: 'Đang xuất…' })}
    </div>
  </div>`
}

function result() {
  const { found } = queryTab
  // Undefined means that nothing was asked yet, an empty list that nothing matched; the two get
  // different messages.
  if (!found)
    return html`<p class="k-state">
      <span>Chọn tiêu chí rồi bấm <b>Tra cứu</b>, hoặc vẽ một vùng trên bản đồ.</span>
    </p>`
  if (!found.length) return empty('Không lô nào khớp. Nới bớt tiêu chí rồi thử lại.', nothing, '🔎')
  // `statistics` returns undefined when no field groups the lots, and then the list is shown
  // although the statistics were chosen.
  return (queryTab.statistics && statistics(found)) || lotList(found)
}
