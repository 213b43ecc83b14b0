// The dialog of one product, with its picture.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { askOnce, type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { mayBeNamed } from '#components/forms/same-name'
import { saveForm } from '#components/forms/save-form'
import { redraw, typed } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import { SUPPLY_PRODUCTS, type SupplyProduct } from '#records/supplies'
import { newCode } from '#utils/codes'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { getDownloadURL, ref, storage, uploadBytes } from '#utils/server/files'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { fileName } from '#utils/text'
import { PRODUCT_GROUPS, PICTURE_LIMIT } from '#vpp/constants'
import { hasSameUnit } from '#vpp/core/lines'
import { adminProducts, reloadProducts } from './products'
import { suggestedCategory, suggestProductUnit } from './suggestions'

/**
 * State of the one dialog, kept outside it so that it outlives each drawing. `file` is a picture
 * chosen but not yet uploaded, `preview` the address drawn (a blob: one for a chosen file, else
 * the stored one), and `kept` the address that the save writes as imageUrl. A chosen file leaves
 * `kept` at the old address until its upload has succeeded.
 */
const picture = { file: null as File | null, preview: '', kept: '', sending: false }

/**
 * Serves the remove button, the opening and the closing of the dialog. It clears `kept` as well,
 * so a save after the picture is removed writes an empty imageUrl.
 */
function resetProductImagePreview() {
  // An object URL holds its file in memory until it is revoked. A stored address was not made by
  // createObjectURL and has nothing to release.
  if (picture.preview.startsWith('blob:')) URL.revokeObjectURL(picture.preview)
  Object.assign(picture, { file: null, preview: '', kept: '', sending: false })
  redraw()
}

/** A picture that is too large leaves the field as it was. */
function previewProductImage(input: HTMLInputElement) {
  const file = input.files?.[0]
  // Emptied at once, because a browser fires no change event when the same file is chosen twice in
  // a row. The File taken above stays usable.
  input.value = ''
  if (!file) return
  if (file.size > PICTURE_LIMIT) return showToast('Ảnh quá lớn (tối đa 5MB)', 'error')
  // The reset below revokes the former preview but also wipes `kept`, so the stored address is
  // carried across it.
  const { kept } = picture
  resetProductImagePreview()
  Object.assign(picture, { file, kept, preview: URL.createObjectURL(file) })
  redraw()
}

/**
 * Gives the download address. A failure is thrown on to saveProduct, which shows the reason and
 * answers false; the finally block ends the upload notice in both cases.
 */
async function uploadProductImage(file: File, productId: string) {
  picture.sending = true
  redraw()
  try {
    // The product id and the milliseconds go before the file name, so a new picture of the same
    // name does not overwrite the one that the stored product still points to.
    const place = ref(storage, `${SUPPLY_PRODUCTS}/${productId}_${Date.now()}_${fileName(file.name)}`)
    await uploadBytes(place, file, { contentType: file.type })
    return await getDownloadURL(place)
  } catch (error) {
    console.error('Upload error:', error)
    throw error
  } finally {
    picture.sending = false
    redraw()
  }
}

/**
 * The input is hidden inside its label, so a click on the picture opens the file chooser. The
 * remove button is not drawn during an upload: the reset would clear `kept`, and the finished
 * upload would then fill it again.
 */
const pictureField = () =>
  html`<div class="col-12 d-flex align-items-center gap-3">
    <label class="k-drop p-2 text-center" style="width:8rem;min-height:6rem">
      <input
        type="file"
        class="visually-hidden"
        id="productImage"
        accept="image/*"
        @change=${({ target }: Event) => previewProductImage(target as HTMLInputElement)}
      />
      ${
        picture.preview
          ? html`<img src=${safeUrl(picture.preview)} alt="Ảnh sản phẩm" style="max-width:100%;max-height:6rem" />`
          : html`<span class="fs-3" aria-hidden="true">📷</span><strong>Tải ảnh</strong>`
      }
    </label>
    ${picture.sending ? html`<span role="status">Đang tải ảnh lên…</span>` : nothing}
    ${picture.preview && !picture.sending ? button('Bỏ ảnh', resetProductImagePreview) : nothing}
  </div>`

