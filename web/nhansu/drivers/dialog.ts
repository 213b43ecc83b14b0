// The dialog of the drivers' accounts, with its panes for a new driver, vehicles and passwords.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { failure, redraw, skeleton } from '#components/screens'
import { starred } from '#components/fields/starred'
import { showToast } from '#components/toast'
import type { Driver } from '#records/drivers'
import { callFunction } from '#utils/server/functions'
import { settings } from '#utils/settings'
import { fileField } from '#nhansu/file-field'
import {
  changePassword,
  drivers,
  grantAccount,
  heldByOthers,
  LEAST,
  loadDrivers,
  loadVehicles,
  saveDriver,
  saveVehicle,
  saveVehiclesOf,
  shortError,
  usedAddresses,
  vehicleCode,
  vehicleLabel,
  vehicles,
} from './accounts'
import { codeOf, newAddress } from './core/fleet'
import { readyPassword } from './first-password'
import { importFleet } from './fleet-import'

/**
 * The empty string means that no pane is open; panes has a builder for each other value.
 */
type Pane = 'add' | 'vehicles' | 'password' | ''
/**
 * The dialog is drawn from these module variables, so a change to one of them shows only after
 * redraw().
 */
let pane: Pane = ''
/**
 * The driver whom the open pane is about. The vehicles pane needs one; in the password pane
 * undefined stands for all accounts.
 */
let chosen: Driver | undefined
let state: 'loading' | 'ready' | { failed: string } = 'loading'
/** How far a long run is: "Đang cấp 3/12…" */
let progress = ''
/**
 * What changePasswords reports under its fields; show() clears it, so it does not follow into
 * another pane.
 */
let result: unknown
let dialog: Dialog | undefined

/**
 * Any text disables the toolbar and appears beside its buttons, so a long run has to end with
 * say('') to free them again.
 */
const say = (text: string) => {
  progress = text
  redraw()
}
/**
 * Pane, driver and result change together, so no pane opens with the driver or message of the last
 * one. The focus waits for a frame because the [data-first] input belongs to a pane that is still
 * to be drawn.
 */
const show = (wanted: Pane, driver?: Driver) => {
  ;[pane, chosen, result] = [wanted, driver, undefined]
  redraw()
  requestAnimationFrame(() => dialog?.element.querySelector<HTMLElement>('[data-first]')?.focus())
}
/**
 * Works only while the pane with that input is open: otherwise the query gives null, and reading
 * its value throws.
 */
const field = (name: string) => dialog!.element.querySelector<HTMLInputElement>(`[name=${name}]`)!
const withAccount = () => drivers.filter(({ authCreated }) => authCreated)

/**
 * Both lists are needed before the table is shown, since its rows take the vehicle labels from
 * vehicles. A failure is kept in state, and table() then offers load again.
 */
async function load() {
  state = 'loading'
  redraw()
  try {
    await Promise.all([loadVehicles(), loadDrivers()])
    state = 'ready'
  } catch (error) {
    console.error('[drivers]', error)
    state = { failed: reasonOf(error) }
  }
  redraw()
}

// ---- new drivers

