// The assistant's panel: its views, the conversation, questions and their streamed answers, and the floating button.
import { html, nothing, render } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { onBack } from '#components/page/back-button'
import { ask, askReason } from '#components/dialog'
import { teams } from '#records/teams'
import type { Answer } from '#utils/assistant/protocol'
import { afterFrame } from '#utils/page/idle'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { settings } from '#utils/settings'
import { htmlNhatKy, htmlQuyen, taiNhatKy, taiQuyen } from './administration'
import { moMauBaoCao } from './actions'
import { isPage, answerView, tachGoiY } from './answers'
import './assistant.css'
import { attachButton, fileRow, takePasted } from './attachments'
import { datViTri, docViTri, keoTha } from './button'
import { callFn, hoiLuong } from './calls'
import { HoiAIBieuDo } from './charts'
import { viTriLo } from './lot-location'
import { removeBubble, noteNewsSeen, demViec, hoiTinMoi, moBanTin, moViec, introduce } from './news'
import { FREQUENT_QUESTIONS } from './questions'
import {
  PAGE_NAME,
  converse,
  readConversation,
  type Entry,
  keepInput,
  keepConversation,
  panel,
  chat,
  type View,
} from './state'
import { dungDoc, readButton } from './reading'
import { dungGoi, stopMic, canAwaitWakeWords, hasRecognition, henGoi, micButton, wakeSwitch } from './voice'

/**
 * Set between ganNut and removeButton. Its absence switches off drawButton, the periodic checks
 * and whatever later() still has waiting.
 */
let button: HTMLButtonElement | undefined
/**
 * Exists only while the panel is open. The conversation lives in chat, so closing loses no entries
 * and a running question goes on without a frame to draw in.
 */
let frame: HTMLElement | undefined
let release: (() => void) | undefined
/**
 * Searches inside the frame only, so callers get undefined or null when the panel is closed or the
 * current view lacks that element.
 */
const part = <Type extends Element = HTMLElement>(name: string) => frame?.querySelector<Type>(`.hoiai-${name}`)
const inputBox = () => part<HTMLTextAreaElement>('o')

// The conversation

const typing = html`<span class="hoiai-cham" aria-hidden="true"><i></i><i></i><i></i></span>`

/** A block that has not closed yet is held back. */
function shownSoFar(text: string) {
  // Each closed block adds two fences, so an odd number of pieces means that all are closed.
  // "a```x```b" gives three pieces and is shown whole; "a```x" gives two, and only "a" is shown.
  const pieces = text.split('```')
  return pieces.length % 2 ? text : pieces.slice(0, -1).join('```')
}

/**
 * Drawn into the tail in three stages: busy without a streamed answer, waiting for the first text
 * (with the latest step), and text that is still growing.
 */
function answerSoFar() {
  if (!chat.answering) return html`<div class="hoiai-tra text-secondary">Đang đọc dữ liệu ${typing}</div>`
  const text = shownSoFar(chat.answering.text)
  return html`${
    text.trim()
      ? html`<div class="hoiai-tra">${answerView(text)}</div>
          <div class="text-secondary">Đang viết ${typing}</div>`
      : html`<div class="text-secondary">${chat.answering.step || 'Đang đọc câu hỏi'} ${typing}</div>`
  }
  ${
    chat.cancel
      ? html`<button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          title="Ngưng chờ câu trả lời và xoá câu hỏi này"
          @click=${chat.cancel}
        >
          ✕ Huỷ câu hỏi
        </button>`
      : nothing
  }`
}

/**
 * True from the request for a frame until that frame runs, so many stream records within one frame
 * cost a single render.
 */
let planned = false
/**
 * Renders the tail alone while text streams in; draw() rebuilds the whole panel, which is too much
 * for every record.
 */
