// The dialog of work items, what the scans have found wrong in a unit's data, and of the company's dictionary.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { keyed } from 'lit-html/directives/keyed.js'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { empty, redraw, skeleton } from '#components/screens'
import type { Dictionary, TermRequest, WorkItem, WorkList } from '#utils/assistant/protocol'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { pointLabel } from '#utils/map/reception-points'
import { callFn } from './calls'
import { taiViec } from './news'
import { cauAI, PLACES, dayAndMonth, findingsOf, type Target, workKind } from './work-rules'

type View = 'viec' | 'tudien'

/**
 * Replacing this object as a whole, instead of clearing its fields, lets a request under way
 * compare objects and notice that it belongs to an earlier `state`.
 */
const fresh = () => ({
  dialog: undefined as Dialog | undefined,
  view: 'viec' as View,
  workList: undefined as WorkList | undefined,
  dictionary: undefined as Dictionary | undefined,
  /** The entry that is being edited. */
  editedId: '',
  /** By item: is its analysis open? */
  openAnalyses: new Map<string, boolean>(),
  /** Counts up with each change of the dictionary: its form begins anew. */
  formNumber: 0,
})
let state = fresh()

const close = () => state.dialog?.close()
const say = (error: unknown, otherwise: string) => notify((error as Error).message || otherwise, 'error')

// ---- work items

const LATE_DAYS = 3 // days
/** Only the garden's groups are reception points. */
const shownOf = ({ id }: WorkItem) => (workKind(id)?.isOfFactory ? (text: string) => text : pointLabel)

/**
 * Prefers the page's own navigation. Without it the browser loads an address such as
 * `app-sanluong?tab=giaoxe`.
 */
function goToData(target: Target) {
  const { app, query } = PLACES[target]
  close()
  if (modules.navigateToApp) modules.navigateToApp(app, query)
  else location.assign(`app-${app}${query}`)
}

/**
 * The check comes before `close()`, so the dialog stays open when there is no assistant to ask.
 */
function askAssistant(item: WorkItem) {
  if (!modules.HoiAI) return
  close()
  modules.HoiAI.hoiNgay(cauAI(item))
}

/**
 * The item is not changed here. After the server has taken the report, `loadWork` fetches the list
 * again, and the state it brings moves the card to the other section. A refusal or a failed call
 * leaves the card as it was.
 */
async function reportDone({ id }: WorkItem) {
  const sure = await ask({
    title: 'Xác nhận ĐÃ SỬA xong dữ liệu của việc này?',
    text: 'Lần quét sáng mai nếu dữ liệu vẫn còn sai, việc sẽ tự mở lại.',
    yes: 'Đã xử lý',
  })
  if (!sure) return
  try {
    await callFn('hoiAI', { viec: { lenh: 'xong', id } })
  } catch (error) {
    return say(error, 'Không ghi được.')
  }
  notify('Đã ghi nhận — sáng mai máy quét lại để xác nhận.', 'success')
  await loadWork()
}

/**
 * 8 lines out of 20 errors give "8 / 20", while 8 out of 8 give "8".
 */
const ofAll = (lines: number, count: number) => `${lines}${count > lines ? ` / ${count}` : ''}`

/**
 * `lines` have already gone through `shownOf`, so the findings name places as the card does. The
 * texts of `work-rules` carry `<b>` and need `unsafeHTML`; the raw lines are bound as plain text
 * and must stay so, because they come from the data.
 */
function analysis(item: WorkItem, lines: readonly string[]) {
  const kind = workKind(item.id)
  const askButton = button('Nhờ Trợ lý phân tích sâu', () => askAssistant(item), {
    look: 'btn btn-sm btn-outline-secondary',
  })
  // A kind without an entry in `workKinds` has no steps or target to show, but the assistant can
  // still be asked.
  if (!kind)
    return html`<p>Chưa có hướng dẫn cho loại việc này — dùng nút Nhờ Trợ lý bên dưới.</p>
      ${askButton}`
  const findings = findingsOf(item, lines)
  return html`<h4>Nghĩa là gì</h4>
    <p>${unsafeHTML(kind.meaning)}</p>
    ${
      findings.length
        ? html`<h4>Nhận định từ số liệu</h4>
            <ul>
              ${findings.map((text) => html`<li>${unsafeHTML(text)}</li>`)}
            </ul>`
        : nothing
    }
    ${
      lines.length
        ? html`<h4>Danh sách cần kiểm (${ofAll(lines.length, item.so)})</h4>
            <ul class="hoiai-dong">
              ${lines.map((line) => html`<li>${line}</li>`)}
            </ul>`
        : nothing
    }
    <h4>Cần làm — ${kind.whose}</h4>
    <ol>
      ${kind.steps.map((text) => html`<li>${unsafeHTML(text)}</li>`)}
    </ol>
    <div class="hoiai-nutnho">
      ${button(`Mở ${PLACES[kind.target].name} →`, () => goToData(kind.target), { look: 'btn btn-sm btn-primary' })}
      ${askButton}
    </div>`
}