async function addDriver() {
  const name = field('driver').value.trim()
  if (!name) {
    field('driver').focus()
    return showToast('Nhập họ tên tài xế', 'error')
  }
  let email: string | undefined
  try {
    // usedAddresses reads the drivers anew from the server, so the search for a namesake below
    // also sees those whom colleagues have just added. If taixe.dovanxe is taken, the second Đỗ
    // Văn Xe gets taixe.dovanxe2.
    email = newAddress(name, await usedAddresses(), settings.mailDomain)
  } catch (error) {
    return showToast(`Lỗi tạo tài khoản: ${shortError(error)}`, 'error')
  }
  if (!email) return showToast('Tên không hợp lệ (phải có chữ/số)', 'error')
  const [code, plate] = [codeOf(field('code').value), field('plate').value.trim()]
  // A namesake only leads to a question, as two people may share a name; after a yes the new one
  // gets the address worked out above.
  const same = drivers.find((one) => one.hoTen?.toLowerCase() === name.toLowerCase())
  if (
    same &&
    !(await ask({
      title: `Đã có tài xế tên "${name}" (${same.email}).`,
      text: `Vẫn tạo tài khoản MỚI (${email}) cho người khác cùng tên?`,
      yes: 'Tạo tài khoản mới',
    }))
  )
    return
  try {
    const password = await readyPassword()
    if (!password) return
    // The vehicle has to be stored and read back before the grant: handOver looks codes up in the
    // loaded list and passes over one that it does not find.
    if (code) {
      await saveVehicle(code, plate)
      await loadVehicles(true)
    }
    const driver: Driver = { email, hoTen: name, vehicles: code ? [code] : [], source: 'them-tay' }
    // The profile comes before the account. If the server function then fails, the driver stays in
    // the table without an account and can be granted one from his row.
    await saveDriver(driver)
    const { existed } = await grantAccount(driver, password)
    // grantAccount leaves a vehicle with another driver who signs for it. The copy with an empty
    // vehicle list has nothing that heldByOthers could find, so the code typed here makes the new
    // driver its signer. It must follow the grant, which sets authCreated: without that flag
    // saveVehiclesOf hands nothing over.
    if (code) await saveVehiclesOf({ ...driver, vehicles: [] }, [code])
    await Promise.all([loadDrivers(), loadVehicles(true)])
    show('')
    showToast(
      `${existed ? 'Đã gắn tài khoản có sẵn' : 'Đã tạo tài khoản'} ${email}${code ? ` + xe ${code}` : ''}`,
      'success',
    )
  } catch (error) {
    console.error('[drivers]', error)
    showToast(`Lỗi tạo tài khoản: ${shortError(error)}`, 'error')
    await loadDrivers().catch(console.error) // the profile may be there, without its account
    redraw()
  }
}

// ---- accounts

/** Vehicles that stay with who signs for them; '' for most. */
function notMoved(some: readonly Driver[]) {
  // Gives entries such as "10A (Bình)", with the address where the name is empty. It goes by the
  // loaded lists, so they should be fresh when it is called.
  const left = some.flatMap(heldByOthers).map(({ code, other }) => `${code} (${other.hoTen || other.email})`)
  return left.length ? `. Xe đã giao người khác, giữ nguyên: ${left.join(', ')}` : ''
}

async function grantOne(driver: Driver) {
  try {
    const password = await readyPassword()
    if (!password) return
    // Who signs now decides which vehicles move, and the fleet sheet or a colleague may have
    // changed that since the dialog was opened.
    await loadVehicles(true)
    const { existed } = await grantAccount(driver, password)
    const left = notMoved([driver])
    showToast(
      `${existed ? 'Đã gắn tài khoản có sẵn' : 'Đã cấp'} ${driver.email} + chuyển xe${left}`,
      left ? 'warning' : 'success',
    )
  } catch (error) {
    console.error('[drivers]', error)
    showToast(`Lỗi: ${shortError(error)}`, 'error')
  }
  redraw()
}

async function grantAll() {
  const waiting = drivers.filter(({ authCreated }) => !authCreated)
  if (!waiting.length) return showToast('Mọi tài xế đã có tài khoản', 'info')
  // Asked once, before the run: all the waiting drivers get the same first password.
  const password = await readyPassword()
  if (!password) return
  try {
    await loadVehicles(true)
  } catch (error) {
    return showToast(`Lỗi: ${shortError(error)}`, 'error')
  }
  const left = notMoved(waiting)
  const failures: string[] = []
  for (const [at, driver] of waiting.entries()) {
    say(`Đang cấp ${at + 1}/${waiting.length}…`)
    // One failure does not stop the rest: it is noted with the driver's name, and the loop goes
    // on. With 12 waiting and 2 failures, the message tells of 10 granted.
    try {
      await grantAccount(driver, password)
    } catch (error) {
      failures.push(`${driver.hoTen || driver.email}: ${shortError(error)}`)
    }
  }
  say('')
  const done = waiting.length - failures.length
  if (failures.length) showToast(`Cấp được ${done}, lỗi: ${failures.join(' | ')}${left}`, 'error')
  else showToast(`Đã cấp ${done} tài khoản + chuyển xe${left}`, left ? 'warning' : 'success')
}

