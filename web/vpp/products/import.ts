// New products from an Excel file: shown beside the catalogue first, then added together.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SUPPLY_PRODUCTS } from '#records/supplies'
import { newCode } from '#utils/codes'
import { db, doc, serverTimestamp, writeBatch } from '#utils/db'
import {
  belowHeading,
  isFailed,
  isHeadAgain,
  maybeDay,
  isTotal,
  readSheets,
  readTable,
  saveSheets,
} from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { unaccented, oneLine, plainCode } from '#utils/text'
import { PRODUCT_GROUPS } from '#vpp/constants'
import { khoaTen } from '#vpp/letters/core/matching'
import { everyProduct, reloadProducts } from './products'

export interface ImportRow {
  /** From the start: sent twice, it is stored once. */
  id: string
  name: string
  unit: string
  category: string
  isDuplicate: boolean
  isValid: boolean
}

const text = oneLine
/** What letters take for one product is one: "GIẤY A4 70 GSM", "Giấy A4 70gsm". */
const nameKey = (name: string) => khoaTen(plainCode(name))
const nameKeys = (names: readonly string[]) => new Set(names.map(nameKey))
const groupOf = (typed: string) =>
  Object.keys(PRODUCT_GROUPS).find((group) => unaccented(group) === unaccented(typed)) ?? 'Văn phòng'

const heads = {
  number: ['STT', 'TT'],
  name: ['Tên sản phẩm', 'Tên', 'Sản phẩm', 'Mặt hàng', 'Văn phòng phẩm'],
  unit: ['Đơn vị tính', 'ĐVT', 'Đơn vị'],
  category: ['Danh mục', 'Nhóm', 'Loại'],
}
/** Where they stand when no heading says so. */
const usual = { number: 0, name: 1, unit: 2, category: 3 }

/** The products below the headings; without these the first row is none. */
export function importRows(sheet: readonly unknown[][], catalogue: readonly string[]): ImportRow[] {
  const known = nameKeys(catalogue)
  const table = readTable(sheet, heads, ['name'])
  const head = table ? sheet[table.heading]! : []
  const columns = table?.columns ?? usual
  const rows = sheet.slice(table ? belowHeading(sheet, table.heading) : 1)
  const cell = (row: readonly unknown[], key: keyof typeof usual) =>
    text(row[columns[key] ?? (text(head[usual[key]]) ? -1 : usual[key])])
  const isNumbered = rows.some((row) => /^\d+$/.test(cell(row, 'number')) && cell(row, 'unit'))
  return rows
    .filter(
      (row) =>
        String(row[columns.name!] ?? '') !== '' &&
        !isTotal(row[columns.name!]) &&
        !isHeadAgain(row, head.map(unaccented)),
    )
    .map((row) => {
      const [name, unit, category] = [plainCode(cell(row, 'name')), cell(row, 'unit'), cell(row, 'category')]
      const isDuplicate = known.has(nameKey(name))
      // Groups, and who signs the list, have neither a number nor a unit.
      const isValid =
        !!name &&
        ![name, unit, category].some(isFailed) &&
        !maybeDay(row[columns.name!]) &&
        (!isNumbered || !!unit || /^\d+$/.test(cell(row, 'number')))
      if (isValid) known.add(nameKey(name))
      return { id: newCode(), name, unit: unit || 'Cái', category: groupOf(category), isDuplicate, isValid }
    })
}

let importProductsData: ImportRow[] = []
const newRows = () => importProductsData.filter(({ isValid, isDuplicate }) => isValid && !isDuplicate)
let dialog: ReturnType<typeof openDialog> | undefined

const catalogueNames = async () => (await everyProduct()).map(({ name }) => name)

export async function handleExcelFile(file?: File) {
  if (!file) return
  const isWorkbook =
    /\.xlsx?$/i.test(file.name) ||
    ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'application/vnd.ms-excel'].includes(
      file.type,
    )
  if (!isWorkbook) return showToast('Vui lòng chọn file Excel (.xlsx hoặc .xls)', 'error')
  try {
    const [sheets, names] = await Promise.all([readSheets(file, { merged: true }), catalogueNames()])
    importProductsData = sheets.reduce<ImportRow[]>((found, { rows }, at) => {
      if (at && !readTable(rows, heads, ['name', 'unit'])) return found // notes, not goods
      return [...found, ...importRows(rows, [...names, ...found.map(({ name }) => name)])]
    }, [])
  } catch (error) {
    console.error('[VPP]', error)
    showToast('Lỗi đọc file Excel', 'error')
  }
  redraw()
}

