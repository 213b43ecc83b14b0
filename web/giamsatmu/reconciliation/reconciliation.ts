// The tab "dc": expected against returned dry rubber of a team over some weeks, read when somebody asks for it.
import { selectField } from '#components/fields/select-field'
import { html, nothing } from 'lit-html'
import { dateRange, presets } from '#components/fields/date-range'
import { busyButton } from '#components/busy-button'
import { numberField } from '#components/fields/number-field'
import { shortNameList } from '#components/print/paper'
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { choices } from '#components/choices'
import { table } from '#components/tables/plain-table'
import { showToast } from '#components/toast'
import { DOIS, doiName, showFigure, figureTile, figureTiles, toNameHT, TOS } from '#giamsatmu/page'
import { readHarvest } from '#giamsatmu/quality/quality'
import { pointOptions } from '#giamsatmu/unit-choice'
import { teamsByName } from '#giamsatmu/who-was-where'
import { rowsOfDays, reckonedAt } from '#giamsatmu/yield/tables'
import { type StimulantApplication, STIMULANTS } from '#records/field-diary'
import { type Handover, HANDOVERS } from '#records/handovers'
import { WEATHER, type WeatherDeclaration } from '#records/weather'
import { POINT_DAYS, type PointDay } from '#records/yield-tables'
import { readWeighingsFor } from '#sanluong/handovers/weighed'
import { addDays, showDay, showShortDay, today } from '#utils/dates'
import { keepPresent } from '#utils/page/present'
import { causes, type Causes } from './core/causes'
import { type DayEntry, dayEntries, type Statistics, statistics, toleranceOf } from './core/days'
import { isOdd, type VehicleDay, vehicleDays, WEIGHED_ALIKE } from './core/vehicles'
import { dcVeBieuDo } from './charts'

/**
 * What one reading leaves behind for drawing. Team and point are stored with the figures, so the
 * heading keeps naming the scope that was read even when the fields above already show another
 * choice.
 */
interface Result {
  team: string
  point: string
  days: DayEntry[]
  found: Statistics
  causes: Causes[]
  vehicles: VehicleDay[]
  reckoned: string
}

/**
 * The choices in the bar. An empty `from` means the tab was not opened yet, an empty `point` means
 * all points of the team, and a null tolerance is left to `toleranceOf` to turn into a number.
 */
const ask = { from: '', to: '', team: '', point: '', tolerance: 10 as number | null }
/**
 * Handed to `readerOf` below. Only body() looks at `loading` and `problem`; view() draws heading,
 * chart and tables from `result` alone.
 */
const state = { loading: false, problem: '', result: undefined as Result | undefined }

/**
 * 29 days back and today make 30 days: on 30 June it gives 1 June. It is a function so that the
 * day is reckoned at each call and a page left open past midnight does not keep an old one.
 */
const firstDay = () => addDays(today(), -29)
keepPresent(ask, 'from', firstDay)
keepPresent(ask, 'to', today, { read: redraw })

/** Once per page: afterwards the tab keeps what was chosen. */
export function dcInit() {
  // `from` serves as the mark of a first opening. The date range in view() writes only complete
  // pairs, so clearing one of its fields does not bring the default days back.
  if (ask.from) return redraw()
  Object.assign(ask, { from: firstDay(), to: today() })
  redraw()
}
/** The points of the chosen team; none of them is chosen. */
export function dcFillTo() {
  // A point left over from the former team would be combined with the new team in the filter of
  // loadDoiChieu() and would as a rule match no row.
  ask.point = ''
  redraw()
}

const read = readerOf(state)
/**
 * Reads everything for the chosen scope and hands the finished result back to `read`, under the
 * name it has in `state`. A team is required because the rows, the points in scope and the
 * vehicles are all picked by it.
 */
