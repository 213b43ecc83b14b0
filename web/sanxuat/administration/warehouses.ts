// The warehouses of the chosen factory.
import { html } from 'lit-html'
import { showConfirm } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { saveForm } from '#components/forms/save-form'
import { mayBeNamed } from '#components/forms/same-name'
import { redraw } from '#components/screens'
import { type Warehouse, WAREHOUSES } from '#records/warehouses'
import { logChange } from '#sanxuat/audit'
import { SanxuatFactories } from '#sanxuat/page'
import { answered, collection, db, doc, getDocs, serverTimestamp, updateDoc } from '#utils/db'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { QCache } from '#sanxuat/qcache'
import { compareText } from '#utils/text'
import {
  requireAdmin,
  addButton,
  deleteButton,
  editButton,
  tellFailed,
  numberedList,
  type ReadingState,
  rowActions,
  tellSaved,
  tellWrong,
} from './shared'

/**
 * The keys are what a record stores in `type`, the values what the select and the table show.
 * `warehousesView` falls back to the stored key, so a type that is not listed here still shows as
 * it stands.
 */
const types = { thanh_pham: 'Thành phẩm', nguyen_lieu: 'Nguyên liệu', trung_gian: 'Trung gian' } as const

/**
 * Asked anew at each use, since the user may switch factories while a read or a form is open.
 * Empty when no factory is chosen.
 */
const here = () => modules.currentFactory ?? ''
/**
 * `factory` tells whose `rows` these are. The view, the form and the deletion all look stores up
 * in this one object.
 */
const stores = { rows: [] as Warehouse[], factory: '', state: 'quiet' as ReadingState }

/**
 * Reads the whole collection and narrows it here: a store without a factory belongs to all of
 * them, which one query by factory would miss.
 */
export async function loadWarehouses(): Promise<readonly Warehouse[]> {
  const factory = here()
  // After a switch the old rows go before the read starts, so they never stand under the new
  // factory's name. A second read for the same factory keeps its rows in place meanwhile.
  if (stores.factory !== factory) Object.assign(stores, { factory, rows: [] })
  stores.state = 'loading'
  try {
    const { docs } = answered(await getDocs(collection(db, WAREHOUSES)))
    // An answer that comes after another switch is dropped without a redraw, or it would fill the
    // new factory's list with the old one's stores.
    if (factory !== here()) return stores.rows
    // Deleted stores stay in the collection with `deletedAt` and are left out here. A store
    // without a code is sorted by its name.
    stores.rows = docs
      .map((one) => ({ ...one.data(), id: one.id }) as Warehouse)
      .filter((one) => !one.deletedAt && (!one.factory || one.factory === factory))
      .sort((a, b) => compareText(a.code || a.name, b.code || b.name))
    stores.state = 'ready'
  } catch (error) {
    console.warn('[warehouses]', error)
    // The rows of an earlier read are kept; only the state tells of the failure.
    stores.state = 'failed'
  }
  redraw()
  return stores.rows
}

/** The lot book keeps the list for some minutes. */
async function changed() {
  QCache.drop('sx:warehouses')
  await loadWarehouses()
}

let form: Form | undefined

/**
 * Without an id, or with one that is not in the list, `store` is undefined and the form creates a
 * new record.
 */
export function openWarehouseModal(id?: string) {
  const store = stores.rows.find((one) => one.id === id)
  form = ModalForm.create<Warehouse>('adminWarehouse', {
    titleConfig: { create: 'Thêm kho mới', edit: 'Sửa kho' },
    saveLabel: 'Lưu',
    fields: [
      { key: 'code', label: 'Mã kho *', placeholder: 'VD: K1' },
      { key: 'name', label: 'Tên kho *', placeholder: 'VD: Kho thành phẩm A' },
      {
        key: 'type',
        label: 'Loại kho',
        type: 'select',
        options: Object.entries(types).map(([value, label]) => ({ value, label })),
        defaultValue: 'thanh_pham',
      },
      { key: 'note', label: 'Ghi chú', type: 'textarea', full: true },
    ],
    // `store` is the record as it was when the form opened, so a reload in the meantime does not
    // change what the save compares with.
    onSave: (typed) => keep(typed, store),
  })
  form.open(store)
}