async function changePasswords() {
  const [before, next] = [field('before').value.trim(), field('next').value.trim()]
  // A chosen driver without an account gives an empty list, not all accounts, and is refused
  // below.
  const accounts = chosen ? (chosen.authCreated ? [chosen] : []) : withAccount()
  // The first reason that applies is shown, and nobody has been signed in yet. With LEAST at 6, a
  // new password of five characters stops here.
  const refusal =
    next.length < LEAST
      ? `Mật khẩu mới ≥ ${LEAST} ký tự.`
      : next === before
        ? 'Mật khẩu mới trùng cũ.'
        : accounts.length
          ? ''
          : 'Chưa có tài khoản nào để đổi.'
  if (refusal) {
    result = html`<span class="text-danger">${refusal}</span>`
    return redraw()
  }
  const failures: string[] = []
  // One at a time, because changePassword signs each driver in and out on the same secondary auth,
  // where parallel runs would displace one another. An account whose present password is not the
  // typed one fails alone and is listed.
  for (const [at, { email }] of accounts.entries()) {
    say(`Đang đổi ${at + 1}/${accounts.length}…`)
    try {
      await changePassword(email, before, next)
    } catch (error) {
      failures.push(`${email}: ${shortError(error)}`)
    }
  }
  const done = accounts.length - failures.length
  // Set before say(''), whose redraw brings it to the screen. With 12 accounts and 2 failures it
  // reads 10/12, followed by the two addresses and their reasons.
  result = html`Đã đổi ${done}/${accounts.length}.
  ${
    failures.length
      ? html`<div>Chưa đổi được:</div>
          ${failures.map((one) => html`<div>• ${one}</div>`)}
          <div class="form-text">
            Báo "sai mật khẩu hiện tại" = đã đổi rồi; gõ đúng MK đang dùng rồi bấm <b>MK</b> ở hàng đó.
          </div>`
      : nothing
  }`
  say('')
  if (done) showToast(`Đã đổi mật khẩu ${done} tài khoản`, 'success')
}

/**
 * Nothing is read again afterwards, since the table shows nothing of the PIN.
 */
async function resetPin({ email }: Driver) {
  const text = 'PIN cũ bị xoá, tài xế sẽ đặt PIN mới ở lần ký nhận tiếp theo.'
  if (!(await ask({ title: `Đặt lại PIN cho ${email}?`, text, yes: 'Đặt lại PIN' }))) return
  try {
    await callFunction('gnxDatLaiPin', { email })
    showToast(`Đã đặt lại PIN cho ${email} — tài xế đặt PIN mới khi ký lần sau`, 'success')
  } catch (error) {
    showToast(`Không đặt lại được PIN: ${reasonOf(error)}`, 'error')
  }
}

