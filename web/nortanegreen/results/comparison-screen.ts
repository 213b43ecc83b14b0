// Two saved runs of the enterprise side by side, and where their difference comes from.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { api } from '#nortanegreen/api/api'
import type { RunComparison } from '#nortanegreen/store/comparison'
import { TP } from '#nortanegreen/ui/parts'
import { addToModule, type ManHinh, type NguCanh } from '#nortanegreen/ui/screen'
import { TI } from '#nortanegreen/ui/tools'
import type { RunSummary } from '#records/carbon'
import { nhanQA } from './checks-screen'

/** The chosen runs: the base and what is compared with it; '' is the proposal. Then what came of it. */
const chosen = { a: '', b: '', ketQua: null as unknown, cua: 0 as number | null }

const qa = (conclusion: string | null | undefined) => (conclusion ? nhanQA(conclusion) : '—')
const lechPct = (value: number) => TI.pct(value)
const whole = (value: number) => TI.so(value)

const isNoise = (value: number | null) => value !== null && Math.abs(value) < 1e-12

/** More emissions are worse. */
export function lech(value: number | null | undefined, show: (value: number) => string = TI.cfp) {
  if (value == null) return '—'
  if (isNoise(value)) return 'không đổi'
  const text = show(Math.abs(value))
  return value > 0 ? html`<span class="text-danger">+${text}</span>` : html`<span class="text-success">−${text}</span>`
}

const bangLanTinh = (runs: readonly RunSummary[]) =>
  TP.bang(
    [
      { nhan: '#', so: true, lay: (one) => one.id },
      { nhan: 'Kỳ', lay: (one) => html`<b>${one.du_an_ma}</b>` },
      { nhan: 'Thời điểm', lay: (one) => TI.ngay(one.tinh_luc) },
      { nhan: 'CFP bình quân', so: true, chinh: true, lay: (one) => TI.cfp(one.cfp_binh_quan) },
      { nhan: 'Tổng phát thải', so: true, lay: (one) => TI.so(one.tong_phat_thai) },
      { nhan: 'Kết luận QA', lay: (one) => qa(one.ket_luan_qa) },
    ],
    runs,
    { cuon: false, trongText: 'Chưa lưu lần tính nào.' },
  )