export const saveWarehouse = () => form?.save()

async function keep(typed: Record<string, any>, store?: Warehouse) {
  if (!requireAdmin('Chỉ admin được sửa kho')) return false
  const fields = {
    code: String(typed.code).trim(),
    name: String(typed.name).trim(),
    type: (typed.type || 'thanh_pham') as NonNullable<Warehouse['type']>,
    note: String(typed.note).trim(),
    // One that all factories share stays theirs, whoever corrects it.
    ...(!store || store.factory ? { factory: here() } : {}),
    status: 'active' as const,
  }
  if (!fields.code || !fields.name) return tellWrong(form!, fields.code ? 'name' : 'code', 'Nhập Mã kho và Tên kho')
  // The list holds this factory's stores and the shared ones, so a code that only another factory
  // uses is not seen as taken.
  const codes = stores.rows.map(({ code }) => code)
  if (!(await mayBeNamed(fields.code, codes, form!, store?.code))) return false
  const updatedAt = serverTimestamp()
  // For a new store this only makes up an id, without writing; the same `at` then serves the save
  // and the log entry.
  const at = store ? doc(db, WAREHOUSES, store.id) : doc(collection(db, WAREHOUSES))
  try {
    await saveForm<Warehouse>({
      at,
      shown: store,
      mine: fields,
      stamps: store ? { updatedAt } : { createdAt: updatedAt, updatedAt },
      done: store ? 'Cập nhật kho thành công' : 'Thêm kho thành công',
    })
    // Not awaited: `logChange` catches its own failures, so a lost entry cannot turn a finished
    // save into an error.
    void logChange(store ? 'update' : 'create', WAREHOUSES, at.id, store ?? null, fields)
  } catch (error) {
    return tellFailed('Lỗi lưu kho: ', error)
  }
  // The form gets its answer without waiting for the list to be read again.
  void changed()
  return true
}

export async function deleteWarehouse(id: string) {
  if (!requireAdmin('Chỉ admin được xóa kho')) return
  const store = stores.rows.find((one) => one.id === id)
  // Deleting a shared store takes it from every factory, so the question says so first.
  const shared = store && !store.factory ? '\nKho dùng chung: các nhà máy khác cũng không còn kho này.' : ''
  if (!(await showConfirm(`Xóa kho này?${shared}`))) return
  try {
    await tellSaved(
      updateDoc(doc(db, WAREHOUSES, id), { deletedAt: serverTimestamp(), deletedBy: me.id || null }),
      'Đã xóa kho (khôi phục được ở Thùng rác)',
    )
    void logChange('delete', WAREHOUSES, id, store)
  } catch (error) {
    return void tellFailed('Lỗi xóa: ', error)
  }
  await changed()
}

export const warehousesView = () =>
  html`<div class="k-bar align-items-center mb-2">
      ${addButton('+ Thêm kho', () => openWarehouseModal())}
      <span>Kho của NM: <b>${SanxuatFactories.getName(here()) || here()}</b></span>
    </div>
    ${numberedList({
      heads: ['STT', 'Mã kho', 'Tên kho', 'Loại', 'Ghi chú', 'Thao tác'],
      rows: stores.rows,
      state: stores.state,
      again: loadWarehouses,
      empty: 'Chưa có kho — bấm "+ Thêm kho"',
      cells: ({ id, code, name, type, note }, number) =>
        html`<td class="k-off">${number}</td>
          <td class="k-called"><b>${code}</b></td>
          <td>${name}</td>
          <td>${(type && types[type]) ?? type}</td>
          <td class="k-wrap">${note}</td>
          ${rowActions(
            editButton(() => openWarehouseModal(id)),
            deleteButton(() => deleteWarehouse(id)),
          )}`,
    })}`