function drawAnswering() {
  if (planned) return
  planned = true
  requestAnimationFrame(() => {
    planned = false
    // Looked up within the frame callback, because the panel may have been closed or switched to
    // another view since the request.
    const [tail, list] = [part('tam'), part('ds')]
    if (!chat.isBusy || chat.view !== 'chat' || !tail || !list) return
    // Must be measured before the render makes the list taller. With scrollHeight 1000, scrollTop
    // 560 and clientHeight 400 the rest is 40, below 80, so the list follows the text; a reader
    // further up is left in place.
    const atEnd = list.scrollHeight - list.scrollTop - list.clientHeight < 80
    render(answerSoFar(), tail)
    HoiAIBieuDo.gan(tail)
    if (atEnd) list.scrollTop = list.scrollHeight
  })
}

/**
 * A text with "…" goes to the input box to be completed; one without is asked at once. The call
 * goes through panel.ask, looked up at the click.
 */
const asks = (text: string, hint: unknown = nothing) =>
  html`<button
    type="button"
    class="hoiai-goiy"
    @click=${() => (text.includes('…') ? fillIn(text) : void panel.ask(text))}
  >
    ${text}${hint}
  </button>`

/**
 * "Sản lượng tháng này của đội …" becomes the same words without the mark, plus one blank, with
 * the cursor behind it, so that the person types the name straight on.
 */
function fillIn(text: string) {
  chat.view = 'chat'
  drawNewest()
  const box = inputBox()
  if (!box) return
  box.value = `${text.replaceAll('…', '').replace(/\s+/g, ' ').trim()} `
  // Setting value from code fires no input event, so the kept copy has to be updated by hand.
  keepInput(box.value)
  box.focus()
  box.setSelectionRange(box.value.length, box.value.length)
}

/**
 * The person's own suggestions replace the frequent questions only when asked for and not empty.
 * Without chat.access both lists are empty and nothing is offered.
 */
function questionList(ownOnly: boolean) {
  const { goiY = [], nhomDuLieu = [] } = chat.access ?? {}
  if (ownOnly && goiY.length)
    return html`<h3 class="hoiai-nhom">Gợi ý cho anh/chị</h3>
      ${goiY.map((text) => asks(text))}`
  return FREQUENT_QUESTIONS.filter(({ nhom }) =>
    nhom === '*' ? nhomDuLieu.length > 1 : nhomDuLieu.includes(nhom),
  ).map(
    ({ ten, ds }) =>
      html`<h3 class="hoiai-nhom">${ten}</h3>
        ${ds.map((text) => asks(text, text.includes('…') ? html` <small>— điền thêm rồi gửi</small>` : nothing))}`,
  )
}

const greeting = () =>
  html`${canAwaitWakeWords() ? wakeSwitch() : nothing}
    <p>
      Xin chào <b>${chat.access?.ten}</b>. Hỏi tôi bằng
      lời${canAwaitWakeWords() ? ', bấm mic hoặc nói "Trợ lý ơi …"' : hasRecognition() ? ' hoặc bấm mic để nói' : ''} —
      về sản lượng vườn cây, nhà máy, chất lượng, nhân sự, nhiên liệu, ca trực (theo app anh/chị được dùng). Bấm
      <b>Câu thường hỏi</b> để xem thêm.
    </p>
    <p class="hoiai-ghichu">
      🌱 <b>Trợ lý AI ${settings.shortName} đang trong giai đoạn hoàn thiện.</b> Mỗi câu anh/chị hỏi — kể cả câu trợ lý
      trả lời chưa đúng — đều được ghi lại để bổ sung dữ liệu và sửa lỗi. Bấm <b>👍</b> / <b>👎</b> dưới câu trả lời để
      góp ý: sự góp sức của anh/chị giúp trợ lý ngày càng phục vụ chính xác hơn.
    </p>
    ${questionList(true)}`

/**
 * Only an answer with an id can be rated. A danhGia of '' counts as unrated, which is how the two
 * buttons return after a failed submission.
 */
function rating(entry: Entry) {
  if (!entry.id || entry.loi) return nothing
  const look = 'btn btn-sm btn-outline-secondary'
  if (entry.danhGia)
    return html`<button type="button" class=${look} disabled>
      ${entry.danhGia === 'tot' ? '👍 Đã ghi nhận' : '👎 Đã chuyển để cải thiện'}
    </button>`
  return html`<button
      type="button"
      class=${look}
      title="Câu trả lời đúng, hữu ích"
      @click=${() => rateAnswer(entry, true)}
    >
      👍
    </button>
    <button
      type="button"
      class=${look}
      title="Chưa đúng / chưa đủ — chuyển cho đội kỹ thuật cải thiện"
      @click=${() => rateAnswer(entry, false)}
    >
      👎 Chưa đúng
    </button>`
}

