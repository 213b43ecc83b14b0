// The workbook as a template: the year as it stands here, for the technical department to go on with.
import type { YearConfig } from '#records/fertiliser'
import { type Cell, type PlainSheet, saveSheets } from '#utils/papers/excel'
import { amountsByKind, fertiliserPrices } from './calculations'
import { PP_MD, FERTILISER_LETTERS } from './constants'
import { programme } from './programme'
import { COLUMNS, SHEETS, ALLOCATION_ROWS } from './workbook'

/**
 * The first name of a column is the one written; any others are only for finding it when reading.
 * The order of COLUMNS is that of the cells, so rows below must list their values in the same
 * order.
 */
const heads = (columns: Record<string, readonly string[]>) => Object.values(columns).map(([name]) => name!)
/**
 * Four counts in one cell, such as "1/0/-2/0", as docWorkbook reads them back. All zeros give an
 * empty cell.
 */
const bags = (list: unknown) => (amountsByKind(list).some(Boolean) ? amountsByKind(list).join('/') : '')

/** Rows of the configuration by team, and of its manual rounding. */
function allocations({ phanBo = {}, phanBoMua = {} }: Partial<YearConfig>): Cell[][] {
  // Teams from either side, so one with only bought amounts still gets its rows.
  const teams = [...new Set([...Object.keys(phanBo), ...Object.keys(phanBoMua)])].sort()
  // One row for each way in ALLOCATION_ROWS, also where nothing is stored. Amounts for 'mua' come
  // from phanBoMua, the others from phanBo.
  return teams.flatMap((team) =>
    (Object.keys(ALLOCATION_ROWS) as (keyof typeof ALLOCATION_ROWS)[]).map((way) => [
      team,
      ALLOCATION_ROWS[way],
      ...amountsByKind(way === 'mua' ? phanBoMua[team] : phanBo[team]?.[way]),
    ]),
  )
}

/**
 * Builds all sheets from the loaded `programme`, so the year must be loaded first. The diary gets
 * its headings only: its rows are for the department to fill in.
 */
export function templateSheets(): PlainSheet[] {
  const { nam, plans, cfg } = programme
  // Keys from both the amounts and the notes, so a note without amounts keeps its row. A key such
  // as 'VA|VC' is split below into the cells for team and `cocau`.
  const rounding = Object.keys({ ...cfg?.tronKH, ...cfg?.ghiChuKH })
  return [
    {
      name: SHEETS.chung,
      rows: [
        ['Mục', 'Giá trị'],
        ['Năm', nam],
        ...FERTILISER_LETTERS.map((name, kind) => [`Đơn giá ${name} (đ/kg)`, fertiliserPrices(cfg)[kind]]),
        ['PP bón', (cfg?.ppList ?? PP_MD).join('; ')],
      ],
    },
    {
      name: SHEETS.plans,
      rows: [
        heads(COLUMNS.plans),
        ...plans.map((plan) => [
          plan.loCode,
          plan.tenLo,
          plan.doi,
          plan.vc,
          plan.namTrong,
          plan.bienThe,
          plan.cocau,
          plan.cocauKH,
          plan.pp,
          plan.tkHang,
          plan.dt,
          plan.dtGiam,
          bags(plan.cd1),
          bags(plan.cd2),
          plan.ghiChu,
        ]),
      ],
    },
    { name: SHEETS.diary, rows: [heads(COLUMNS.diary)] },
    {
      name: SHEETS.doses,
      rows: [
        heads(COLUMNS.doses),
        ...(cfg?.dinhLuong ?? []).map((row) => [
          row.vc,
          row.namTrong,
          row.cocau,
          ...amountsByKind(row.l1),
          ...amountsByKind(row.l2),
        ]),
      ],
    },
    { name: SHEETS.allocation, rows: [heads(COLUMNS.allocation), ...allocations(cfg ?? {})] },
    {
      name: SHEETS.rounding,
      rows: [
        heads(COLUMNS.rounding),
        ...rounding.map((key) => [...key.split('|'), ...amountsByKind(cfg?.tronKH?.[key]), cfg?.ghiChuKH?.[key]]),
      ],
    },
  ]
}

export const downloadTemplate = () => saveSheets(templateSheets(), `Theo_doi_bon_phan_${programme.nam}.xlsx`)