export async function loadDoiChieu() {
  if (!ask.team) return showToast('Chọn đội', 'error')
  await read(async () => {
    // Taken out before the first wait: the fields can change while the reading runs, and the
    // result must belong to one scope. The tolerance is taken only after the waiting, so the value
    // typed last counts.
    const { from, to, team, point } = ask
    // A truck of the night has the next day's date at the factory.
    const [before, after] = [from && addDays(from, -1), to && addDays(to, 1)]
    // Takes each row out of its `{ data }` wrapper. A failed reading passes through as a
    // rejection, and Promise.all then fails as a whole instead of comparing half the records.
    const data = async <Row>(rows: Promise<{ data: Row }[]>) => (await rows).map((row) => row.data)
    // The names must stand in the order of the readings. Handovers and harvest are read one day
    // wider on both sides: 2 to 8 June is read as 1 to 9 June, so that a truck at the edge of the
    // range still finds its counterpart.
    const [points, weather, stimulants, handovers, harvest, reckoned] = await Promise.all([
      data(rowsOfDays<PointDay>(POINT_DAYS, from, to)),
      data(rowsOfDays<WeatherDeclaration>(WEATHER, from, to)),
      data(rowsOfDays<StimulantApplication>(STIMULANTS, from, to)),
      data(rowsOfDays<Handover>(HANDOVERS, before, after)),
      data(readHarvest(before, after)),
      reckonedAt(),
    ])
    // Has to wait for the readings above, because the weighings are looked up for the handovers
    // just found.
    const weighings = await readWeighingsFor(handovers)
    // Days, statistics and causes all rest on these rows. The team always has to match, the point
    // only when one was chosen.
    const scope = points.filter(({ doiId, toId }) => doiId === team && (!point || toId === point))
    const days = dayEntries(scope)
    const found = statistics(days, toleranceOf(ask.tolerance))
    // Tells causes() whether an id belongs to the scope: the chosen point alone, or else any point
    // that TOS lists under the team. It goes by TOS and not by the rows, so a point without
    // figures in these days still belongs.
    const ofScope = (id: string) =>
      point ? id === point : TOS.some(({ idbophan, idphongban }) => idbophan === id && idphongban === team)
    // Gets the harvest and the handovers unfiltered, with the scope beside them, since whole
    // vehicles are compared. The extra days at the edges are cut off only in the result below,
    // after the matching: for 2 to 8 June, a vehicle day of 9 June is dropped there. Without any
    // day entry the vehicles are left out too.
    const vehicles = vehicleDays(harvest, handovers, { team, point, teams: DOIS, weighings })
    return {
      result: {
        reckoned,
        team,
        point,
        days,
        found,
        causes: causes(found.out, scope, weather, stimulants, ofScope),
        vehicles: days.length ? vehicles.filter(({ ngay }) => ngay >= from && (!to || ngay <= to)) : [],
      },
    }
  })
}

/**
 * Adds only the plus; zero gets no sign. The sign is chosen before rounding, so 0.04 still gets
 * its plus.
 */
const percent = (value: number) => `${value > 0 ? '+' : ''}${showFigure(value, 1)}%`

/**
 * The difference of the whole period turns red beyond the tolerance in either direction: with 10,
 * a value of -10.1 is coloured and -10 is not. The tolerance shown comes from the result and not
 * from the field, so it is the one the days were judged by.
 */
function figures({ days, found }: Result) {
  const { expected, returned, difference, mean, sd, tolerance, out } = found
  return figureTiles([
    figureTile(showFigure(expected), 'Quy khô dự kiến (kg)', '', `${days.length} ngày có số liệu`),
    figureTile(showFigure(returned), 'Quy khô qui trả (kg)'),
    figureTile(
      percent(difference),
      'Chênh lệch cả kỳ',
      Math.abs(difference) > tolerance ? 'var(--k-bad)' : '',
      `trung bình ngày ${percent(mean)} · σ ${showFigure(sd, 1)}%`,
    ),
    figureTile(
      out.length,
      'Ngày ngoài kiểm soát',
      out.length ? 'var(--k-bad)' : 'var(--k-ok)',
      `vượt ±2σ hoặc ±${String(tolerance).replace('.', ',')}%`,
    ),
  ])
}

