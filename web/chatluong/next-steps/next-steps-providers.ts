// Is the body that calibrated a device an approved provider of the laboratory?
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { type Supplier, SUPPLIERS } from '#records/laboratory-registers'
import { answered, collection, db, getDocs } from '#utils/db'
import { unaccented } from '#utils/text'

let providers: Partial<Supplier>[] | undefined
let loading: Promise<void> | undefined
let failed = false

/** Read once per page; a failed reading is tried again the next time. */
export const loadProviders = () => (loading ??= load())

async function load() {
  failed = false
  try {
    providers = answered(await getDocs(collection(db, SUPPLIERS))).docs.map((one) => one.data())
  } catch (error) {
    console.warn(`[${SUPPLIERS}]`, error)
    failed = true
    loading = undefined
  }
  redraw()
}

const amber = (text: unknown) => html`<span class="text-warning-emphasis">${text}</span>`

/** By its name, which may be longer or shorter than in the register: "Trung tâm 3" is no "Trung tâm 30" that has its own line. */
export function providerOf<One extends Pick<Partial<Supplier>, 'ten'>>(all: readonly One[], name: string) {
  const body = unaccented(name)
  return (
    all.find(({ ten }) => unaccented(ten) === body) ??
    all.find(({ ten }) => {
      const known = unaccented(ten)
      return known && (known.includes(body) || body.includes(known))
    })
  )
}

export function providerHint(body: string | undefined) {
  if (!unaccented(body)) return amber('Bản ghi chưa ghi đơn vị thực hiện.')
  if (!providers)
    return failed
      ? amber('Không đọc được danh sách nhà cung cấp — kiểm tra mạng rồi mở lại bảng này.')
      : 'Đang tra danh sách nhà cung cấp…'
  const found = providerOf(providers, body!)
  if (!found)
    return amber(
      `"${body}" chưa có trong danh sách nhà cung cấp (mục Nhà cung cấp bên ngoài) — cần đánh giá, phê duyệt trước khi dùng dịch vụ.`,
    )
  if (!found.daPheDuyet) return amber(`"${found.ten}" có trong danh sách nhưng CHƯA phê duyệt.`)
  return html`✓ "${found.ten}" đã được phê duyệt trong danh sách nhà cung cấp.
  ${found.tepNangLuc?.length ? '' : amber('Chưa đính kèm hồ sơ năng lực (quyết định công nhận / phạm vi).')}`
}
