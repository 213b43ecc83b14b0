// The tab "nk": the tapping that reception points registered for a day, and the stimulants put on their lots.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { keptOverReload } from '#components/page/place'
import { failure, skeleton } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { dates, showFigure, toNameHT, TOS } from '#giamsatmu/page'
import { unitChoice } from '#giamsatmu/unit-choice'
import { rowsOfDays } from '#giamsatmu/yield/tables'
import { type StimulantApplication, STIMULANTS, TAPPING_DIARY, type TappingRegistration } from '#records/field-diary'
import { addDays, showDay, showShortDay, today } from '#utils/dates'
import { onChanged } from '#utils/news'
import { byText } from '#utils/text'
import { isMissing, isTooEarly, isYes } from './core/diary'

/**
 * Until the first reading `tapping` is undefined, which the view tells apart from an empty list:
 * no table at all against a table that says nobody registered. `day` is the day the rows belong
 * to. It can differ from `dates.nkNgay` while another day is being read, so headings take their
 * date from here.
 */
const state = {
  loading: false,
  problem: '',
  day: '',
  tapping: undefined as TappingRegistration[] | undefined,
  stimulants: [] as StimulantApplication[],
}
/**
 * The first choice stands for no team; `chosen` then lets all rows through.
 */
const units = unitChoice({ team: 'nkDoiF' }, { first: 'Tất cả đội' })

const read = readerOf(state)
/** Stimulants of the day before work in the latex of the day, and stand beside it. */
export const loadNhatKy = () =>
  read(async () => {
    // An emptied date falls back to today and is written back to `dates`, so that the date field
    // and the rows speak of the same day.
    const day = (dates.nkNgay ||= today())
    // Both are read at once, and if either fails neither is taken, so the two tables cannot show
    // different days. For 2026-11-02 the tapping is of that day alone, the stimulants are of
    // 2026-11-01 and 2026-11-02.
    const [tapping, stimulants] = await Promise.all([
      rowsOfDays<TappingRegistration>(TAPPING_DIARY, day, day),
      rowsOfDays<StimulantApplication>(STIMULANTS, addDays(day, -1), day),
    ])
    // Rows are sorted by the point's name, as people read it in the table, not by its code.
    const point = ({ idbophan }: { idbophan: string }) => toNameHT(idbophan)
    // The second sort of the stimulants puts the later day first. Sorting is stable, so within a
    // day the order by point from the first sort remains; swapping the two sorts would mix the
    // days.
    return {
      day,
      tapping: tapping.map(({ data }) => data).sort(byText(point)),
      stimulants: stimulants
        .map(({ data }) => data)
        .sort(byText(point))
        .sort((a, b) => (a.ngay < b.ngay ? 1 : a.ngay > b.ngay ? -1 : 0)),
    }
  })

// The date has gone on by itself.
onChanged('day', () => state.day && state.day !== dates.nkNgay && loadNhatKy())

/** To a lot, by the navigation page. */
export const directionsLink = (code: string) =>
  code
    ? html` <a
        class="btn btn-link p-0 align-baseline"
        href="/app-danduong?lo=${encodeURIComponent(code)}"
        target="_blank"
        rel="noopener"
        title="Chỉ đường đến lô ${code}"
        aria-label="Chỉ đường đến lô ${code}"
        >🧭</a
      >`
    : nothing

/**
 * Undefined for a point that the catalog does not have. Its rows then show only while no team is
 * chosen, unless they name their team themselves.
 */
const teamOf = (point: string) => TOS.find(({ idbophan }) => idbophan === point)?.idphongban
/**
 * The team written in the row goes before the one the catalog gives the point today. Filtering
 * happens at each drawing, so choosing a team needs no new reading.
 */
const chosen = <Row extends { idphongban?: string; idbophan: string }>(rows: readonly Row[]) =>
  rows.filter(({ idphongban, idbophan }) => !units.team || (idphongban || teamOf(idbophan)) === units.team)

// The weighing application may leave a field null, or write a lot's number as one.
const written = (value: unknown) => String(value ?? '').trim()

/**
 * Afternoon tapping needs an approval and a lot. Each that is missing is marked by itself, and
 * blanks alone count as missing. A lot that is the number 0 counts as written, because the check
 * is made on its text.
 */
const afternoon = ({ cao_chieu, vanban_duyet, lo_cao_chieu }: TappingRegistration) =>
  isYes(cao_chieu)
    ? html`<span class="k-st warn">Có</span> ${
          written(vanban_duyet) ? html`<small>${vanban_duyet}</small>` : html`<span class="k-st bad">chưa duyệt</span>`
        }<br /><small
          >lô: ${written(lo_cao_chieu) ? lo_cao_chieu : html`<span class="k-st bad">chưa ghi lô</span>`}</small
        >`
    : nothing

/**
 * The cells follow the order of the headings in `TAPPING`; a new column has to be added in both.
 * Tapping at 01:29 is minute 89 and gets the warning, 01:30 is minute 90 and does not. Whatever is
 * not 1 in `dung_han`, also a missing value, shows as late.
 */
