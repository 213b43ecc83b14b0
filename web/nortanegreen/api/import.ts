// Inventory lines from a spreadsheet: its structure with a suggested mapping, and what each row would become.
import { FACTOR_PROBLEMS, ThuVienEF } from '#nortanegreen/engine/emission-factors'
import { siteKey } from '#nortanegreen/store/entries'
import { dayOf } from '#utils/dates'
import { belowHeading, isFailed, isTotal, readTable, readSheets, type ReadSheet } from '#utils/papers/excel'
import { amountsOf } from '#utils/numbers'
import { normCode } from '#utils/text'
import type { ImportAnalysis, ImportField, ImportLine, ImportRequest, ImportSheet } from './contract'

/** Field, its label, and the headings under which workbooks have it. */
const FIELDS: [ma: string, nhan: string, headings: string[]][] = [
  [
    'ten_vat_tu',
    'Tên vật tư / hoạt động',
    ['Tên vật tư', 'Vật tư', 'Tên hoạt động', 'Hoạt động', 'Thông số', 'Nội dung', 'Tên'],
  ],
  ['so_luong', 'Số lượng', ['Số lượng', 'Lượng', 'Khối lượng', 'Tổng lượng']],
  ['don_vi', 'Đơn vị tính', ['Đơn vị tính', 'ĐVT', 'Đơn vị']],
  ['dia_diem', 'Địa điểm', ['Địa điểm', 'Nhà máy', 'Nông trường', 'Đội', 'Cơ sở']],
  ['nhom', 'Nhóm', ['Nhóm', 'Nhóm vật tư', 'Loại vật tư']],
  ['ef_code', 'Mã hệ số phát thải', ['Mã EF', 'EF code', 'Mã hệ số', 'EF']],
  ['ma_san_pham', 'Mã sản phẩm', ['Mã sản phẩm', 'Sản phẩm', 'Chủng loại']],
  ['evidence_id', 'Mã bằng chứng', ['Mã bằng chứng', 'Bằng chứng', 'Evidence']],
  ['chung_tu', 'Chứng từ', ['Chứng từ', 'Số chứng từ', 'Hóa đơn']],
  ['chu_du_lieu', 'Chủ dữ liệu', ['Chủ dữ liệu', 'Bộ phận', 'Người cung cấp']],
  ['trang_thai', 'Trạng thái', ['Trạng thái', 'Tình trạng']],
  ['ngay_cap_nhat', 'Ngày cập nhật', ['Ngày cập nhật', 'Ngày']],
  ['ghi_chu', 'Ghi chú', ['Ghi chú']],
]
/**
 * This set only feeds bat_buoc in truongDich; analyse tests the same two fields by name itself, so
 * a change here needs one there too.
 */
const REQUIRED = new Set(['ten_vat_tu', 'so_luong'])

export const truongDich = (): ImportField[] => FIELDS.map(([ma, nhan]) => ({ ma, nhan, bat_buoc: REQUIRED.has(ma) }))

/** 0 → A, 26 → AA */
const letters = (column: number): string =>
  (column >= 26 ? letters(Math.floor(column / 26) - 1) : '') + String.fromCharCode(65 + (column % 26))
/**
 * Null and undefined become '', while 0 stays "0". Line breaks inside a cell collapse to one
 * space, so a wrapped heading reads as one line.
 */
const textOf = (cell: unknown) =>
  String(cell ?? '')
    .replace(/\s+/g, ' ')
    .trim()

/**
 * chi_so counts within the row arrays, while chu_cai adds left to it: with left = 2 the first
 * column is index 0 but letter C. Mappings must carry chi_so, since analyse indexes rows directly.
 */