export async function confirmImportProducts() {
  const rows = newRows()
  if (!rows.length) return showToast('Không có sản phẩm hợp lệ để import', 'warning')
  if (!(await ask({ title: `Import ${rows.length} sản phẩm mới?`, yes: 'Import' }))) return
  try {
    // A colleague may have imported the same file since it was shown here.
    const known = nameKeys(await catalogueNames())
    if (rows.some(({ name }) => known.has(nameKey(name)))) {
      importProductsData = importProductsData.map((one) => ({ ...one, isDuplicate: known.has(nameKey(one.name)) }))
      redraw()
      return showToast('Danh mục vừa có thêm sản phẩm trùng tên, chưa import gì. Xem lại danh sách.', 'warning')
    }
    const batch = writeBatch(db)
    const stamp = { status: 'active', createdAt: serverTimestamp(), createdBy: me.id || 'system' }
    for (const { id, name, unit, category } of rows)
      batch.set(doc(db, SUPPLY_PRODUCTS, id), { name, unit, category, ...stamp })
    await batch.commit()
  } catch (error) {
    console.error('[VPP]', reasonOf(error))
    return showToast(`Lỗi khi import sản phẩm: ${reasonOf(error)}`, 'error')
  }
  showToast(`Đã import ${rows.length} sản phẩm`, 'success')
  closeImportExcelModal()
  await reloadProducts()
}

const examples = [
  ['Bút bi xanh', 'Cây', 'Văn phòng'],
  ['Giấy A4 70gsm', 'Ram', 'Văn phòng'],
  ['Hộp mực máy in', 'Hộp', 'In ấn'],
  ['Pin AA', 'Vỉ', 'Điện tử'],
  ['Khăn giấy', 'Hộp', 'Vệ sinh'],
  ['Nước uống đóng chai', 'Thùng', 'Nước uống'],
]
const downloadExcelTemplate = () =>
  saveSheets(
    [
      {
        name: 'Template',
        rows: [['STT', 'Tên Sản Phẩm', 'Đơn Vị', 'Danh Mục'], ...examples.map((row, at) => [at + 1, ...row])],
        widths: [5, 30, 10, 15],
      },
    ],
    'template_import_sanpham_vpp.xlsx',
  )

const closeImportExcelModal = () => dialog?.close()

const row = ({ name, unit, category, isDuplicate, isValid }: ImportRow) =>
  html`<tr class=${isValid ? (isDuplicate ? 'table-warning' : '') : 'table-danger'}>
    <td class="text-wrap">${name || html`<em class="text-danger">Thiếu tên</em>`}</td>
    <td data-label="Đơn vị">${unit}</td>
    <td data-label="Danh mục">${category}</td>
    <td>
      ${
        isValid
          ? isDuplicate
            ? html`<span class="text-warning-emphasis">⚠️ Trùng</span>`
            : html`<span class="text-success">✓ OK</span>`
          : html`<span class="text-danger">❌ Lỗi</span>`
      }
    </td>
  </tr>`

function renderImportPreview() {
  const all = importProductsData
  if (!all.length) return nothing
  const count = (test: (one: ImportRow) => boolean) => all.filter(test).length
  return html`<div id="importPreview" class="mt-3">
    <p id="importStats">
      <span class="text-success">${newRows().length} mới</span> |
      <span class="text-warning-emphasis">${count(({ isDuplicate }) => isDuplicate)} trùng</span> |
      <span class="text-danger">${count(({ isValid }) => !isValid)} lỗi</span>
    </p>
    <div class="k-scroll">
      <table class="table k-table k-stack">
        <thead>
          <tr>
            <th>Tên sản phẩm</th>
            <th>Đơn vị</th>
            <th>Danh mục</th>
            <th>Trạng thái</th>
          </tr>
        </thead>
        <tbody id="importPreviewBody">
          ${all.map(row)}
        </tbody>
      </table>
    </div>
  </div>`
}

export function openImportExcelModal() {
  importProductsData = []
  dialog = openDialog({
    id: 'importExcelModal',
    title: '📥 Nhập sản phẩm từ Excel',
    size: 'lg',
    guard: false,
    body: () =>
      html`<div class="k-bar">
          <input
            type="file"
            class="form-control w-auto mw-100"
            accept=".xlsx,.xls"
            aria-label="Tệp Excel"
            @change=${({ target }: Event) => handleExcelFile((target as HTMLInputElement).files?.[0])}
          />
          ${busyButton('⬇️ Tải file mẫu', downloadExcelTemplate, { look: 'btn btn-outline-secondary', busy: 'Đang tạo…' })}
        </div>
        ${renderImportPreview()}`,
    buttons: () =>
      newRows().length
        ? busyButton(`✓ Import ${newRows().length} sản phẩm`, confirmImportProducts, {
            id: 'confirmImportBtn',
            busy: 'Đang lưu…',
          })
        : nothing,
    closed: () => (dialog = undefined),
  })
}

publish({ openImportExcelModal, handleExcelFile, confirmImportProducts, downloadExcelTemplate, closeImportExcelModal })