const tappingRow = (one: TappingRegistration) =>
  html`<tr>
    <td><strong>${toNameHT(one.idbophan)}</strong></td>
    <td class=${isTooEarly(one.gio_cao) ? 'text-danger' : ''} data-label="Giờ cạo">
      <strong>${one.gio_cao}${isTooEarly(one.gio_cao) ? ' ⚠' : ''}</strong>
    </td>
    <td data-label="Giờ trút">${one.gio_trut}</td>
    <td data-label="Bóc tạp">${one.gio_boc_tap}</td>
    <td data-label="Chế độ">${one.che_do}</td>
    <td data-label="Phiên">${one.idphiencao}</td>
    <td class="k-num" data-label="Số CN">${one.so_cn}</td>
    <td class="k-wrap" style="min-width:13rem" data-label="Lô cạo">${one.lo_cao}</td>
    <td class="k-wrap" style="min-width:6rem" data-label="Lô mủ tạp">${one.lo_tap}</td>
    <td data-label=${isYes(one.cao_chieu) ? 'Cạo chiều' : nothing}>${afternoon(one)}</td>
    <td>
      ${isYes(one.dung_han) ? html`<span class="k-st ok">Đúng hạn</span>` : html`<span class="k-st bad">Trễ</span>`}
    </td>
    <td>${one.nguoi_dangky}</td>
  </tr>`

/**
 * Zero is left blank like a missing value. The number of trees does not go through here, so a 0
 * written there stays visible.
 */
const some = (value: number | undefined, decimals: number, unit = '') =>
  value ? `${showFigure(value, decimals)}${unit}` : ''

const stimulantRow = (one: StimulantApplication) => {
  // Of 200 issued, 180 used and 5 returned, 15 are gone; the limit is the larger of 5 and 10, so
  // the row is marked. Of 40 issued and 35 used, 5 are gone, which is not more than 5. The row is
  // also marked when more was used than issued, but not while both use and return are still empty.
  const missing = isMissing(one)
  return html`<tr>
    <td>${showDay(one.ngay)}</td>
    <td>${toNameHT(one.idbophan)}</td>
    <td><strong>${one.idvc_danhmuc_lo}</strong>${directionsLink(one.idvc_danhmuc_lo)}</td>
    <td>${one.loai_thuoc}</td>
    <td class="k-num" data-label="Nồng độ">${some(one.nong_do, 1, '%')}</td>
    <td class="k-num" data-label="Liều lượng">${some(one.lieu_luong, 1)}</td>
    <td>${one.phuong_phap}</td>
    <td class="k-num" data-label="% cây">${some(one.pct_cay, 0, '%')}</td>
    <td class="k-num" data-label="Số cây">${one.so_cay == null ? '' : showFigure(one.so_cay)}</td>
    <td class="k-num" data-label="Lần bôi">${one.lan_boi}</td>
    <td class=${missing ? 'k-num text-danger fw-bold' : 'k-num'} data-label="Cấp / dùng / trả">
      ${[one.kl_cap_phat, one.kl_su_dung, one.kl_tra_lai].map((kg) => String(kg ?? 0).replace('.', ',')).join(' / ')}${missing ? ' ⚠' : ''}
    </td>
    <td>${one.nguoi_boi}</td>
  </tr>`
}

/**
 * `rows` are drawn already and filtered by team, so the number in the title counts what is shown.
 * The line for an empty table spans as many columns as there are headings.
 */
const table = (title: string, heads: readonly string[], rows: readonly unknown[], none: string) =>
  html`<section class="card mb-3">
    <h2 class="card-header h5 m-0">${title} (${rows.length})</h2>
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack">
        <thead>
          <tr>
            ${heads.map((head) => html`<th>${head}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${
            rows.length
              ? rows
              : html`<tr>
                  <td colspan=${heads.length}>${none}</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
  </section>`

/**
 * Split at the bars by the view; number and order must match the cells of `tappingRow`, as those
 * of `STIMULANT` must match `stimulantRow`.
 */
const TAPPING =
  'Điểm tiếp nhận|Giờ cạo|Giờ trút|Bóc tạp|Chế độ|Phiên|Số CN|Lô cạo|Lô mủ tạp|Cạo chiều|Đăng ký|Người đăng ký'
const STIMULANT =
  'Ngày|Điểm tiếp nhận|Lô|Loại thuốc|Nồng độ|Liều lượng|Phương pháp|% cây|Số cây|Lần bôi|Cấp / dùng / trả|Người bôi'

export const open = loadNhatKy
/**
 * A new day is read again, while the team only filters what is there. Rows already read stay
 * visible during a reading and below a failure; the skeleton stands in only before the first rows
 * have come.
 */
export const view = () =>
  html`<div class="k-bar align-items-end mb-3">
      <div>
        <label class="form-label" for="nkNgay">Ngày</label>
        ${dateField(
          keptOverReload({
            id: 'nkNgay',
            value: dates.nkNgay,
            max: today(),
            change(day) {
              dates.nkNgay = day
              void loadNhatKy()
            },
          }),
        )}
      </div>
      ${units.select('team')} ${state.loading && state.tapping ? 'Đang cập nhật…' : nothing}
    </div>
    ${state.problem ? failure('Không tải được nhật ký.', state.problem, () => void loadNhatKy()) : nothing}
    ${
      state.tapping
        ? html`${table(
            `🔪 Đăng ký cạo ngày ${showDay(state.day)}`,
            TAPPING.split('|'),
            chosen(state.tapping).map(tappingRow),
            'Chưa có điểm tiếp nhận nào đăng ký cạo cho ngày này.',
          )}
          ${table(
            `💧 Bôi thuốc kích thích ${showShortDay(addDays(state.day, -1))} – ${showDay(state.day)}`,
            STIMULANT.split('|'),
            chosen(state.stimulants).map(stimulantRow),
            'Không có lô nào bôi thuốc kích thích.',
          )}`
        : state.loading
          ? skeleton()
          : nothing
    }`