async function remove({ email, hoTen, vehicles: codes = [] }: Driver) {
  // Without vehicles the first entry is the number 0, which filter(Boolean) drops before the lines
  // are joined.
  const text = [
    codes.length && `Xe ${codes.join(', ')} sẽ được gỡ khỏi người này.`,
    'Tài khoản đăng nhập + hồ sơ bị xóa. KHÔNG hoàn tác.',
  ]
  const title = `XÓA tài khoản ${email}${hoTen ? ` (${hoTen})` : ''}?`
  if (!(await ask({ title, text: text.filter(Boolean).join('\n'), yes: 'Xóa tài khoản', no: 'Giữ lại', danger: true })))
    return
  try {
    await callFunction('gnxXoaTaiXe', { email })
    // Both lists change on the server: the profile goes, and the vehicles he signed for pass to a
    // driver who shares them or to nobody.
    await Promise.all([loadDrivers(), loadVehicles(true)])
    showToast(`Đã xóa tài khoản ${email}`, 'success')
  } catch (error) {
    showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
  redraw()
}

async function saveVehicles() {
  // Ticks live only in the page until they are saved, so they are read from the boxes and not from
  // chosen.
  const ticked = [...dialog!.element.querySelectorAll<HTMLInputElement>('[name=vehicle]:checked')]
  const codes = ticked.map(({ value }) => value)
  try {
    // Nobody ticks more, or opens another driver's, until they are stored.
    await withProgress('Đang lưu…', () => saveVehiclesOf(chosen!, codes))
    showToast(`Đã lưu ${codes.length} xe cho ${chosen!.email}`, 'success')
    show('')
    // The driver's own list is already up to date, as saveVehiclesOf puts the merged codes into
    // chosen. Only the signers in vehicles have to be read again.
    await loadVehicles(true)
  } catch (error) {
    showToast(`Lỗi lưu xe: ${reasonOf(error)}`, 'error')
  }
  redraw()
}

// ---- the screen

const quiet = 'btn btn-outline-secondary'
const cancel = html`<button type="button" class=${quiet} @click=${() => show('')}>Hủy</button>`
/**
 * first marks the input that show() focuses when its pane opens.
 */
const input = (name: string, label: string, type = 'text', first = false) =>
  html`<label class="col-12 col-md-4"
    >${starred(label)}
    <input class="form-control" name=${name} type=${type} autocomplete="off" ?data-first=${first} />
  </label>`

/**
 * Functions, not finished templates, so that each drawing reads the present chosen, progress and
 * result.
 */
const panes: Record<Exclude<Pane, ''>, () => unknown> = {
  add: () =>
    html`<div class="row g-2">
        ${input('driver', 'Họ tên *', 'text', true)} ${input('code', 'Mã xe')} ${input('plate', 'Biển số')}
      </div>
      <div class="k-bar mt-2">${busyButton('Lưu tài xế', addDriver)} ${cancel}</div>`,
  // Codes from the profile go through codeOf before they are compared, so " 10a" ticks the box of
  // 10A. The checked attribute sets only the first state of a box; after a click the box no longer
  // follows it.
  vehicles: () =>
    html`<p>Xe được chạy của <b>${chosen!.email}</b></p>
      ${
        vehicles.length
          ? html`<div class="row row-cols-2 row-cols-md-4 overflow-auto" style="max-height:14rem">
              ${vehicles.map((one) => {
                const code = vehicleCode(one)
                return html`<label class="form-check col ps-5">
                  <input
                    class="form-check-input"
                    type="checkbox"
                    name="vehicle"
                    value=${code}
                    ?checked=${chosen!.vehicles?.some((own) => codeOf(own) === code)}
                  />
                  ${vehicleLabel(code)}
                </label>`
              })}
            </div>`
          : 'Chưa có xe công ty.'
      }
      <div class="k-bar mt-2">${busyButton('Lưu xe', saveVehicles)} ${cancel}</div>`,
  password: () =>
    html`<p>Đổi mật khẩu ${chosen ? `tài khoản ${chosen.email}` : `tất cả ${withAccount().length} tài khoản đã cấp`}</p>
      <div class="row g-2">
        ${input('before', 'Mật khẩu hiện tại', 'password')} ${input('next', 'Mật khẩu mới', 'password', true)}
      </div>
      <div class="k-bar mt-2">${busyButton('Đổi', changePasswords, { busy: progress || '…' })} ${cancel}</div>
      <div class="mt-2" role="status">${result}</div>`,
}

const small = (label: unknown, title: string, run: () => unknown, look = 'btn btn-link') =>
  html`<button type="button" class=${look} title=${title} @click=${run}>${label}</button>`

/**
 * Vehicles, password and PIN can be changed only once there is an account; until then the row
 * offers the grant instead. Deleting is possible either way.
 */
const row = (driver: Driver) =>
  html`<tr>
    <td><b>${driver.hoTen}</b></td>
    <td>
      ${driver.email} ${driver.authCreated ? nothing : html`<div class="text-secondary">chưa cấp tài khoản</div>`}
    </td>
    <td class="k-wrap">
      ${
        driver.vehicles?.length
          ? driver.vehicles.map((code) => html`<span class="k-st info me-1">${vehicleLabel(code)}</span>`)
          : html`<span class="text-secondary">chưa gán xe</span>`
      }
    </td>
    <td class="text-end">
      ${
        driver.authCreated
          ? html`${small('Chọn xe', 'Chọn xe được chạy', () => show('vehicles', driver))}
            ${small('MK', 'Đổi mật khẩu', () => show('password', driver))}
            ${small('PIN', 'Đặt lại PIN ký nhận khi tài xế quên', () => resetPin(driver))}`
          : busyButton('Cấp tài khoản', () => grantOne(driver), { look: 'btn btn-link', busy: '…' })
      }
      ${busyButton('🗑 Xóa', () => remove(driver), {
        look: 'btn btn-link text-danger',
        busy: '…',
        title: 'Xóa tài khoản + gỡ xe khỏi người này',
      })}
    </td>
  </tr>`

/**
 * The order matters: an empty list means that there are no drivers only after loading has
 * succeeded, and state.failed exists only once the other two states are ruled out.
 */
function table() {
  if (state === 'loading') return skeleton()
  if (state !== 'ready') return failure(`Không tải được: ${state.failed}`, '', () => void load())
  if (!drivers.length)
    return html`<p class="k-state">
      <span>Chưa có tài xế nào. Bấm <b>Import đội xe (Excel)</b> để nạp danh sách.</span>
    </p>`
  return html`<p class="text-secondary mb-2">
      ${drivers.length} tài xế · ${withAccount().length} đã có tài khoản · ${drivers.length - withAccount().length} chưa
      cấp
    </p>
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack">
        <thead>
          <tr>
            <th>Tài xế</th>
            <th>Tài khoản</th>
            <th>Xe được chạy</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${repeat(drivers, ({ email }) => email, row)}
        </tbody>
      </table>
    </div>`
}

/**
 * These variables outlive the dialog, so a pane or progress text from the last time must be
 * cleared; a leftover text would keep the toolbar disabled. chosen and result can stay, since
 * show() sets both before a pane appears.
 */
export async function openDrivers() {
  ;[pane, progress] = ['', '']
  dialog = openDialog({
    title: '🚚 Tài khoản tài xế',
    size: 'xl',
    guard: false,
    leaveOutside: true,
    // Built anew at each drawing. The pane is keyed by chosen, so another driver gets fresh
    // inputs, and ticks or typed text of the one before do not carry over.
    body: () =>
      html`<fieldset class="k-bar mb-3" ?disabled=${state !== 'ready' || !!progress}>
          <button type="button" class="btn btn-primary" @click=${() => show('add')}>➕ Thêm tài xế</button>
          ${fileField('Import đội xe (Excel)', (file) => importFleet(file, say))}
          ${busyButton('🔑 Cấp tài khoản cho người còn thiếu', grantAll, { look: quiet, busy: progress || '…' })}
          <button type="button" class=${quiet} @click=${() => show('password')}>Đổi mật khẩu tất cả</button>
          ${progress ? html`<span class="align-self-center" role="status">${progress}</span>` : nothing}
        </fieldset>
        ${pane ? html`<section class="card card-body mb-3">${keyed(chosen, panes[pane]())}</section>` : nothing}
        ${table()}`,
  })
  // The dialog is opened first and shows a skeleton meanwhile; whoever awaits openDrivers goes on
  // when loading has ended, also when it failed.
  await load()
}
