// The console's settings: what counts as licensed, watched software, who may look, the agents' key.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { failure, redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { applyItamPerms, ItamAccess, itamGuard } from '#itam/access'
import { keywordLines } from '#itam/core/watchlist'
import { page } from '#itam/page'
import { IT_CONFIG, type ItSettings, type Viewer } from '#records/it-assets'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { showDayTime } from '#utils/dates'
import {
  answered,
  collection,
  db,
  doc,
  getDoc,
  getDocs,
  limit,
  query,
  runTransaction,
  serverTimestamp,
  type Transaction,
  where,
} from '#utils/db'
import { sha256 } from '#utils/papers/digest'
import { publish } from '#utils/modules'
import { RECOMMENDED_WATCHLIST } from './constants'
import { merge } from '#utils/together/merge'

/**
 * Two documents with different writers: `change` writes this one, `saveAccessControl` the one
 * below.
 */
const main = doc(db, IT_CONFIG, 'main')
const access = doc(db, IT_CONFIG, 'access')

/** As read last. Without it nothing is shown that a save would write over. */
export const config = { main: {} as ItSettings, loaded: false }
/** The watch list as somebody is typing it, and as it stood when he began: it may be read anew meanwhile. */
let typing: { text: string; shown: readonly string[] } | undefined
/**
 * `shown` is fixed at the first keystroke and carried along by the later ones, which replace the
 * text alone. `saveWatchlist` needs it to tell what was changed here from what was changed
 * elsewhere.
 */
const type = (text: string) => (typing = { text, shown: typing?.shown ?? config.main.watchlist ?? [] })

const author = () => me.record?.email || me.id || ''
const fail = (error: unknown) => showToast(`Lỗi: ${reasonOf(error)}`, 'error')

/** Fields are emptied, or read anew, when it is done: nobody types into them meanwhile. */
const store = (work: (transaction: Transaction) => Promise<void>) =>
  withProgress('Đang lưu…', () => runTransaction(db, work))

/** Decides on the settings as they are stored now. */
const change = (decide: (now: ItSettings) => ItSettings) =>
  store(async (transaction) => {
    // Read inside the transaction, which may run again if the document changes meanwhile. `decide`
    // can thus be called more than once and should do nothing but compute. A missing document
    // counts as empty settings.
    const now = ((await transaction.get(main)).data() as ItSettings | undefined) ?? {}
    // Fields that `decide` does not return stay as stored, but a list it returns replaces the
    // stored list whole. It therefore has to return complete lists.
    transaction.set(main, { ...decide(now), updatedAt: serverTimestamp() }, { merge: true })
  })

/**
 * A failed read is logged and leaves the values of the last good one. If there was none, `loaded`
 * stays false and the dialog offers to try again.
 */
export async function loadCfgState() {
  try {
    const stored = await getDoc(main)
    config.main = (stored.data() as ItSettings | undefined) ?? {}
    config.loaded = true
    // A missing field counts as no agreement. `page.volume` is what the verdicts on activation
    // use, so it has to follow every read.
    page.volume = config.main.hasVolumeLicensing === true
  } catch (error) {
    console.error('[ITAM]', error)
  }
  redraw()
}

// ---- licences

export async function saveHasVL() {
  // The browser has already switched the box when this runs; drawing again sets it back to
  // `page.volume`.
  if (!itamGuard('settings:manage')) return redraw()
  // The new value shows at once, before it is stored, and this one is put back if the save fails.
  const before = page.volume
  const hasVolumeLicensing = (document.getElementById('cfgHasVL') as HTMLInputElement).checked
  page.volume = hasVolumeLicensing
  redraw()
  try {
    await change(() => ({ hasVolumeLicensing }))
    config.main.hasVolumeLicensing = hasVolumeLicensing
  } catch (error) {
    page.volume = before
    fail(error)
  }
  redraw()
}

// ---- roles