function entryView(entry: Entry, last: boolean) {
  if (entry.vai === 'user')
    return html`<div class="hoiai-hoi">
      <span class="k-lines">${entry.noi}</span>${
        entry.tep?.length ? html`<small>📎 ${entry.tep.join(', ')}</small>` : nothing
      }
    </div>`
  // Follow-up suggestions belong to the newest answer only, and vanish while a question runs,
  // since askQuestion would ignore a click then.
  const chips = last && !entry.loi && !entry.chao && !chat.isBusy ? tachGoiY(entry.noi).suggestions : []
  return html`<div class=${classMap({ 'hoiai-tra': true, 'hoiai-loi': !!entry.loi })}>
      ${answerView(entry.noi)}
      <div class="hoiai-nutnho">
        ${entry.lk
          ?.filter(({ url }) => isPage(url))
          .map(
            ({ url, ten }) =>
              html`<a class="btn btn-sm btn-outline-secondary" href=${url} title="Mở app để đối chiếu số liệu"
                >↗ Mở ${ten}</a
              >`,
          )}
        ${entry.loi || entry.chao ? nothing : readButton(entry.noi)} ${rating(entry)}
      </div>
    </div>
    ${chips.map((text) => asks(text))}`
}

const views: Record<View, () => unknown> = {
  // Entries are keyed by the object itself, so equal texts stay distinct. The hoiai-tam element is
  // left empty here because draw and drawAnswering render into it separately.
  chat: () =>
    chat.entries.length || chat.isBusy
      ? html`${repeat(
          chat.entries,
          (entry) => entry,
          (entry, at) => entryView(entry, at === chat.entries.length - 1),
        )}${chat.isBusy ? html`<div class="hoiai-tam"></div>` : nothing}`
      : greeting(),
  faq: () =>
    html`<p>Bấm một câu để hỏi ngay. Câu có <b>…</b> sẽ được điền sẵn vào ô gõ để anh/chị thêm tên, mã hoặc đội.</p>
      ${questionList(false)}`,
  log: htmlNhatKy,
  rights: htmlQuyen,
}

/**
 * Draws first, so the view changes at once, and then starts loading what the log and rights views
 * show.
 */
function openView(view: View) {
  chat.view = view
  drawNewest()
  if (view === 'log') void taiNhatKy()
  if (view === 'rights') void taiQuyen()
}

// The frame

const count = (many: number, title = '') =>
  many ? html`<span class="hoiai-dem" title=${title || nothing}>${many > 99 ? '99+' : many}</span>` : nothing

const viewButton = (view: View, name: string) =>
  html`<button
    type="button"
    class=${classMap({ 'nav-link': true, active: chat.view === view })}
    aria-pressed=${chat.view === view}
    @click=${() => openView(view)}
  >
    ${name}
  </button>`
const opener = (name: unknown, open: () => unknown) =>
  html`<button type="button" class="nav-link" @click=${open}>${name}</button>`

/**
 * While an answer is awaited the text stays in the box. Otherwise the box is emptied before
 * asking, because askQuestion stores whatever it finds there as the kept input.
 */
function send() {
  const box = inputBox()
  const text = box?.value.trim()
  if (!box || !text || chat.isBusy) return
  box.value = ''
  void panel.ask(text)
}

/**
 * Rebuilt from chat on each draw. The textarea has no value binding, so a redraw leaves typed text
 * alone. Enter sends, Shift+Enter breaks the line, and Enter during composition is left to the
 * input method.
 */
