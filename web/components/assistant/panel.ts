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
import { CAU_HOI } from './questions'
import { APP, converse, docLuu, type Entry, keepInput, keepConversation, panel, chat, type View } from './state'
import { dungDoc, readButton } from './reading'
import { dungGoi, stopMic, canAwaitWakeWords, hasRecognition, henGoi, micButton, wakeSwitch } from './voice'

let button: HTMLButtonElement | undefined
let frame: HTMLElement | undefined
let release: (() => void) | undefined
const part = <Type extends Element = HTMLElement>(name: string) => frame?.querySelector<Type>(`.hoiai-${name}`)
const inputBox = () => part<HTMLTextAreaElement>('o')

// The conversation

const typing = html`<span class="hoiai-cham" aria-hidden="true"><i></i><i></i><i></i></span>`

/** A block that has not closed yet is held back. */
function shownSoFar(text: string) {
  const pieces = text.split('```')
  return pieces.length % 2 ? text : pieces.slice(0, -1).join('```')
}

function htmlTam() {
  if (!chat.tam) return html`<div class="hoiai-tra text-secondary">Đang đọc dữ liệu ${typing}</div>`
  const text = shownSoFar(chat.tam.chu)
  return html`${
    text.trim()
      ? html`<div class="hoiai-tra">${answerView(text)}</div>
          <div class="text-secondary">Đang viết ${typing}</div>`
      : html`<div class="text-secondary">${chat.tam.buoc || 'Đang đọc câu hỏi'} ${typing}</div>`
  }
  ${
    chat.huy
      ? html`<button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          title="Ngưng chờ câu trả lời và xoá câu hỏi này"
          @click=${chat.huy}
        >
          ✕ Huỷ câu hỏi
        </button>`
      : nothing
  }`
}

let planned = false
function veTam() {
  if (planned) return
  planned = true
  requestAnimationFrame(() => {
    planned = false
    const [tail, list] = [part('tam'), part('ds')]
    if (!chat.dang || chat.xem !== 'chat' || !tail || !list) return
    const atEnd = list.scrollHeight - list.scrollTop - list.clientHeight < 80
    render(htmlTam(), tail)
    HoiAIBieuDo.gan(tail)
    if (atEnd) list.scrollTop = list.scrollHeight
  })
}

const asks = (text: string, hint: unknown = nothing) =>
  html`<button
    type="button"
    class="hoiai-goiy"
    @click=${() => (text.includes('…') ? fillIn(text) : void panel.gui(text))}
  >
    ${text}${hint}
  </button>`

function fillIn(text: string) {
  chat.xem = 'chat'
  veDs()
  const box = inputBox()
  if (!box) return
  box.value = `${text.replaceAll('…', '').replace(/\s+/g, ' ').trim()} `
  keepInput(box.value)
  box.focus()
  box.setSelectionRange(box.value.length, box.value.length)
}

function htmlCauHoi(ownOnly: boolean) {
  const { goiY = [], nhomDuLieu = [] } = chat.quyen ?? {}
  if (ownOnly && goiY.length)
    return html`<h3 class="hoiai-nhom">Gợi ý cho anh/chị</h3>
      ${goiY.map((text) => asks(text))}`
  return CAU_HOI.filter(({ nhom }) => (nhom === '*' ? nhomDuLieu.length > 1 : nhomDuLieu.includes(nhom))).map(
    ({ ten, ds }) =>
      html`<h3 class="hoiai-nhom">${ten}</h3>
        ${ds.map((text) => asks(text, text.includes('…') ? html` <small>— điền thêm rồi gửi</small>` : nothing))}`,
  )
}

