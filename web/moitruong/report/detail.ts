// One day of a station and parameter: when it broke its limits, or else its highest values.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { PARAMS, plausible, thText, unitOf } from '#moitruong/core/limits'
import { page, type ReportRow } from '#moitruong/page'
import type { ParamKey } from '#records/environment'
import { showDay } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { round, showNumber } from '#utils/numbers'

/** Values that the screen shows of a day without exceedances. */
const MAX_SHOWN = 20

/**
 * Pairs each time with its value of `p`, leaving out nulls and what `plausible` rejects, so what
 * follows gets plain numbers. For COD, a point `{ t: '10:00', COD: 80 }` becomes `{ t: '10:00', v:
 * 80 }`. The order of `row.points` stays, which `rowOf` has sorted by time.
 */
const pointsOf = ({ points }: ReportRow, p: ParamKey) =>
  points.flatMap(({ t, [p]: v }) => (v !== null && plausible(p, v) ? [{ t, v }] : []))

export function openDetail(row: ReportRow, p: ParamKey) {
  const { evalParam, THRESHOLDS } = page.judge
  const { label, unit } = PARAMS[p]
  const points = pointsOf(row, p)
  const exceeded = points.filter(({ v }) => evalParam(p, v) === 'bad')
  // Exceedances stay in order of time and are all listed. Without any, the highest values come
  // first and the table is no longer chronological: of 24 values 20 are shown. The copy is sorted
  // so that `points` itself keeps its order.
  const shown = exceeded.length ? exceeded : [...points].sort((a, b) => b.v - a.v).slice(0, MAX_SHOWN)
  const limits = thText(page.judge, p)
  // Null when the parameter has no upper limit; the column of differences is then left out of head
  // and rows alike. With a limit of 75, a value of 80 shows +5, and one of 50 a dash, since it is
  // not above the limit.
  const max = THRESHOLDS[p]?.max ?? null
  const many = exceeded.length ? html`vượt <b>${exceeded.length}</b> lần` : 'không có điểm vượt'
  openDialog({
    title: `${row.name} · ${showDay(row.date)} · ${label}`,
    size: 'lg',
    body: () =>
      html`${
          limits
            ? html`<p>Ngưỡng QCVN: ${limits}${unitOf(p)} · ${many} · tổng ${points.length} bản ghi hợp lệ.</p>`
            : nothing
        }
        <h3 class="h6">
          ${exceeded.length ? `Các thời điểm VƯỢT ngưỡng (${exceeded.length})` : `20 giá trị cao nhất (${shown.length})`}
        </h3>
        <div class="k-scroll" style="max-height:50vh">
          <table class="table k-table">
            <thead>
              <tr>
                <th>Thời gian</th>
                <th class="k-num text-wrap">Giá trị${unit && ` (${unit})`}</th>
                ${max === null ? nothing : html`<th class="k-num text-wrap">Chênh ngưỡng</th>`}
              </tr>
            </thead>
            <tbody>
              ${shown.map(
                ({ t, v }) =>
                  html`<tr>
                    <td>${showDay(row.date)} ${t}</td>
                    <td class=${evalParam(p, v) === 'bad' ? 'k-num fw-bold text-danger' : 'k-num fw-bold'}>
                      ${showNumber(v, 2)}
                    </td>
                    ${
                      max === null
                        ? nothing
                        : html`<td class="k-num">${v > max ? `+${showNumber(v - max, 2)}` : '–'}</td>`
                    }
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>`,
    // Hands over the row and not the listed points: the export selects anew, and without
    // exceedances it writes the whole day instead of the 20 highest.
    buttons: () => busyButton('⬇ Xuất Excel danh sách này', () => exportDetail(row, p), { busy: 'Đang xuất…' }),
  })
}

/** The exceedances, or the whole day when there are none. */
async function exportDetail(row: ReportRow, p: ParamKey) {
  // Judged by the limits in force at the click, which is why nothing is taken over from the
  // dialog.
  const { evalParam, THRESHOLDS } = page.judge
  const { label, unit } = PARAMS[p]
  const points = pointsOf(row, p)
  const exceeded = points.filter(({ v }) => evalParam(p, v) === 'bad')
  const max = THRESHOLDS[p]?.max ?? null
  // These two columns and the two values at the end of each line below hang on the same test of
  // `max`. Change both together, or the values stand under the wrong heads.
  const limit: ReportColumn[] = [
    { ten: 'Ngưỡng QCVN', rong: 12, kieu: 'so2' },
    { ten: 'Chênh ngưỡng', rong: 12, kieu: 'so2' },
  ]
  const what = exceeded.length ? `các lần VƯỢT ngưỡng (${exceeded.length})` : `toàn bộ ${points.length} lần đo`
  // Unlike the dialog, the sheet gives the difference with its sign: 50 against a limit of 75 is
  // -25. It is rounded after subtracting, from the unrounded value.
  await BaoCaoExcel.xuat({
    tenTep: `ChiTiet_${row.tag}_${row.date}_${p}.xlsx`,
    sheet: 'ChiTiet',
    huong: 'doc',
    tieuDe: `CHI TIẾT QUAN TRẮC ${label.toUpperCase()}`,
    phuDe: `${row.name} · ngày ${showDay(row.date)} · ${what}`,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Giờ', rong: 10, kieu: 'ma' },
      { ten: unit ? `${label} (${unit})` : label, rong: 14, kieu: 'so2' },
      ...(max === null ? [] : limit),
    ],
    dong: (exceeded.length ? exceeded : points).map(({ t, v }, at) => [
      at + 1,
      t,
      round(v, 2),
      ...(max === null ? [] : [max, round(v - max, 2)]),
    ]),
  })
}