export async function saveAccessControl() {
  // Asks for an administrator, not for the right `settings:manage` that the other saves here
  // check.
  if (!ItamAccess.isAdmin()) {
    showToast('Chỉ admin mới đổi được kiểm soát quyền.', 'error')
    return redraw()
  }
  const enabled = (document.getElementById('cfgAccessControl') as HTMLInputElement).checked
  try {
    await store(async (transaction) => {
      transaction.set(access, { enabled, updatedAt: serverTimestamp(), updatedBy: author() }, { merge: true })
    })
    // Comes after the save, so a failed one leaves the permissions on this page as they were. The
    // value is published first and the permissions are applied after it.
    publish({ ITAM_ACCESS_CONTROL: enabled })
    applyItamPerms()
    showToast(
      enabled
        ? 'Đã BẬT kiểm soát quyền theo vai trò ITAM.\nNgười dùng cần tải lại trang để áp quyền mới.'
        : 'Đã TẮT kiểm soát quyền — quay về chế độ admin-only.',
      'success',
    )
  } catch (error) {
    fail(error)
  }
  // Reached after success and failure: the tick is drawn from `ItamAccess.enabled()` and not from
  // what was clicked.
  redraw()
}

// ---- watched software

export async function saveWatchlist() {
  if (!itamGuard('settings:manage')) return
  const wanted = keywordLines(typed('cfgWatch'))
  // What the person had before him when he began. If nobody typed, that is the list as read last.
  const shown = typing?.shown ?? config.main.watchlist ?? []
  try {
    // With A, B shown and A, C wanted, B was removed and C added here; a D found just in the
    // stored list came from somebody else. Comparing two lists could not tell these cases apart.
    await change(({ watchlist = [] }) => ({
      watchlist: [...merge<readonly string[]>({ shown, mine: wanted, stored: watchlist })],
    }))
  } catch (error) {
    return fail(error)
  }
  // Cleared after a successful save only, so that a failed one keeps the text. It has to happen
  // before the reload, or the box would go on showing the typed text in place of the stored list.
  typing = undefined
  showToast(
    `Đã lưu ${wanted.length} từ khóa. Máy sẽ được kiểm tra ở lần thu thập kế tiếp (hoặc Restart-Service trên máy để áp ngay).`,
    'success',
  )
  await loadCfgState()
}

export async function fillWatchSuggestion() {
  const text = 'Thay nội dung hiện tại bằng danh sách gợi ý? (Bạn vẫn có thể sửa trước khi Lưu)'
  // An empty box is filled without a question, as there is nothing to lose.
  if (typed('cfgWatch') && !(await ask({ title: 'Danh sách gợi ý', text, yes: 'Thay nội dung' }))) return
  // Goes the same way as typing, so it counts as unsaved text: nothing is stored until
  // `saveWatchlist`, and closing the dialog is guarded.
  type(RECOMMENDED_WATCHLIST)
  redraw()
  showToast(
    'Đã điền danh sách gợi ý (≈30 phần mềm). Xem/sửa rồi bấm "💾 Lưu danh sách".\nLưu ý các bản MIỄN PHÍ có thể bị khớp nhầm — xem ghi chú.',
    'info',
  )
}

// ---- viewers

/** Two administrators may add and remove at the same time. */
const changeViewers = (uid: string, viewer?: Viewer) =>
  change(({ viewerUids = [], viewers = [] }) => ({
    viewerUids: [...viewerUids.filter((one) => one !== uid), ...(viewer ? [uid] : [])],
    viewers: [...viewers.filter((one) => one.uid !== uid), ...(viewer ? [viewer] : [])],
  }))

async function personBy(field: 'email' | 'username', value: string) {
  const found = await getDocs(query(collection(db, PERSONNEL), where(field, '==', value), limit(1)))
  // An empty answer from the cache does not prove that there is no such person, so it goes through
  // `answered` and is not taken as it is.
  return found.empty && found.metadata.fromCache ? answered(found).docs[0] : found.docs[0]
}