const greeting = () =>
  html`${canAwaitWakeWords() ? wakeSwitch() : nothing}
    <p>
      Xin chào <b>${chat.quyen?.ten}</b>. Hỏi tôi bằng
      lời${canAwaitWakeWords() ? ', bấm mic hoặc nói "Trợ lý ơi …"' : hasRecognition() ? ' hoặc bấm mic để nói' : ''} —
      về sản lượng vườn cây, nhà máy, chất lượng, nhân sự, nhiên liệu, ca trực (theo app anh/chị được dùng). Bấm
      <b>Câu thường hỏi</b> để xem thêm.
    </p>
    <p class="hoiai-ghichu">
      🌱 <b>Trợ lý AI ${settings.shortName} đang trong giai đoạn hoàn thiện.</b> Mỗi câu anh/chị hỏi — kể cả câu trợ lý
      trả lời chưa đúng — đều được ghi lại để bổ sung dữ liệu và sửa lỗi. Bấm <b>👍</b> / <b>👎</b> dưới câu trả lời để
      góp ý: sự góp sức của anh/chị giúp trợ lý ngày càng phục vụ chính xác hơn.
    </p>
    ${htmlCauHoi(true)}`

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
      @click=${() => danhGia(entry, true)}
    >
      👍
    </button>
    <button
      type="button"
      class=${look}
      title="Chưa đúng / chưa đủ — chuyển cho đội kỹ thuật cải thiện"
      @click=${() => danhGia(entry, false)}
    >
      👎 Chưa đúng
    </button>`
}

function htmlEntry(entry: Entry, last: boolean) {
  if (entry.vai === 'user')
    return html`<div class="hoiai-hoi">
      <span class="k-lines">${entry.noi}</span>${
        entry.tep?.length ? html`<small>📎 ${entry.tep.join(', ')}</small>` : nothing
      }
    </div>`
  const chips = last && !entry.loi && !entry.chao && !chat.dang ? tachGoiY(entry.noi).gy : []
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
  chat: () =>
    chat.ds.length || chat.dang
      ? html`${repeat(
          chat.ds,
          (entry) => entry,
          (entry, at) => htmlEntry(entry, at === chat.ds.length - 1),
        )}${chat.dang ? html`<div class="hoiai-tam"></div>` : nothing}`
      : greeting(),
  faq: () =>
    html`<p>Bấm một câu để hỏi ngay. Câu có <b>…</b> sẽ được điền sẵn vào ô gõ để anh/chị thêm tên, mã hoặc đội.</p>
      ${htmlCauHoi(false)}`,
  nhatky: htmlNhatKy,
  quyen: htmlQuyen,
}

function openView(view: View) {
  chat.xem = view
  veDs()
  if (view === 'nhatky') void taiNhatKy()
  if (view === 'quyen') void taiQuyen()
}

// The frame

const count = (many: number, title = '') =>
  many ? html`<span class="hoiai-dem" title=${title || nothing}>${many > 99 ? '99+' : many}</span>` : nothing

const viewButton = (view: View, name: string) =>
  html`<button
    type="button"
    class=${classMap({ 'nav-link': true, active: chat.xem === view })}
    aria-pressed=${chat.xem === view}
    @click=${() => openView(view)}
  >
    ${name}
  </button>`
const opener = (name: unknown, open: () => unknown) =>
  html`<button type="button" class="nav-link" @click=${open}>${name}</button>`

function send() {
  const box = inputBox()
  const text = box?.value.trim()
  if (!box || !text || chat.dang) return
  box.value = ''
  void panel.gui(text)
}

const htmlKhung = () =>
  html`<header class="hoiai-dau">
      <b>Trợ lý AI</b>
      <button type="button" class="btn btn-sm" title="Xoá lịch sử hỏi – đáp" ?disabled=${chat.dang} @click=${xoaLichSu}>
        🗑 Xoá lịch sử
      </button>
      <button type="button" class="btn btn-sm" aria-label="Đóng trợ lý" @click=${dongKhung}>✕</button>
    </header>
    <nav class="hoiai-muc nav nav-pills">
      ${viewButton('chat', 'Hỏi đáp')} ${viewButton('faq', 'Câu thường hỏi')}
      ${opener(html`✅ Việc ${count(chat.viecMo)}`, () => moViec('viec'))}
      ${opener('📖 Từ điển', () => moViec('tudien'))} ${opener('📄 Báo cáo', () => moMauBaoCao())}
      ${opener(html`📰 Bản tin ${count(chat.tinChuaXem, `${chat.tinChuaXem} tin mới`)}`, moBanTin)}
      ${chat.quyen?.quanTri ? html`${viewButton('nhatky', 'Nhật ký')} ${viewButton('quyen', 'Quyền dùng')}` : nothing}
    </nav>
    <div class="hoiai-ds" aria-live="polite">${views[chat.xem]()}</div>
    <p class="hoiai-chan">
      ${chat.conLai === undefined ? '' : `Còn ${chat.conLai} câu hôm nay · `}Đang hoàn thiện — có thể nhầm, số quan
      trọng hãy đối chiếu báo cáo; thấy sai bấm 👎.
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
      <button type="submit" class="btn btn-primary" ?disabled=${chat.dang}>Gửi</button>
    </form>`

let drawnView: View | undefined
function ve() {
  veNut()
  if (!frame) return
  frame.setAttribute('aria-busy', String(chat.dang)) // a new build waits for the answer
  render(htmlKhung(), frame)
  const [list, tail] = [part('ds')!, part('tam')]
  if (tail) render(htmlTam(), tail)
  HoiAIBieuDo.gan(list)
  if (drawnView !== chat.xem) list.scrollTop = 0
  drawnView = chat.xem
}

function veDs() {
  ve()
  const list = part('ds')
  if (!list || chat.xem !== 'chat' || !chat.ds.length) return
  // A whole answer is read from its question on; the bulletin has none.
  const [before, last] = [...list.querySelectorAll<HTMLElement>('.hoiai-hoi, .hoiai-tra')].slice(-2)
  const first = chat.dang ? undefined : before?.matches('.hoiai-hoi') ? before : last
  list.scrollTop = first ? first.offsetTop - list.offsetTop : list.scrollHeight
}

function moKhung() {
  if (chat.mo) return
  chat.mo = true
  removeBubble()
  noteNewsSeen()
  frame = document.createElement('section')
  frame.className = 'hoiai-khung'
  frame.setAttribute('aria-label', 'Trợ lý số liệu AI')
  // Keys pressed here are not for the page.
  for (const type of ['keydown', 'keyup', 'keypress']) frame.addEventListener(type, (event) => event.stopPropagation())
  document.body.append(frame)
  release = onBack(dongKhung)
  veDs()
  inputBox()!.value = chat.go
  void demViec()
  // Reports under answers are offered in the person's own layout first.
  if (!chat.dsMau.length) void modules.HoiAI?._noi.lamMoiMau(ve).catch(() => {})
}

function dongKhung() {
  chat.mo = false
  stopMic()
  release?.()
  frame?.remove()
  frame = undefined
  drawnView = undefined
  veNut()
}

// Operations on the conversation

async function gui(text: string, spoken = false) {
  const question = text.trim()
  if (!question || chat.dang) return
  const sent = [...chat.tepCho]
  const entry: Entry = { vai: 'user', noi: question, ...(sent.length && { tep: sent.map(({ ten }) => ten) }) }
  const waiting = (chat.tam = { buoc: '', chu: '' })
  const control = new AbortController()
  const end = () => {
    Object.assign(chat, { dang: false, tam: undefined, huy: undefined })
    keepConversation()
    veDs()
  }
  chat.huy = () => {
    control.abort()
    chat.ds = chat.ds.filter((one) => one !== entry)
    end()
  }
  chat.ds.push(entry)
  chat.dang = true
  chat.xem = 'chat'
  keepConversation()
  keepInput(inputBox()?.value ?? '') // a suggestion leaves there what was typed
  veDs()
  const isCurrent = () => chat.tam === waiting // neither cancelled, nor another person's
  let reply: Entry
  let answer: Answer | undefined
  try {
    const place = await viTriLo(question, (step) => {
      waiting.buoc = step
      veTam()
    })
    if (!isCurrent()) return
    const asked = {
      cauHoi: question,
      app: APP,
      ...(sent.length && { tep: sent }),
      ...(place && { viTri: place.moTa }),
      ...(spoken && { giong: true }),
    }
    answer = await hoiLuong(asked, control.signal, (record) => {
      if (record.loai === 'buoc') waiting.buoc = record.chu
      if (record.loai === 'chu') waiting.chu += record.chu
      if (record.loai === 'xoa') waiting.chu = ''
      if (isCurrent()) veTam()
    })
    reply = { vai: 'assistant', noi: answer.traLoi, id: answer.id, lk: answer.lk }
  } catch (error) {
    reply = { vai: 'assistant', noi: (error as Error).message, loi: true }
  }
  if (!isCurrent()) return
  if (answer) {
    chat.conLai = answer.conLai
    chat.tepCho = chat.tepCho.filter((file) => !sent.includes(file))
    for (const { ten, b64 } of sent) chat.tepMau[ten] = b64
  } else {
    const box = inputBox()
    if (box && !box.value) keepInput((box.value = question)) // to be sent again, with its files
  }
  chat.ds.push(reply)
  end()
  henGoi(600)
}

async function danhGia(entry: Entry, tot: boolean) {
  if (!entry.id || entry.danhGia) return
  let note: string | null = ''
  if (!tot) {
    note = await askReason('Góp ý', {
      text: `Cảm ơn anh/chị! Câu trả lời chưa đúng ở đâu? (không bắt buộc — vd "số ${Object.values(teams)[0]} sai", "thiếu ngày 28")`,
      label: 'Góp ý',
      yes: 'Gửi',
      optional: true,
    })
    if (note === null || entry.danhGia) return
  }
  const rate = (value: Entry['danhGia']) => {
    entry.danhGia = value
    if (!chat.ds.includes(entry)) return
    keepConversation()
    veDs()
  }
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

async function xoaLichSu() {
  if (chat.dang) return
  const sure = await ask({
    title: 'Xoá lịch sử',
    text: 'Xoá toàn bộ lịch sử hỏi – đáp của anh/chị với Trợ lý AI (trên máy này và trên máy chủ)?\nKhông khôi phục được.',
    yes: 'Xoá lịch sử',
    danger: true,
  })
  if (!sure || chat.dang) return
  dungDoc()
  chat.ds = []
  chat.xem = 'chat'
  keepConversation()
  await converse(async () => {
    try {
      const { daXoa } = await callFn<{ daXoa: number }>('hoiAI', { xoaLichSu: true })
      const many = daXoa ? ` (${daXoa} câu trên máy chủ)` : ''
      return { vai: 'assistant', noi: `Đã xoá lịch sử hỏi – đáp${many}.`, chao: true }
    } catch (error) {
      const why = (error as Error).message || 'lỗi kết nối'
      const noi = `Đã xoá trên máy này, nhưng chưa xoá được trên máy chủ: ${why} — thử lại sau.`
      return { vai: 'assistant', noi, loi: true }
    }
  }, '')
}

Object.assign(panel, { moKhung, dongKhung, gui, ve, veDs, veTam })

// The button

const NEWS_EVERY = 20 * 60_000
let lanHoiTin = 0
let watching = false

function checkNews() {
  lanHoiTin = Date.now()
  void hoiTinMoi()
  if (chat.mo) void demViec()
}

function veNut() {
  if (!button) return
  button.setAttribute('aria-expanded', String(chat.mo))
  render(
    html`${chat.nghe ? html`<span class="hoiai-nghe" title='Đang nghe "Trợ lý ơi"'></span>` : nothing}
      <img src="/images/logo-ai.png" alt=${settings.brandName} draggable="false" width="40" height="40" />
      <span class="hoiai-ten">
        <b><span class="hoiai-chu">Trợ lý</span> <span class="hoiai-ai">AI</span></b>
        <small>Hỏi số liệu · giữ để kéo</small>
      </span>
      ${
        chat.moi && !chat.tinChuaXem
          ? html`<span class="hoiai-dem hoiai-moi">Mới</span>`
          : count(chat.tinChuaXem, `${chat.tinChuaXem} tin mới`)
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
  const here = button
  setTimeout(() => {
    if (here && here === button) run()
  }, ms)
}