/**
 * Kilograms are returned minus expected: 900 returned against 1000 expected gives 100 too few,
 * with a minus. Rain and impacts bring their own separator, so that nothing dangles when they are
 * absent. A day without a difference shows 0%.
 */
const cause = ({ day, points, weather, wet, impacts, stimulated }: Causes) =>
  html`<tr>
    <td>${showDay(day.ngay)}</td>
    <td class="k-num fw-bold text-danger" data-label="Lệch">${percent(day.difference ?? 0)}</td>
    <td class="k-num" data-label="kg QK">${showFigure(day.returned - day.expected)}</td>
    <td class="k-wrap">
      ${points.map(({ point, kg }) => `${toNameHT(point)} ${kg > 0 ? '+' : ''}${showFigure(kg)} kg`).join('; ')}
    </td>
    <td class="k-wrap">
      ${weather}${wet ? ` · ${wet} điểm có mưa` : ''}${impacts.length ? ` · ${impacts.join(', ')}` : ''}
    </td>
    <td class="k-wrap">${stimulated.length ? `${stimulated.length} lô: ${shortNameList(stimulated, 6)}` : ''}</td>
  </tr>`

/**
 * Rows keep the order in which causes() returned them. The field is renamed on the way in because
 * `causes` is already the name of the imported function.
 */
export const dcPhanTich = ({ causes: all }: Result) =>
  html`<section class="card mt-3">
    <h2 class="card-header h5 m-0">🔎 Ngày ngoài kiểm soát (${all.length})</h2>
    ${
      all.length
        ? html`<div class="k-scroll">
            <table class="table table-hover k-table k-stack">
              <thead>
                <tr>
                  <th>Ngày</th>
                  <th class="k-num">Lệch</th>
                  <th class="k-num">kg QK</th>
                  <th>Điểm lệch nhiều nhất</th>
                  <th>Thời tiết khai báo</th>
                  <th>Kích thích trong 3 ngày trước</th>
                </tr>
              </thead>
              <tbody>
                ${all.map(cause)}
              </tbody>
            </table>
          </div>`
        : html`<p class="card-body m-0">Mọi ngày đều trong kiểm soát.</p>`
    }
  </section>`

/**
 * Vehicle days that agree are only counted, the odd ones are listed: of 40 with 3 odd, 37 agree. A
 * missing weight stays blank, to keep it apart from a weight of 0. The remark asks for the missing
 * sides first, so the last case has both weights and can speak of a difference between them.
 */
export function dcDoiChieuXe({ vehicles: all }: Result) {
  const odd = all.filter(isOdd)
  return html`<section class="card mt-3">
    <h2 class="card-header h5 m-0">🚛 Đối chiếu xe: phiếu giao và nhà máy</h2>
    <p class="card-body m-0">
      ${all.length} lượt xe-ngày, <strong>${all.length - odd.length}</strong> khớp trong ±${WEIGHED_ALIKE}%,
      <strong>${odd.length}</strong> cần xem lại. So mủ tươi của cả xe trong ngày.
    </p>
    ${table({
      columns: [
        { label: 'Ngày', show: (day) => showDay(day.ngay) },
        { label: 'Xe', show: (day) => html`<strong>${day.plate}</strong>` },
        {
          label: 'Phiếu giao (kg)',
          show: (day) => (day.handed === undefined ? '' : showFigure(day.handed)),
          number: true,
        },
        {
          label: 'Nhà máy (kg)',
          show: (day) => (day.accepted === undefined ? '' : showFigure(day.accepted)),
          number: true,
        },
        { label: 'Lệch', show: (day) => (day.difference === undefined ? '' : percent(day.difference)), number: true },
        {
          label: 'Ghi nhận',
          show: (day) =>
            day.accepted === undefined
              ? html`<span class="k-st bad">Nhà máy không có xe này</span>`
              : day.handed === undefined
                ? html`<span class="k-st bad">Không có phiếu giao</span>`
                : html`<span class="k-st warn">Lệch khối lượng</span>`,
        },
      ],
      rows: odd,
      most: 100,
      rest: 'lượt xe',
      height: '26rem',
      stack: true,
    })}
  </section>`
}

