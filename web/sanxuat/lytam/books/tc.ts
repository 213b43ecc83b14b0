// The book of the transfer tanks: each filling with its checks and chemicals, and the storage tank that it was pumped into.
import { usageNote } from '#components/page/narrow'
import { html } from 'lit-html'
import type { TransferRow } from '#records/latex-workbook'
import { datCT } from '#sanxuat/lytam/core/limits'
import { transferMass } from '#sanxuat/lytam/core/masses'
import { showDay } from '#utils/dates'
import { showRounded } from '#sanxuat/lytam/core/numbers'
import { rowButtons, printButton, addButton, noRows, bookHeading } from '#sanxuat/lytam/cells'
import { numberColumn } from '#sanxuat/lytam/print/columns'
import { type ScreenColumn, screenTable } from '#sanxuat/lytam/screen-table'
import { specOf, tenLoai } from '#sanxuat/lytam/specification'
import { moTC } from './tc-form'
import { bookRows, loById, type Row, TabLyTam } from '#sanxuat/lytam/workbook'
import { sum } from '#utils/numbers'

/**
 * By number, then by time. A missing number counts as 0 and a missing time as empty text, so both
 * come first. Times are compared as text, which is right while they have two digits for the hour:
 * 07:40 comes before 10:05.
 */
const inOrder = () =>
  bookRows('tc').sort((a, b) => (a.stt ?? 0) - (b.stt ?? 0) || ((a.gioDay ?? '') < (b.gioDay ?? '') ? -1 : 1))

/**
 * The same limit as in the form, but by the kind stored in the row.
 */
const ammonia = ({ loai, nh3L2 }: TransferRow) => datCT(nh3L2, specOf(loai).tc.nh3)

/** Without its head a number needs a name. */
const onCards = (word: string) => html`<span class="d-lg-none no-print">${word}</span>`

/**
 * A row with a tank but without a lot that can be found shows the tank alone; with its lot it
 * reads like "Bồn 7 (7.1)".
 */
function storage({ bonTT, loId }: TransferRow) {
  if (!bonTT) return html`<span class="k-st warn">chưa chọn</span>`
  const lot = loById(loId)
  return `Bồn ${bonTT}${lot ? ` (${lot.code})` : ''}`
}

function table(rows: Row<'tc'>[]) {
  // Limited to fields whose sum means something. The percentages get no total, here or in the
  // columns.
  const total = (field: 'lit' | 'nh3BoSung' | 'laurat' | 'tmtd') => sum(rows.map((row) => row[field]))
  // The column of masses uses transferMass as well, so the total agrees with the rows above it.
  const kg = sum(rows.map(transferMass))
  // What follows a spread numberColumn adds to it or replaces what it set, so the order within
  // those braces matters. A row without a number shows its place in the table, counted from 1.
  // Only the second ammonia value is judged; the first one is measured before ammonia is added.
  const columns: ScreenColumn<Row<'tc'>>[] = [
    { head: 'Thứ tự\nT.Chuyển', look: 'r', phone: 'none', cell: ({ stt }, place) => stt ?? place + 1 },
    { head: 'Bồn TC', phone: 'name', cell: ({ bonTC }) => (bonTC ? [onCards('Bồn '), bonTC] : '') },
    { head: 'Loại\nLatex', phone: 'bare', cell: ({ loai }) => tenLoai(loai) },
    { head: 'Giờ đầy\nT.Chuyển', phone: 'bare', cell: ({ gioDay }) => gioDay },
    { ...numberColumn('Sản lượng\n(Lít)', ({ lit }) => lit, 0, total('lit')), short: 'Lít' },
    { ...numberColumn('KL (kg)', transferMass, 0, kg), phone: 'first', short: 'kg' },
    numberColumn('TSC\nnhanh', ({ tscNhanh }) => tscNhanh, 2),
    numberColumn('NH₃\nlần 1', ({ nh3L1 }) => nh3L1, 3),
    { ...numberColumn('NH₃ bổ\nsung (Kg)', ({ nh3BoSung }) => nh3BoSung, 1, total('nh3BoSung')), short: 'NH₃ bổ sung' },
    { ...numberColumn('Laurat 10%\n(Lít)', ({ laurat }) => laurat, 1, total('laurat')), short: 'Laurat' },
    { ...numberColumn('TMTD-ZnO\n25% (Kg)', ({ tmtd }) => tmtd, 2, total('tmtd')), short: 'TMTD' },
    { ...numberColumn('NH₃\nlần 2', ({ nh3L2 }) => nh3L2, 3), passes: ammonia },
    { head: 'Bồn trữ', phone: 'bare', cell: storage },
    { head: 'Ca trưởng', phone: 'bare', cell: ({ caTruong }) => caTruong },
  ]
  // Uses the same totals as the last row of the table, so that both say the same.
  return html`<p class="m-0">
      <b>${rows.length}</b> lượt · <b>${showRounded(total('lit'))}</b> lít ≈ <b>${showRounded(kg)}</b> kg · NH₃ bổ sung
      ${showRounded(total('nh3BoSung'), 1)} kg · Laurat 10% ${showRounded(total('laurat'), 1)} lít · TMTD-ZnO 25%
      ${showRounded(total('tmtd'), 2)} kg
    </p>
    ${screenTable(columns, rows, { last: 'Cộng', said: true, buttons: ({ id }) => rowButtons('TC', id) })}`
}

export function view() {
  // Sorted before it reaches the table, since the places shown for missing numbers follow this
  // order.
  const rows = inOrder()
  // The arrow around moTC keeps an argument of the click from being taken for the id of a row,
  // which would make it an edit.
  return html`${bookHeading('🧪 Bồn trung chuyển — phiếu báo thành phẩm nhập kho', 'Phụ lục 4b · 3g', [
    addButton(() => moTC(), '+ Thêm bồn trung chuyển'),
    printButton('inTC', '🖨 In phiếu 4b'),
    printButton('inNH3', '🖨 In sổ 3g'),
  ])}
  ${usageNote(
    html`<p class="text-secondary m-0">
      Mỗi lần đầy bồn trung chuyển ghi một dòng: TSC nhanh và NH₃ lần 1, bổ sung NH₃ (HA đạt 0,70%, LA 0,25–0,29%), cho
      amoni laurat 10% và TMTD-ZnO 25%, khuấy 10–20 phút, kiểm NH₃ lần 2 rồi bơm lên bồn tồn trữ. Sản lượng tự cộng vào
      lô của bồn tồn trữ.
    </p>`,
  )}
  ${rows.length ? table(rows) : noRows(`Ngày ${showDay(TabLyTam._ngay)} chưa có lượt bồn trung chuyển nào.`)}`
}