function structure({ name, rows, left = 0 }: ReadSheet): ImportSheet {
  const names = Object.fromEntries(FIELDS.map(([code, , headings]) => [code, headings]))
  const table = readTable(rows, names, ['ten_vat_tu'])
  // Fallback for a table whose headings aren't recognised: the first of the top 40 rows with at
  // least two text cells. One text cell is not enough, so a lone title line is passed over. The
  // result is -1 if there is none.
  const named = rows
    .slice(0, 40)
    .findIndex((row) => row.filter((cell) => typeof cell === 'string' && cell.trim()).length > 1)
  const heading = table?.heading ?? named
  // Rows may differ in length and end in blanks, so the width reaches only to the last cell with
  // text in any row.
  let width = 0
  for (const row of rows) for (let at = width; at < row.length; at++) if (textOf(row[at])) width = at + 1
  const columns = Array.from({ length: width }, (_, index) => ({
    chi_so: index,
    chu_cai: letters(left + index),
    tieu_de: textOf(rows[heading]?.[index]),
  }))
  const filled = rows.slice(belowHeading(rows, heading)).filter((row) => row.some((cell) => textOf(cell)))
  // dong_tieu_de counts from 1, with null for no heading. goi_y comes from the recognised table
  // alone; a heading found by the fallback gives titles but no suggested mapping.
  return {
    ten: name,
    so_dong: rows.length,
    dong_tieu_de: heading < 0 ? null : heading + 1,
    cot: columns,
    goi_y: { ...(table?.columns as Record<string, number> | undefined) },
    xem_truoc: filled
      .slice(0, 8)
      .map((row) => Object.fromEntries(columns.map((one) => [one.chu_cai, row[one.chi_so] ?? '']))),
  }
}

/**
 * Both docCauTruc and phanTich read through here with the same options, so that a column index
 * chosen from the structure means the same cell during the analysis.
 */
const sheetsOf = (file: Blob) => readSheets(file, { merged: true })

export const docCauTruc = async (file: Blob) => ({
  sheet: (await sheetsOf(file))
    .filter(({ rows }) => rows.some((row) => row.some((cell) => textOf(cell))))
    .map(structure),
})

/** "31/12/2025", or a spreadsheet's number of days; a small number is a year that somebody typed. */
const ngay = (cell: unknown) =>
  typeof cell === 'string' || (typeof cell === 'number' && cell > 10_000) ? dayOf(cell) : ''

/**
 * Sorts each row below the heading into loi, which drops it, or dong, where canh_bao may carry
 * warnings. Nothing is stored here.
 */