const panelView = () =>
  html`<header class="hoiai-dau">
      <b>Trợ lý AI</b>
      <button
        type="button"
        class="btn btn-sm"
        title="Xoá lịch sử hỏi – đáp"
        ?disabled=${chat.isBusy}
        @click=${clearHistory}
      >
        🗑 Xoá lịch sử
      </button>
      <button type="button" class="btn btn-sm" aria-label="Đóng trợ lý" @click=${closePanel}>✕</button>
    </header>
    <nav class="hoiai-muc nav nav-pills">
      ${viewButton('chat', 'Hỏi đáp')} ${viewButton('faq', 'Câu thường hỏi')}
      ${opener(html`✅ Việc ${count(chat.openWorkItems)}`, () => moViec('viec'))}
      ${opener('📖 Từ điển', () => moViec('tudien'))} ${opener('📄 Báo cáo', () => moMauBaoCao())}
      ${opener(html`📰 Bản tin ${count(chat.unseenNews, `${chat.unseenNews} tin mới`)}`, moBanTin)}
      ${chat.access?.quanTri ? html`${viewButton('log', 'Nhật ký')} ${viewButton('rights', 'Quyền dùng')}` : nothing}
    </nav>
    <div class="hoiai-ds" aria-live="polite">${views[chat.view]()}</div>
    <p class="hoiai-chan">
      ${chat.questionsLeft === undefined ? '' : `Còn ${chat.questionsLeft} câu hôm nay · `}Đang hoàn thiện — có thể
      nhầm, số quan trọng hãy đối chiếu báo cáo; thấy sai bấm 👎.
    </p>
    ${fileRow()}
    <form
      class="hoiai-go"
      @submit=${(event: Event) => {
        event.preventDefault()
        send()
      }}
    >
      ${attachButton()}
      <textarea
        class="hoiai-o form-control"
        rows="1"
        maxlength="4000"
        aria-label="Câu hỏi"
        placeholder="Hỏi số liệu…"
        @input=${({ target }: Event) => keepInput((target as HTMLTextAreaElement).value)}
        @paste=${takePasted}
        @keydown=${(event: KeyboardEvent) => {
          if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
          event.preventDefault()
          send()
        }}
      ></textarea>
      ${micButton()}
      <button type="submit" class="btn btn-primary" ?disabled=${chat.isBusy}>Gửi</button>
    </form>`

/**
 * The view of the last draw. closePanel clears it, so that a reopened panel starts its list at the
 * top.
 */
let drawnView: View | undefined
/**
 * Draws the button in any case and the panel only if it is open, so callers need not check first.
 */
function draw() {
  drawButton()
  if (!frame) return
  frame.setAttribute('aria-busy', String(chat.isBusy)) // a new build waits for the answer
  render(panelView(), frame)
  const [list, tail] = [part('ds')!, part('tam')]
  // Comes after the panel's own render, which creates the tail that this one fills.
  if (tail) render(answerSoFar(), tail)
  HoiAIBieuDo.gan(list)
  // Only a change of view resets the scroll position; a redraw of the same view keeps the reader's
  // place.
  if (drawnView !== chat.view) list.scrollTop = 0
  drawnView = chat.view
}

function drawNewest() {
  draw()
  const list = part('ds')
  if (!list || chat.view !== 'chat' || !chat.entries.length) return
  // A whole answer is read from its question on; the bulletin has none.
  const [before, last] = [...list.querySelectorAll<HTMLElement>('.hoiai-hoi, .hoiai-tra')].slice(-2)
  // Of the last two blocks, a question followed by its answer puts the question at the top;
  // otherwise the last block goes there. While busy, first stays undefined and the list goes to
  // its end.
  const first = chat.isBusy ? undefined : before?.matches('.hoiai-hoi') ? before : last
  list.scrollTop = first ? first.offsetTop - list.offsetTop : list.scrollHeight
}

