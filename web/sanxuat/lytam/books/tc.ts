// The book of the transfer tanks: each filling with its checks and chemicals, and the storage tank that it was pumped into.
import { guidance } from '#components/page/narrow'
import { html } from 'lit-html'
import type { TransferRow } from '#records/latex-workbook'
import { datCT } from '#sanxuat/lytam/core/limits'
import { _tcKg } from '#sanxuat/lytam/core/masses'
import { _nutDong, _nutIn, _nutThem, _rong, _thanh, cot, dmy } from '#sanxuat/lytam/cells'
import { number } from '#sanxuat/lytam/print/columns'
import { type ScreenColumn, screenTable } from '#sanxuat/lytam/screen-table'
import { specOf, tenLoai } from '#sanxuat/lytam/specification'
import { moTC } from './tc-form'
import { hang, loById, type Row, TabLyTam } from '#sanxuat/lytam/workbook'
import { sum } from '#utils/numbers'

const inOrder = () =>
  hang('tc').sort((a, b) => (a.stt ?? 0) - (b.stt ?? 0) || ((a.gioDay ?? '') < (b.gioDay ?? '') ? -1 : 1))

const ammonia = ({ loai, nh3L2 }: TransferRow) => datCT(nh3L2, specOf(loai).tc.nh3)

/** Without its head a number needs a name. */
const onCards = (word: string) => html`<span class="d-lg-none no-print">${word}</span>`

function storage({ bonTT, loId }: TransferRow) {
  if (!bonTT) return html`<span class="k-st warn">chưa chọn</span>`
  const lot = loById(loId)
  return `Bồn ${bonTT}${lot ? ` (${lot.code})` : ''}`
}

function table(rows: Row<'tc'>[]) {
  const total = (field: 'lit' | 'nh3BoSung' | 'laurat' | 'tmtd') => sum(rows.map((row) => row[field]))
  const kg = sum(rows.map(_tcKg))
  const columns: ScreenColumn<Row<'tc'>>[] = [
    { head: 'Thứ tự\nT.Chuyển', look: 'r', phone: 'none', cell: ({ stt }, place) => stt ?? place + 1 },
    { head: 'Bồn TC', phone: 'name', cell: ({ bonTC }) => (bonTC ? [onCards('Bồn '), bonTC] : '') },
    { head: 'Loại\nLatex', phone: 'bare', cell: ({ loai }) => tenLoai(loai) },
    { head: 'Giờ đầy\nT.Chuyển', phone: 'bare', cell: ({ gioDay }) => gioDay },
    { ...number('Sản lượng\n(Lít)', ({ lit }) => lit, 0, total('lit')), short: 'Lít' },
    { ...number('KL (kg)', _tcKg, 0, kg), phone: 'first', short: 'kg' },
    number('TSC\nnhanh', ({ tscNhanh }) => tscNhanh, 2),
    number('NH₃\nlần 1', ({ nh3L1 }) => nh3L1, 3),
    { ...number('NH₃ bổ\nsung (Kg)', ({ nh3BoSung }) => nh3BoSung, 1, total('nh3BoSung')), short: 'NH₃ bổ sung' },
    { ...number('Laurat 10%\n(Lít)', ({ laurat }) => laurat, 1, total('laurat')), short: 'Laurat' },
    { ...number('TMTD-ZnO\n25% (Kg)', ({ tmtd }) => tmtd, 2, total('tmtd')), short: 'TMTD' },
    { ...number('NH₃\nlần 2', ({ nh3L2 }) => nh3L2, 3), passes: ammonia },
    { head: 'Bồn trữ', phone: 'bare', cell: storage },
    { head: 'Ca trưởng', phone: 'bare', cell: ({ caTruong }) => caTruong },
  ]
  return html`<p class="m-0">
      <b>${rows.length}</b> lượt · <b>${cot(total('lit'))}</b> lít ≈ <b>${cot(kg)}</b> kg · NH₃ bổ sung
      ${cot(total('nh3BoSung'), 1)} kg · Laurat 10% ${cot(total('laurat'), 1)} lít · TMTD-ZnO 25%
      ${cot(total('tmtd'), 2)} kg
    </p>
    ${screenTable(columns, rows, { last: 'Cộng', said: true, buttons: ({ id }) => _nutDong('TC', id) })}`
}

export function view() {
  const rows = inOrder()
  return html`${_thanh('🧪 Bồn trung chuyển — phiếu báo thành phẩm nhập kho', 'Phụ lục 4b · 3g', [
    _nutThem(() => moTC(), '+ Thêm bồn trung chuyển'),
    _nutIn('inTC', '🖨 In phiếu 4b'),
    _nutIn('inNH3', '🖨 In sổ 3g'),
  ])}
  ${guidance(
    html`<p class="text-secondary m-0">
      Mỗi lần đầy bồn trung chuyển ghi một dòng: TSC nhanh và NH₃ lần 1, bổ sung NH₃ (HA đạt 0,70%, LA 0,25–0,29%), cho
      amoni laurat 10% và TMTD-ZnO 25%, khuấy 10–20 phút, kiểm NH₃ lần 2 rồi bơm lên bồn tồn trữ. Sản lượng tự cộng vào
      lô của bồn tồn trữ.
    </p>`,
  )}
  ${rows.length ? table(rows) : _rong(`Ngày ${dmy(TabLyTam._ngay)} chưa có lượt bồn trung chuyển nào.`)}`
}
