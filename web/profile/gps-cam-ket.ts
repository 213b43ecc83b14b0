// `GpsCamKet`: before anybody's position is recorded, the person has read the notice and chosen. The server keeps each
// choice as a record that nobody can change; the device keeps the last one for work without a network.
import { html, nothing } from 'lit-html'
import { type Dialog, openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import type { PositionChoice, PositionNotice, PositionRecord } from '#records/position-commitment'
import { auth } from '#utils/server/backend'
import { showDayTime } from '#utils/dates'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { fetchFunction } from '#utils/server/functions'
import { modules, publish } from '#utils/modules'
import type {} from '#utils/page/native'
import { saveFile } from '#utils/papers/save-file'
import { settings } from '#utils/settings'
import { saveItemConsent } from './item-consent'
import { recordPage } from './position-record'

type Choice = PositionChoice['luaChon']

/**
 * Filled through `cauHinh` and read at the moment of use, so settings given late still count for
 * the next call. Every field may be missing: `app` then falls back to 'web', and the device key to
 * the uid of the signed-in account.
 */
interface Setup {
  /** The application that asks. */
  app?: string
  /** The account whose choice the device keeps. */
  khoa?: string
  phienBanApp?: string
  /** After a change in the viewer. */
  khiDoi?: (choice: Choice) => void
}

/**
 * What the server answers to 'trangThai': the last choice, and the notice that `askChoice` shows
 * when a new one is needed.
 */
interface State {
  /**
   * Null as long as the server has no choice of this person.
   */
  hienTai: PositionChoice | null
  noiDung: PositionNotice
}

export interface NoticeOptions {
  /** The button that leaves without a choice. */
  nutDong?: string
}

/**
 * One key for the device, without the account in it: whoever signs in here is recorded with the
 * same device id.
 */
const DEVICE = 'gpsCamKet:thietBi'
const setup: Setup = {}

/**
 * Merges into the one shared object: a second call changes only the fields it names, and the
 * others keep their earlier values.
 */
const cauHinh = (given: Setup) => void Object.assign(setup, given)

/** The Android application cannot download files. */
const inApplication = () => !!modules.NativeGpsStorage

/**
 * Describes the device for the server's record. The id is made at the first call and read from the
 * device afterwards, so later records from here carry the same one.
 */
function device() {
  let id = deviceText(DEVICE)
  if (!id) {
    // Each of the 8 draws is a whole number from 0 to 35 and becomes exactly one character in base
    // 36: 10 gives 'a', 35 gives 'z'. The part is therefore always 8 characters long.
    const random = Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join('')
    id = `tb-${Date.now().toString(36)}-${random}`
    keepOnDevice(DEVICE, id)
  }
  return {
    id,
    ua: navigator.userAgent.slice(0, 300),
    nenTang: inApplication() ? 'android' : 'web',
    phienBanApp: setup.phienBanApp ?? '',
  }
}

const NO_NETWORK = 'Không có mạng — kiểm tra kết nối rồi thử lại.'

/**
 * Sends one operation to the function 'camKetViTri': `thaoTac` names it, `more` goes beside it
 * under `data`. It answers the unwrapped `result`, or throws an Error whose message can be shown
 * to the person as it stands.
 */
async function call<Answer>(thaoTac: string, more: object = {}): Promise<Answer> {
  if (!auth.currentUser) throw new Error('Phiên đăng nhập hết hạn — đăng nhập lại.')
  const body = JSON.stringify({ data: { thaoTac, ...more } })
  let response: Response
  try {
    response = await fetchFunction('camKetViTri', { method: 'POST', body }, settings.callableRegion)
  } catch (error) {
    const { code = '' } = error as { code?: string }
    // Fetching can also fail because of the session. An 'auth/…' code asks for a new sign-in,
    // except 'auth/network-request-failed': there the session may be good and only the line is
    // missing, so it falls through to the network message.
    if (code.startsWith('auth/') && code !== 'auth/network-request-failed')
      throw new Error('Phiên đăng nhập hết hạn — đăng nhập lại.', { cause: error })
    throw Object.assign(new Error(NO_NETWORK, { cause: error }), { offline: true })
  }
  // A body that is not JSON becomes undefined instead of throwing, so that the check below can
  // report the HTTP status.
  const answer = (await response.json().catch(() => undefined)) as
    | { result: Answer; error?: { message?: string } }
    | undefined
  // A status of 200 is not enough: the body must exist and carry no `error`. An HTML error page
  // with status 500 ends as 'Máy chủ lỗi (500)', while a message from the server is preferred
  // where it is not empty.
  if (!response.ok || !answer || answer.error)
    throw new Error(answer?.error?.message || `Máy chủ lỗi (${response.status})`)
  return answer.result
}

// The device copy

const copyKey = () => `gpsCamKet:${setup.khoa || auth.currentUser?.uid || ''}`

/**
 * The device's copy, without asking the server. It may be older than the server's state; null when
 * nothing is kept under this account's key.
 */
const boNho = () => deviceValue<PositionChoice>(copyKey()) ?? null

/**
 * Null writes nothing, so a copy kept earlier stays. The argument is handed back unchanged.
 */
function keep(choice: PositionChoice | null) {
  if (choice) keepOnDevice(copyKey(), choice)
  return choice
}

/**
 * Each successful reading also renews the device's copy, which `settle` relies on when the next
 * reading fails.
 */
async function readState() {
  const state = await call<State>('trangThai', { thietBi: device() })
  keep(state.hienTai)
  return state
}

/**
 * Asks the server and rejects when it cannot be reached; `boNho` is the counterpart that needs no
 * network.
 */
const trangThai = async () => (await readState()).hienTai

/**
 * Answers 'agree' or 'withdraw' while the choice is still valid, otherwise null. A refusal is in
 * force just like an agreement: { luaChon: 'withdraw', hopLe: true } gives 'withdraw', the same
 * with hopLe false gives null.
 */
const inForce = (choice: PositionChoice | null) => (choice?.hopLe && choice.luaChon) || null

// Screens

const when = (time: string | undefined) => (time ? ` · ${showDayTime(time)}` : '')

/**
 * Validity is tested before the answer itself, so an agreement to an older notice appears as one
 * to be renewed and never as 'ĐỒNG Ý'.
 */
function stateLabel(choice: PositionChoice | null) {
  if (!choice?.luaChon) return html`<div class="alert alert-secondary">Chưa xác nhận lựa chọn</div>`
  const { luaChon, hopLe, phienBan, luc } = choice
  if (!hopLe)
    return html`<div class="alert alert-warning">
      Đã xác nhận theo thông báo cũ (${phienBan}) — cần xác nhận lại theo nội dung mới
    </div>`
  return luaChon === 'agree'
    ? html`<div class="alert alert-success"><b>ĐỒNG Ý</b> ghi vị trí trong thời gian làm việc${when(luc)}</div>`
    : html`<div class="alert alert-danger">
        <b>KHÔNG ĐỒNG Ý</b> — app không ghi vị trí; chờ Công ty trao đổi bố trí công việc${when(luc)}
      </div>`
}

/** The notice with the choice; answers what was recorded, or nothing when the person leaves. */
function askChoice(notice: PositionNotice, { nutDong = 'Để sau' }: NoticeOptions = {}) {
  return new Promise<Choice | null>((done) => {
    let choice: Choice | undefined
    // Set only once the server has answered. `closed` judges by this and not by `choice`, which
    // merely says what is ticked.
    let recorded: PositionChoice | undefined
    const option = (value: Choice, text: string) =>
      html`<label class="k-tick">
        <input
          class="form-check-input"
          type="radio"
          name="luaChon"
          value=${value}
          @change=${() => {
            choice = value
            redraw()
          }}
        />
        <span>${text}</span>
      </label>`
    // Reads the field when it is needed, so the password is not held in a variable that outlives
    // `run`. The named field must exist in the dialog.
    const read = ({ element }: Dialog, name: string) =>
      element.querySelector<HTMLInputElement | HTMLTextAreaElement>(`[name=${name}]`)!.value

    openDialog({
      title: notice.tieuDe,
      size: 'lg',
      cancel: nutDong,
      guard: false,
      body: () =>
        html`<p class="k-lines" style="outline:0" tabindex="-1" autofocus>${notice.vanBan}</p>
          <p class="text-secondary">Phiên bản thông báo: ${notice.phienBan}</p>
          <fieldset class="d-grid gap-2 mb-3">
            <legend class="h6">Lựa chọn của tôi</legend>
            ${option('agree', 'Tôi đồng ý để Công ty ghi vị trí trong thời gian làm việc')}
            ${option('withdraw', 'Tôi không đồng ý')}
          </fieldset>
          <label class="form-label" for="gpsYKien">Ý kiến (không bắt buộc)</label>
          <textarea class="form-control mb-3" id="gpsYKien" name="yKien" rows="2" maxlength="1000"></textarea>
          <label class="form-label k-req" for="gpsMatKhau">Mật khẩu tài khoản</label>
          <input
            class="form-control"
            type="password"
            id="gpsMatKhau"
            name="matKhau"
            autocomplete="current-password"
            aria-describedby="gpsMatKhauNote"
          />
          <div class="form-text" id="gpsMatKhauNote">Mật khẩu xác nhận rằng chính bạn đã chọn.</div>`,
      save: {
        label: 'Xác nhận lựa chọn',
        busy: 'Đang ghi nhận…',
        async run(dialog) {
          const matKhau = read(dialog, 'matKhau')
          // Both are required, and the missing choice is named first: with neither given, `choice`
          // is undefined and the message asks for agree or disagree. The password is asked for
          // only once an option is ticked.
          if (!choice || !matKhau) {
            dialog.problem = choice ? '✕ Nhập mật khẩu để xác nhận.' : '✕ Chọn đồng ý hoặc không đồng ý.'
            // Below the notice's text, which fills a phone.
            dialog.element
              .querySelector(choice ? '[name=matKhau]' : '[name=luaChon]')
              ?.scrollIntoView({ block: 'center' })
            return false
          }
          // The version sent is that of the notice on the screen, so the record names the text
          // this person had before him. If the call throws, `recorded` stays undefined and leaving
          // the dialog answers null.
          recorded = await call<PositionChoice>('ghiNhan', {
            luaChon: choice,
            matKhau,
            phienBan: notice.phienBan,
            yKien: read(dialog, 'yKien').trim(),
            app: setup.app ?? 'web',
            thietBi: device(),
          })
          // Kept at once, so that `boNho` knows the new choice without another request.
          keep(recorded)
        },
      },
      // The promise is settled here alone, whichever way the dialog was left.
      closed() {
        if (!recorded) return done(null)
        // The entry among the consents is not waited for, and its failure is only logged: the
        // choice is already recorded by then.
        const { luaChon } = recorded
        // The overview of all consents shows it too. The server's record is the one that counts.
        saveItemConsent('viTri', luaChon, setup.app).catch((error: unknown) => console.warn('[position]', error))
        done(luaChon) // sharing begins with the stored answer, whatever becomes of the page behind the result
        showResult(recorded)
      },
    })
  })
}

/**
 * Opened after `askChoice` has given its answer, so no caller waits until this dialog is closed.
 */
const showResult = (choice: PositionChoice) =>
  openDialog({
    title: 'Đã ghi nhận lựa chọn',
    body: () =>
      html`${stateLabel(choice)}
        <p class="mb-1">Mã bản ghi: <b>${choice.maBanGhi}</b></p>
        <p class="text-break">Mã băm: ${choice.hash}</p>
        <p class="mb-0">
          Bản ghi điện tử đã lưu trên máy chủ Công ty, không sửa / xóa được. Xem lại hoặc tải bản sao tại mục Tài khoản
          › Dữ liệu cá nhân.
        </p>
        ${
          choice.luaChon === 'withdraw'
            ? html`<p class="mt-3 mb-0">
                Anh/chị hãy báo ngay cho Đội trưởng / người phụ trách điều xe để được hướng dẫn bố trí công việc.
              </p>`
            : nothing
        }`,
  })

/**
 * The question under way, shared by those who ask meanwhile.
 */
let running: Promise<Choice | null> | undefined

/** The choice in force; asks the person when there is none. */
function yeuCau(options?: NoticeOptions) {
  // Two callers at the same time get one promise and one dialog; the options of the second are not
  // used. The field is cleared after success and failure alike, otherwise later calls would go on
  // receiving the old answer.
  return (running ??= settle(options).finally(() => (running = undefined)))
}

async function settle(options?: NoticeOptions) {
  let state: State
  try {
    state = await readState()
  } catch (error) {
    // Any failure of the reading leads here, an expired session as well as a missing network. A
    // kept choice that was valid when stored is then used without a message. Without one the
    // person cannot be asked, since the notice comes from the server, so he is told why and the
    // answer is null.
    const kept = inForce(boNho())
    if (!kept)
      await showAlert(`Cần có mạng để đọc thông báo và xác nhận lựa chọn ghi vị trí lần đầu.\n\n${reasonOf(error)}`)
    return kept
  }
  // Only a missing or outdated choice opens the dialog. Somebody who refused the present notice is
  // not asked again: 'withdraw' is not null and is returned as it is.
  return inForce(state.hienTai) ?? askChoice(state.noiDung, options)
}

/** The person's own records. Done when the viewer, and a notice that was opened from it, are closed. */
async function moXem(): Promise<void> {
  // Stands while both requests run; it has to be closed on the failing path too, before the alert.
  const waiting = openDialog({
    title: 'Dữ liệu cá nhân · Định vị GPS',
    body: () => html`<p class="m-0" role="status">Đang tải…</p>`,
  })
  let state: State
  let records: PositionRecord[]
  try {
    ;[state, records] = await Promise.all([
      readState(),
      call<{ banGhi: PositionRecord[] }>('banSao').then(
        ({ banGhi }) => banGhi ?? [],
        (error: unknown) => {
          // The list of records may fail by itself: it becomes empty and the viewer still opens
          // with the current state. A failure of `readState` is not caught here and ends the
          // opening with an alert.
          console.warn('[position]', error)
          return []
        },
      ),
    ])
  } catch (error) {
    waiting.close()
    await showAlert(`Chưa mở được: ${reasonOf(error)}`)
    return
  }
  waiting.close()
  if (!(await showRecords(state, records))) return
  const choice = await askChoice(state.noiDung, { nutDong: 'Đóng' })
  // Leaving without a recorded choice gives null, and then nobody is told of a change.
  if (choice) setup.khiDoi?.(choice)
}

/** True when the person wants to choose anew. */
function showRecords({ hienTai, noiDung }: State, records: PositionRecord[]) {
  return new Promise<boolean>((done) => {
    // Set by the main button and reported by `closed`; leaving in another way answers false.
    let again = false
    // In the Android application the copy is shown in a dialog, elsewhere the same page is saved
    // as an HTML file.
    const copy = (record: PositionRecord) => {
      const page = recordPage(record, noiDung)
      if (inApplication()) showCopy(page)
      else saveFile(`Xac-nhan-dinh-vi-${record.ma}.html`, page, 'text/html;charset=utf-8')
    }
    const block = (record: PositionRecord) =>
      html`<li class="border rounded p-3">
        <b>${record.luaChon === 'agree' ? 'ĐỒNG Ý' : 'KHÔNG ĐỒNG Ý'}</b>${when(record.luc)}
        <div>Mã bản ghi: ${record.ma} · phiên bản ${record.phienBan}</div>
        ${record.yKien ? html`<div class="k-lines">Ý kiến: ${record.yKien}</div>` : nothing}
        <div class="small text-secondary text-break">${record.hash}</div>
        <button type="button" class="btn btn-outline-secondary mt-2" @click=${() => copy(record)}>
          ${inApplication() ? 'Xem bản sao' : 'Tải bản sao'}
        </button>
      </li>`
    openDialog({
      title: html`Dữ liệu cá nhân · Định vị GPS
        <small class="d-block fw-normal text-secondary">Xác nhận điện tử theo Quy định của Công ty</small>`,
      size: 'lg',
      cancel: 'Đóng',
      guard: false,
      body: () =>
        html`${stateLabel(hienTai)}
          <h3 class="h6">Bản ghi xác nhận của tôi</h3>
          ${
            records.length
              ? html`<ul class="list-unstyled d-grid gap-2">
                  ${records.map(block)}
                </ul>`
              : html`<p>Chưa có bản ghi nào.</p>`
          }
          <p class="m-0 text-secondary">
            Có thể đổi lựa chọn hoặc rút lại sự đồng ý bất cứ lúc nào. Tài xế chỉ thao tác khi đã dừng đỗ xe an toàn.
          </p>`,
      save: {
        label: hienTai?.luaChon ? 'Đổi lựa chọn / rút lại' : 'Đọc thông báo và xác nhận',
        run: () => {
          again = true
        },
      },
      closed: () => done(again),
    })
  })
}

/**
 * The copy is a whole HTML page. The frame keeps its styles apart from the application, and a
 * sandbox without allowances lets no script in it run.
 */
function showCopy(page: string) {
  openDialog({
    title: 'Bản sao xác nhận',
    size: 'lg',
    body: () =>
      html`<iframe
        class="w-100 border-0"
        style="height:70vh"
        sandbox=""
        title="Bản sao xác nhận"
        srcdoc=${page}
      ></iframe>`,
  })
}

export const GpsCamKet = { cauHinh, trangThai, boNho, yeuCau, moXem }

publish({ GpsCamKet })
