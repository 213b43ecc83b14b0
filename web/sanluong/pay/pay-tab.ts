// The screen of "Tiền lương": prices and list of the pay, prices and rows of the funds.
import { partInAddress } from '#components/page/place'
import { table } from '#components/tables/plain-table'
import { selectField } from '#components/fields/select-field'
import { searchField } from '#components/fields/search-field'
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { choices } from '#components/choices'
import { dateRange, presets } from '#components/fields/date-range'
import { busyButton } from '#components/busy-button'
import { numberField } from '#components/fields/number-field'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { viewSwitch } from '#components/tables/view-switch'
import { bounds } from '#components/forms/stands'
import { ALL_TEAMS, type KindPrices, PAY_PRICES_FIELDS } from '#records/pay-prices'
import type { Unit } from '#records/units'
import { latexNames, LOAI } from '#records/weighings'
import { doiName, toName, pointName } from '#sanluong/core/names'
import { seesPay } from '#sanluong/core/rights'
import { DOIS } from '#sanluong/page'
import { pastTeams } from '#sanluong/unit-filters'
import { NGUON_LABEL, NGUON_QUY } from '#sanluong/workers/core/latex-sources'
import { hiddenDaysNotice } from '#sanluong/yield/cycle-start'
import { addMonths, showDay, showMonth, showShortDay, thisMonth } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { round, showNumber } from '#utils/numbers'
import { keepPresent } from '#utils/page/present'
import { byText } from '#utils/text'
import {
  calcLuong,
  calcQuy,
  exportPay,
  exportQuy,
  loadPrices,
  type Mode,
  openPay,
  payRows,
  saveDgNguon,
  saveDongia,
  shownFundPrices,
  shownFunds,
  shownPrices,
  payTab,
} from './pay'
import type { TypedPrices } from './core/dated-prices'

/**
 * Caps only the rows handed to the table. The tiles, the head count and the Excel sheet use the
 * whole filtered list, so the totals stay right when some rows are not shown.
 */
const MAX_SHOWN = 500
/**
 * The keys serve both the address and the switch, and `view` compares with 'pay' alone: a third
 * mode added here would open the funds until `view` knows it.
 */
const MODES: [Mode, string][] = [
  ['pay', '💰 Bảng lương'],
  ['funds', '🏦 Quỹ theo nguồn mủ'],
]
// Runs once, on import. Where the address gives no mode, the one already in `payTab` stays.
// `turnTo` can be passed before its declaration because function declarations are hoisted.
payTab.mode =
  partInAddress({ of: 'hr-luong', keys: MODES.map(([key]) => key), read: () => payTab.mode, open: turnTo }) ??
  payTab.mode
/**
 * The one way to change the mode, for the address and for the switch. It starts no reckoning: each
 * mode keeps its own list, dates and problem in `payTab`.
 */
function turnTo(mode: Mode) {
  payTab.mode = mode
  redraw()
}
/**
 * Rounds for display only. Sums are taken before rounding, so three rows of 0.4 kg show 0 each
 * while their total of 1.2 shows 1.
 */
const whole = (value: number) => showNumber(value, 0)

/**
 * Limits the names in a notice, not the count before them: of 7 cases it says 7, names 5 and ends
 * in "…", while exactly 5 end in a full stop.
 */
