// Where the station's figures come from, and the pump columns: their state, last fill, litres of the period, and totaliser.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { NO_CARD } from '#records/fuel'
import { instantOf, thisMoment } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { dsTheDayDu } from '#nhienlieu/catalogue/cards'
import { napIPS, statusKnown, statusTrouble } from '#nhienlieu/catalogue/load'
import * as source from '#nhienlieu/catalogue/source'
import { gioPhutNgay } from '#nhienlieu/core/format'
import { isLive } from '#nhienlieu/core/fills'
import { gomChieu } from '#nhienlieu/core/period'
import { dayRecords, page } from '#nhienlieu/page'
import { loaiTheoCot } from '#nhienlieu/station/charts'

/**
 * Both reads start together; the promise rejects as soon as one of them fails.
 */
export const open = () => Promise.all([source.open(), napIPS()])

/** The controller's codes in words; one that is not known here is shown as it is. */
const ttVoiVN: Record<string, string> = {
  idle: 'Sẵn sàng',
  calling: 'Đã nhấc vòi',
  authorized: 'Đã cho phép bơm',
  filling: 'Đang bơm',
  stopped: 'Tạm dừng',
  done: 'Vừa bơm xong',
  locked: 'Đang khoá',
  error: 'Báo lỗi',
}

/**
 * Joins three sources by the key of the pump column: the last fill, the controller's state and the
 * sums of the period. Each may lack a column that another has.
 */
function columns() {
  const { cotBom = {} } = page.tomTat
  const { voi = {}, dsTram = {} } = page.ttIPS
  // May be missing, which is kept apart from an empty period: the sums below use an empty list,
  // but the card then shows a dash instead of "chưa cấp".
  const days = dayRecords()
  const totals = new Map(gomChieu(days ?? [], 'theoCot').map((row) => [row.k, row]))
  const types = loaiTheoCot(days ?? [])
  const cards = new Map(dsTheDayDu().map((card) => [card.rfid, card]))
  // The union of all sources: last fills for 1 and 2 with states for 2 and 3 give 1, 2 and 3.
  // Fills under "?" belong to no column that could be shown.
  const keys = [...new Set([...Object.keys(cotBom), ...Object.keys(voi), ...totals.keys()])].filter(
    (key) => key !== '?',
  )
  if (!keys.length) return empty('Chưa có thông tin cột bơm.', 'Số tự cập nhật ở lần đồng bộ kế tiếp (mỗi giờ 5–22h).')

  // Names the taker by plate, else by driver, else by the card number, which also covers a card
  // missing from the catalogue.
  const vehicle = (the = '') => {
    const card = cards.get(the)
    return the === NO_CARD ? 'không quẹt thẻ' : card?.bienSo || card?.taiXe || `thẻ ${the}`
  }
  const column = (key: string) => {
    const nozzle = voi[key]
    // The report time is kept by station and not by nozzle, so all nozzles of a station go silent
    // together.
    const lastReport = Object.values(dsTram).find(({ stationId }) => stationId === nozzle?.tram)?.lanCuoiTT
    const live = isLive(instantOf(lastReport), thisMoment())
    // Only a nozzle the controller knows can be silent; one that was never connected gets no
    // warning border.
    const silent = nozzle && !live
    const last = cotBom[key]
    const sum = totals.get(key)
    // The controller's word is shown only while its reports are recent, as an old "filling" would
    // pass for the present state.
    const state = !nozzle
      ? html`<span class="text-secondary">${statusKnown() ? 'Chưa kết nối IPS' : '—'}</span>`
      : live
        ? (ttVoiVN[nozzle.tt ?? ''] ?? nozzle.tt)
        : html`<span class="k-st warn">Không nhận tín hiệu</span
            >${lastReport ? ` từ ${gioPhutNgay(lastReport)}` : nothing}`
    // Stands beside the totaliser, because that figure is only as recent as the last report.
    const reported = lastReport ? ` (${gioPhutNgay(lastReport)})` : ''
    return html`<div class="col-12 col-md-6 col-xl-4">
      <section class=${silent ? 'card h-100 border-warning' : 'card h-100'}>
        <div class="card-header">
          <h2 class="h6 m-0">
            Cột ${key}
            <small class="text-secondary fw-normal"
              >${[types.get(key), nozzle?.tram].filter(Boolean).join(' · ')}</small
            >
          </h2>
        </div>
        <dl class="card-body k-facts">
          <dt>Tình trạng</dt>
          <dd>${state}</dd>
          <dt>Lượt cuối</dt>
          <dd>${last ? `${gioPhutNgay(last.luc)} · ${showNumber(last.lit ?? 0, 1)} L · ${vehicle(last.the)}` : '—'}</dd>
          <dt>Trong kỳ</dt>
          <dd>${!days ? '—' : sum?.lit ? `${showNumber(sum.lit, 1)} L · ${sum.luot} lượt` : 'chưa cấp'}</dd>
          <dt>Đồng hồ tổng</dt>
          <dd>${typeof nozzle?.tichLuy === 'number' ? `${showNumber(nozzle.tichLuy, 1)} L${reported}` : '—'}</dd>
        </dl>
      </section>
    </div>`
  }
  // Sorting in place is fine here, since `keys` is an array made for this draw.
  return html`${statusTrouble()}
    <div class="row g-3" id="cotBom">${keys.sort(compareText).map(column)}</div>
    <p class="text-secondary m-0">
      Tình trạng và đồng hồ tổng do bộ điều khiển IPS ở trạm gửi về; lượt cấp lấy từ trạm bơm SmartGas.
    </p>`
}

export const view = () =>
  html`<section class="d-grid gap-3">${source.view()}</section>
    <section class="d-grid gap-3">${columns()}</section>`