/**
 * The order of the questions matters: a running reading hides an earlier problem, and a problem
 * hides an earlier result. A result without days is no error and gets a hint on how the summary
 * table is filled.
 */
function body() {
  const { loading, problem, result } = state
  if (loading) return html`<p class="k-state" role="status">⏳ Đang đọc bảng tổng hợp ngày × điểm tiếp nhận…</p>`
  if (problem) return html`<div class="alert alert-danger" role="alert">Lỗi: ${problem}</div>`
  if (!result) return html`<p class="k-state">Chọn đội và khoảng ngày, rồi bấm “Đối chiếu”.</p>`
  if (!result.days.length)
    return html`<div class="k-state">
      <strong>Chưa có dữ liệu trong bảng tổng hợp ngày × điểm tiếp nhận cho phạm vi này.</strong>
      <span>Bảng do lệnh chạy đêm 02:15 dựng. Muốn có ngay: vào app Sản lượng bấm “Tính lại SL/lô trên máy chủ”.</span>
    </div>`
  return figures(result)
}

export const open = dcInit
/**
 * The bar shows `ask`, everything below it shows the last result. Changing a field therefore
 * leaves the figures as they are until “Đối chiếu” is pressed; a new tolerance too counts only
 * from then on.
 */
export function view() {
  const { result } = state
  // A result without days counts as none here, because the heading takes the first and the last
  // day without checking. body() still gets the full state and explains the empty result.
  const drawn = result?.days.length ? result : undefined
  // Teams, like the points further down, are asked for with the first day of the range, so moving
  // that day may change what the two fields offer.
  const teams = teamsByName(ask.from).map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi }))
  return html`<div class="k-bar align-items-end mb-3">
      ${dateRange({
        kept: true,
        from: ask.from,
        to: ask.to,
        fromId: 'dcFrom',
        toId: 'dcTo',
        max: today(),
        presets: [presets.days30, presets.month, presets.lastMonth],
        change(range) {
          if (range.from && range.to) Object.assign(ask, range)
          redraw()
        },
      })}
      ${selectField('dcDoi', 'Đội', choices(teams, ask.team, '— Chọn đội —'), (team) => {
        ask.team = team
        dcFillTo()
      })}
      ${selectField(
        'dcTo2',
        'Điểm tiếp nhận',
        choices(pointOptions(ask.team, ask.from), ask.point, 'Tất cả điểm tiếp nhận của đội'),
        (point) => {
          ask.point = point
          redraw()
        },
      )}
      <div style="width:8rem">
        <label class="form-label" for="dcNguong">Ngưỡng (±%)</label>
        ${numberField({ id: 'dcNguong', value: ask.tolerance, change: (value) => (ask.tolerance = value) })}
      </div>
      ${busyButton('Đối chiếu', loadDoiChieu, { busy: 'Đang đọc…' })}
    </div>
    ${
      drawn
        ? html`<h2 class="h5">
            ${doiName[drawn.team]}${drawn.point ? ` · ${toNameHT(drawn.point)}` : ''},
            ${showShortDay(drawn.days[0]!.ngay)} – ${showDay(drawn.days.at(-1)!.ngay)}
            ${drawn.reckoned ? html`<small class="text-secondary">tính lúc ${drawn.reckoned}</small>` : nothing}
          </h2>`
        : nothing
    }
    <div id="dcBody">${body()}</div>
    ${drawn ? dcVeBieuDo(drawn.days, drawn.found) : nothing}
    <div id="dcPhanTich">${drawn ? dcPhanTich(drawn) : nothing}</div>
    <div id="dcXe">${drawn ? dcDoiChieuXe(drawn) : nothing}</div>`
}