/**
 * A closed card offers the lines in a `<details>`. An open one leaves that out, because `analysis`
 * lists the same lines itself.
 */
function card(item: WorkItem) {
  const { id, trangThai, tieuDe, donVi, so, suaDuoc, xuLy, noiBat, tuNgay, moTu, soNgay, khungNgay, moLai } = item
  const shown = shownOf(item)
  const lines = item.chiTiet.map(shown)
  const open = !!state.openAnalyses.get(id)
  const toggle = () => {
    // Stores `false` on closing and does not delete the entry: `workView` relies on the map
    // staying filled.
    state.openAnalyses.set(id, !open)
    redraw()
  }
  return html`<article class="card p-3 mb-2">
    <div class="d-flex gap-2">
      <div class="flex-fill">
        <b>${shown(tieuDe)}</b> <span class="badge text-bg-secondary" title="Số lỗi">${so}</span>
        <div class="text-secondary">${shown(donVi)}</div>
      </div>
      ${
        trangThai === 'mo' && suaDuoc
          ? html`<div>
              ${busyButton('Đã xử lý', () => reportDone(item), { look: 'btn btn-sm btn-primary', busy: 'Đang ghi…' })}
            </div>`
          : nothing
      }
    </div>
    ${
      trangThai === 'mo'
        ? nothing
        : html`<div>⏳ ${xuLy?.boi} báo đã xử lý ${dayAndMonth(xuLy?.luc)} — chờ lần quét sau xác nhận</div>`
    }
    ${noiBat ? html`<div>Chủ yếu ở ${shown(noiBat)}</div>` : nothing}
    <div>
      ${tuNgay ? `Dữ liệu sai từ ${dayAndMonth(tuNgay)}` : `Phát hiện ${dayAndMonth(moTu)}`} ·
      <span class=${soNgay >= LATE_DAYS ? 'text-danger fw-bold' : ''}>${soNgay} ngày</span>${
        khungNgay ? ` · máy chỉ xét ${khungNgay} ngày gần nhất, lỗi cũ hơn không hiện ở đây` : nothing
      }${moLai ? html` · <span class="text-danger fw-bold">mở lại ${moLai} lần</span>` : nothing}
    </div>
    ${item.ghiChu ? html`<div>${item.ghiChu}</div>` : nothing}
    <div>
      <button type="button" class="btn btn-link px-0" aria-expanded=${open} @click=${toggle}>
        🔍 Phân tích & cách xử lý
      </button>
    </div>
    ${
      open
        ? html`<div class="hoiai-pt">${analysis(item, lines)}</div>`
        : lines.length
          ? html`<details>
              <summary>Xem chi tiết (${ofAll(lines.length, so)})</summary>
              <ul class="hoiai-dong">
                ${lines.map((line) => html`<li>${line}</li>`)}
              </ul>
            </details>`
          : nothing
    }
  </article>`
}

/**
 * The id as key keeps a card's elements with its item when the list changes, so an unfolded
 * `<details>` does not jump to a neighbour.
 */
function section(title: string, items: readonly WorkItem[]) {
  if (!items.length) return nothing
  return html`<h3 class="h6 mt-3">${title} (${items.length})</h3>
    ${repeat(items, ({ id }) => id, card)}`
}