/** `look`: further classes of the input. */
const field = (
  id: string,
  label: string,
  value: string,
  input: unknown = nothing,
  more: unknown = nothing,
  look = '',
) =>
  html`<div class="col-md-6">
    <label class="form-label k-req" for=${id}>${label}</label>
    <input class="form-control ${look}" id=${id} autocomplete="off" .value=${unlessTyped(value)} @input=${input} />
    ${more}
  </div>`

// ---- what the name says

const suggested = { category: '', word: '', unitFilled: false }

/**
 * Called with '' to clear: a name under two characters has no suggestion, and the spare object
 * then overwrites the old values. Object.assign with undefined alone would leave them standing.
 */
function suggestProductCategory(productName: string) {
  Object.assign(suggested, suggestedCategory(productName) ?? { category: '', word: '' })
  redraw()
}

/**
 * Runs on each input event of the name. The group is only offered, for the user to apply, while
 * the unit is written straight into its field.
 */
function onProductNameInput(productName: string) {
  suggestProductCategory(productName)
  const field = document.getElementById('productUnit') as HTMLInputElement | null
  const unit = suggestProductUnit(productName)
  // Only an empty unit is filled, so a typed one is not replaced. This also holds for a unit
  // filled in earlier: after “Mực in HP” has put in “Hộp”, a change of the name leaves “Hộp”
  // there.
  if (!field || field.value || !unit) return
  field.value = unit
  suggested.unitFilled = true
  setTimeout(() => {
    suggested.unitFilled = false
    redraw()
  }, 1500)
}

/**
 * Looks for the option by its trimmed text, not by its value, and sets the list to that option's
 * value. The options are the keys of PRODUCT_GROUPS and the product's own group.
 */
function applySuggestedCategory() {
  const { category } = suggested
  const list = document.getElementById('productCategory') as HTMLSelectElement | null
  if (!category || !list) return
  const option = [...list.options].find(({ text }) => text.trim() === category)
  if (option) {
    list.value = option.value
    // As if chosen by hand: else the next drawing puts the stored group back.
    list.dispatchEvent(new Event('change', { bubbles: true }))
  }
  showToast(`Đã áp dụng danh mục: ${category}`, 'success')
  suggestProductCategory('')
}

const suggestion = () =>
  suggested.category
    ? html`<div class="form-text d-flex align-items-center gap-2" id="aiCategorySuggestion">
        <span id="suggestedCategory">💡 ${suggested.category} (khớp: "${suggested.word}")</span>
        <button type="button" class="btn btn-sm btn-outline-primary" @click=${applySuggestedCategory}>Áp dụng</button>
      </div>`
    : nothing

const select = (id: string, label: string, options: ReturnType<typeof choices>, value: string) =>
  html`<div class="col-md-6">
    <label class="form-label" for=${id}>${label}</label>
    <select class="form-select" id=${id} .value=${unlessTyped(value)}>
      ${options}
    </select>
  </div>`

/**
 * The values are what is stored. Any stored status other than “active” is shown as “inactive” by
 * the dialog.
 */
const statuses = [
  { value: 'active', label: 'Hoạt động' },
  { value: 'inactive', label: 'Tạm ngưng' },
]

/**
 * Without an id it opens an empty form. With one, the product must stand in adminProducts, which
 * holds what the last search left; for an id not in it nothing opens.
 */