function openPanel() {
  // A second call would append another frame and lose the reference to the first.
  if (chat.isOpen) return
  chat.isOpen = true
  removeBubble()
  noteNewsSeen()
  frame = document.createElement('section')
  frame.className = 'hoiai-khung'
  frame.setAttribute('aria-label', 'Trợ lý số liệu AI')
  // Keys pressed here are not for the page.
  for (const type of ['keydown', 'keyup', 'keypress']) frame.addEventListener(type, (event) => event.stopPropagation())
  document.body.append(frame)
  release = onBack(closePanel)
  drawNewest()
  // The textarea exists only after drawNewest has rendered it; then the text kept from the last
  // time is put back.
  inputBox()!.value = chat.input
  void demViec()
  // Reports under answers are offered in the person's own layout first.
  if (!chat.reportTemplates.length) void modules.HoiAI?._noi.lamMoiMau(draw).catch(() => {})
}

/**
 * Does not cancel a running question: its reply is still added to chat.entries and appears when
 * the panel is next opened.
 */
function closePanel() {
  chat.isOpen = false
  stopMic()
  release?.()
  frame?.remove()
  frame = undefined
  drawnView = undefined
  drawButton()
}

// Operations on the conversation

async function askQuestion(text: string, spoken = false) {
  // Blank text and a second question during a running one are dropped silently. The rest runs in
  // order: record the question, find the place if it matters, stream the answer, store the reply.
  const question = text.trim()
  if (!question || chat.isBusy) return
  // A copy, so that files attached during the wait stay pending for the next question.
  const sent = [...chat.pendingFiles]
  // With no files the spread operand is 0, which adds nothing, so tep is absent rather than empty.
  const entry: Entry = { vai: 'user', noi: question, ...(sent.length && { tep: sent.map(({ ten }) => ten) }) }
  // The same object serves as stream buffer and as the mark of this question, which isCurrent
  // compares by identity.
  const waiting = (chat.answering = { step: '', text: '' })
  const control = new AbortController()
  // Shared by reply and cancellation. The state is reset before drawing, so the tail disappears
  // and the send button works again.
  const end = () => {
    Object.assign(chat, { isBusy: false, answering: undefined, cancel: undefined })
    keepConversation()
    drawNewest()
  }
  // end() clears chat.answering, so when the aborted call returns, isCurrent is false and no error
  // entry is added.
  chat.cancel = () => {
    control.abort()
    // Compared by identity, so an earlier question with the same words stays.
    chat.entries = chat.entries.filter((one) => one !== entry)
    end()
  }
  chat.entries.push(entry)
  // Set before the first await; a second call in the meantime meets the check at the top.
  chat.isBusy = true
  chat.view = 'chat'
  keepConversation()
  keepInput(inputBox()?.value ?? '') // a suggestion leaves there what was typed
  drawNewest()
  const isCurrent = () => chat.answering === waiting // neither cancelled, nor another person's
  let reply: Entry
  let answer: Answer | undefined
  try {
    const place = await viTriLo(question, (step) => {
      waiting.step = step
      drawAnswering()
    })
    // Finding the place can take a while; a question cancelled during it must not reach the
    // server.
    if (!isCurrent()) return
    const asked = {
      cauHoi: question,
      app: PAGE_NAME,
      ...(sent.length && { tep: sent }),
      ...(place && { viTri: place.moTa }),
      ...(spoken && { giong: true }),
    }
    answer = await hoiLuong(asked, control.signal, (record) => {
      // 'buoc' replaces the step, 'chu' appends text and 'xoa' starts the text over: "Đạt", " 5",
      // 'xoa', "Sáu" leaves "Sáu".
      if (record.loai === 'buoc') waiting.step = record.chu
      if (record.loai === 'chu') waiting.text += record.chu
      if (record.loai === 'xoa') waiting.text = ''
      if (isCurrent()) drawAnswering()
    })
    // The stored text is the final traLoi, not what was streamed, so the two may differ.
    reply = { vai: 'assistant', noi: answer.traLoi, id: answer.id, lk: answer.lk }
  } catch (error) {
    // A failure becomes an entry too, and loi keeps it from getting suggestions, a read button or
    // a rating.
    reply = { vai: 'assistant', noi: (error as Error).message, loi: true }
  }
  if (!isCurrent()) return
  if (answer) {
    chat.questionsLeft = answer.conLai
    // Sent files leave the queue only after an answer; on failure they stay for the next attempt.
    chat.pendingFiles = chat.pendingFiles.filter((file) => !sent.includes(file))
    // Kept by name, so a later file of the same name replaces the earlier content.
    for (const { ten, b64 } of sent) chat.fileContents[ten] = b64
  } else {
    const box = inputBox()
    if (box && !box.value) keepInput((box.value = question)) // to be sent again, with its files
  }
  // Must precede end(), which saves and draws the entries.
  chat.entries.push(reply)
  end()
  henGoi(600)
}

