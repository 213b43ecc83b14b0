// One storage compartment as it is now: the label at its door leads here.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { onAuthStateChanged } from 'firebase/auth'
import { html } from 'lit-html'
import { topBar } from '#components/page/frame'
import { offlineBar } from '#components/page/offline-bar'
import { empty, failure, redraw, show, skeleton } from '#components/screens'
import { BLENDING, type Tank } from '#records/blending'
import { auth } from '#utils/server/backend'
import { db, doc, onSnapshot } from '#utils/db'
import { signInAddress } from '#utils/account/signed-in'

/**
 * Follows one compartment live and draws it for whoever is signed in. The sign-in listener starts
 * `follow` or falls back to the stranger state; `follow` loads the view and subscribes to the
 * record named in the address. Both write `state` and `bin` and then redraw, and `content` chooses
 * the screen from these two.
 */
const id = new URLSearchParams(location.search).get('id') ?? ''
/**
 * 'ready' means that the question is answered, not that a compartment exists: 'ready' without
 * `bin` shows "not found".
 */
let state: 'loading' | 'stranger' | 'failed' | 'ready' = 'loading'
let bin: Tank | undefined
let stop: (() => void) | undefined
let view: (bin: Tank) => unknown

async function follow() {
  // A retry or another sign-in must not leave the earlier listener running.
  stop?.()
  state = 'loading'
  redraw()
  try {
    // Loaded before `state` can become 'ready', because `content` then calls `view`.
    view = (await import('./compartment')).compartment
  } catch {
    state = 'failed'
    return redraw()
  }
  // Without an id there is nothing to ask for, and the page says "not found".
  if (!id) state = 'ready'
  else
    stop = onSnapshot(
      doc(db, BLENDING, id),
      (snapshot) => {
        const stored = snapshot.data() as Tank | undefined
        // A document absent from the cache may still exist on the server, so the page stays at
        // loading.
        if (!stored && snapshot.metadata.fromCache) return // the server has not answered yet
        // A record marked as deleted is treated like one that does not exist.
        bin = stored && !stored.deletedAt ? { ...stored, id } : undefined
        state = 'ready'
        redraw()
      },
      (error) => {
        console.warn('[ngan]', error.message)
        state = 'failed'
        redraw()
      },
    )
  redraw()
}

function content() {
  if (state === 'loading') return html`<div class="card">${skeleton()}</div>`
  if (state === 'stranger')
    return empty(
      'Đăng nhập để xem ngăn này.',
      html`<a class="btn btn-primary" href=${signInAddress()}>Đăng nhập</a>`,
      '🔑',
    )
  if (state === 'failed')
    return failure('Không đọc được ngăn này.', 'Kiểm tra mạng, hoặc tài khoản chưa được xem ngăn.', () => void follow())
  if (!bin) return empty('Không tìm thấy ngăn này.', html`<p>Ngăn có thể đã bị xóa. Báo người quản lý in nhãn mới.</p>`)
  return view(bin)
}

show(
  'page',
  () =>
    html`${topBar({ title: '🟤 Ngăn lưu trữ' })} ${offlineBar()}
      <main class="k-main">${content()}</main>`,
)

onAuthStateChanged(auth, (account) => {
  if (account) return void follow()
  // Signing out ends the listener and drops the record, so neither outlives the account that read
  // it.
  stop?.()
  bin = undefined
  state = 'stranger'
  redraw()
})