const MAX_NAMED = 5
/** Tappers who get nothing for a day would be the first to notice. */
function missed() {
  // `calcLuong` adds these up over the pieces of the period and replaces them together with the
  // list. They follow neither the team filter nor the search, so a notice can name a point whose
  // tappers are not in the table below.
  const { kg, points, unweighed, unlike } = payTab.missed
  const foreign = unweighed
    .slice(0, MAX_NAMED)
    .map(({ ngay, idbophan, vehicleNo }) => `${showShortDay(ngay)} ${toName(idbophan)} (xe ${vehicleNo})`)
  // Both weights are named because the gap can go either way: a truck may bring home more than its
  // points handed over, or less.
  const loads = unlike
    .slice(0, MAX_NAMED)
    .map(
      ({ ngay, vehicleNo, handed, weighed }) =>
        `${showShortDay(ngay)} xe ${vehicleNo} (giao ${whole(handed)} kg, nhà máy cân ${whole(weighed)} kg)`,
    )
  const named = points.slice(0, MAX_NAMED).map(({ ngay, idbophan, vehicleNo }) => {
    // The vehicle number tells the two causes apart: with one, the truck is known but the factory
    // did not accept its load; without one, there is no delivery slip to look for a truck on.
    const why = vehicleNo ? `nhà máy không nghiệm thu xe ${vehicleNo}` : 'không có phiếu giao xe'
    return `${showShortDay(ngay)} ${toName(idbophan)} (${why})`
  })
  // The four notices are independent and can stand together. The first needs at least 1 kg: a
  // remainder of 0.6 kg stays silent, although `whole` would have rounded it up to 1.
  return html`${
    kg >= 1
      ? html`<div class="alert alert-warning py-2 mb-0" role="status">
          ${whole(kg)} kg quy khô nhà máy đã nghiệm thu chưa chia được cho công nhân nào: xem 📋 Chưa qui trả ở tab Năng
          suất theo lô.
        </div>`
      : nothing
  }${
    points.length
      ? html`<div class="alert alert-warning py-2 mb-0" role="status">
          ${points.length} lần điểm tiếp nhận có mủ mà công nhân chưa có lương:
          ${named.join('; ')}${points.length > MAX_NAMED ? ' …' : '.'} Sửa phiếu giao ở trạm cân rồi tính lại.
        </div>`
      : nothing
  }${
    unweighed.length
      ? html`<div class="alert alert-warning py-2 mb-0" role="status">
          ${unweighed.length} lần xe chở mủ nước của điểm không có phiếu cân mủ nước ngày đó:
          ${foreign.join('; ')}${unweighed.length > MAX_NAMED ? ' …' : '.'} Mủ ấy đang tính cho các điểm khác cùng xe.
          Xem phiếu cân có ghi nhầm điểm không, sửa ở trạm cân rồi tính lại.
        </div>`
      : nothing
  }${
    unlike.length
      ? html`<div class="alert alert-warning py-2 mb-0" role="status">
          ${unlike.length} lần nhà máy cân mủ nước của xe khác hẳn số các điểm đã giao:
          ${loads.join('; ')}${unlike.length > MAX_NAMED ? ' …' : '.'} Mủ sang xe khác dọc đường hoặc ghi nhầm xe đang
          tính cho các điểm của xe chở về. Sửa xe và chuyến trên phiếu giao ở trạm cân rồi tính lại.
        </div>`
      : nothing
  }`
}
/**
 * Offers teams by the same right with which `payRows` and `shownFunds` filter their rows, so the
 * choice and the list agree. The default is evaluated at each call, hence the teams are those
 * known at that drawing. Sorting comes after the fallback to the code, so a nameless team is
 * placed by what is shown for it.
 */
const teamChoices = (teams: readonly Unit[] = pastTeams()) =>
  teams
    .filter(({ idphongban }) => seesPay(me.sees, { idphongban }))
    .map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban }))
    .sort(byText(({ label }) => label))

/** What is typed over the stored prices, by the entry that it belongs to. */
const typing = new Map<string, TypedPrices>()
// Counts every unsaved entry, also one typed for another month, source or team that is not on the
// screen now.
askBeforeLeaving(() => typing.size > 0)
// The month must stand still while something is typed: the entry was keyed with the old month, but
// the save functions take the month from `payTab` and would write the price to the new one.
keepPresent(payTab, 'month', thisMonth, { unless: () => typing.size > 0, read: redraw })

const MONTHS_BACK = 12
/**
 * Both modes share `payTab.month`; `of` only keeps the ids apart. A month chosen for the pay
 * prices is therefore still chosen after turning to the funds.
 */
const monthField = (of: string) =>
  selectField(
    `dg_${of}_thang`,
    'Đơn giá từ',
    choices(
      Array.from({ length: MONTHS_BACK + 1 }, (_, back) => {
        // Counts down from the present month, which `back` 0 gives: in 2026-03 the choices run
        // from 2026-03 to 2025-03, thirteen in all. Later months are not offered.
        const month = addMonths(thisMonth(), -back)
        return { value: month, label: showMonth(month) }
      }),
      payTab.month,
    ),
    (month) => (payTab.month = month),
  )

/**
 * Draws the stored prices with the typed ones over them, and hands `save` only the typed ones, so
 * that kinds nobody touched are not written back over somebody else's change. `of` is 'pay', or
 * source and team joined by "~".
 */