async function rateAnswer(entry: Entry, tot: boolean) {
  if (!entry.id || entry.danhGia) return
  let note: string | null = ''
  if (!tot) {
    note = await askReason('Góp ý', {
      text: `Cảm ơn anh/chị! Câu trả lời chưa đúng ở đâu? (không bắt buộc — vd "số ${Object.values(teams)[0]} sai", "thiếu ngày 28")`,
      label: 'Góp ý',
      yes: 'Gửi',
      optional: true,
    })
    // null gives up the rating, while an empty note is still sent. The mark is checked again
    // because the entry may have been rated while the dialog was open.
    if (note === null || entry.danhGia) return
  }
  // The history may have been cleared during the call; then the mark is set on the detached entry,
  // but nothing is saved or drawn.
  const rate = (value: Entry['danhGia']) => {
    entry.danhGia = value
    if (!chat.entries.includes(entry)) return
    keepConversation()
    drawNewest()
  }
  // Shown before the server confirms; the catch below takes it back with ''.
  rate(tot ? 'tot' : 'chua_dung')
  try {
    await callFn('hoiAI', { danhGia: { id: entry.id, tot, ghiChu: note } })
    notify(
      tot
        ? 'Cảm ơn anh/chị đã góp ý!'
        : 'Cảm ơn anh/chị! Câu này đã được chuyển cho đội kỹ thuật để trợ lý trả lời chính xác hơn.',
      'success',
    )
  } catch (error) {
    rate('')
    notify((error as Error).message || 'Chưa gửi được góp ý — thử lại.', 'error')
  }
}

async function clearHistory() {
  if (chat.isBusy) return
  const sure = await ask({
    title: 'Xoá lịch sử',
    text: 'Xoá toàn bộ lịch sử hỏi – đáp của anh/chị với Trợ lý AI (trên máy này và trên máy chủ)?\nKhông khôi phục được.',
    yes: 'Xoá lịch sử',
    danger: true,
  })
  // Asked again, since a question may have started while the dialog was open.
  if (!sure || chat.isBusy) return
  dungDoc()
  // The local history goes first and stays gone even if the server call fails; the reply then says
  // which half succeeded.
  chat.entries = []
  chat.view = 'chat'
  keepConversation()
  await converse(async () => {
    try {
      const { daXoa } = await callFn<{ daXoa: number }>('hoiAI', { xoaLichSu: true })
      // A count of 12 adds " (12 câu trên máy chủ)"; 0 adds nothing.
      const many = daXoa ? ` (${daXoa} câu trên máy chủ)` : ''
      return { vai: 'assistant', noi: `Đã xoá lịch sử hỏi – đáp${many}.`, chao: true }
    } catch (error) {
      const why = (error as Error).message || 'lỗi kết nối'
      const noi = `Đã xoá trên máy này, nhưng chưa xoá được trên máy chủ: ${why} — thử lại sau.`
      return { vai: 'assistant', noi, loi: true }
    }
  }, '')
}

// Fills the object from state, through which other modules reach the panel without importing this
// one.
Object.assign(panel, {
  open: openPanel,
  close: closePanel,
  ask: askQuestion,
  draw,
  drawNewest,
  drawAnswering,
})

// The button

const NEWS_EVERY = 20 * 60_000
/**
 * When news was last asked for; returning to the tab compares against it.
 */
let newsAskedAt = 0
/**
 * The listeners and the interval below are never removed, so they are set up once per page,
 * however often the button comes and goes.
 */
let watching = false

function checkNews() {
  // Noted before the request, so a second trigger does not ask again while the first is under way.
  newsAskedAt = Date.now()
  void hoiTinMoi()
  if (chat.isOpen) void demViec()
}