export function openProductModal(id?: string) {
  const product = id ? adminProducts.find((one) => one.id === id) : undefined
  if (id && !product) return
  const { name = '', unit = '', category = 'Văn phòng', status = 'active', imageUrl = '' } = product ?? {}
  // Must come before the stored picture is put in below, as it clears both `kept` and `preview`.
  resetProductImagePreview()
  suggestProductCategory('')
  Object.assign(picture, { kept: imageUrl, preview: imageUrl })
  const newId = newCode() // sent twice, it is stored once
  // A product may carry a group that PRODUCT_GROUPS does not have; it is added at the end so the
  // list can still show it. The Set drops it again when it is already among the keys.
  const groups = [...new Set([...Object.keys(PRODUCT_GROUPS), category])]
  openDialog({
    id: 'productModal',
    title: product ? '✏️ Sửa Sản Phẩm' : '📦 Thêm Sản Phẩm',
    size: 'lg',
    body: () =>
      html`<div class="row g-3">
        ${pictureField()}
        ${field(
          'productName',
          'Tên sản phẩm',
          name,
          ({ target }: Event) => onProductNameInput((target as HTMLInputElement).value),
          suggestion(),
        )}
        ${field('productUnit', 'Đơn vị tính', unit, nothing, nothing, suggested.unitFilled ? 'is-valid' : '')}
        ${select('productCategory', 'Nhóm', choices(groups), category)}
        ${select('productStatus', 'Trạng thái', choices(statuses), status === 'active' ? status : 'inactive')}
      </div>`,
    save: { label: '💾 Lưu sản phẩm', run: (dialog) => saveProduct(dialog, newId, product) },
    closed: resetProductImagePreview,
  })
}

/**
 * Answers false wherever the product is not stored, and true only after the write. The questions
 * come before the upload, so a refused name or unit leaves no picture behind in the storage.
 */
async function saveProduct(dialog: Dialog, newId: string, product?: SupplyProduct) {
  // The names are joined to the ids of the fields, so “Unit” reads productUnit. A changed id in
  // the dialog must be changed here too.
  const [name, unit, category, status] = ['Name', 'Unit', 'Category', 'Status'].map((one) => typed(`product${one}`))
  if (!name || !unit) {
    showToast('Vui lòng điền tên và đơn vị', 'error')
    return false
  }
  // The product's own name is in this list as well, so it is passed along separately as the former
  // name.
  const names = adminProducts.map((one) => one.name)
  if (!(await mayBeNamed(name, names, dialog, product?.name))) return false
  // Sums count the pieces of all orders together.
  const recounted =
    product?.unit && !hasSameUnit({ unit }, product)
      ? [`Đơn đã gửi vẫn đếm theo “${product.unit}”, đơn mới theo “${unit}”, mà danh sách mua cộng chung.`]
      : []
  if (!(await askOnce(recounted, dialog))) return false
  try {
    if (picture.file) {
      // A new product's file name starts with temp_ and the time, not with newId. The link between
      // the two is the imageUrl alone.
      picture.kept = await uploadProductImage(picture.file, product?.id ?? `temp_${Date.now()}`)
      picture.file = null // a second try of the save does not store it again
    }
    const data: Record<string, string | undefined> = { name, unit, category, status, imageUrl: picture.kept }
    if (product) {
      // Fills in what the form shows for fields that the product lacks; the spread comes last, so
      // stored values win. A product without a status is drawn as “active”, compares equal here,
      // and its status is not counted as a change.
      const before: Record<string, unknown> = { category: 'Văn phòng', imageUrl: '', status: 'active', ...product }
      // Only the fields that differ are handed to the save. With a new name and nothing else
      // touched, `mine` holds just the name.
      const changed = Object.entries(data).filter(([key, value]) => value !== before[key])
      await saveForm<SupplyProduct>({
        at: doc(db, SUPPLY_PRODUCTS, product.id),
        shown: product,
        mine: Object.fromEntries(changed),
        stamps: { updatedAt: serverTimestamp() },
        // Turns a field name into the id of its input, as “unit” into “productUnit”.
        idOf: (key) => `product${key[0]!.toUpperCase()}${key.slice(1)}`,
      })
    } else {
      const stamps = { createdAt: serverTimestamp(), updatedAt: serverTimestamp() }
      await setDoc(doc(db, SUPPLY_PRODUCTS, newId), { ...data, ...stamps })
    }
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi lưu sản phẩm: ${reasonOf(error)}`, 'error')
    return false
  }
  showToast(product ? 'Cập nhật sản phẩm thành công' : 'Thêm sản phẩm thành công', 'success')
  // Not awaited, so the answer does not wait for two readings of the catalogue. Both loaders catch
  // their own read errors.
  void reloadProducts()
  return true
}

publish({ openProductModal })
