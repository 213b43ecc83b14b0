// The clerk's tab: signed letters go in at the top, the orders that wait for one stand below.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices, suggestions } from '#components/choices'
import { table } from '#components/tables/plain-table'
import { empty, failure, skeleton } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { uploadZone } from '#components/fields/upload-zone'
import { dayOf, showDay, today } from '#utils/dates'
import { me } from '#utils/me'
import { inGiayDeNghiTheoId } from '#vpp/cart/request-letter'
import { statusBadge } from '#vpp/orders/my-orders'
import { allProducts, allSessions } from '#vpp/page'
import { loadPersonnelData } from '#vpp/people'
import { loadProducts, productsRead } from '#vpp/products/products'
import { loadSessions, sessionsRead } from '#vpp/sessions/sessions'
import { intake, isReady, letters, matchAgain, themTep, checkAgain, vbTaiDonCho, waiting } from './batch'
import { veThe } from './card'

/** Letters that are dropped before the sessions have come wait for them. */
let sessions: Promise<unknown> = Promise.resolve()

/**
 * Session ids already chosen are kept, so coming back to the tab does not undo the clerk's choice.
 * The search relies on allSessions being newest first: with starts on 1 April and 1 January and
 * today in February, the January session is taken. If all lie ahead the first is used, and with
 * none at all the choice is ''.
 */
async function chooseSession() {
  if (!sessionsRead.done) await loadSessions()
  // The newest; the next quarter's, made ahead, has no letters yet.
  intake.session ||= (allSessions.find(({ startDate }) => dayOf(startDate) <= today()) ?? allSessions[0])?.id ?? ''
}

/**
 * The promise is stored before anything is awaited, so that files dropped while the page is still
 * loading wait for this very load.
 */
export async function open() {
  sessions = chooseSession()
  // The loads do not depend on each other and run together. If one of them rejects, the matching
  // below is not reached.
  await Promise.all([vbTaiDonCho(), loadPersonnelData(), sessions, productsRead.state === 'ready' || loadProducts()])
  // Letters from an earlier visit may still be in the batch, and matching them needs the orders,
  // people and products that have just come.
  matchAgain()
}

/**
 * Closed sessions stay selectable and are only marked as closed.
 */
const sessionChoices = () =>
  allSessions.map(({ id: value, name, status }) => ({
    value,
    label: status === 'closed' ? `${name} (đã đóng)` : name,
  }))

function summary() {
  if (!letters.length) return nothing
  const count = (test: (letter: (typeof letters)[number]) => boolean) => letters.filter(test).length
  // Letters needing attention are those read less those ready: with 5 read and 3 ready the line
  // shows 2. This holds as long as isReady is true only for letters in the state read.
  const ready = count(isReady)
  return html`<p role="status">
    ${letters.length} văn bản · đang đọc ${count(({ state }) => state === 'reading' || state === 'waiting')} · cần xử lý
    ${count(({ state }) => state === 'read') - ready} · sẵn sàng xác nhận ${ready} · đã nhận
    ${count(({ state }) => state === 'accepted')} · lỗi ${count(({ state }) => state === 'failed')}
  </p>`
}

function waitingOrders() {
  // Trying again also repeats the matching, since letters may belong to orders that the failed
  // load did not bring.
  const problem = intake.problem
    ? failure('Chưa tải được danh sách đơn chờ.', intake.problem, () => void vbTaiDonCho().then(matchAgain))
    : nothing
  // Before the first successful load there is either the failure or a skeleton. After it, a later
  // failure is shown above the rows already known, which stay usable.
  if (!intake.waitingRead) return intake.problem ? problem : skeleton()
  if (!waiting.length) return [problem, empty('Không có đơn nào đang chờ văn bản ký.')]
  return html`${problem}
  ${table({
    columns: [
      { label: 'Đơn vị', show: ({ department }) => department, breaks: true },
      { label: 'Mã đăng ký', show: ({ maDK }) => html`<b>${maDK || '—'}</b>` },
      { label: 'Người đăng ký', show: ({ requesterName }) => requesterName },
      { label: 'Đợt', show: ({ sessionName }) => sessionName },
      { label: 'Ngày', show: ({ createdAt }) => showDay(createdAt) },
      { label: 'Số món', show: ({ items }) => items.length, number: true },
      { label: 'Trạng thái', show: ({ status }) => statusBadge(status) },
      {
        label: '',
        show: ({ id }) =>
          button('🖨 Giấy ĐN', () => inGiayDeNghiTheoId(id), { look: 'btn btn-sm btn-outline-secondary' }),
      },
    ],
    rows: waiting,
    key: ({ id }) => id,
    stack: true,
  })}`
}

/**
 * Without the right to write, only the list of waiting orders is drawn. Another session changes
 * what is valid for a letter, so choosing one checks them all again. Files are handed on only once
 * the sessions promise is settled successfully. The cards are keyed by newId, so when one is
 * dropped the others keep their own elements, along with anything being typed in them.
 */
export const view = () =>
  html`${
      me.writes
        ? html`<div class="k-bar mb-2">
              ${filterSelect(
                'vbDot',
                'Đợt đăng ký',
                choices(sessionChoices(), intake.session, '-- Chọn đợt --'),
                (value) => {
                  intake.session = value
                  letters.forEach(checkAgain)
                },
              )}
            </div>
            ${uploadZone({
              id: 'vbTep',
              text: '📄 Kéo thả văn bản đã ký vào đây, hoặc bấm để chọn',
              note: 'PDF hoặc ảnh quét, mỗi tệp tối đa 15 MB',
              multiple: true,
              pick: (files) => sessions.then(() => themTep(files)),
            })}
            <datalist id="vbSanPham">${suggestions(allProducts.map(({ name }) => name))}</datalist>
            <div class="mt-3">
              ${summary()}
              ${
                letters.length
                  ? repeat(
                      letters.filter(({ state }) => state !== 'dropped'),
                      ({ newId }) => newId,
                      veThe,
                    )
                  : sessionsRead.done
                    ? html`<p class="text-secondary">
                        Chưa có văn bản nào. Chọn đợt rồi kéo thả các tệp PDF đã ký số vào ô trên.
                      </p>`
                    : sessionsRead.failed
                      ? failure('Không tải được các đợt đăng ký.', 'Kiểm tra mạng rồi thử lại.', () => void open())
                      : skeleton()
              }
            </div>`
        : nothing
    }
    <h2 class="h5">⏳ Đơn chờ văn bản ký${intake.waitingRead ? ` (${waiting.length})` : ''}</h2>
    <div class="card mb-5">${waitingOrders()}</div>`