function priceFields(of: string, stored: KindPrices, mayEdit: boolean, save: (typed: TypedPrices) => Promise<boolean>) {
  // For example "pay~2026-12" or "trangthung~V~2026-12". Each combination keeps its own typed
  // values, which come back when it is chosen again.
  const entry = `${of}~${payTab.month}`
  // The order matters: a typed null must win over the stored price, or an emptied field would fill
  // itself again at the next drawing.
  const shown = { ...stored, ...typing.get(entry) }
  // A pay price of 0 is shown as an empty field. For funds 0 stays visible, since a team's own 0
  // is a price while an empty field falls back to the price of all teams. After saving, the entry
  // is dropped only if it is still the very object that was sent: each change puts a new object in
  // the map, so what was typed during the save stays, as does everything when the save fails.
  const fields = html`${LOAI.map(
    (kind) =>
      html`<div style="width:9.5rem">
        <label class="form-label" for="dg_${of}_${kind}">${latexNames[kind]}</label>
        ${numberField({
          id: `dg_${of}_${kind}`,
          value: shown[kind] || (of === 'pay' ? null : shown[kind]),
          decimals: 0,
          unit: 'đ/kg',
          ...bounds(PAY_PRICES_FIELDS, kind),
          readonly: !mayEdit,
          change: (value) => {
            typing.set(entry, { ...typing.get(entry), [kind]: value })
            redraw()
          },
        })}
      </div>`,
  )}
  ${
    mayEdit
      ? busyButton('💾 Lưu đơn giá', async () => {
          const sent = typing.get(entry)
          if ((await save(sent ?? {})) && typing.get(entry) === sent) typing.delete(entry)
          redraw()
        })
      : nothing
  }`
  // `keyed` builds new inputs when the entry changes, so text left in a field cannot pass to
  // another month or team. The month field stays outside it and keeps its element while it is
  // being used. Months compare correctly as text because they are written year first.
  return html`${monthField(of)} ${keyed(entry, fields)}
  ${
    payTab.month < thisMonth()
      ? html`<p class="w-100 m-0 text-warning-emphasis">
          Tiền từ ${showMonth(payTab.month).toLowerCase()} đến lần đổi giá sau đó sẽ tính lại theo đơn giá này.
        </p>`
      : nothing
  }`
}

/** Not on paper, nor are the fields below it: they say what is chosen next, the list is of the period in its heading. */
const priceCard = (title: string, body: unknown) =>
  html`<section class="card no-print">
    <div class="card-header">${title}</div>
    <div class="card-body">
      ${
        payTab.priceProblem
          ? failure('Chưa đọc được đơn giá.', payTab.priceProblem, () => void loadPrices())
          : payTab.prices && payTab.funds
            ? body
            : skeleton('Đang đọc đơn giá…')
      }
    </div>
  </section>`

/**
 * Built once, as the columns depend on no state. The funds table has its own, because it shows two
 * decimals.
 */
const kinds = LOAI.map((kind) => ({
  label: latexNames[kind],
  number: true,
  show: ({ byLoai }: { byLoai: Record<typeof kind, number> }) => whole(byLoai[kind]),
}))

/**
 * Takes the period that was reckoned, not the one in the date fields: after the dates change, the
 * heading must go on naming the days that the rows belong to.
 */
const periodText = ({ from, to }: typeof payTab.listOf) => `Kỳ ${showDay(from)} – ${showDay(to)}`

// ---- the pay list