export function ganNut() {
  if (button) return
  docLuu()
  button = document.createElement('button')
  button.type = 'button'
  button.className = 'hoiai-nut'
  button.title = 'Bấm để mở · giữ và kéo để đổi chỗ'
  button.setAttribute('aria-label', 'Mở trợ lý số liệu AI (giữ và kéo để đổi chỗ)')
  keoTha(
    button,
    () => {
      if (chat.mo) return dongKhung()
      moKhung()
      if (typesAtOnce()) inputBox()?.focus()
    },
    place,
  )
  veNut()
  place()
  pageChanged.observe(document.body, { childList: true, subtree: true, attributeFilter: ['hidden'] })
  later(1500, introduce)
  if (location.hash === '#bantin' && chat.quyen?.coBanTin) {
    history.replaceState(history.state, '', location.pathname + location.search)
    later(300, moBanTin)
  } else later(4000, checkNews)
  later(1200, () => henGoi(0))
  if (watching) return
  watching = true
  addEventListener('resize', place)
  setInterval(() => button && checkNews(), NEWS_EVERY)
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && button && Date.now() - lanHoiTin > NEWS_EVERY) checkNews()
  })
}

/** Takes everything of the person from the page. */
export function removeButton() {
  for (const step of [() => chat.huy?.(), dongKhung, dungGoi, dungDoc, removeBubble])
    try {
      step()
    } catch (error) {
      console.warn(error)
    }
  pageChanged.disconnect()
  button?.remove()
  button = undefined
  document.querySelectorAll('.hoiai-hop').forEach((box) => box.remove())
}
