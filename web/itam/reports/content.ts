// What the monthly report says: blocks of markup that serve both the PDF and the Word file.
import { figures } from '#itam/core/figures'
import { configInfo, machineAge, osNameOf } from '#itam/core/hardware'
import { issues } from '#itam/core/state'
import { type Device, deviceLabel, devDeptLabel } from '#itam/page'
import { today } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { mean, sum } from '#utils/numbers'
import { settings } from '#utils/settings'

const cell = 'border:1px solid #94a3b8;padding:3px 5px;text-align:left;vertical-align:top'

/** In percent, by the length of their texts: the pieces of a long table have the same columns. */
function widths(head: readonly string[], rows: readonly (readonly unknown[])[]) {
  // A column needs its longest text plus the mean length plus 4. Lengths 3, 10 and 20 give 20 + 11
  // + 4 = 35; beside one other column that needs 65, this one gets 35%.
  const needs = head.map((name, at) => {
    // Missing values count as empty text. The limit of 60 keeps one very long text from squeezing
    // the other columns.
    const lengths = [name, ...rows.map((row) => row[at])].map((text) => Math.min(String(text ?? '').length, 60))
    return Math.max(...lengths) + (mean(lengths) ?? 0) + 4
  })
  // Each share is rounded by itself, so the sum may miss 100: three equal columns get 33 each, 99
  // together.
  return needs.map((one) => Math.round((one / sum(needs)) * 100))
}

/** A long table in pieces that repeat its head; the first carries the title. */
function tblBlocks(title: string, head: readonly string[], rows: readonly (readonly unknown[])[], size: number) {
  const blocks: string[] = []
  // Measured over all rows before they are cut, otherwise each piece would get columns of its own
  // width.
  const shares = widths(head, rows)
  const heads = head
    .map(
      (one, at) =>
        `<th width="${shares[at]}%" style="${cell};width:${shares[at]}%;background:#f1f5f9;white-space:nowrap">${escapeHtml(one)}</th>`,
    )
    .join('')
  // With a size of 28, 60 rows become pieces of 28, 28 and 4, and the title stands where `from` is
  // 0. Without rows the loop does not run, and neither title nor head appears.
  for (let from = 0; from < rows.length; from += size) {
    const lines = rows
      .slice(from, from + size)
      .map((row) => `<tr>${row.map((one) => `<td style="${cell}">${escapeHtml(one)}</td>`).join('')}</tr>`)
    blocks.push(
      `${from ? '' : `<p style="margin:0 0 4px;font-weight:bold;font-size:13px;page-break-after:avoid">${escapeHtml(title)}</p>`}<table width="100%" style="width:100%;border-collapse:collapse;font-size:12px"><thead><tr>${heads}</tr></thead><tbody>${lines.join('')}</tbody></table>`,
    )
  }
  return blocks
}

/** Draws a chart of these counts and answers its image. */
export type Draw = (type: 'doughnut' | 'bar', labels: string[], values: number[]) => Promise<string>

/**
 * Rows in one piece of a table. For the PDF each piece becomes one picture that is placed as a
 * whole, so this number also limits how tall such a picture grows.
 */
const MAX_ROWS = 28

/**
 * The blocks stand in the order of the paper. The footer is kept apart because the PDF hands its
 * height to the layout separately, while the Word file puts it after the last block.
 */
export interface Content {
  blocks: string[]
  footer: string
  /** "05/2026". */
  month: string
}

/** `departments`: names of those to which the person is limited: his computers are not the company's. */
export async function reportContent(
  devices: readonly Device[],
  volume: boolean,
  draw: Draw,
  departments?: readonly string[],
): Promise<Content> {
  // The parts stay texts and so keep their leading zeros: "2026-05-09" gives the month "05/2026"
  // and the day "09".
  const [year, number, day] = today().split('-') as [string, string, string]
  const month = `${number}/${year}`
  const now = figures(devices, volume, devDeptLabel)
  // Splits the pairs into two lists in the same order, as a label finds its value by position.
  // Drawing is left to the caller's `draw`, so nothing here touches a canvas.
  const image = async (title: string, type: 'doughnut' | 'bar', counts: [string, number][]) => {
    const address = await draw(
      type,
      counts.map(([label]) => label),
      counts.map(([, value]) => value),
    )
    return `<p style="margin:0;font-weight:bold;font-size:13px;page-break-after:avoid">${escapeHtml(title)}</p><img src="${address}" width="420" alt="${escapeHtml(title)}">`
  }
  const charts: string[] = []
  // One chart is awaited before the next begins, which keeps them in this order and has one
  // drawing at work at a time.
  for (const [title, type, counts] of [
    ['Hệ điều hành', 'doughnut', now.systems],
    ['Đơn vị có nhiều máy nhất', 'bar', now.departments],
    ['Tình trạng', 'bar', now.health],
  ] as const)
    charts.push(await image(title, type, counts))

  // A computer without issues gives an empty array and leaves no row; one with two issues gives a
  // single row with both, joined by "; ".
  const attention = devices.flatMap((device) => {
    const found = issues(device, volume)
    return found.length ? [[deviceLabel(device), devDeptLabel(device), found.join('; ')]] : []
  })
  // `departments` adds a line under the title that names the limit. Without it the heading speaks
  // for the whole company.
  return {
    month,
    blocks: [
      `<div style="text-align:center"><div>${escapeHtml(settings.companyName)}</div><div style="font-size:20px;font-weight:bold">BÁO CÁO TÀI SẢN CNTT</div><div>Tháng ${month}</div>${departments ? `<div>Chỉ gồm máy của: ${escapeHtml(departments.join(', '))}</div>` : ''}</div>`,
      ...tblBlocks(
        '1. Số liệu chung',
        ['Chỉ số', 'Giá trị'],
        [
          ['Tổng máy', now.total],
          ['Đang online', `${now.online}%`],
          ['Win đã kích hoạt', `${now.activated}%`],
          ['AV bảo vệ tốt', `${now.protected}%`],
          ['Office chưa KH', now.office],
          ['Cần chú ý', now.issues],
          ['PM kiểm soát', now.watched],
        ],
        MAX_ROWS,
      ),
      ...charts,
      ...tblBlocks('2. Máy cần chú ý', ['Máy', 'Đơn vị', 'Vấn đề'], attention, MAX_ROWS),
      ...tblBlocks(
        '3. Danh sách máy',
        ['Máy', 'Đơn vị', 'Hệ điều hành', 'Cấu hình', 'Tuổi (năm)'],
        devices.map((device) => [
          deviceLabel(device),
          devDeptLabel(device),
          osNameOf(device.summary),
          configInfo(device).label,
          machineAge(device),
        ]),
        MAX_ROWS,
      ),
    ],
    footer: `<table width="100%" style="width:100%;text-align:center"><tr><td width="50%" style="width:50%"></td><td align="center" style="text-align:center">Ngày ${day} tháng ${number} năm ${year}<br><b>Người lập báo cáo</b><br><br><br></td></tr></table>`,
  }
}