function drawButton() {
  if (!button) return
  button.setAttribute('aria-expanded', String(chat.isOpen))
  render(
    html`${chat.isListening ? html`<span class="hoiai-nghe" title='Đang nghe "Trợ lý ơi"'></span>` : nothing}
      <img src="/images/logo-ai.png" alt=${settings.brandName} draggable="false" width="40" height="40" />
      <span class="hoiai-ten">
        <b><span class="hoiai-chu">Trợ lý</span> <span class="hoiai-ai">AI</span></b>
        <small>Hỏi số liệu · giữ để kéo</small>
      </span>
      ${
        chat.isInviting && !chat.unseenNews
          ? html`<span class="hoiai-dem hoiai-moi">Mới</span>`
          : count(chat.unseenNews, `${chat.unseenNews} tin mới`)
      }`,
    button,
  )
}

const place = () => {
  if (!button) return
  datViTri(button, docViTri())
  removeBubble()
}

/** Pages draw their top bar late, anew, or not in every state. */
let looks = false
/**
 * Changes come in bursts; looks lets one repositioning answer all of them. A button with the class
 * hoiai-keo is left where it is.
 */
const pageChanged = new MutationObserver(() => {
  if (looks) return
  looks = true
  afterFrame(() => {
    looks = false
    if (button && !button.matches('.hoiai-keo')) datViTri(button, docViTri())
  })
})

/** Phones get their keyboard when the person taps the box. */
const typesAtOnce = () => matchMedia('(pointer: fine)').matches

/** What waits, for the button that is there now only. */
function later(ms: number, run: () => unknown) {
  // Remembers the button of this call. After removeButton, or with a new button in its place, the
  // comparison fails and run is skipped.
  const here = button
  setTimeout(() => {
    if (here && here === button) run()
  }, ms)
}

export function ganNut() {
  // A second call while the button stands changes nothing; after removeButton it builds everything
  // anew.
  if (button) return
  readConversation()
  button = document.createElement('button')
  button.type = 'button'
  button.className = 'hoiai-nut'
  button.title = 'Bấm để mở · giữ và kéo để đổi chỗ'
  button.setAttribute('aria-label', 'Mở trợ lý số liệu AI (giữ và kéo để đổi chỗ)')
  keoTha(
    button,
    () => {
      if (chat.isOpen) return closePanel()
      openPanel()
      // Focus needs the textarea, which openPanel has just rendered.
      if (typesAtOnce()) inputBox()?.focus()
    },
    place,
  )
  drawButton()
  place()
  // Of the attributes only hidden is watched, so changes of style or class do not trigger another
  // repositioning.
  pageChanged.observe(document.body, { childList: true, subtree: true, attributeFilter: ['hidden'] })
  later(1500, introduce)
  if (location.hash === '#bantin' && chat.access?.coBanTin) {
    // Removes the hash without a new history entry, so reloading does not open the bulletin again.
    history.replaceState(history.state, '', location.pathname + location.search)
    later(300, moBanTin)
  } else later(4000, checkNews)
  later(1200, () => henGoi(0))
  if (watching) return
  watching = true
  addEventListener('resize', place)
  setInterval(() => button && checkNews(), NEWS_EVERY)
  document.addEventListener('visibilitychange', () => {
    // Back after 21 minutes since the last check, it asks at once; after 5 it leaves that to the
    // interval.
    if (!document.hidden && button && Date.now() - newsAskedAt > NEWS_EVERY) checkNews()
  })
}

/** Takes everything of the person from the page. */
export function removeButton() {
  // Each step has its own try, so one failure does not keep the rest of the person's data on the
  // page. Cancelling comes first, while the question's state is still there.
  for (const step of [() => chat.cancel?.(), closePanel, dungGoi, dungDoc, removeBubble])
    try {
      step()
    } catch (error) {
      console.warn(error)
    }
  pageChanged.disconnect()
  button?.remove()
  // Also disarms the timers of later() and the interval.
  button = undefined
  document.querySelectorAll('.hoiai-hop').forEach((box) => box.remove())
}
