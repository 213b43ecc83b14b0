// Two saved runs of the enterprise side by side, and where their difference comes from.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { RunComparison } from '#nortanegreen/store/comparison'
import { parts } from '#nortanegreen/ui/parts'
import { addToModule, type Screen, type ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import type { RunSummary } from '#records/carbon'
import { checkBadge } from './checks-screen'

/** The chosen runs: the base and what is compared with it; '' is the proposal. Then what came of it. */
const chosen = { a: '', b: '', ketQua: null as unknown, cua: 0 as number | null }

/**
 * Runs may have been saved without a conclusion; null, undefined and an empty text all become a
 * dash.
 */
const qa = (conclusion: string | null | undefined) => (conclusion ? checkBadge(conclusion) : '—')
/**
 * Hands on the value alone, so that the number of decimals is left to the helper's default.
 */
const lechPct = (value: number) => tools.pct(value)
const whole = (value: number) => tools.so(value)

/**
 * Differences of floating-point sums rarely come out as exactly 0: 0.1 + 0.2 − 0.3 leaves about
 * 5.6e-17, which counts as no change here. Null is not noise, because an unknown difference must
 * not read as an unchanged one.
 */
const isNoise = (value: number | null) => value !== null && Math.abs(value) < 1e-12

/** More emissions are worse. */
export function changeText(value: number | null | undefined, show: (value: number) => string = tools.cfp) {
  // The loose comparison catches undefined as well as null, but lets 0 through to the next line.
  if (value == null) return '—'
  if (isNoise(value)) return 'không đổi'
  // The sign is taken off before formatting and written by hand, so that sign and colour agree
  // whatever show does: −12 is formatted as 12 and gets the minus and the green of a decrease.
  const text = show(Math.abs(value))
  return value > 0 ? html`<span class="text-danger">+${text}</span>` : html`<span class="text-success">−${text}</span>`
}

/**
 * Stands in for the choice of runs as long as there are fewer than two, and so must also bear an
 * empty list.
 */
const bangLanTinh = (runs: readonly RunSummary[]) =>
  parts.bang(
    [
      { nhan: '#', so: true, lay: (one) => one.id },
      { nhan: 'Kỳ', lay: (one) => html`<b>${one.du_an_ma}</b>` },
      { nhan: 'Thời điểm', lay: (one) => tools.ngay(one.tinh_luc) },
      { nhan: 'CFP bình quân', so: true, chinh: true, lay: (one) => tools.cfp(one.cfp_binh_quan) },
      { nhan: 'Tổng phát thải', so: true, lay: (one) => tools.so(one.tong_phat_thai) },
      { nhan: 'Kết luận QA', lay: (one) => qa(one.ket_luan_qa) },
    ],
    runs,
    { cuon: false, trongText: 'Chưa lưu lần tính nào.' },
  )

/**
 * Turns the answer of the comparison into the finished view. It reads nothing from the page or
 * from the choice, so the result goes on describing the two runs it was made from, even after
 * another run is selected.
 */
function veSoSanh({ a, b, san_pham, nhom, tong_hop }: RunComparison) {
  const about = (run: typeof a) => `${run.du_an?.ma ?? '—'} · ${tools.ngay(run.tinh_luc)}`
  // Only null becomes a dash. A value of 0 is a real figure and is formatted like the others,
  // which a test for truthiness would get wrong.
  const or = (value: number | null, show: (value: number) => string) => (value === null ? '—' : show(value))
  // Both runs get the same list of facts, side by side, so that a different engine or number of
  // source lines is noticed before the difference is put down to the data.
  const facts = (title: string, run: typeof a) =>
    html`<div class="col-md-6">
      <h3 class="h6">${title}</h3>
      <dl class="k-facts">
        <dt>Kỳ báo cáo</dt>
        <dd>${run.du_an?.ma ?? '—'} — ${run.du_an?.ky_du_lieu}</dd>
        <dt>Thời điểm tính</dt>
        <dd>${tools.ngay(run.tinh_luc)}</dd>
        <dt>Người tính</dt>
        <dd>${run.nguoi_tinh || '—'}</dd>
        <dt>Engine</dt>
        <dd>${run.phien_ban_engine}</dd>
        <dt>Dòng LCI nguồn</dt>
        <dd>${tools.so(run.so_dong_nguon)}</dd>
        <dt>Kết luận QA</dt>
        <dd>${qa(run.ket_luan_qa)}</dd>
      </dl>
    </div>`
  // The groups are cut to the first 20 in the order in which they arrive; nothing is sorted here,
  // so the caption about the order relies on the comparison. A group whose relative change is
  // noise gets 0 as its difference: sums of 5,000,000 that are 3e-9 apart read "không đổi" in both
  // columns, not as a tiny increase. If the relative change is null, the absolute one is still
  // shown.
  return html`${parts.tileRow(
    parts.oSo('CFP mốc A', tools.cfp(tong_hop.cfp_a), { donVi: 'kgCO₂e/kg', chuThich: about(a) }),
    parts.oSo('CFP mốc B', tools.cfp(tong_hop.cfp_b), { donVi: 'kgCO₂e/kg', chuThich: about(b) }),
    parts.oSo('Chênh lệch', changeText(tong_hop.lech), { chuThich: 'B so với A' }),
    parts.oSo('Thay đổi tương đối', changeText(tong_hop.lech_pct, lechPct), {
      chuThich: 'Tăng phát thải hiển thị màu đỏ',
    }),
  )}
  ${parts.the(
    'So sánh theo dòng sản phẩm',
    parts.bang(
      [
        {
          nhan: 'Sản phẩm',
          lay: (one) =>
            html`<b>${one.ma}</b> ${one.chi_co_o ? parts.nhan(`chỉ có ở ${one.chi_co_o}`, 'canh-bao') : nothing}`,
        },
        { nhan: 'CFP (A)', so: true, lay: (one) => or(one.cfp_a, tools.cfp) },
        { nhan: 'CFP (B)', so: true, lay: (one) => or(one.cfp_b, tools.cfp) },
        { nhan: 'Chênh lệch', so: true, lay: (one) => changeText(one.lech) },
        { nhan: 'Thay đổi', so: true, lay: (one) => changeText(one.lech_pct, lechPct) },
        { nhan: 'Sản lượng (A)', so: true, lay: (one) => or(one.san_luong_a, whole) },
        { nhan: 'Sản lượng (B)', so: true, lay: (one) => or(one.san_luong_b, whole) },
      ],
      san_pham,
      { cuon: false },
    ),
    { khit: true },
  )}
  ${parts.the(
    'Nguồn gây chênh lệch',
    parts.bang(
      [
        { nhan: 'Nhóm vật tư/hoạt động', lay: (one) => html`<b>${one.ten}</b>` },
        { nhan: 'Phát thải (A)', so: true, lay: (one) => tools.so(one.a) },
        { nhan: 'Phát thải (B)', so: true, lay: (one) => tools.so(one.b) },
        // Large sums differ behind the point when only their parts were added up otherwise.
        { nhan: 'Chênh lệch', so: true, lay: (one) => changeText(isNoise(one.lech_pct) ? 0 : one.lech, whole) },
        { nhan: 'Thay đổi', so: true, lay: (one) => changeText(one.lech_pct, lechPct) },
      ],
      nhom.slice(0, 20),
      { cuon: false },
    ),
    { phu: 'Sắp theo mức chênh tuyệt đối giảm dần', khit: true },
  )}
  ${parts.the(
    'Thông tin hai mốc',
    html`<div class="row g-3">${facts('Mốc gốc (A)', a)}${facts('Mốc so sánh (B)', b)}</div>`,
  )}`
}

/**
 * Puts its outcome into chosen.ketQua, whichever it is: a hint, the comparison or an error note. A
 * failed comparison does not reject, so the button may call this without waiting for it.
 */
async function chayySoSanh(ctx: ScreenContext, a: number, b: number) {
  // The same run twice would give nothing but zeros, so no request is made.
  if (a === b) chosen.ketQua = parts.ghiChu('Hãy chọn hai mốc khác nhau.', 'canh-bao')
  else
    try {
      // The view is built inside the try as well, so that an answer it cannot read ends in the
      // note below and does not leave the earlier result standing.
      chosen.ketQua = veSoSanh(await ctx.whileBusy(() => carbonApi.tinh.soSanh(a, b)))
    } catch (error) {
      console.error(error)
      chosen.ketQua = parts.ghiChu(html`<b>Không so sánh được:</b> ${reasonOf(error)}`, 'loi')
    }
  // Needed after each outcome, because changing chosen does not by itself change the page.
  redraw()
}

/**
 * nap fetches the runs, ve offers two of them, and the button starts chayySoSanh, whose result ve
 * shows at the next draw. Choice and result live in chosen, outside the screen, and so survive
 * redraws and a return to the same period.
 */
export const soSanh: Screen = {
  async nap(ctx) {
    ctx.savedRuns = await carbonApi.tinh.danhSach()
    // What another period showed is nothing here.
    if (chosen.cua !== ctx.duAnId) Object.assign(chosen, { a: '', b: '', ketQua: null, cua: ctx.duAnId })
  },
  ve(ctx) {
    const runs = ctx.savedRuns ?? []
    // The list is taken to arrive with the newest run first; it is not sorted here.
    const [newest, earlier] = runs
    if (!newest || !earlier)
      return html`${parts.ghiChu(
        html`Cần ít nhất hai lần tính đã lưu để so sánh. Bấm <b>Lưu kết quả</b> trên thanh trên sau mỗi mốc quan trọng —
          trước và sau khi sửa dữ liệu, hoặc ở mỗi kỳ báo cáo — để có mốc đối chiếu.`,
        'canh-bao',
      )}
      ${parts.the('Các lần tính đã lưu', bangLanTinh(runs), { khit: true })}`

    // Ids become strings, because that is what a select yields and what chosen holds; they turn
    // into numbers again only for the request.
    const options = runs.map((run) => ({
      value: String(run.id),
      label: `${run.du_an_ma} · ${tools.ngay(run.tinh_luc)} · ${tools.cfp(run.cfp_binh_quan)}`,
    }))
    // An empty choice means the proposal, the earlier run as the base: with runs 9, 7 and 4 in the
    // list, A is 7 and B is 9, so that an increase means that emissions have grown since.
    const a = chosen.a || String(earlier.id)
    const b = chosen.b || String(newest.id)
    // A change only stores the id and draws again. The request waits for the button, so that
    // choosing both runs does not cause two comparisons.
    const choice = (field: 'a' | 'b', label: string, value: string) =>
      html`<label class="col-md-5"
        ><span class="form-label d-block">${label}</span
        ><select
          class="form-select"
          id="ky-${field}"
          @change=${({ target }: Event) => {
            chosen[field] = (target as HTMLSelectElement).value
            redraw()
          }}
        >
          ${choices(options, value)}
        </select></label
      >`
    return html`${parts.ghiChu(
        'So sánh hai lần tính bất kỳ trong cùng doanh nghiệp — giữa hai kỳ báo cáo, hoặc trước và sau một lần sửa dữ liệu trong cùng kỳ.',
      )}
      ${parts.the(
        'Chọn hai mốc so sánh',
        html`<div class="row g-3 align-items-end">
          ${choice('a', 'Mốc gốc (A)', a)} ${choice('b', 'Mốc so sánh (B)', b)}
          <div class="col-md-2">
            ${button('So sánh', () => void chayySoSanh(ctx, Number(a), Number(b)), {
              look: 'btn btn-primary',
              id: 'nut-so-sanh',
            })}
          </div>
        </div>`,
      )}
      <div id="kq-so-sanh">${chosen.ketQua}</div>`
  },
}

addToModule('MH_QT', { soSanh })