function workView() {
  if (!state.workList) return html`<p>Đang tải…</p>`
  const { ds, lanhDao } = state.workList
  const open = ds.filter(({ trangThai }) => trangThai === 'mo')
  // Opens the first unsolved item as long as nothing is recorded. With items A and B the map
  // becomes {A: true}; closing A makes it {A: false}, its size is still 1, and later redraws leave
  // A closed.
  if (open[0] && !state.openAnalyses.size) state.openAnalyses.set(open[0].id, true)
  const whose = lanhDao
    ? html`Anh/chị đang xem việc của <b>mọi đơn vị</b>; số ngày tồn cho thấy đơn vị nào xử lý chậm.`
    : html`Đây là việc của đơn vị anh/chị. Sửa dữ liệu xong thì bấm <b>Đã xử lý</b>.`
  return html`<p>
      Máy quét dữ liệu mỗi sáng 05:20. ${whose} Báo xong mà lần quét sau dữ liệu vẫn còn sai ⇒ việc <b>tự mở lại</b>.
    </p>
    ${ds.length ? nothing : html`<p>✅ Không có việc nào cần xử lý.</p>`} ${section('Chưa xử lý', open)}
    ${section(
      'Đã báo xử lý',
      ds.filter((item) => !open.includes(item)),
    )}`
}

/**
 * Fetches the list and draws it. If `state` was replaced meanwhile, both the answer and the error
 * are dropped, so an old list can't land in the new state. After a failure the former list, if
 * there is one, stays on screen.
 */
async function loadWork() {
  const mine = state
  try {
    const list = await taiViec()
    if (mine !== state) return
    state.workList = list
    redraw()
  } catch (error) {
    if (mine === state) say(error, 'Không tải được danh sách việc.')
  }
}

// ---- the dictionary

const field = (name: string) =>
  state.dialog?.element.querySelector<HTMLInputElement | HTMLTextAreaElement>(`[name="${name}"]`)

/**
 * Saving and removing both end here. The answer is the whole dictionary and replaces the one held,
 * so no entry is patched locally. On failure the form and its typed text stay for another try.
 */
async function sendTerm(request: TermRequest) {
  const mine = state
  let answer: Dictionary
  try {
    answer = await callFn<Dictionary>('hoiAI', { tuDien: request })
  } catch (error) {
    return say(error, 'Không lưu được.')
  }
  if (mine !== state) return
  state.dictionary = answer
  state.editedId = ''
  // A new number makes `keyed` build a new form. Without it the typed text would remain, since a
  // changed `defaultValue` does not replace what the user has entered.
  state.formNumber++
  if (state.dialog) state.dialog.changed = false
  redraw()
  notify('Đã lưu từ điển — AI áp dụng từ câu hỏi kế tiếp.', 'success')
}

/**
 * Reads the fields from the page at the moment of the press, as typed text is not kept in `state`.
 * An empty `editedId` means a new entry, and `truoc` is then undefined; otherwise it carries the
 * explanation as last loaded here.
 */
const save = () =>
  sendTerm({
    lenh: 'luu',
    id: state.editedId,
    tu: field('tu')?.value ?? '',
    giaiThich: field('giaiThich')?.value ?? '',
    truoc: state.dictionary?.muc.find(({ id }) => id === state.editedId)?.giaiThich,
  })

/**
 * Removing also goes through `sendTerm`, which ends an edit under way and empties the form, even
 * if that edit was of another entry.
 */
async function remove(id: string) {
  if (await ask({ title: 'Xoá mục này khỏi từ điển?', yes: 'Xoá mục', no: 'Giữ lại', danger: true }))
    await sendTerm({ lenh: 'xoa', id })
}

/**
 * Called with an empty id it cancels: the form returns to adding a term, and no field takes the
 * focus.
 */
function edit(id: string) {
  state.editedId = id
  state.formNumber++
  if (state.dialog) state.dialog.changed = false
  redraw()
  // Waits a frame because the redraw replaces the form; a field looked up too early could be the
  // old one.
  requestAnimationFrame(() => id && field('tu')?.focus())
}