function payView() {
  // Taken once per drawing, so tiles, count and table agree. `payRows` prices the rows anew each
  // time, so a saved price shows without a new reckoning as long as the period lies within one
  // month.
  const rows = payRows()
  // The starting 0 gives an empty list a total of 0; without it `reduce` would throw.
  const sum = (of: (row: (typeof rows)[number]) => number) => rows.reduce((all, row) => all + of(row), 0)
  // Changing dates only redraws; the button reckons. It calls `calcLuong` without a period, which
  // makes it use the dates in `payTab`. During a new reckoning the old list stays on the screen,
  // and the skeleton appears only when there is none. Until prices are read, the pay column shows
  // a dash instead of a misleading 0.
  return html`${priceCard(
      'Đơn giá lương theo loại mủ (đồng/kg quy khô)',
      html`<div class="k-bar">${priceFields('pay', shownPrices(), me.may('garden.edit'), saveDongia)}</div>
        <div class="form-text">Các tháng trước tháng đã chọn giữ đơn giá của mình.</div>`,
    )}
    <div class="k-bar no-print">
      ${dateRange({
        kept: true,
        apart: true,
        from: payTab.from,
        to: payTab.to,
        fromId: 'lgFrom',
        toId: 'lgTo',
        label: 'Kỳ lương',
        presets: [presets.month, presets.lastMonth],
        change: (range) => {
          Object.assign(payTab, range)
          redraw()
        },
      })}
      ${busyButton('🧮 Tính lương', () => calcLuong(), { busy: 'Đang tính…', id: 'lgCalc' })}
      ${selectField('lgDoi', 'Đội', choices(teamChoices(), payTab.team, 'Mọi đội'), (team) => (payTab.team = team))}
      ${searchField('lgSearch', '🔍 Tên hoặc mã NV', payTab.search, (text) => (payTab.search = text))}
      ${
        payTab.list
          ? html`<div class="k-push">
              ${busyButton('⬇ Xuất Excel', exportPay, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…', disabled: payTab.working })}
            </div>`
          : nothing
      }
    </div>
    ${payTab.problem ? failure(payTab.problem, '', () => void calcLuong()) : nothing}
    ${payTab.list ? hiddenDaysNotice(payTab.listOf.from) : nothing}
    ${
      payTab.list && payTab.waiting.trucks
        ? html`<div class="alert alert-warning py-2 mb-0" role="status">
            Chưa tính lương cho ${payTab.waiting.trucks} chuyến xe chờ TSC của điểm tiếp nhận
            (${whole(payTab.waiting.kg)} kg quy khô, toàn công ty). Ghi TSC ở phiếu cân rồi tính lại.
          </div>`
        : nothing
    }
    ${payTab.list ? missed() : nothing}
    ${
      payTab.list
        ? tiles([
            { label: 'Công nhân', value: rows.length },
            { label: 'Tổng quy khô', value: whole(sum(({ qk }) => qk)), unit: 'kg' },
            { label: 'Tổng lương (đồng)', value: payTab.prices && whole(sum(({ _luong }) => _luong)) },
          ])
        : nothing
    }
    <section class="card">
      <div class="card-header d-flex justify-content-between gap-2">
        <span>${payTab.list ? periodText(payTab.listOf) : 'Bảng lương'}</span>
        <span id="lgInfo" role="status">
          ${payTab.working ? 'Đang tính…' : payTab.list ? `${whole(rows.length)} CN` : nothing}
        </span>
      </div>
      ${
        payTab.working && !payTab.list
          ? skeleton('Đang tính (qui trả nghiệm thu về công nhân)…')
          : table({
              columns: [
                { label: 'Mã NV', show: (row) => html`<b>${row.idnhanvien}</b>` },
                { label: 'Họ tên', show: (row) => row.ten, phone: 'name' },
                { label: 'Đội', show: (row) => doiName(row.idphongban) || row.idphongban, phone: 'bare' },
                { label: 'Điểm tiếp nhận', show: (row) => pointName(row.idbophan), phone: 'bare' },
                ...kinds,
                { label: 'Tổng QK (kg)', number: true, show: (row) => whole(row.qk) },
                { label: 'Tráng thùng', number: true, show: (row) => (row._qkTT ? whole(row._qkTT) : nothing) },
                {
                  label: 'Lương (đồng)',
                  number: true,
                  phone: 'first',
                  show: (row) => html`<b>${payTab.prices ? whole(row._luong) : '–'}</b>`,
                },
              ],
              rows,
              most: MAX_SHOWN,
              rest: (rest) => `… và ${rest} nữa — lọc để xem hết.`,
              none: empty(
                payTab.list ? 'Không có CN khớp lọc.' : 'Bấm “🧮 Tính lương”.',
                nothing,
                payTab.list ? '📭' : '🧮',
              ),
            })
      }
    </section>`
}

// ---- the funds

function fundsView() {
  // The rows hold kilograms; their amounts are worked out from `payTab.funds` at each drawing, so
  // a newly saved fund price shows at once.
  const rows = shownFunds()
  const sum = (of: (row: (typeof rows)[number]) => number) => rows.reduce((all, row) => all + of(row), 0)
  const sources = NGUON_QUY.map((source) => ({ value: source, label: NGUON_LABEL[source] ?? source }))
  // Prices can be set for the teams in `DOIS`, whereas the filter below the card offers those of
  // `pastTeams`. The entry for all teams comes first and does not pass through the filter of
  // rights.
  const whose = [{ value: ALL_TEAMS, label: '— Chung (mọi đội) —' }, ...teamChoices(DOIS)]
  // An amount of 0 has two meanings here. If a price is missing, only the mark is shown; if every
  // price is known, the 0 is a result and is printed. A row with some kinds unpriced and an amount
  // shows both.
  return html`${priceCard(
      'Đơn giá quỹ theo nguồn mủ và đội (đồng/kg quy khô)',
      html`<div class="k-bar">
          ${selectField('dgnNguon', 'Nguồn', choices(sources, payTab.source), (source) => (payTab.source = source))}
          ${selectField('dgnDoi', 'Áp dụng cho', choices(whose, payTab.fundTeam), (team) => (payTab.fundTeam = team))}
          ${priceFields(`${payTab.source}~${payTab.fundTeam}`, shownFundPrices(), me.may('garden.manage'), saveDgNguon)}
        </div>
        ${
          payTab.fundTeam === ALL_TEAMS
            ? nothing
            : html`<div class="form-text">Ô để trống dùng đơn giá chung của mọi đội.</div>`
        }`,
    )}
    <div class="k-bar no-print">
      ${dateRange({
        kept: true,
        apart: true,
        from: payTab.fundFrom,
        to: payTab.fundTo,
        fromId: 'quyFrom',
        toId: 'quyTo',
        label: 'Kỳ tính quỹ',
        presets: [presets.month, presets.lastMonth],
        change: ({ from, to }) => {
          Object.assign(payTab, { fundFrom: from, fundTo: to })
          redraw()
        },
      })}
      ${busyButton('🧮 Tính quỹ', calcQuy, { busy: 'Đang tính…', id: 'quyCalc' })}
      ${selectField('quyDoi', 'Đội', choices(teamChoices(), payTab.fundFilter, 'Mọi đội'), (team) => (payTab.fundFilter = team))}
      <div class="k-push">
        ${busyButton('⬇ Xuất Excel', exportQuy, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…', disabled: payTab.fundWorking })}
      </div>
    </div>
    ${payTab.fundRows ? hiddenDaysNotice(payTab.fundsOf.from) : nothing}
    ${
      payTab.fundRows
        ? tiles([
            { label: 'Dòng quỹ', value: rows.length },
            { label: 'Tổng QK quỹ', value: whole(sum(({ qk }) => qk)), unit: 'kg' },
            { label: 'Tổng tiền quỹ (đồng)', value: whole(sum(({ amount }) => amount)) },
          ])
        : nothing
    }
    <section class="card">
      ${payTab.fundRows ? html`<div class="card-header">${periodText(payTab.fundsOf)}</div>` : nothing}
      ${
        payTab.fundProblem
          ? failure(payTab.fundProblem, '', () => void calcQuy())
          : payTab.fundWorking && !payTab.fundRows
            ? skeleton('Đang tính…')
            : table({
                columns: [
                  { label: 'Nguồn', show: (row) => row.label },
                  { label: 'Quỹ', show: (row) => html`<b>${row.fund}</b>` },
                  { label: 'Đội', show: (row) => row.teamName },
                  ...LOAI.map((kind) => ({
                    label: latexNames[kind],
                    number: true,
                    show: (row: (typeof rows)[number]) => showNumber(round(row.byLoai[kind], 2)),
                  })),
                  { label: 'Tổng QK (kg)', number: true, show: (row) => whole(row.qk) },
                  {
                    label: 'Thành tiền (đồng)',
                    number: true,
                    show: (row) =>
                      html`${row.unpriced ? html`<span class="k-st warn">thiếu đơn giá</span> ` : nothing}<b
                          >${row.amount || !row.unpriced ? whole(row.amount) : nothing}</b
                        >`,
                  },
                ],
                rows,
                none: empty(
                  payTab.fundRows
                    ? 'Không có mủ nguồn khác "Thường" trong kỳ (phiếu cân chưa gắn nguồn ở zid Oze).'
                    : 'Bấm “🧮 Tính quỹ”.',
                  nothing,
                  payTab.fundRows ? '📭' : '🧮',
                ),
              })
      }
    </section>`
}

/**
 * Only the chosen mode is built. The other loses nothing by it, since its state lives in `payTab`
 * and not in the page.
 */
export const view = () =>
  html`<div class="k-bar">${viewSwitch('Nội dung', MODES, payTab.mode, turnTo)}</div>
    ${payTab.mode === 'pay' ? payView() : fundsView()}`

/**
 * Fills in the dates of the funds when they are still empty, then reads the prices; until that
 * ends, the price cards show their skeleton.
 */
export const open = openPay