function veSoSanh({ a, b, san_pham, nhom, tong_hop }: RunComparison) {
  const about = (run: typeof a) => `${run.du_an?.ma ?? '—'} · ${TI.ngay(run.tinh_luc)}`
  const or = (value: number | null, show: (value: number) => string) => (value === null ? '—' : show(value))
  const facts = (title: string, run: typeof a) =>
    html`<div class="col-md-6">
      <h3 class="h6">${title}</h3>
      <dl class="k-facts">
        <dt>Kỳ báo cáo</dt>
        <dd>${run.du_an?.ma ?? '—'} — ${run.du_an?.ky_du_lieu}</dd>
        <dt>Thời điểm tính</dt>
        <dd>${TI.ngay(run.tinh_luc)}</dd>
        <dt>Người tính</dt>
        <dd>${run.nguoi_tinh || '—'}</dd>
        <dt>Engine</dt>
        <dd>${run.phien_ban_engine}</dd>
        <dt>Dòng LCI nguồn</dt>
        <dd>${TI.so(run.so_dong_nguon)}</dd>
        <dt>Kết luận QA</dt>
        <dd>${qa(run.ket_luan_qa)}</dd>
      </dl>
    </div>`
  return html`${TP.hangSo(
    TP.oSo('CFP mốc A', TI.cfp(tong_hop.cfp_a), { donVi: 'kgCO₂e/kg', chuThich: about(a) }),
    TP.oSo('CFP mốc B', TI.cfp(tong_hop.cfp_b), { donVi: 'kgCO₂e/kg', chuThich: about(b) }),
    TP.oSo('Chênh lệch', lech(tong_hop.lech), { chuThich: 'B so với A' }),
    TP.oSo('Thay đổi tương đối', lech(tong_hop.lech_pct, lechPct), { chuThich: 'Tăng phát thải hiển thị màu đỏ' }),
  )}
  ${TP.the(
    'So sánh theo dòng sản phẩm',
    TP.bang(
      [
        {
          nhan: 'Sản phẩm',
          lay: (one) =>
            html`<b>${one.ma}</b> ${one.chi_co_o ? TP.nhan(`chỉ có ở ${one.chi_co_o}`, 'canh-bao') : nothing}`,
        },
        { nhan: 'CFP (A)', so: true, lay: (one) => or(one.cfp_a, TI.cfp) },
        { nhan: 'CFP (B)', so: true, lay: (one) => or(one.cfp_b, TI.cfp) },
        { nhan: 'Chênh lệch', so: true, lay: (one) => lech(one.lech) },
        { nhan: 'Thay đổi', so: true, lay: (one) => lech(one.lech_pct, lechPct) },
        { nhan: 'Sản lượng (A)', so: true, lay: (one) => or(one.san_luong_a, whole) },
        { nhan: 'Sản lượng (B)', so: true, lay: (one) => or(one.san_luong_b, whole) },
      ],
      san_pham,
      { cuon: false },
    ),
    { khit: true },
  )}
  ${TP.the(
    'Nguồn gây chênh lệch',
    TP.bang(
      [
        { nhan: 'Nhóm vật tư/hoạt động', lay: (one) => html`<b>${one.ten}</b>` },
        { nhan: 'Phát thải (A)', so: true, lay: (one) => TI.so(one.a) },
        { nhan: 'Phát thải (B)', so: true, lay: (one) => TI.so(one.b) },
        // Large sums differ behind the point when only their parts were added up otherwise.
        { nhan: 'Chênh lệch', so: true, lay: (one) => lech(isNoise(one.lech_pct) ? 0 : one.lech, whole) },
        { nhan: 'Thay đổi', so: true, lay: (one) => lech(one.lech_pct, lechPct) },
      ],
      nhom.slice(0, 20),
      { cuon: false },
    ),
    { phu: 'Sắp theo mức chênh tuyệt đối giảm dần', khit: true },
  )}
  ${TP.the(
    'Thông tin hai mốc',
    html`<div class="row g-3">${facts('Mốc gốc (A)', a)}${facts('Mốc so sánh (B)', b)}</div>`,
  )}`
}

async function chayySoSanh(ctx: NguCanh, a: number, b: number) {
  if (a === b) chosen.ketQua = TP.ghiChu('Hãy chọn hai mốc khác nhau.', 'canh-bao')
  else
    try {
      chosen.ketQua = veSoSanh(await ctx.cho(() => api.tinh.soSanh(a, b)))
    } catch (error) {
      console.error(error)
      chosen.ketQua = TP.ghiChu(html`<b>Không so sánh được:</b> ${reasonOf(error)}`, 'loi')
    }
  redraw()
}

export const soSanh: ManHinh = {
  async nap(ctx) {
    ctx.dsLanTinh = await api.tinh.danhSach()
    // What another period showed is nothing here.
    if (chosen.cua !== ctx.duAnId) Object.assign(chosen, { a: '', b: '', ketQua: null, cua: ctx.duAnId })
  },
  ve(ctx) {
    const runs = ctx.dsLanTinh ?? []
    const [newest, earlier] = runs
    if (!newest || !earlier)
      return html`${TP.ghiChu(
        html`Cần ít nhất hai lần tính đã lưu để so sánh. Bấm <b>Lưu kết quả</b> trên thanh trên sau mỗi mốc quan trọng —
          trước và sau khi sửa dữ liệu, hoặc ở mỗi kỳ báo cáo — để có mốc đối chiếu.`,
        'canh-bao',
      )}
      ${TP.the('Các lần tính đã lưu', bangLanTinh(runs), { khit: true })}`

    const options = runs.map((run) => ({
      value: String(run.id),
      label: `${run.du_an_ma} · ${TI.ngay(run.tinh_luc)} · ${TI.cfp(run.cfp_binh_quan)}`,
    }))
    const a = chosen.a || String(earlier.id)
    const b = chosen.b || String(newest.id)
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
    return html`${TP.ghiChu(
        'So sánh hai lần tính bất kỳ trong cùng doanh nghiệp — giữa hai kỳ báo cáo, hoặc trước và sau một lần sửa dữ liệu trong cùng kỳ.',
      )}
      ${TP.the(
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