function termForm({ muc }: Dictionary) {
  const { tu = '', giaiThich = '' } = muc.find(({ id }) => id === state.editedId) ?? {}
  // While the number is the same, redraws reuse the same inputs and typed text survives them.
  return keyed(
    state.formNumber,
    html`<div class="card p-3 mb-3">
      <label class="form-label" for="hoiai-tu">${state.editedId ? 'Sửa từ' : 'Thêm từ'}</label>
      <input class="form-control mb-2" id="hoiai-tu" name="tu" maxlength="100" .defaultValue=${tu} />
      <label class="form-label" for="hoiai-giaithich">Giải thích</label>
      <textarea
        class="form-control mb-2"
        id="hoiai-giaithich"
        name="giaiThich"
        rows="3"
        maxlength="1000"
        .defaultValue=${giaiThich}
      ></textarea>
      <div class="hoiai-nutnho">
        ${busyButton('Lưu mục', save, { look: 'btn btn-sm btn-primary' })}
        ${state.editedId ? button('Hủy', () => edit(''), { look: 'btn btn-sm btn-outline-secondary' }) : nothing}
      </div>
    </div>`,
  )
}

function dictionaryView() {
  const { dictionary } = state
  // Not loaded yet shows the skeleton; loaded but without entries shows a message, below the form
  // if the user may edit.
  if (!dictionary) return skeleton()
  return html`<p>
      Từ ngữ riêng của công ty: trợ lý dùng khi trả lời${dictionary.suaDuoc ? '' : '. Quản trị viên sửa danh sách này'}.
    </p>
    ${dictionary.suaDuoc ? termForm(dictionary) : nothing}
    ${dictionary.muc.length ? nothing : empty('Từ điển chưa có mục nào.')}
    ${repeat(
      dictionary.muc,
      ({ id }) => id,
      ({ id, tu, giaiThich }) =>
        html`<div class="d-flex gap-2 py-2 border-bottom">
          <div class="flex-fill">
            <b>${tu}</b>
            <div class="k-lines">${giaiThich}</div>
          </div>
          ${
            dictionary.suaDuoc
              ? html`<div class="text-nowrap">
                  <button type="button" class="btn btn-sm btn-link" aria-label="Sửa ${tu}" @click=${() => edit(id)}>
                    Sửa
                  </button>
                  ${busyButton('Xoá', () => remove(id), { look: 'btn btn-sm btn-link text-danger', title: `Xoá ${tu}`, busy: '…' })}
                </div>`
              : nothing
          }
        </div>`,
    )}`
}

/**
 * A dictionary from an earlier opening stays in `state`, so it is shown until the fresh answer
 * replaces it.
 */
async function loadTerms() {
  const mine = state
  try {
    const answer = await callFn<Dictionary>('hoiAI', { tuDien: { lenh: 'ds' } })
    if (mine !== state) return
    state.dictionary = answer
    redraw()
  } catch (error) {
    if (mine === state) say(error, 'Không tải được từ điển.')
  }
}

// ---- the dialog

function openWith(title: string, body: () => unknown) {
  close()
  const mine = state
  const dialog = openDialog({
    title,
    body,
    size: 'lg',
    cancel: '✕ Đóng',
    leaveOutside: true,
    closed() {
      // If the old dialog reports its closing only after a new one has been stored, the comparison
      // keeps it from wiping the new reference. `mine` is used because `state` itself may have
      // been replaced by then.
      if (mine.dialog === dialog) mine.dialog = undefined
    },
  })
  state.dialog = dialog
}

export const HoiAIViec = {
  mo(xem: View) {
    state.view = xem
    if (xem === 'tudien') {
      state.editedId = ''
      openWith('📖 Từ điển nghiệp vụ', dictionaryView)
      // Not awaited: the dialog opens at once with its loading view, and the loader redraws it and
      // reports its own errors.
      void loadTerms()
    } else {
      openWith('✅ Việc cần xử lý', workView)
      void loadWork()
    }
  },
}

// Closing must come first, since `close` finds the dialog through `state`. The swap then drops
// lists, edits and open analyses, and makes pending loads ignore their answers.
document.addEventListener('hoiai:doinguoi', () => {
  close()
  state = fresh()
})

// Decided once, when the module is first run; a later change of `_noi` publishes nothing.
if (modules.HoiAI?._noi) publish({ HoiAIViec })
declare module '#utils/modules' {
  interface Modules {
    HoiAIViec: typeof HoiAIViec
    /** A page may offer it: opens an application as a press on its tile does, `navigateToApp('sanluong', '?tab=giaoxe')`. */
    navigateToApp: (app: string, query?: string) => unknown
  }
}
