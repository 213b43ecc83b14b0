// A guard's shift inside the Android application: first the agreement, then a telephone that is ready, then the shift,
// which the application's own service records. The page shows the one that is missing.
import { html, nothing, render } from 'lit-html'
import { button } from '#components/button'
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import type { ShiftStatus } from '#diemdanh/native'
import type { AttendanceUser, Place } from '#diemdanh/page'
import { auth } from '#utils/server/backend'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { modules, publish } from '#utils/modules'
import type { MessageType } from '#utils/notify'
import { type SharingChoice, moXemCamKet, trangThaiViTri, xacNhanViTri } from './commitment'
import { buildItems, clockText, type Item, type ItemKey, onDuty, stateLine, wayText } from './core/items'
import { showShiftCard } from './state'

/**
 * Milliseconds as text. `startNewShift` removes it, and so does `start` when the service reports a
 * running shift; without it `endedAt` gives 0.
 */
const ENDED_KEY = 'gn_shiftEndedAt'
/** Two guards may share a telephone. */
const ENDED_BY = 'gn_shiftEndedBy'
/**
 * Eight hours. For that long after an end by hand, `evaluate` shows the ended card instead of
 * starting a shift by itself: after an end at 22:00 a look at 05:59 shows the card, one at 06:00
 * starts a shift.
 */
const MANUAL_START_WINDOW_MS = 28_800_000
const AFTER_ACTION = 800
/**
 * While the checklist is open the telephone is read again this often, so an item done in the
 * settings gets its tick without a press.
 */
const CHECK_EVERY = 1500
const CARD_EVERY = 5000

/**
 * `getUser` may give null; `uidNow` then falls back to the signed-in account, and `startShift`
 * gets an empty object.
 */
interface Host {
  showToast: (message: string, type: MessageType) => void
  getUser: () => AttendanceUser | null
  onLocation: (place: Place) => void
}

/**
 * Timers, buttons and the return to the page all lead to `evaluate`, which finds the first missing
 * condition and shows it, or starts the shift. The flags below keep overlapping calls apart. They
 * live in this closure, so a second instance would have its own locks, timers and listeners.
 */
