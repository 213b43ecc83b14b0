// The ranking of lots for shipment: what it says of each lot, and the same as cells of a spreadsheet.
import type { JudgedIndicator } from '#records/laboratory-standards'
import { escapeHtml } from '#utils/html'
import { resultDecimals, statistics, type SvrLot, valuesOf } from '#chatluong/verdicts/core/evaluate'
import { figureTitles } from '#chatluong/reports/core/summary-report'

type Figure = 'mean' | 'sd3' | 'max' | 'min'
interface Block {
  /** The field of the row that has these figures. */
  field: 'cb' | 'tro' | 'bh' | 'ni' | 'po' | 'pri' | 'mau' | 'ml'
  of: JudgedIndicator
  title: string
  figures: readonly Figure[]
}
const spread: readonly Figure[] = ['mean', 'sd3', 'max']
const top: readonly Figure[] = ['mean', 'max']
const both: readonly Figure[] = ['min', 'mean', 'max']
export const rankingBlocks: readonly Block[] = [
  { field: 'cb', of: 'CB', title: 'Tạp chất (%)', figures: spread },
  { field: 'tro', of: 'TRO', title: 'Tro (%)', figures: spread },
  { field: 'bh', of: 'BH', title: 'Bay hơi (%)', figures: top },
  { field: 'ni', of: 'NITO', title: 'Nitơ (%)', figures: top },
  { field: 'po', of: 'P0', title: 'P₀', figures: both },
  { field: 'pri', of: 'PRI', title: 'PRI', figures: both },
  { field: 'mau', of: 'MAU', title: 'Màu', figures: both },
  { field: 'ml', of: 'ML', title: 'Mooney', figures: both },
]
export const rankingColumns = rankingBlocks.flatMap(({ title, figures }) =>
  figures.map((figure) => ({ ten: figureTitles[figure], nhom: title })),
)

/** Figures are texts with a decimal point, "-" without results: `showFigure` writes them for people. */
export interface RankedLot extends Record<Block['field'], readonly string[]> {
  lot: string
  /** The factory's number. */
  nm: string
  grade: string
  xepLoai: string
  /** How it was shipped; '' while it was not. */
  xuat: string
  /** What was tested again. */
  kiem: string
}

export function rankingFigures(lot: SvrLot) {
  const figures = {} as Record<Block['field'], readonly string[]>
  for (const { field, of, figures: wanted } of rankingBlocks) {
    const found = statistics(valuesOf(lot, of), resultDecimals[of])
    figures[field] = wanted.map((figure) => (found ? found[figure].toFixed(resultDecimals[of]) : '-'))
  }
  return figures
}

export const figuresIn = (row: RankedLot) => rankingBlocks.flatMap(({ field }) => row[field])
export const showFigure = (figure: string) => figure.replace('.', ',')

// ---- for the clipboard

const cellsOf = (row: RankedLot) => [row.lot, row.nm, row.grade, ...figuresIn(row), row.xepLoai]

/** Numbers keep their decimals, and everything else stays a text: "1-12" would become a date. */
function cell(text: string) {
  const number = /^-?\d+(?:\.(\d+))?$/.exec(text)
  if (!number) return `<td style="mso-number-format:'\\@'">${escapeHtml(text)}</td>`
  const format = number[1] ? `0\\.${'0'.repeat(number[1].length)}` : '0'
  return `<td x:num="${text}" style="mso-number-format:'${format}'">${text}</td>`
}

export function asSpreadsheet(rows: readonly RankedLot[]) {
  const cells = rows.map(cellsOf)
  const lines = cells.map((row) => `<tr>${row.map(cell).join('')}</tr>`).join('')
  return {
    html: `<html xmlns:x="urn:schemas-microsoft-com:office:excel"><head><meta charset="utf-8"></head><body><table>${lines}</table></body></html>`,
    text: cells.map((row) => row.join('\t')).join('\r\n'),
  }
}