export async function addViewer() {
  if (!itamGuard('settings:manage')) return
  const name = typed('vwEmail')
  if (!name) return
  try {
    // The user name is looked up only if no email matches, so an email wins when both would fit.
    const person = (await personBy('email', name)) ?? (await personBy('username', name))
    if (!person) return showToast(`Không tìm thấy nhân viên với email/username: ${name}`, 'error')
    const found = person.data() as Personnel
    // The id of the personnel document serves as the viewer's uid. Adding somebody again replaces
    // his old entry and moves him to the end, so he does not appear twice.
    await changeViewers(person.id, { uid: person.id, name: nameOfPerson(found), email: found.email ?? '' })
  } catch (error) {
    return fail(error)
  }
  // Emptied after success; after a failure the name stays in the field to be corrected.
  empty('vwEmail')
  await loadCfgState()
}

export async function removeViewer(uid: string) {
  if (!itamGuard('settings:manage')) return
  try {
    // Without a viewer as second argument the uid is taken out of both lists and nothing is put
    // in. For a uid that is not there the lists stay the same.
    await changeViewers(uid)
  } catch (error) {
    return fail(error)
  }
  await loadCfgState()
}

export function renderViewers() {
  // Draws from the settings as read last, which is why adding and removing both end with
  // `loadCfgState`.
  const { viewers = [] } = config.main
  if (!viewers.length) return 'Chưa có người xem nào (chỉ admin xem được).'
  return viewers.map(
    ({ uid, name, email }) =>
      html`<div class="d-flex align-items-center gap-2">
        <span class="flex-fill">${name || uid} <small class="text-secondary">${email}</small></span>
        ${busyButton('Xóa', () => removeViewer(uid), { look: 'btn btn-sm btn-outline-danger', busy: 'Đang xóa…' })}
      </div>`,
  )
}

// ---- the agents' key

export const sha256Hex = (text: string) => sha256(new Blob([text]))
const SHORTEST_KEY = 8

/**
 * Drawing again does not empty these fields, as their values are not bound to any state. The field
 * has to be on the page when this is called.
 */
function empty(id: string) {
  ;(document.getElementById(id) as HTMLInputElement).value = ''
}

export async function saveEnrollKey() {
  if (!itamGuard('settings:manage')) return
  const key = typed('cfgKey')
  // Checked before anything is hashed or stored: seven characters are refused, eight are enough.
  if (key.length < SHORTEST_KEY) return showToast('EnrollKey nên ≥ 8 ký tự.', 'error')
  try {
    // The settings get the hash and not the key, so the key cannot be shown again later. It is
    // computed outside the transaction, which may run more than once.
    const enrollKeyHash = await sha256Hex(key)
    await change(() => ({ enrollKeyHash, updatedBy: author() }))
  } catch (error) {
    return fail(error)
  }
  empty('cfgKey')
  showToast('Đã lưu EnrollKey. Điền chính khóa này vào appsettings.json của agent (Itam:Server:EnrollKey).', 'success')
  await loadCfgState()
}

// ---- the screen

const group = (title: string, content: unknown, id?: string) =>
  html`<fieldset class="card card-body d-grid gap-2" id=${id ?? nothing}>
    <legend class="h6 m-0">${title}</legend>
    ${content}
  </fieldset>`

/**
 * `live` compares with the box as it stands on the page, not with the value drawn last. Without it
 * a refused click would stay visible: false was drawn before, false is drawn again, and lit would
 * see nothing to change.
 */
const tick = (id: string, label: string, checked: boolean, save: () => unknown) =>
  html`<label class="form-check m-0">
    <input class="form-check-input" id=${id} type="checkbox" .checked=${live(checked)} @change=${save} />
    ${label}
  </label>`

const second = { look: 'btn btn-outline-secondary text-wrap' }

