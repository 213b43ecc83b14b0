// Control sheets on paper: the sheet with its readings, and its chart.
import { html } from 'lit-html'
import type { ControlSheet } from '#records/laboratory-registers'
import { judgedControls, showValue } from '#src/chatluong/registers/stability/core/stability-rules'
import { factsTable, printRegister, printTable } from '#src/chatluong/register-frame/register-print'
import { showDay } from '#utils/dates'
import { controlHead } from './stability-head'

const form = 'KT-ONDINH'
const subtitle = ({ maPhieu }: ControlSheet) => `ISO/IEC 17025 §6.4.10 — phiếu ${maPhieu}`
/**
 * The first signature is a pair of title and name, the second a title alone; `as const` keeps the
 * pair a tuple instead of an array of strings.
 */
const signs = ({ nguoiLap }: ControlSheet) => [['Người lập', nguoiLap] as const, 'Phụ trách phòng']

/**
 * One row for each entry of `judgedControls`: `d` holds the reading, `kl` and `vp` what was
 * concluded from it. The conclusion joins the text of `kl` with those of `vp` by "; " and leaves
 * out empty ones, so one text and two more give "a; b; c".
 */
export function printControlSheet(sheet: ControlSheet) {
  const { ts } = sheet
  printRegister({
    title: 'Phiếu kiểm tra độ ổn định thiết bị',
    name: `Phiếu kiểm tra ${sheet.maPhieu}`,
    subtitle: subtitle(sheet),
    form,
    signs: signs(sheet),
    body: [
      factsTable(controlHead(sheet)),
      printTable(judgedControls(sheet), [
        { label: 'Ngày', show: ({ d }) => showDay(d.ngay), centred: true },
        { label: 'Số đọc', show: ({ d }) => showValue(d.soDoc, ts), centred: true },
        { label: `Giá trị (${ts.donVi})`, show: ({ d }) => showValue(d.giaTri, ts), centred: true },
        { label: 'Kết luận', show: ({ kl, vp }) => [kl.chu, ...vp.map(({ chu }) => chu)].filter(Boolean).join('; ') },
        { label: 'Xử lý', show: ({ d }) => d.xuLy },
        { label: 'Người kiểm', show: ({ d }) => d.nguoiKiem },
      ]),
    ],
  })
}

/**
 * Takes the first image of the list and ignores others. Head, form code and signatures are those
 * of the printed sheet, so both papers can be matched. `border-box` counts the border within the
 * full width, which keeps the image from running over the edge.
 */
export function printControlChart(sheet: ControlSheet, [image]: readonly string[]) {
  printRegister({
    title: 'Biểu đồ độ ổn định thiết bị',
    name: `Biểu đồ ${sheet.maPhieu}`,
    subtitle: subtitle(sheet),
    form,
    wide: true,
    signs: signs(sheet),
    body: html`${factsTable(controlHead(sheet))}
      <img src=${image} alt="Biểu đồ" style="box-sizing:border-box;width:100%;border:1px solid #bbb" />`,
  })
}
