// Monitoring sheets on paper: the sheet with its readings, and its charts.
import { html } from 'lit-html'
import type { EnvSheet } from '#records/laboratory-registers'
import {
  effectiveRange,
  hasEnded,
  type JudgedReading,
  judgedReadings,
  prescribedRange,
  quantities,
  slotOf,
} from '#chatluong/registers/environment/core/environment-rules'
import { factsTable, printRegister, printTable } from '#chatluong/register-frame/register-print'
import { showDay, today } from '#utils/dates'
import { headOf, periodOf, valueColumns } from './environment-head'

/** One that has ended was signed on the form of that day. */
const formOf = (sheet: EnvSheet) => ({
  form: 'KT-MOITRUONG',
  signedOn: hasEnded(sheet, today()) ? sheet.ts.hanHC : undefined,
})
/**
 * A signature is either a pair of role and name or a role alone, whose name is left open. The
 * const assertion keeps the pair a tuple, where TypeScript would otherwise widen it to an array.
 */
const signs = ({ ts }: EnvSheet) => [['Người theo dõi', ts.nguoiTheoDoi] as const, 'Phụ trách phòng']
/**
 * Shared by both printed papers, so that the chart and the sheet can be matched by their code.
 */
const subtitle = ({ maPhieu }: EnvSheet) => `ISO/IEC 17025 §6.3 — phiếu ${maPhieu}`

/**
 * The readings are judged again at printing, from the sheet as it is handed in. A reading without
 * violations joins to an empty text and is printed as "Đạt".
 */
export function printSheet(sheet: EnvSheet) {
  printRegister({
    title: 'Phiếu theo dõi nhiệt độ và ẩm độ',
    name: `Phiếu theo dõi ${sheet.maPhieu}`,
    subtitle: subtitle(sheet),
    ...formOf(sheet),
    signs: signs(sheet),
    body: [
      factsTable(headOf(sheet)),
      printTable(judgedReadings(sheet), [
        { label: 'Ngày', show: ({ d }) => showDay(d.ngay), centred: true },
        { label: 'Buổi', show: ({ d }) => slotOf(d) },
        ...valueColumns(sheet).map(({ label, show }) => ({
          label,
          // The columns of valueColumns take a bare reading, while the rows here are judged ones,
          // so each is unwrapped first.
          show: ({ d }: JudgedReading) => show(d),
          centred: true,
        })),
        { label: 'Đánh giá', show: ({ vp }) => vp.join('; ') || 'Đạt' },
        { label: 'Xử lý', show: ({ d }) => d.xuLy },
        { label: 'Người ghi', show: ({ d }) => html`<span style="white-space:nowrap">${d.nguoiGhi}</span>` },
      ]),
    ],
  })
}

/** An image for each quantity, where there is one. */
export function printCharts(sheet: EnvSheet, images: readonly string[]) {
  // The images are matched to quantities by position, so they must come in the order of canvases.
  // A place without an image is skipped and does not shift the next one.
  const { ts, maPhieu } = sheet
  // Serves both counts in the facts table. The outside count takes readings, not reasons: one with
  // two violations adds 1. A count of 0 there is printed as "không lần nào", whereas a total of 0
  // stays a figure.
  const readings = judgedReadings(sheet)
  printRegister({
    title: 'Biểu đồ theo dõi nhiệt độ – ẩm độ',
    name: `Biểu đồ theo dõi ${maPhieu}`,
    subtitle: subtitle(sheet),
    ...formOf(sheet),
    signs: signs(sheet),
    body: html`${factsTable([
        ['Địa điểm', ts.tenKhuVuc],
        ['Thời gian', periodOf(sheet)],
        ['Quy định', prescribedRange(ts) || '—'],
        ['Giới hạn hiệu dụng', effectiveRange(ts)],
        ['Số lần ghi', readings.length],
        ['Ngoài ngưỡng', readings.filter(({ vp }) => vp.length).length || 'không lần nào'],
      ])}
      ${quantities.map(
        ({ name }, at) =>
          images[at] &&
          html`<img
            src=${images[at]}
            alt=${name}
            style="box-sizing:border-box;width:100%;margin-bottom:8px;border:1px solid #bbb"
          />`,
      )}
      <p style="margin:0;font-size:9.5pt;font-style:italic">
        Đường nét đứt là giới hạn hiệu dụng, đã thu hẹp hai đầu theo độ không đảm bảo đo của nhiệt ẩm kế.
      </p>`,
  })
}