function body() {
  // The saves below read their fields from the page, and these are drawn once the settings have
  // been read. The button of this message starts another read, which draws again when it ends.
  if (!config.loaded) return failure('Chưa đọc được cấu hình.', 'Kiểm tra mạng rồi thử lại.', () => void loadCfgState())
  const { enrollKeyHash, updatedAt, watchlist = [] } = config.main
  return html`<div class="d-grid gap-3">
    ${group(
      'Bản quyền',
      html`${tick(
          'cfgHasVL',
          'Công ty có hợp đồng Volume Licensing: kích hoạt qua KMS là hợp lệ',
          page.volume,
          saveHasVL,
        )}
        <div>
          ${busyButton(
            '🔄 Quét lại bản quyền + bản vá (tất cả máy)',
            async () => (await import('./rescan')).rescanLicenses(),
            { look: `${second.look} text-wrap`, id: 'btnRescan', busy: 'Đang quét…' },
          )}
        </div>`,
    )}
    ${
      ItamAccess.isAdmin()
        ? group(
            'Kiểm soát quyền',
            tick(
              'cfgAccessControl',
              'Áp vai trò và phạm vi đơn vị của ứng dụng Thiết bị CNTT',
              ItamAccess.enabled(),
              saveAccessControl,
            ),
            'accessControlRow',
          )
        : nothing
    }
    ${group(
      'Phần mềm cần kiểm soát',
      html`<label class="form-label m-0" for="cfgWatch">Mỗi dòng một từ khóa; dòng bắt đầu bằng # là ghi chú</label>
        <textarea
          class="form-control"
          id="cfgWatch"
          rows="6"
          .value=${live(typing?.text ?? watchlist.join('\n'))}
          @input=${({ target }: Event) => type((target as HTMLTextAreaElement).value)}
        ></textarea>
        <div class="d-flex flex-wrap gap-2">
          ${busyButton('💾 Lưu danh sách', saveWatchlist)} ${button('💡 Điền danh sách gợi ý', fillWatchSuggestion)}
        </div>`,
    )}
    ${group(
      'Người xem',
      html`<div id="vwList" class="d-grid gap-1">${renderViewers()}</div>
        <div class="k-bar">
          <input
            class="form-control w-auto flex-fill"
            id="vwEmail"
            placeholder="Email hoặc tên đăng nhập"
            aria-label="Email hoặc tên đăng nhập"
          />
          ${busyButton('➕ Thêm người xem', addViewer, second)}
        </div>`,
    )}
    ${group(
      'Khóa của agent (EnrollKey)',
      html`<div id="cfgKeyState">
          ${
            enrollKeyHash
              ? `✅ Đã đặt EnrollKey (cập nhật ${showDayTime(updatedAt)})`
              : '⚠ CHƯA đặt EnrollKey — máy trạm chưa enroll được.'
          }
        </div>
        <div class="k-bar">
          <input
            class="form-control w-auto flex-fill"
            id="cfgKey"
            type="password"
            autocomplete="new-password"
            placeholder="Khóa mới, từ 8 ký tự"
            aria-label="Khóa mới"
          />
          ${busyButton('💾 Lưu khóa', saveEnrollKey, second)}
        </div>`,
    )}
  </div>`
}

/**
 * Text that was typed and then set back to the stored list does not count as unsaved. The viewer's
 * name and the key count as soon as their fields hold something.
 */
const holdsTyped = () =>
  (!!typing && typing.text !== (config.main.watchlist ?? []).join('\n')) || !!typed('vwEmail') || !!typed('cfgKey')

export async function openSettings() {
  if (!itamGuard('settings:manage')) return
  // Drops text left over from an earlier opening. It has to go before the load, since
  // `loadCfgState` draws and the box prefers typed text to the stored list.
  typing = undefined
  // Awaited, so that the dialog opens with the stored values. A failed load does not reject: the
  // dialog opens all the same, with the last good values or the message to try again.
  await loadCfgState()
  openDialog({ id: 'ovSettings', size: 'lg', title: '⚙️ Cấu hình', body, guard: holdsTyped })
}

publish({
  openSettings,
  loadCfgState,
  saveHasVL,
  saveAccessControl,
  saveWatchlist,
  fillWatchSuggestion,
  renderViewers,
  addViewer,
  removeViewer,
  saveEnrollKey,
  sha256Hex,
})
