// A line of a letter that the catalogue lacks becomes a product there, and is chosen for the line.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { SUPPLY_PRODUCTS, type SupplyProduct } from '#records/supplies'
import { newCode } from '#utils/codes'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { PRODUCT_GROUPS } from '#vpp/constants'
import { allProducts } from '#vpp/page'
import { everyProduct, loadProducts } from '#vpp/products/products'
import { letters, vbGoiY } from './batch'
import { khoaTen } from './core/matching'

/**
 * Both arguments are positions, in the batch and in the letter's lines; a position without a line
 * opens nothing.
 */
export function vbThemSP(letter: number, line: number) {
  const one = letters[letter]?.lines[line]
  if (!one) return
  // Made once for each opened dialog, not for each save: a second try after an error writes to the
  // same document instead of adding a second product.
  const id = newCode()
  openDialog({
    id: 'vbSanPhamMoi',
    title: '📦 Thêm sản phẩm vào danh mục',
    cancel: 'Huỷ',
    body: () =>
      html`<p>Văn bản ghi: <b>${one.ten}</b>${one.dvt ? ` (${one.dvt})` : ''}</p>
        <label class="form-label k-req" for="vbTenSP">Tên sản phẩm (sửa gọn lại nếu cần)</label>
        <input class="form-control mb-2" id="vbTenSP" autofocus .defaultValue=${one.ten} />
        <label class="form-label k-req" for="vbDvtSP">Đơn vị tính</label>
        <input class="form-control mb-2" id="vbDvtSP" .defaultValue=${one.dvt} />
        ${selectField('vbNhomSP', 'Nhóm', choices(Object.keys(PRODUCT_GROUPS)))}`,
    save: { label: '💾 Lưu & chọn cho dòng này', run: () => saveProduct(letter, line, id) },
  })
}

/** False: the dialog stays open. */
async function saveProduct(letter: number, line: number, id: string) {
  // The corrected name and unit go into the catalogue only; the letter's line keeps its own
  // wording and unit.
  const [name, unit] = [typed('vbTenSP'), typed('vbDvtSP')]
  if (!name || !unit) {
    showToast('Điền tên và đơn vị tính', 'warning')
    return false
  }
  const product: Omit<SupplyProduct, 'id'> = {
    name,
    unit,
    category: typed('vbNhomSP') || 'Văn phòng',
    status: 'active',
    imageUrl: '',
  }
  try {
    const isSame = (one: SupplyProduct) => khoaTen(one.name) === khoaTen(name)
    // The loaded list is asked first, and the full one is fetched only when that has no match. A
    // product found only there is reported as paused.
    const same = allProducts.find(isSame) ?? (await everyProduct()).find(isSame)
    if (same) {
      // This marks the line as the clerk's choice, which later matching with an order leaves
      // alone.
      vbGoiY(letter, line, same.id)
      const paused = allProducts.some(({ id }) => id === same.id) ? '' : ' (đang tạm ngưng)'
      showToast(`"${same.name}" đã có trong danh mục${paused} — đã chọn cho dòng này`, 'info')
      return true
    }
    const now = serverTimestamp()
    // The line is changed only after this write succeeds, so a refused one leaves it without a
    // dangling product id.
    await setDoc(doc(db, SUPPLY_PRODUCTS, id), { ...product, createdAt: now, updatedAt: now })
  } catch (error) {
    console.error('[VPP]', error)
    const refused = (error as { code?: string }).code === 'permission-denied'
    const why = refused ? 'tài khoản chưa có quyền Văn thư/Admin app VPP' : reasonOf(error)
    showToast(`Lỗi thêm sản phẩm: ${why}`, 'error')
    return false
  }
  await loadProducts()
  // The reloaded list may lack the new product, yet accepting the letter looks up its name there
  // by id. It is therefore added by hand before the line is chosen and checked again.
  if (!allProducts.some((one) => one.id === id)) allProducts.push({ ...product, id })
  vbGoiY(letter, line, id)
  showToast(`Đã thêm "${name}" vào danh mục và chọn cho dòng này`, 'success')
  return true
}

publish({ vbThemSP })
