// A package that the assistant wrote down comes in the page's address; it is made once the person agrees.
import { html } from 'lit-html'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { readAssistantDraft } from '#hosomuasam/core/assistant-draft'
import { dinhDangSo } from '#hosomuasam/core/numbers'
import { showDialog } from '#hosomuasam/messages'
import { page } from '#hosomuasam/page'
import { fromLinkText } from '#utils/page/link-data'
import { taoGoi } from './new-package'

/** Read at once: opening a package replaces the address. */
let link = new URLSearchParams(location.search).get('nhap')

export function nhanNhapTroLy() {
  if (link === null) return
  // First of all: a reload must not offer it again.
  if (!page.package) history.replaceState(history.state, '', location.pathname)
  let draft: unknown = null
  try {
    draft = fromLinkText(link)
  } catch (error) {
    console.warn(error)
  }
  link = null
  if (draft === null) return showToast('Liên kết gói nháp không đọc được.', 'error')
  const content = readAssistantDraft(draft)
  const { ten_goi, items = [] } = content
  if (!ten_goi) return showToast('Gói nháp chưa có tên gói.', 'error')
  const make = () =>
    taoGoi({ content, asksDepartment: true }).catch((error: unknown) =>
      showToast(`Chưa tạo được: ${reasonOf(error)}`, 'error'),
    )
  showDialog(
    'Tạo gói nháp từ Trợ lý AI?',
    html`<p><b>Gói ${ten_goi}</b>${items.length ? ` · ${items.length} mặt hàng` : ''}</p>
      ${
        items.length > 0
          ? html`<ul>
              ${items
                .slice(0, 8)
                .map(({ ten, sl, dvt }) => html`<li>${ten}${sl === '' ? '' : ` — ${dinhDangSo(sl)} ${dvt}`}</li>`)}
              ${items.length > 8 ? html`<li>…</li>` : ''}
            </ul>`
          : ''
      }
      <p class="text-secondary">
        Số liệu do Trợ lý ghi lại từ lời anh/chị, cần kiểm tra trước khi tải Word. Anh/chị chọn phòng lập ở bước sau.
      </p>`,
    [{ label: 'Để sau' }, { label: 'Tạo gói nháp', look: 'main', run: () => void make() }],
  )
}
