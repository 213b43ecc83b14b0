// The form of a supplier's garden.
import { type Form, ModalForm } from '#components/forms/modal-form'
import { isPhone } from '#records/personnel-fields'
import { GARDEN_FIELDS } from '#records/delivery-fields'
import type { SupplierGarden } from '#records/supplier-gardens'
import { showToast } from '#components/toast'
import { SxPerm } from '#sanxuat/perm'
import { changedFields } from '#utils/together/merged-members'
import { codeKey } from '#utils/text'
import { type Garden, gardens, saveGarden, statusChoices } from './supplier-gardens'

/**
 * Filled by onOpen and used for closing; before the first opening there is nothing to close.
 */
let form: Form | undefined
/**
 * The garden in the form, undefined for a new one. The check of the code reads it, so it has to be
 * set before the form opens.
 */
let edited: string | undefined
const sameCode = (one = '', other = '') => codeKey(one) === codeKey(other)
const degrees = {
  type: 'number',
  signed: true,
  hint: 'Độ thập phân, ví dụ 11,512345.',
} as const
const isFilled = (value: unknown) => typeof value === 'number'

const modal = ModalForm.create<Record<string, unknown>>('gardenModal', {
  reopen: (id) => openGardenModal(id),
  titleConfig: { create: 'Thêm Vườn Cây Mới', edit: 'Chỉnh Sửa Vườn Cây' },
  missing: 'Vui lòng nhập đầy đủ thông tin bắt buộc',
  holds: GARDEN_FIELDS,
  fields: [
    {
      key: 'code',
      id: 'gardenCode',
      label: 'Mã vườn',
      required: true,
      autoGenerate: 'VC',
      // The garden being edited is left out, or its own unchanged code would count as taken. The
      // check covers the gardens loaded in the page.
      validate: (code: string) =>
        !gardens.some((one) => one.id !== edited && sameCode(one.code, code)) || 'Mã này đã có',
    },
    { key: 'area', id: 'gardenArea', label: 'Diện tích', type: 'number', unit: 'ha', required: true },
    { key: 'ownerName', id: 'gardenOwner', label: 'Chủ vườn', required: true },
    {
      key: 'ownerPhone',
      id: 'gardenPhone',
      label: 'Điện thoại',
      // The phone may stay empty; the format matters once something is typed.
      validate: (phone: string) => !phone || isPhone(phone) || 'Chỉ gồm chữ số',
    },
    { key: 'address', id: 'gardenAddress', label: 'Địa chỉ', full: true },
    { key: 'lat', id: 'gardenLat', label: 'Vĩ độ', min: -90, max: 90, ...degrees },
    { key: 'lng', id: 'gardenLng', label: 'Kinh độ', min: -180, max: 180, ...degrees },
    {
      key: 'eudrStatus',
      id: 'gardenEudrStatus',
      label: 'Trạng thái EUDR',
      type: 'select',
      defaultValue: 'pending',
      options: statusChoices,
    },
    { key: 'eudrCertDate', id: 'gardenEudrDate', label: 'Ngày chứng nhận', type: 'date' },
  ],
  onOpen: (_record, _id, opened) => {
    form = opened
  },
  // The position is two fields in the form but one location in the record, so both are taken out
  // of the values here. A latitude of 11.5 without a longitude is refused and nothing is saved.
  onSave: ({ lat, lng, ...values }, id, shown) => {
    if (isFilled(lat) !== isFilled(lng)) {
      showToast('Cần đủ vĩ độ và kinh độ, hoặc để trống cả hai', 'error')
      return false
    }
    // Texts are trimmed and missing ones become empty before the comparison with the record as it
    // was shown, so a stray space at the end does not count as a change.
    const texts = ['code', 'ownerName', 'ownerPhone', 'address'].map((key) => [key, String(values[key] ?? '').trim()])
    const garden = { ...values, ...Object.fromEntries(texts), location: lat && lng ? { lat, lng } : null }
    // An edit sends just the fields that differ from what was shown, leaving the others out of the
    // write; a new garden is sent whole.
    return saveGarden(shown ? changedFields(garden, shown) : (garden as Partial<SupplierGarden>), id, shown)
  },
})

/** Without an id for a new garden. */
export function openGardenModal(id?: string): void {
  const garden: Garden | undefined = id ? gardens.find((one) => one.id === id) : undefined
  // An id that is not among the loaded gardens opens nothing, rather than an empty form that would
  // pass for a new garden.
  if (id && !garden) return
  if (!SxPerm.guard('vuon', id ? 'edit' : 'create')) return
  edited = id
  if (!garden) return modal.open()
  // The location is spread into the two fields of the form, the reverse of what onSave does; a
  // null location spreads to nothing and leaves them empty.
  modal.open({ ...garden, ...garden.location, eudrStatus: garden.eudrStatus || 'pending' })
}
export const saveGardenForm = modal.save
export const closeGardenModal = () => form?.close()
