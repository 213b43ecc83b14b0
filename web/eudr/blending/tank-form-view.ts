// How the form of a latex tank looks.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { bounds } from '#components/forms/stands'
import { TANK_FIELDS } from '#records/blending'
import { busyButton } from '#components/busy-button'
import { empty, failure, redraw, skeleton, valueOf } from '#components/screens'
import { filterSelect, selectField } from '#components/fields/select-field'
import { dryOf } from '#eudr/blending/core/allocations'
import { EudrFactories } from '#eudr/factories'
import { settledNotice } from '#eudr/settled-notice'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { manualTrucks } from './manual-truck'
import { latexSources } from './tank-sources'
import { codeOfForm, latexRouting, runOfDay, tankForm as act } from './tank-form'
import {
  allRows,
  form as state,
  truckFoundAgain,
  trucksWithoutRecord,
  otherTrips,
  type Row,
  type TankForm,
  tankTotals,
  untestedTrucks,
  visibleRows,
} from './tank-form-trucks'

/** Tanks of a factory; the company's to confirm. */
const TANK_COUNT = 12
/**
 * The numbers offered when the chosen factory is a latex line; heading turns the count into the
 * choices '1' to '4'.
 */
const FEED_TANKS = 4

const kg = (value: number) => showNumber(value)
const noEnter = (event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault() // it would save the tank

/**
 * One column width for all selects of the heading: two fit in a row on narrow screens, three on
 * medium ones and six on large ones.
 */
const choice = (id: string, label: string, options: unknown, change: (value: string) => void) =>
  selectField(id, label, options, change, { look: 'col-6 col-md-4 col-lg-2' })

/**
 * Draws the tank's fields straight from the form object and writes changes back into it, so there
 * is no second copy to keep in step. Day and tank number go through act.
 */
function heading(form: TankForm) {
  const feed = EudrFactories.isLatexLine(form.factory)
  // Enough for grade and source, which need only a redraw. The factory select goes further: it
  // drops a grade that the new factory does not make and calls onLatexDateChange without a day,
  // which keeps the date and reads the trucks again.
  const set = (field: 'grade' | 'source' | 'factory') => (value: string) => {
    form[field] = value
    redraw()
  }
  // Strings, because form.tankNo is one and includes compares strictly.
  const numbers = Array.from({ length: feed ? FEED_TANKS : TANK_COUNT }, (_, at) => String(at + 1))
  // A stored number beyond the range stays choosable: tank '15' gives '1' to '12' and then '15'.
  // Without this the select would have no option for the form's own value.
  if (form.tankNo && !numbers.includes(form.tankNo)) numbers.push(form.tankNo)
  const latexFactories = EudrFactories.all().filter((factory) => EudrFactories.material(factory) !== 'TAP')
  // The select knows only filling and full, so a tank that is processing or done gets none; a
  // choice would set it back. Its status stays in the form and is saved as it was.
  const moved = form.status === 'processing' || form.status === 'done'
  // Worked out at each drawing from the trucks that have kg in the form, so the hint follows every
  // tick. It stays blank while no team is resolved.
  const { text } = latexRouting()
  return html`<div class="row g-2">
      <input type="hidden" id="blendingId" .value=${form.loaded?.id ?? ''} />
      <div class="col-6 col-md-4 col-lg-2">
        <label class="form-label k-req" for="blendingDate">Ngày tiếp nhận</label>
        ${dateField({ id: 'blendingDate', value: form.date, ...bounds(TANK_FIELDS, 'date'), change: (day) => act.onLatexDateChange(day) })}
      </div>
      ${choice('blendingTank', feed ? 'Bồn nạp số *' : 'Hồ số *', choices(numbers, form.tankNo, '— Chọn —'), (tankNo) =>
        act.onLatexHoChange(tankNo),
      )}
      ${choice(
        'blendingFactorySel',
        'Nhà máy',
        choices(
          latexFactories.map((value) => ({ value, label: `${value} · ${EudrFactories.shortName(value)}` })),
          form.factory,
          '— Chọn nhà máy —',
        ),
        (value) => {
          set('factory')(value)
          if (!EudrFactories.products(value).some((product) => product === form.grade)) form.grade = ''
          act.onLatexDateChange()
        },
      )}
      ${choice(
        'blendingGrade',
        'Hạng sản phẩm',
        choices(EudrFactories.products(form.factory), form.grade, '— Chọn hạng —'),
        set('grade'),
      )}
      ${choice(
        'blendingLatexSource',
        'Nguồn nguyên liệu',
        choices(latexSources(form.source), form.source),
        set('source'),
      )}
      ${
        moved
          ? nothing
          : choice(
              'blendingStatus',
              'Tình trạng',
              choices(
                [
                  { value: 'filling', label: 'Đang nhập mủ' },
                  { value: 'full', label: feed ? 'Bồn đầy' : 'Hồ đầy' },
                ],
                form.status,
              ),
              (value) => {
                form.status = value as TankForm['status']
                redraw()
              },
            )
      }
    </div>
    <div class="k-bar my-2 text-secondary" style="column-gap:1.5rem">
      <span
        ><strong class="text-body" id="blendingCode">${codeOfForm()}</strong>
        <span id="blendingDailySeq">${form.tankNo ? `Lần ${runOfDay()}` : ''}</span></span
      >
      <span id="blendingWexHint">${form.wex}</span>
      <span id="blendingFactoryHint">${text}</span>
    </div>
    <div class="text-danger mb-2" id="blendingLatexSrcWarn" ?hidden=${!form.mixed}>
      ⚠ Hồ TRỘN xe Công ty + Thu mua — mã lô sẽ theo nguồn đang chọn. Nên tách hồ riêng để hậu tố mã lô đúng.
    </div>`
}

/**
 * For a loaded tank the tiles may change once by themselves: first they show its stored totals,
 * then the sums over its lines as soon as the day's trucks are read.
 */
function sums() {
  const { fresh, dry, drc, nVeh } = tankTotals()
  // Stays 0 until the trucks are read, so the warning does not come up merely because the records
  // are still on their way.
  const untested = untestedTrucks()
  // A value of 0 leaves the tile blank but for its unit: with no tested truck the DRC tile shows
  // only the percent sign.
  const tile = (label: string, id: string, value: number, unit = '') =>
    html`<div class="k-kpi">
      ${label}<b id=${id}>${value ? showNumber(value) : ''} <small>${unit}</small></b>
    </div>`
  return html`<div class="k-kpis mb-2">
      ${tile('🚛 Số xe', 'blendingVehCount', nVeh)} ${tile('⚖️ KL tươi', 'blendingWeight', fresh, 'kg')}
      ${tile('💧 DRC', 'blendingDrc', drc, '%')} ${tile('🧱 Quy khô', 'blendingDryKg', dry, 'kg')}
    </div>
    ${
      untested
        ? html`<p class="alert alert-warning py-2">
            ${untested} xe chưa có DRC: DRC và quy khô của hồ còn thiếu, tự bổ sung khi xe có kết quả.
          </p>`
        : nothing
    }`
}

/**
 * The keys are the values of the form's type. visibleRows takes '' as no filter, and the choices
 * appear in the order written here.
 */
const typeNames = { '': 'Tất cả xe', company: 'Xe công ty', purchase: 'Xe thu mua' }

/**
 * The search box is not bound to the form: onVehSearch finds it by its id, so the id must stay as
 * it is. The range fields are drawn only if some truck of the list has a weighing number.
 */
const tools = (form: TankForm, numbered: boolean) =>
  html`<div class="k-bar mb-2">
      <input
        class="form-control w-auto"
        type="search"
        id="blendingVehSearch"
        aria-label="Tìm xe"
        placeholder="Tìm xe / đội..."
        @input=${() => act.onVehSearch()}
        @keydown=${noEnter}
      />
      ${filterSelect(
        '',
        'Loại xe',
        choices(
          Object.entries(typeNames).map(([value, label]) => ({ value, label })),
          form.type,
        ),
        (value) => act.onVehTypeFilter(value as TankForm['type']),
      )}
      ${button('☑ Chọn / bỏ tất cả', () => act.selectAllVisible())} ${button('Bỏ chọn hết', () => act.deselectAll())}
      <span class="k-push k-bar">
        ${button('✍️ Nhập xe thu mua', () => manualTrucks.toggleManualForm())}
        ${busyButton('↻ Nạp lại danh sách xe', act.reloadXe, { look: 'btn btn-outline-secondary', busy: 'Đang nạp…' })}
      </span>
    </div>
    ${
      numbered
        ? html`<div class="k-bar mb-2 align-items-center">
            <span>Chọn xe thu mua theo số thứ tự cân:</span>
            ${(['from', 'to'] as const).map(
              (end) =>
                html`<input
                  class="form-control"
                  style="width:6rem"
                  id=${end === 'from' ? 'blendingSttFrom' : 'blendingSttTo'}
                  inputmode="numeric"
                  placeholder=${end === 'from' ? 'từ' : 'đến'}
                  aria-label=${end === 'from' ? 'Từ số' : 'Đến số'}
                  .value=${live(form[end])}
                  @input=${(event: Event) => (form[end] = valueOf(event))}
                  @keydown=${noEnter}
                />`,
            )}
            <button type="button" class="btn btn-outline-secondary" @click=${() => act.selectRange()}>Chọn dải</button>
          </div>`
        : nothing
    }`

/**
 * Each id serves as key in form.typed, as id of the input and as target of its label, so a new
 * name has to be changed in TankForm too. The last entry only picks the on-screen keyboard; it
 * checks nothing.
 */
const manualFields = [
  ['mvBienSo', 'Biển số', 'text'],
  ['mvKH', 'Tên KH / đội', 'text'],
  ['mvKL', 'KL tươi (kg)', 'decimal'],
  ['mvDRC', 'DRC (%)', 'decimal'],
] as const

/** Adds the truck, as its button does. */
const enterAdds = (event: KeyboardEvent) => {
  noEnter(event)
  // Goes through the button, so that Enter runs whatever a click runs. The first .btn-primary in
  // the box is taken: another button of that look placed before it would be clicked instead.
  if (event.key === 'Enter')
    (event.currentTarget as Element).closest('#blendingManualForm')!.querySelector<HTMLElement>('.btn-primary')!.click()
}

/**
 * Keystrokes go into the form's own typed object without a redraw, so they outlast redraws with
 * other causes. While one of these texts is not blank, save refuses the tank.
 */
const manual = ({ typed }: TankForm) =>
  typed
    ? html`<div class="k-bar border rounded p-2 mb-2 align-items-end" id="blendingManualForm">
        ${manualFields.map(
          ([id, label, mode]) =>
            html`<div>
              <label class="form-label" for=${id}>${label}</label>
              <input
                class="form-control"
                id=${id}
                inputmode=${mode}
                autocomplete="off"
                .value=${live(typed[id])}
                @input=${(event: Event) => (typed[id] = valueOf(event))}
                @keydown=${enterAdds}
              />
            </div>`,
        )}
        ${busyButton('Thêm xe', () => manualTrucks.saveManualVehicle())}
        ${button('Đóng', () => manualTrucks.toggleManualForm(false))}
      </div>`
    : nothing

/**
 * rows has to be the whole list, not just the visible part: otherTrips searches it, and a second
 * trip hidden by the search should still be named.
 */
const vehicle = (form: TankForm, rows: Row[], numbered: boolean) => (row: Row) => {
  // free is what the other holders leave, before this tank's own share is taken off. With 8000
  // free and 3000 taken, the small line under the input says 5000.
  const { truck, holders, free } = row
  // A taken truck stays enabled even at free 0; otherwise one that others have used up in the
  // meantime could not be unticked.
  const taken = row.kg > 0
  // Other trips are hinted at only for a truck that is used up and not in this tank. allRows has
  // already turned an untaken rest of 0.4 kg into 0.
  const trips = free > 0.01 || taken ? [] : otherTrips(row, rows)
  // The checkbox has no handler of its own: its click bubbles up to the row, and live sets it back
  // to what the form says after the browser has toggled it. In the amount input the text being
  // typed wins over the formatted number until the change event, so a half-typed number is not
  // rewritten. The handlers find the truck by data-id.
  return html`<tr
    class=${taken ? 'table-active' : ''}
    data-id=${truck.id}
    data-max=${free}
    @click=${(event: Event) => act.onRowClick(event.currentTarget as HTMLElement, event)}
  >
    <td style="flex:none">
      <input
        class="form-check-input"
        type="checkbox"
        aria-label="Chọn xe ${truck.soXe}"
        .checked=${live(taken)}
        ?disabled=${!taken && free <= 0}
      />
    </td>
    ${numbered ? html`<td class=${truck._stt ? 'k-num' : 'k-num k-off'}>${truck._stt}</td>` : nothing}
    <td class="k-wrap" style="flex:1;min-width:12rem">
      <strong>${truck.soXe || '(không số xe)'}</strong>
      ${truck._tripNo && truck._tripNo > 1 ? ` · chuyến ${truck._tripNo}` : ''}
      ${truck.ngay === form.date ? '' : ` · cân ngày ${showDay(truck.ngay)}`}
      ${truck._isThuMua ? html`<span class="k-st">Thu mua</span>` : nothing}
      ${truck._noCanSL && !truck._isThuMua ? html`<span class="k-st warn">chưa có phiếu cân SL</span>` : nothing}
      ${
        holders.length
          ? html`<div class="text-secondary">
              đã vào ${holders.map((one) => `${one.code} (${kg(one.kg)} kg)`).join(', ')}
            </div>`
          : nothing
      }
      ${
        trips.length
          ? html`<div class="text-info-emphasis">
              chuyến khác còn mủ: ${trips.map((one) => `${one.truck.soXe} (${kg(one.free)} kg)`).join(', ')}
            </div>`
          : nothing
      }
    </td>
    <td class="k-wrap">${truck.donVi}</td>
    <td class="k-num" data-label="KL tươi (kg)">${kg(truck.muNuoc)}</td>
    <td class="k-num" data-label="DRC %">${truck.drc ? showNumber(truck.drc, 1) : '—'}</td>
    <td class="k-num blending-alloc-cell" data-label="Lấy vào hồ (kg)">
      <input
        class="form-control form-control-sm d-inline-block text-end blending-alloc-inp"
        style="width:7.5rem"
        inputmode="decimal"
        autocomplete="off"
        aria-label="Số kg lấy từ xe ${truck.soXe}"
        data-id=${truck.id}
        data-max=${free}
        ?disabled=${!taken && free <= 0}
        .value=${live(form.typing.get(truck.id) ?? (taken ? showNumber(row.kg) : ''))}
        @input=${(event: Event) => act.onAllocInput(event.target as HTMLInputElement)}
        @change=${() => {
          form.typing.delete(truck.id)
          redraw()
        }}
        @keydown=${noEnter}
      />
      <small class="blending-alloc-rem d-block text-secondary">còn lại ${kg(Math.max(0, free - row.kg))} kg</small>
    </td>
    <td>
      ${
        truck.manual
          ? html`<button
              type="button"
              class="btn btn-link"
              aria-label="Xóa xe thu mua ${truck.soXe}"
              @click=${(event: Event) => manualTrucks.deleteManualVehicle(truck.id, event)}
            >
              🗑
            </button>`
          : nothing
      }
    </td>
  </tr>`
}

/**
 * Only the line's own plate, day and kg are left to show here. The wide cell spans 5 of 8 columns
 * with weighing numbers and 4 of 7 without, so a column added to the table has to be counted here
 * too.
 */
const orphan =
  (numbered: boolean) =>
  ([id, line]: ReturnType<typeof trucksWithoutRecord>[number]) => {
    // Undefined while the search runs, and also when it found no record or several; the text is
    // the same for all of these. For a found record, dryOf steps in when qkMuNuoc is 0 or absent.
    const found = truckFoundAgain(id)
    return html`<tr class="table-warning">
      <td style="flex:none">⚠</td>
      <td class="k-wrap" style="flex:1;min-width:12rem" colspan=${numbered ? 5 : 4}>
        <strong>${line.soXe || '(xe cũ)'}${line.ngay ? ` · ${showDay(line.ngay)}` : ''}</strong>
        <div>
          ${
            found
              ? `✓ Đã khớp lại phiếu WEX theo biển số + ngày · ${kg(line.kg)} kg tươi · quy khô ${kg(found.qkMuNuoc || dryOf(line, found))} kg — số liệu vẫn đủ, lưu bình thường. (Mã phiếu đổi do WEX đồng bộ lại.)`
              : `Không còn trong danh sách xe (đã đồng bộ lại) · đã phân bổ ${kg(line.kg)} kg. Chưa tra được phiếu WEX theo biển số + ngày nên chưa lấy lại được quy khô. Gỡ nếu không dùng, hoặc chọn lại xe đúng bên dưới.`
          }
        </div>
      </td>
      <td class="k-num">${kg(line.kg)}</td>
      <td><button type="button" class="btn btn-link" @click=${() => act.removeOrphan(id)}>Gỡ</button></td>
    </tr>`
  }

/**
 * allRows is worked out once and handed on, because each call reckons anew what other tanks and
 * the centrifuge hold of every truck.
 */
function vehicles(form: TankForm) {
  const rows = allRows()
  const shown = visibleRows(rows)
  // Asked of all rows, not of the shown ones, so the number column and the range fields do not
  // come and go with the search.
  const numbered = rows.some(({ truck }) => truck._stt)
  // Search and type do not apply to these, so no filter can hide a line that has lost its record.
  const gone = trucksWithoutRecord()
  // The order decides: a failure comes first, even above rows that are still there. The skeleton
  // is only for an empty list, so a reload leaves the table standing. The last text tells a filter
  // without matches from a day without trucks.
  const trouble = form.problem
    ? failure('Không tải được danh sách xe.', form.problem, () => void act.reloadXe())
    : form.busy && !rows.length
      ? skeleton('Đang nạp lại danh sách xe…')
      : !shown.length && !gone.length
        ? empty(rows.length ? 'Không có xe nào khớp.' : `Chưa có xe nào ngày ${showDay(form.date)}.`)
        : nothing
  // Has to match the cells of vehicle in number and order. Heads with kg, % or STT get the number
  // style through the pattern in the table head.
  const heads = [
    '',
    ...(numbered ? ['STT'] : []),
    'Xe',
    'Đội / người bán',
    'KL tươi (kg)',
    'DRC %',
    'Lấy vào hồ (kg)',
    '',
  ]
  // Rows are keyed by truck id, so when the list grows or is filtered an input moves along with
  // its truck instead of passing to another one.
  return html`${tools(form, numbered)}${manual(form)}
    <div id="blendingVehicleList" class="card">
      ${trouble}
      ${
        shown.length || gone.length
          ? html`<div class="k-scroll" style="max-height:24rem">
              <table class="table table-hover k-table k-stack">
                <thead>
                  <tr>
                    ${heads.map((head) => html`<th class=${/kg|%|STT/.test(head) ? 'k-num' : ''}>${head}</th>`)}
                  </tr>
                </thead>
                <tbody>
                  ${gone.map(orphan(numbered))} ${repeat(shown, ({ truck }) => truck.id, vehicle(form, rows, numbered))}
                </tbody>
              </table>
            </div>`
          : nothing
      }
    </div>`
}

/**
 * state is a live binding of the other module: each call sees the form that is open now, and draws
 * nothing once showForm has emptied it.
 */
export const tankForm = () =>
  state
    ? html`${settledNotice(state.settled, 'hạng, tình trạng')}${heading(state)}${sums()}${vehicles(state)}`
    : nothing
