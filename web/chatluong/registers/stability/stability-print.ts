// Control sheets on paper: the sheet with its readings, and its chart.
import { html } from 'lit-html'
import type { ControlSheet } from '#records/laboratory-registers'
import {
  controlEnded,
  controlLimits,
  judgedControls,
  showValue,
} from '#chatluong/registers/stability/core/stability-rules'
import { factsTable, printRegister, printTable } from '#chatluong/register-frame/register-print'
import { showDay, today } from '#utils/dates'
import { controlHead, controlPeriod, nameOfChecked } from './stability-head'

/** One that has ended was signed on the form of that day. */
const formOf = (sheet: ControlSheet) => ({
  form: 'KT-ONDINH',
  signedOn: controlEnded(sheet, today()) ? sheet.ts.hanDung : undefined,
})
const subtitle = ({ maPhieu }: ControlSheet) => `ISO/IEC 17025 §6.4.10 — phiếu ${maPhieu}`
/**
 * The first signature carries the name of whoever drew up the sheet; the second is a bare role.
 * The const assertion keeps the first a fixed pair instead of a loose array of strings.
 */
const signs = ({ nguoiLap }: ControlSheet) => [['Người lập', nguoiLap] as const, 'Phụ trách phòng']

/**
 * The rows pass through judgedControls, so they stand in order of day and each run rule sees the
 * readings up to its own row. A sheet printed again after more readings on later days keeps its
 * earlier conclusions. The head comes from controlHead, as on the screen.
 */
export function printControlSheet(sheet: ControlSheet) {
  const { ts } = sheet
  printRegister({
    title: 'Phiếu kiểm tra độ ổn định thiết bị',
    name: `Phiếu kiểm tra ${sheet.maPhieu}`,
    subtitle: subtitle(sheet),
    ...formOf(sheet),
    signs: signs(sheet),
    body: [
      factsTable(controlHead(sheet)),
      printTable(judgedControls(sheet), [
        { label: 'Ngày', show: ({ d }) => showDay(d.ngay), centred: true },
        { label: 'Số đọc', show: ({ d }) => showValue(d.soDoc, ts), centred: true },
        {
          label: ts.donVi ? `Giá trị (${ts.donVi})` : 'Giá trị',
          // The corrected value, on which the conclusion rests; the column before it has the
          // number as read.
          show: ({ d }) => showValue(d.giaTri, ts),
          centred: true,
        },
        { label: 'Kết luận', show: ({ kl, vp }) => [kl.chu, ...vp.map(({ chu }) => chu)].filter(Boolean).join('; ') },
        { label: 'Xử lý', show: ({ d }) => d.xuLy },
        { label: 'Người kiểm', show: ({ d }) => d.nguoiKiem },
      ]),
    ],
  })
}

/**
 * Takes the chart as a ready image and uses the first of the list, which matches the single id
 * under canvases in controlSheets. The facts are fewer than in controlHead, and the explanation of
 * the limits is fixed text: it does not follow from the rules in code, so a change to conclude or
 * runRules must be repeated here.
 */
export function printControlChart(sheet: ControlSheet, [image]: readonly string[]) {
  const { ts, maPhieu, dongDo } = sheet
  // Without limits the three rows stay in the table with empty values.
  const limits = controlLimits(ts)
  // Both ends get the decimals of the sample's step, so a step of 0.1 prints 49.2 – 51.3.
  const span = (from: number, to: number) => `${showValue(from, ts)} – ${showValue(to, ts)}`
  printRegister({
    title: 'Biểu đồ kiểm soát hằng ngày',
    name: `Biểu đồ kiểm soát ${maPhieu}`,
    subtitle: html`<span style="font-style:normal">Kiểm soát ${controlPeriod(sheet)} — số phiếu <b>${maPhieu}</b></span
      ><br />Kèm theo biên bản soạn mẫu kiểm soát số ${ts.maMau}${ts.hanDung && `, HSD ${showDay(ts.hanDung)}`}`,
    ...formOf(sheet),
    signs: ['Người kiểm tra', 'Phụ trách phòng'],
    body: html`${factsTable([
        ['Thiết bị', nameOfChecked(sheet)],
        ['Chỉ tiêu', `${ts.chiTieuTen}${ts.donVi ? ` (${ts.donVi})` : ''}`],
        ['Trung bình', limits ? showValue(limits.mean, ts) : ''],
        ['± SD', limits ? span(limits.low, limits.high) : ''],
        ['Max – Min', limits ? span(limits.min, limits.max) : ''],
        ['Số lần đo', dongDo.length],
      ])}
      <img src=${image} alt="Biểu đồ kiểm soát" style="box-sizing:border-box;width:100%;border:1px solid #bbb" />
      <p>
        <b>Cách đọc:</b> điểm trong ±SD — tiếp tục sử dụng. Ngoài ±SD nhưng trong Max–Min — tiếp tục sử dụng và báo nhân
        viên bảo trì. Ngoài Max–Min — ngừng sử dụng và báo nhân viên bảo trì.
      </p>
      <p>
        <b>Quy tắc chuỗi:</b> 5 ngày liên tục lệch cùng một phía ngoài ±SD → báo bảo trì. 4/5 ngày ngoài ±SD (chỉ
        Mooney, HD-QLCL-14 mục a) → kiểm tra lại mẫu kiểm soát. 5 ngày ngoài ±SD ngẫu nhiên hai phía → vẫn dùng tiếp.
      </p>`,
  })
}
