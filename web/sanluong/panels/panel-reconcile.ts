// The reconciliation of garden map, lots and panels on screen and as a workbook.
import { html, nothing } from 'lit-html'
import { openDialog, showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { capped } from '#components/tables/unroll'
import { EudrPlots } from '#eudr/plots/plots'
import { toName, unitOf } from '#sanluong/core/names'
import { looseMatcher, reconcile } from '#sanluong/panels/core/reconcile'
import { LOS, PCS } from '#sanluong/page'
import type { Plot } from '#records/plots'
import { saveSheets, type Cell } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { checkPhanCaoRules } from './panel-checks'

/**
 * Each letter is a key of groups and also names a list in the result, so now[key].length works for
 * every group. A new group needs an entry in groups, a place in inOrder, a list in the result, a
 * branch in screenOf and a sheet in the export.
 */
type Key = 'C1' | 'C2' | 'B' | 'A' | 'D' | 'E' | 'F'

/** In the order of the buttons; the summary has its own. */
const groups: Record<Key, { button: string; chip: string; colour: string; meaning: string }> = {
  C1: {
    button: 'C1 Lệch định dạng',
    chip: 'C1 · Lệch định dạng — ghép được',
    colour: 'var(--k-c2)',
    meaning: 'Lệch định dạng tên — ghép được',
  },
  C2: {
    button: 'C2 Thiếu danh mục',
    chip: 'C2 · Thiếu trong danh mục',
    colour: 'var(--k-bad)',
    meaning: 'Thiếu trong danh mục lô',
  },
  B: {
    button: 'B KTCB',
    chip: 'B · KTCB (khớp, chưa phần cạo)',
    colour: 'var(--k-c3)',
    meaning: 'KTCB: khớp danh mục, chưa có phần cạo',
  },
  A: {
    button: 'A KD',
    chip: 'A · KD (khớp + có phần cạo)',
    colour: 'var(--k-c1)',
    meaning: 'KD: khớp danh mục + có phần cạo',
  },
  D: {
    button: 'D Mồ côi',
    chip: 'D · Phần cạo mồ côi',
    colour: 'var(--k-c4)',
    meaning: 'Phần cạo mồ côi (lô không tồn tại)',
  },
  E: {
    button: 'E Sai mã',
    chip: 'E · Phần cạo sai mã',
    colour: 'var(--k-warn)',
    meaning: 'Phần cạo sai quy tắc mã',
  },
  F: {
    button: 'F Khác điểm',
    chip: 'F · Phần cạo khác điểm tiếp nhận với lô',
    colour: 'var(--k-info)',
    meaning: 'Phần cạo khác điểm tiếp nhận với lô',
  },
}
/**
 * Order of the summary chips and of the first workbook sheet. The buttons follow the order in
 * which groups is written, starting with C1.
 */
const inOrder: Key[] = ['A', 'B', 'C1', 'C2', 'D', 'E', 'F']

/**
 * Compares the lists as they are in memory at the moment of the call. Group E comes from the code
 * rules and not from the comparison with the map, and is added under its letter so that it can be
 * handled like the others.
 */
const _dsCompute = () => ({
  ...reconcile(EudrPlots.getPlots(), LOS, PCS, looseMatcher(LOS, unitOf)),
  E: checkPhanCaoRules(),
})
type Result = ReturnType<typeof _dsCompute>

/**
 * The last comparison, kept for exportDoiSoat, which is also published and so can be called before
 * the dialog has ever been opened.
 */
let result: Result | undefined
let shown: Key = 'C1'

/**
 * Loads the plots, compares once, and opens a dialog that draws from that one result. Changing the
 * group only changes what is shown; new data comes in when the dialog is opened again.
 */
export async function openDoiSoat() {
  await EudrPlots.ensureLoaded().catch(console.warn) // what is held is compared all the same
  // A failed load does not stop the comparison by itself; having no plots does, as there would be
  // no map side to compare with.
  if (!EudrPlots.getPlots().length) return showAlert('Chưa nạp được bản đồ lô (mở tab Bản đồ vườn cây trước).')
  result = _dsCompute()
  // Opens on the first group that has something to sort out. With C1 empty and 3 plots in C2 it
  // starts at C2; with both empty it starts at B, even if B has no rows either.
  shown = result.C1.length ? 'C1' : result.C2.length ? 'C2' : 'B'
  // A constant for the closures below: the dialog keeps drawing this comparison, and the type no
  // longer includes undefined.
  const now = result
  openDialog({
    id: 'dsOv',
    title: '🧮 Đối soát bản đồ – lô – phần cạo',
    size: 'xl',
    // A function, because the pressed button and the table depend on shown, which dsShowGroup
    // changes while the dialog is open.
    body: () =>
      html`<div id="dsSummary">
          <p>
            Bản đồ <b>${showNumber(now.plots)}</b> lô · Danh mục lô <b>${showNumber(LOS.length)}</b> · Phần cạo
            <b>${showNumber(PCS.length)}</b>
          </p>
          <p class="d-flex flex-wrap gap-2">
            ${inOrder.map(
              (key) =>
                html`<span
                  class="bg-white border rounded px-2"
                  style="border-left:.5rem solid ${groups[key].colour}!important"
                >
                  ${groups[key].chip}: ${showNumber(now[key].length)}
                </span>`,
            )}
          </p>
        </div>
        <div class="d-flex flex-wrap gap-2 mb-2" id="dsGroupBtns">
          ${(Object.keys(groups) as Key[]).map(
            (key) =>
              html`<button
                type="button"
                class=${key === shown ? 'btn btn-sm btn-primary' : 'btn btn-sm btn-outline-secondary'}
                aria-pressed=${key === shown}
                @click=${() => dsShowGroup(key)}
              >
                ${groups[key].button} (${showNumber(now[key].length)})
              </button>`,
          )}
        </div>
        ${table(now)}`,
    buttons: () =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${exportDoiSoat}>📥 Excel</button>`,
  })
}

/**
 * Nothing is computed again here; the redraw builds the table for the new key from the result
 * already held.
 */
function dsShowGroup(key: Key) {
  shown = key
  redraw()
}

/**
 * Limits the table on screen only. The workbook is built from the result itself and therefore
 * holds every row.
 */
const MAX_SHOWN = 800

/**
 * Heads and cells are paired by position: the cell at index 2 takes heads[2] as its label. A row
 * from screenOf must therefore have as many cells as there are heads. The first cell is the bold
 * one and carries no label.
 */
function table(now: Result) {
  const { heads, rows } = screenOf(now, shown)
  return html`<div class="k-scroll">
    <table class="table table-hover k-table k-stack">
      <thead id="dsHead">
        <tr>
          ${heads.map((head) => html`<th>${head}</th>`)}
        </tr>
      </thead>
      <tbody id="dsRows">
        ${capped(
          rows,
          MAX_SHOWN,
          heads.length,
          (cells) =>
            html`<tr>
              ${cells.map((cell, at) => (at ? html`<td data-label=${heads[at]!}>${cell}</td>` : html`<td><b>${cell}</b></td>`))}
            </tr>`,
          (rest) => `… và ${showNumber(rest)} dòng nữa — bấm 📥 Excel để xem hết.`,
        )}
        ${
          rows.length
            ? nothing
            : html`<tr>
                <td colspan=${heads.length} class="text-center text-secondary py-3">
                  Không có dòng nào trong nhóm này. 🎉
                </td>
              </tr>`
        }
      </tbody>
    </table>
  </div>`
}

/**
 * A plot without a code goes by its id, so that its first column is not blank.
 */
const codeOf = ({ code, id }: Plot) => code || id
/**
 * Four cells, in the order of the four heads called plot in screenOf and exportDoiSoat. Changing
 * one means changing all three.
 */
const about = (plot: Plot) => [codeOf(plot), plot.team, plot.name, plot.year]
const tapper = ({ ten_congnhan, idnhanvien }: Result['D'][number]['sample']) => ten_congnhan || idnhanvien || ''

/**
 * Shared by screen and workbook together with strayRow, so group F has the same five columns in
 * both.
 */
const strayHeads = ['Mã phần cạo', 'Lô', 'Điểm của phần cạo', 'Điểm của lô', 'Công nhân']
const strayRow = ({ panel, lot }: Result['F'][number]) => [
  panel.idvc_phancao,
  panel.idvc_danhmuc_lo,
  toName(panel.idbophan),
  toName(lot.idbophan),
  tapper(panel),
]

/**
 * Cells are unknown because the screen may put templates into them, as C1 does for the suggested
 * lot. The export needs plain values and builds its own rows.
 */
function screenOf(now: Result, key: Key): { heads: string[]; rows: unknown[][] } {
  const plot = ['Mã bản đồ', 'Đội (bản đồ)', 'Tên lô', 'Năm']
  // Suggests the first candidate and tells how many there were: with 3 candidates the row shows
  // lots[0] and a 3. Reading lots[0] relies on each C1 match having at least one lot.
  if (key === 'C1')
    return {
      heads: [...plot, '→ Mã danh mục gợi ý', 'Độ tin', 'SL ứng viên'],
      rows: now.C1.map(({ plot, match: { lots, level } }) => [
        ...about(plot),
        html`<b>${lots[0]!.idvc_danhmuc_lo || lots[0]!.id}</b> — ${lots[0]!.ten_lo}`,
        level,
        lots.length,
      ]),
    }
  // An area that is missing or 0 gives an empty cell here, others are formatted with the argument
  // 2; the workbook gets the unformatted value.
  if (key === 'C2')
    return {
      heads: [...plot, 'Diện tích', 'Hiện trạng GeoJSON'],
      rows: now.C2.map((one) => [...about(one), one.area ? showNumber(one.area, 2) : '', one.hientrang]),
    }
  if (key === 'A')
    return {
      heads: [...plot, 'Mã danh mục', 'Số phần cạo'],
      rows: now.A.map(({ plot, panels }) => [...about(plot), plot.loCode, panels]),
    }
  if (key === 'B') return { heads: [...plot, 'Mã danh mục'], rows: now.B.map((one) => [...about(one), one.loCode]) }
  // Here a row stands for a lot code and not for a panel: count tells how many panels point to it,
  // and one sample supplies the worker's name.
  if (key === 'D')
    return {
      heads: ['Mã lô (phần cạo trỏ tới)', 'Số phần cạo', 'Ví dụ CN'],
      rows: now.D.map(({ code, count, sample }) => [code, count, tapper(sample)]),
    }
  if (key === 'F') return { heads: strayHeads, rows: now.F.map(strayRow) }
  // What remains is E, since the six other keys have returned above. The screen shows five
  // columns; the workbook adds the session and the effective date.
  return {
    heads: ['Mã phần cạo', 'Lô', 'Đội', 'Điểm tiếp nhận', 'Lỗi'],
    rows: now.E.map(({ ma, lo, doi, to, loi }) => [ma, lo, doi, to, loi]),
  }
}

function exportDoiSoat() {
  if (!result) return showAlert('Chưa có dữ liệu đối soát.')
  // Taken from the stored result, so the workbook agrees with the dialog's groups. Only the totals
  // for lots and panels in the summary are read from LOS and PCS at the time of export.
  const { A, B, C1, C2, D, E, F, plots } = result
  const plot = ['Mã bản đồ', 'Đội', 'Tên lô', 'Năm']
  // Puts the heads in front as the first row. The summary sheet thus has 12 rows: the heads, 7
  // groups, an empty row and 3 totals.
  const sheet = (name: string, heads: string[], rows: Cell[][]) => ({ name, rows: [heads, ...rows] })
  return saveSheets(
    [
      sheet(
        'TomTat',
        ['Nhóm', 'Ý nghĩa', 'Số lô/dòng'],
        [
          ...inOrder.map((key) => [key, groups[key].meaning, result![key].length]),
          [],
          ['Bản đồ (GeoJSON)', '', plots],
          ['Danh mục lô', '', LOS.length],
          ['Phần cạo', '', PCS.length],
        ],
      ),
      sheet(
        'A_KD',
        [...plot, 'Mã danh mục', 'Số phần cạo'],
        A.map((one) => [...about(one.plot), one.plot.loCode, one.panels]),
      ),
      sheet(
        'B_KTCB',
        [...plot, 'Mã danh mục'],
        B.map((one) => [...about(one), one.loCode]),
      ),
      sheet(
        'C1_LechDinhDang',
        [...plot, 'Mã danh mục gợi ý', 'Tên lô danh mục', 'Độ tin', 'SL ứng viên'],
        C1.map(({ plot: one, match: { lots, level } }) => [
          ...about(one),
          lots[0]!.idvc_danhmuc_lo || lots[0]!.id,
          lots[0]!.ten_lo,
          level,
          lots.length,
        ]),
      ),
      sheet(
        'C2_ThieuDanhMuc',
        [...plot, 'Diện tích', 'Hiện trạng GeoJSON'],
        C2.map((one) => [...about(one), one.area, one.hientrang]),
      ),
      sheet(
        'D_PhanCaoMoCoi',
        ['Mã lô (phần cạo trỏ tới)', 'Số phần cạo', 'Ví dụ CN'],
        D.map(({ code, count, sample }) => [code, count, tapper(sample)]),
      ),
      sheet(
        'E_SaiQuyTac',
        ['Mã phần cạo', 'Lô', 'Đội', 'Điểm tiếp nhận', 'Phiên thực', 'Ngày hiệu lực', 'Lỗi'],
        E.map((one) => [one.ma, one.lo, one.doi, one.to, one.phien, one.ngay, one.loi]),
      ),
      sheet('F_KhacDiem', strayHeads, F.map(strayRow)),
    ],
    'DoiSoat_Lo.xlsx',
  )
}

publish({ openDoiSoat, exportDoiSoat })