export function analyse(rows: readonly (readonly unknown[])[], request: ImportRequest): ImportAnalysis {
  const { anh_xa, lop, quy_tac_phan_bo, dia_diem_mac_dinh } = request
  // Compared with undefined because 0 is a valid index, the first column.
  if (anh_xa.ten_vat_tu === undefined || anh_xa.so_luong === undefined)
    throw new Error('Chọn cột cho tên vật tư và số lượng trước khi phân tích')
  // Keyed by the normalised code and holding the code as the request spells it, so that variants
  // of a typed code end up as one.
  const products = new Map(request.ma_san_pham.map((code) => [normCode(code), code]))
  // Left undefined when the request brings no list; the warning about new places is then skipped.
  // The factors below work the same way.
  const sites = request.dia_diem && new Set(request.dia_diem.map(siteKey))
  const factors = request.he_so && new ThuVienEF(request.he_so)
  /** Megawatt hours with a factor for kilowatt hours, or a mistyped code: the line would count for nothing. */
  function factorFault(code: string | null, unit: string | null) {
    const { ly_do, so_khop } = (code && factors?.tra(code, unit)) || { ly_do: null, so_khop: '' }
    return ly_do && ly_do !== FACTOR_PROBLEMS.DONG_GHI_NHAN && `${code}: ${so_khop}, dòng sẽ không vào CFP`
  }
  const problems: ImportAnalysis['loi'] = []
  const lines: ImportLine[] = []
  // The request counts the heading row from 1, belowHeading from 0. Without a heading the data
  // begins at the first row.
  const first = request.dong_tieu_de ? belowHeading(rows, request.dong_tieu_de - 1) : 0
  // The reader gets the whole quantity column below the heading first and is then applied to
  // single cells.
  const readAmount = amountsOf(rows.slice(first).map((row) => row[anh_xa.so_luong!]))
  // Walks all rows rather than a slice, so that at + 1 remains the row's number in the sheet's
  // rows for dong_nguon.
  for (const [at, row] of rows.entries()) {
    if (at < first) continue
    const cell = (field: string) => (anh_xa[field] === undefined ? '' : row[anh_xa[field]])
    const read = (field: string) => textOf(cell(field)) || null
    const [dong_nguon, material, amount] = [at + 1, read('ten_vat_tu'), cell('so_luong')]
    // A row that is blank in all mapped columns is skipped without a message and counts in neither
    // total, even if an unmapped column has text.
    if (!Object.keys(anh_xa).some(read)) continue
    const quantity = readAmount(amount)
    // Looks at all mapped columns, not just the quantity: a failed formula in the notes rejects
    // the row too.
    const failed = Object.keys(anh_xa).map(cell).find(isFailed)
    // The first reason that applies wins. A blank quantity is no error and goes on as null with a
    // warning; text that can't be read as a number is one. Zero passes.
    const thong_bao = !material
      ? 'Thiếu tên vật tư'
      : failed
        ? `Công thức lỗi ${failed}`
        : isTotal(material)
          ? 'Dòng tổng, không phải dòng dữ liệu'
          : quantity === null && textOf(amount)
            ? `Số lượng "${textOf(amount)}" không phải số`
            : (quantity ?? 0) < 0
              ? `Số lượng âm: ${textOf(amount)}` // one such line would keep all others from being written
              : ''
    // A missing name already sets thong_bao; the second test tells the compiler that material is a
    // string from here on.
    if (thong_bao || !material) {
      problems.push({ dong: dong_nguon, ten_vat_tu: material ?? '', thong_bao })
      continue
    }
    // A code that isn't in the product list is kept as typed, so that the warning below can quote
    // it.
    const [typed, dia_diem, don_vi] = [read('ma_san_pham'), read('dia_diem') ?? dia_diem_mac_dinh, read('don_vi')]
    const ma_san_pham = typed && (products.get(normCode(typed)) ?? typed)
    const direct = quy_tac_phan_bo === 'TRUC_TIEP'
    // What ngay can't take stays as text: the number 2025 is not above 10,000, so it is kept as
    // "2025".
    const date = cell('ngay_cap_nhat')
    const others = {
      ...Object.fromEntries(
        ['evidence_id', 'chung_tu', 'chu_du_lieu', 'trang_thai', 'ghi_chu'].map((field) => [field, read(field) ?? '']),
      ),
      ngay_cap_nhat: ngay(date) || textOf(date),
    }
    // Warnings don't hold a line back. The filter on type removes the false and null left by
    // checks that have nothing to report.
    const canh_bao = [
      quantity === null && 'Chưa có số lượng',
      !don_vi && 'Thiếu đơn vị tính',
      don_vi && factorFault(read('ef_code'), don_vi),
      !dia_diem && 'Chưa có địa điểm',
      dia_diem && sites && !sites.has(siteKey(dia_diem)) && `Địa điểm ${dia_diem} chưa có, sẽ được tạo mới`,
      /^\d+\/\d+\/\d+$/.test(others.ngay_cap_nhat) && `Không có ngày ${others.ngay_cap_nhat}`,
      direct && !ma_san_pham && 'Chưa có mã sản phẩm',
      ma_san_pham && !products.has(normCode(ma_san_pham)) && `Mã sản phẩm ${ma_san_pham} không có trong danh mục`,
    ].filter((one) => typeof one === 'string')
    lines.push({
      dong_nguon,
      lop,
      quy_tac_phan_bo,
      dia_diem,
      nhom: read('nhom'),
      ten_vat_tu: material,
      so_luong: quantity,
      don_vi,
      ef_code: read('ef_code'),
      // Shared lines belong to no single product.
      ma_san_pham: direct ? ma_san_pham : null,
      canh_bao,
      khac: others,
    })
  }
  // so_canh_bao adds up messages, not lines: one line with three warnings counts 3. thieu_ef looks
  // at accepted lines only.
  return {
    tom_tat: {
      so_dong_hop_le: lines.length,
      so_dong_loi: problems.length,
      so_canh_bao: lines.reduce((sum, { canh_bao }) => sum + canh_bao.length, 0),
      thieu_ef: lines.filter(({ ef_code }) => !ef_code).length,
    },
    loi: problems,
    dong: lines,
  }
}

export async function phanTich(file: Blob, request: ImportRequest) {
  const sheet = (await sheetsOf(file)).find(({ name }) => name === request.sheet)
  if (!sheet) throw new Error(`Tệp không có sheet ${request.sheet}`)
  return analyse(sheet.rows, request)
}