export function createGuardNative({ showToast, getUser, onLocation }: Host) {
  // Asserted, not checked: `start` must have found the native module before anything else here is
  // used.
  const bridge = () => modules.NativeGps!
  let started = false
  // The page's own view of the shift. It becomes true once `startShift` has answered, and is false
  // after a page load even if the service is still recording.
  let active = false
  // A lock shared by `ensureShift` and `endShift`, so that a start cannot run into another start
  // or into an end.
  let starting = false
  let asking = false
  let leaving = false
  let autostartOpened = false
  let checklist: HTMLElement | undefined
  let checking: ReturnType<typeof setInterval> | undefined
  let refreshing: ReturnType<typeof setInterval> | undefined
  let status: ShiftStatus | undefined
  // Presses for each item, kept when the checklist closes; `act` changes its way after the second.
  const attempts: Partial<Record<ItemKey, number>> = {}

  const uidNow = () => getUser()?.uid || auth.currentUser?.uid || ''
  // A failed call gives undefined, which callers take as "not known" and not as "no shift".
  const statusNow = () =>
    bridge()
      .getStatus()
      .catch(() => undefined)
  // An end kept by another account counts as none, so the next guard on the telephone is not held
  // back by it. An end without a name counts as one's own. A missing or unreadable time becomes 0,
  // which is far outside the window.
  const endedAt = () => {
    const uid = uidNow()
    return (deviceText(ENDED_BY) ?? uid) === uid ? Number(deviceText(ENDED_KEY)) || 0 : 0
  }

  // ---- what comes next

  async function agreement(): Promise<SharingChoice> {
    const uid = uidNow()
    const stored = await trangThaiViTri(uid)
    // A stored refusal is returned as it is, without a new question. While a question is open, a
    // second caller gets the stored null at once, so two questions never stand over each other.
    if (stored || asking) return stored
    asking = true
    try {
      return await xacNhanViTri(uid)
    } finally {
      asking = false
    }
  }

  // The order matters: nothing is read from the device before the agreement, and no shift starts
  // before every item is done. Each condition that is not met ends the pass, and the next call
  // begins again from the top.
  async function evaluate() {
    if (leaving) return
    const choice = await agreement()
    if (choice !== 'agree') return refuse(choice)
    const device = await bridge()
      .getDeviceStatus()
      .catch(() => undefined)
    // An unreadable telephone proves nothing either way, so the screen stays as it is until the
    // next look.
    if (!device) return
    const items = buildItems(device)
    if (items.some(({ ok }) => !ok)) return showChecklist(items, device)
    closeChecklist()
    // An end that lies ahead is that of a clock which has been put right since.
    if (!active && Math.abs(Date.now() - endedAt()) < MANUAL_START_WINDOW_MS) return showShiftCard(endedCard)
    // Reached on each good pass, also while a shift is active; `startShift` is then called again,
    // and its `resumed` answer keeps the toast from repeating.
    await ensureShift()
  }
  // For timers and click handlers, which cannot wait for a promise: a failure is logged here
  // instead of going unhandled.
  const later = () => void evaluate().catch((error) => console.warn('[shift]', error))

  async function refuse(choice: SharingChoice) {
    closeChecklist()
    // `active` alone is not enough: after a reload it is false while the service may still be
    // recording, so the service is asked too.
    if (active || (await statusNow())?.shiftActive) {
      const reason =
        choice === 'withdraw' ? 'Bảo vệ không đồng ý / rút lại đồng ý ghi vị trí' : 'Chưa xác nhận lựa chọn ghi vị trí'
      await bridge().stopShift(reason).catch(console.warn)
      active = false
      status = undefined
      showToast('Đã DỪNG ghi vị trí', 'info')
    }
    showShiftCard(() => refusalCard(choice))
  }

  async function ensureShift() {
    // The checklist timer and a return to the page can both arrive here while the first start is
    // still waiting.
    if (starting) return
    starting = true
    try {
      const answer = await bridge().startShift(getUser() ?? {})
      active = true
      if (!answer?.resumed) showToast('✅ Đã bắt đầu ca trực — định vị chạy cả khi tắt màn hình', 'success')
      showShiftCard(shiftCard)
      // One interval for the life of the page. It is not cleared at the end of a shift;
      // `updateCard` does nothing while `active` is false.
      refreshing ??= setInterval(() => void updateCard(), CARD_EVERY)
      void updateCard()
    } catch (error) {
      showToast(`Không bắt đầu được ca trực: ${reasonOf(error)}`, 'error')
    } finally {
      starting = false
    }
  }

  async function updateCard() {
    if (!active || document.visibilityState !== 'visible') return
    // If the service does not answer, the card keeps the last known values instead of falling back
    // to dashes.
    status = (await statusNow()) ?? status
    // Looked at again because the shift may have ended during the wait; otherwise this would draw
    // the running card over the ended one.
    if (active) showShiftCard(shiftCard)
  }

  async function endShift() {
    const text = 'Vị trí sẽ ngừng ghi nhận cho đến khi bắt đầu ca mới.'
    if (!(await ask({ title: 'Kết thúc ca trực?', text, yes: 'Kết thúc ca' }))) return
    starting = true // no look at the telephone begins the shift anew meanwhile
    try {
      await bridge().stopShift('Bảo vệ bấm kết thúc ca')
      active = false
      status = undefined
      // Written only after the service has stopped, so a failed stop leaves no end behind. Both
      // values must be there before `endedCard` is shown, which reads them through `endedAt`, and
      // before the lock opens, or the next `evaluate` would start a shift at once.
      keepOnDevice(ENDED_KEY, String(Date.now()))
      keepOnDevice(ENDED_BY, uidNow())
      showToast('Đã kết thúc ca trực', 'info')
      showShiftCard(endedCard)
    } catch (error) {
      showToast(`Không kết thúc được ca: ${reasonOf(error)}`, 'error')
    } finally {
      starting = false
    }
  }

  // Removing the time is enough to lift the eight hours. The shift still has to pass the agreement
  // and the checklist in `evaluate`.
  function startNewShift() {
    keepOnDevice(ENDED_KEY, undefined)
    later()
  }

  // ---- the cards

  const card = (look: string, mark: string, title: unknown, side: unknown, body: unknown) =>
    html`<div class="card">
      <div class="card-body">
        <div class="d-flex gap-2 align-items-baseline">
          <span class=${look} aria-hidden="true">${mark}</span><b class="flex-fill">${title}</b><small>${side}</small>
        </div>
        ${body}
      </div>
    </div>`
  // A changed choice runs `evaluate`, so an agreement taken back here also stops the running
  // shift.
  const commitment = () =>
    button('🔒 Dữ liệu cá nhân · xác nhận định vị', () => moXemCamKet(uidNow(), later), { look: 'btn btn-link w-100' })

  // `status` is undefined until the first answer of the service; the card then shows the starting
  // text and dashes.
  function shiftCard() {
    const { shiftStartedAt, shiftDistanceM, battery, charging } = status ?? {}
    const line = status ? stateLine(status, Date.now()) : { text: 'Đang khởi động định vị…', bad: false }
    // A missing or negative level counts as unknown and shows a dash without a colour.
    const power = battery !== undefined && battery >= 0
    // At 15% or less it is red unless charging; 10% on the charger is a warning, as is 16 to 30%;
    // from 31% it is green.
    const low =
      power && (battery <= 15 && !charging ? 'text-danger' : battery <= 30 ? 'text-warning-emphasis' : 'text-success')
    const box = (name: string, value: unknown, look = '') =>
      html`<div class="col"><small class="d-block">${name}</small><b class=${look}>${value}</b></div>`
    return card(
      line.bad ? 'text-danger' : 'text-success',
      '●',
      'Ca trực đang ghi nhận',
      shiftStartedAt ? `từ ${clockText(shiftStartedAt)}` : '',
      html`<div class="row text-center my-2">
          ${box('Đã trực', shiftStartedAt ? onDuty(shiftStartedAt, Date.now()) : '–')}
          ${box('Quãng đường', typeof shiftDistanceM === 'number' ? wayText(shiftDistanceM) : '–')}
          ${box('Pin', power ? `${battery}%${charging ? ' ⚡' : ''}` : '–', low || '')}
        </div>
        <p class=${line.bad ? 'text-danger fw-bold' : ''} role="status">${line.text}</p>
        <div class="d-flex gap-2">
          ${button('Kiểm tra máy', checkTelephone, { look: 'btn btn-outline-secondary flex-fill' })}
          ${button('Kết thúc ca', endShift, { look: 'btn btn-outline-secondary flex-fill' })}
        </div>
        ${commitment()}`,
    )
  }
  // `evaluate` may open the checklist or end the shift, so the good news is told only if neither
  // happened.
  async function checkTelephone() {
    await evaluate()
    if (!checklist && active) showToast('✅ Máy đủ điều kiện ghi nhận ca trực', 'success')
  }

  const endedCard = () =>
    card(
      'text-secondary',
      '●',
      'Không trong ca trực',
      endedAt() ? `kết thúc ${clockText(endedAt())}` : '',
      html`<p>Vị trí đang KHÔNG được ghi nhận.</p>
        <button type="button" class="btn btn-primary w-100" @click=${startNewShift}>Bắt đầu ca trực</button>
        ${commitment()}`,
    )

  // A refusal opens the person's own view, where it can be changed. With no choice yet the
  // question is asked again, and `later` runs only if an answer came; a failed or abandoned
  // question leaves this card standing.
  const refusalCard = (choice: SharingChoice) =>
    choice === 'withdraw'
      ? card(
          'text-secondary',
          '●',
          'Đã chọn KHÔNG ĐỒNG Ý ghi vị trí',
          '',
          html`<p>
              Ứng dụng KHÔNG ghi vị trí của bạn. Báo ngay cho Đội trưởng để được trao đổi, bố trí công việc khác không
              yêu cầu định vị — bạn không bị kỷ luật vì lý do không đồng ý.
            </p>
            ${button('Xem / đổi lựa chọn', () => moXemCamKet(uidNow(), later), { look: 'btn btn-primary w-100' })}`,
        )
      : card(
          'text-secondary',
          '●',
          'Chưa xác nhận lựa chọn ghi vị trí',
          '',
          html`<p>
              Theo Quy định của Công ty, bạn cần đọc thông báo và tự chọn Đồng ý / Không đồng ý (xác thực bằng mật khẩu)
              trước khi bắt đầu ca trực. Chưa chọn thì chưa bắt đầu ca được.
            </p>
            ${button('Đọc thông báo và xác nhận', async () => (await xacNhanViTri(uidNow())) && later(), {
              look: 'btn btn-primary w-100',
            })}`,
        )

  // ---- the checklist, over the whole page

  function closeChecklist() {
    // Also runs on passes where no checklist is open. Clearing both variables lets the next
    // `showChecklist` build a new layer and timer.
    clearInterval(checking)
    checking = undefined
    checklist?.remove()
    checklist = undefined
  }

  function act(key: ItemKey) {
    // Android stops showing a permission dialog after repeated refusals, so presses one and two
    // ask for the permission and from the third on the application's settings are opened.
    const times = (attempts[key] = (attempts[key] ?? 0) + 1)
    // The methods are called apart from the bridge, and the rest pattern takes only own enumerable
    // properties. They must therefore be own properties that do not rely on `this`.
    const { openAppSettings, ...ways } = bridge()
    const tries: Record<ItemKey, () => Promise<unknown>> = {
      gps: ways.openLocationSettings,
      fine: times > 2 ? openAppSettings : ways.requestLocationPermission,
      bg: times > 2 ? openAppSettings : ways.requestBackgroundLocation,
      battery: ways.openBatterySettings,
      notif: times > 2 ? openAppSettings : ways.requestNotificationPermission,
      autostart: ways.openAutostartSettings,
    }
    if (key === 'autostart') autostartOpened = true
    // A settings page may be missing on some telephones; the application's own settings are then
    // the way out.
    tries[key]().catch(() => openAppSettings().catch(console.warn))
    setTimeout(later, AFTER_ACTION)
  }
  // The press alone ticks nothing: the item is done when the next device status carries
  // `autostartConfirmed`.
  const confirmAutostart = () => void bridge().confirmAutostart().then(later, console.warn)

  /** Its question stands below the checklist. */
  async function signOut() {
    closeChecklist()
    // Held while the question is open, since a return to the page would otherwise run `evaluate`
    // and lay the checklist over it again.
    leaving = true
    await modules.logout?.()
    leaving = false
    if (auth.currentUser) later() // he stays
  }

  function showChecklist(items: Item[], device: Awaited<ReturnType<ReturnType<typeof bridge>['getDeviceStatus']>>) {
    // Only the first call builds the layer and its timer. Later ones render into the same element,
    // where lit-html changes just the parts that differ, so the scroll position stays.
    if (!checklist) {
      checklist = document.createElement('div')
      checklist.setAttribute('role', 'dialog')
      checklist.setAttribute('aria-label', 'Kiểm tra máy trước ca trực')
      checklist.style.cssText = 'position:fixed;inset:0;z-index:100000;overflow:auto;background:#fff'
      document.body.append(checklist)
      checking = setInterval(later, CHECK_EVERY)
    }
    const done = items.filter(({ ok }) => ok).length
    const row = ({ key, ok, title, hint, btn, needs }: Item) => {
      // Without `fine`, the row `bg` has its button disabled and its hint replaced: Android gives
      // location in the background only after location in use.
      const blocked = !!needs && !items.find((item) => item.key === needs)?.ok
      return html`<li class="d-flex gap-2 py-2 border-bottom">
        <span
          class=${ok ? 'k-st ok align-self-start' : 'k-st warn align-self-start'}
          role="img"
          aria-label=${ok ? 'Xong' : 'Chưa xong'}
        ></span>
        <span class="flex-fill">
          <b>${title}</b>
          ${ok ? nothing : html`<br />${blocked ? 'Làm mục "Cho phép truy cập vị trí" trước.' : hint}`}
        </span>
        ${
          ok
            ? nothing
            : html`<span class="d-grid gap-1 flex-shrink-0 align-self-center">
                ${button(btn, () => act(key), { look: 'btn btn-primary', disabled: blocked })}
                ${key === 'autostart' ? button('Đã bật', confirmAutostart, { disabled: !autostartOpened }) : nothing}
              </span>`
        }
      </li>`
    }
    // Power saving brings a warning below the list but is no item, so it does not hold the shift
    // back.
    const { manufacturer, model, androidVersion, appVersion, powerSaveMode } = device
    const about = [
      manufacturer,
      model,
      androidVersion && `Android ${androidVersion}`,
      appVersion && `app ${appVersion}`,
    ]
    render(
      html`<div class="k-field p-3 mx-auto" style="max-width:480px">
        <h2 class="h4">Kiểm tra máy trước ca trực</h2>
        <p>Hoàn tất các mục dưới đây để vị trí được ghi nhận cả khi tắt màn hình, bỏ túi.</p>
        <span class="k-st info">Đã xong ${done}/${items.length}</span>
        <ul class="list-unstyled">
          ${items.map(row)}
        </ul>
        ${
          powerSaveMode
            ? html`<p class="alert alert-warning">
                Máy đang bật <b>Tiết kiệm pin</b>. Nên tắt trong ca trực để định vị không bị chậm.
              </p>`
            : nothing
        }
        <small class="d-block text-secondary">${about.filter(Boolean).join(' · ')}</small>
        <p>
          Đội trưởng theo dõi trạng thái máy trong ca. Không phải ca của bạn?
          <button type="button" class="btn btn-link" @click=${signOut}>Đăng xuất</button>
        </p>
      </div>`,
      checklist,
    )
  }

  const isNative = () => !!modules.NativeGps?.isNativeApp()
  return {
    isNative,
    isActive: () => active,
    endShift,
    // False tells the caller that this is no native application and nothing was set up. A repeated
    // call only looks at the telephone again.
    async start() {
      if (!isNative()) return false
      if (started) {
        later()
        return true
      }
      // Set before the first wait, so a second call during it cannot add the listeners twice.
      started = true
      void bridge().hookTokenRefresh().catch(console.warn)
      // An error in the page's handler is caught here, so it does not travel back into the bridge.
      bridge().onLocation((place) => {
        try {
          onLocation(place)
        } catch (error) {
          console.warn('[shift]', error)
        }
      })
      // This is also the way back from the settings pages, so changes made there are seen at once.
      document.addEventListener('visibilitychange', () => {
        if (document.visibilityState !== 'visible') return
        later()
        void updateCard()
      })
      // A running shift makes a kept end out of date. It must go before `evaluate`, which would
      // otherwise show the ended card while positions are being recorded.
      if ((await statusNow())?.shiftActive) keepOnDevice(ENDED_KEY, undefined)
      await evaluate()
      return true
    },
  }
}

publish({ createGuardNative })
declare module '#utils/modules' {
  interface Modules {
    /** The page's own way out. */
    logout: () => unknown
  }
}
