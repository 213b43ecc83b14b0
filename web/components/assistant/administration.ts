// For administrators: the log with its costs and unanswered questions, and which positions may use the assistant.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { askReason, openDialog } from '#components/dialog'
import {
  type AssistantLog,
  blocksOf,
  type ExportedItem,
  type Level,
  LEVELS,
  type RightsTable,
  type UnansweredExport,
  type UnansweredItem,
} from '#utils/assistant/protocol'
import { copyText } from '#utils/page/clipboard'
import { showDay, showDayTime, thisMoment } from '#utils/dates'
import { notify } from '#utils/notify'
import { showNumber, sum } from '#utils/numbers'
import { saveFile } from '#utils/papers/save-file'
import { answerView } from './answers'
import { callFn } from './calls'
import { panel, chat } from './state'

const whole = (value: number) => showNumber(value, 0)
const inDong = (value: number) => `${whole(value)} đ`
const inSeconds = (ms: number) => `${showNumber(ms / 1000, 1)} s`
const timeText = (time: string) => showDayTime(time)
/**
 * The position is added in brackets if there is one, so a person without it shows as the bare
 * name.
 */
const who = ({ ten, chucVu }: { ten: string; chucVu: string }) => `${ten}${chucVu ? ` (${chucVu})` : ''}`
const second = 'btn btn-sm btn-outline-secondary'
const say = (error: unknown, otherwise: string) => notify((error as Error).message || otherwise, 'error')

/**
 * Stands in place of a table that could not be loaded; again is the loader itself, so a press
 * starts the same request anew.
 */
const troubled = (words: string, again: () => unknown) =>
  html`<div class="hoiai-loi">
    ${words}
    <div><button type="button" class=${second} @click=${again}>↻ Thử lại</button></div>
  </div>`

// ---- the log

/** Loads when the panel shows it. What was there stays when that fails. */
export async function taiNhatKy() {
  // One load at a time: a call while another is running returns at once and does not wait for it.
  if (chat.isLogLoading) return
  // Kept to compare after the wait. If chat.access has been replaced by then, the answer belongs
  // to the earlier access and is dropped whole: no log, no flag and no drawing.
  const { access } = chat
  chat.isLogLoading = true
  panel.draw()
  let found = chat.log
  try {
    found = await callFn<AssistantLog>('hoiAINhatKy')
  } catch (error) {
    // A usable log stays on screen and the error becomes a notice. With no log, or one that had
    // failed already, an object with just loi takes its place, and htmlNhatKy shows that with a
    // button to try again.
    const loi = (error as Error).message || 'Chưa tải được nhật ký.'
    if (found && !found.loi) notify(loi, 'error')
    else found = { loi } as AssistantLog
  }
  // Stands before the writes to chat, because those would put one person's log into the state of
  // the next.
  if (chat.access !== access) return
  chat.isLogLoading = false
  chat.log = found
  panel.draw()
}

/**
 * Switches the mark over: an open item asks for a note first, a handled one is reopened at once
 * with an empty note.
 */
async function markHandled({ id, daXuLy }: UnansweredItem) {
  let note: string | null = ''
  if (!daXuLy) {
    note = await askReason('Đã xử lý', {
      text: 'Ghi chú đã xử lý (vd: đã nối nguồn kho bành, đã nhập lịch hiệu chuẩn) — có thể bỏ trống:',
      label: 'Ghi chú',
      yes: 'Lưu',
      optional: true,
    })
    // null means that the dialog was cancelled, so nothing is sent. An empty note is '' and is
    // saved, since the note is optional; a test for a falsy value would mix up the two.
    if (note === null) return
  }
  try {
    await callFn('hoiAINhatKy', { danhDau: id, daXuLy: !daXuLy, ghiChu: note })
  } catch (error) {
    return say(error, 'Chưa lưu được.')
  }
  // The list is read again instead of changing the item here, so the counts in the heading, who
  // handled it and when all come from the server.
  await taiNhatKy()
}

/**
 * Items with tuDo are labelled as found by the detector and get no button, so markHandled is
 * reached just for the others. The line with name, time and note appears once daXuLy is set.
 */
function unansweredItem(item: UnansweredItem) {
  const { hoi, at, lyText, tuDo, can, daXuLy, xuLyBoi, xuLyLuc, ghiChuXuLy } = item
  return html`<div class="hoiai-cau">
    <b>${hoi}</b>
    <small>${timeText(at)} · ${who(item)} · <i>${lyText}</i>${tuDo ? ' — máy dò' : ''}</small>
    ${can ? html`<small>Cần: ${can}</small>` : nothing}
    ${daXuLy ? html`<small>✓ ${xuLyBoi} · ${timeText(xuLyLuc)}${ghiChuXuLy ? ` — ${ghiChuXuLy}` : ''}</small>` : nothing}
    ${
      tuDo
        ? nothing
        : busyButton(daXuLy ? 'Mở lại' : 'Đã xử lý', () => markHandled(item), { look: second, busy: 'Đang lưu…' })
    }
  </div>`
}

/**
 * The two numbers of the heading come from the server, while the groups below are split from ds.
 * Keys by id let an item keep its own elements when the list changes after a reload.
 */
function unanswered({ ds, chuaXuLy, tong, theoLyDo }: AssistantLog['chuaTraLoi']) {
  const open = ds.filter(({ daXuLy }) => !daXuLy)
  const handled = ds.filter(({ daXuLy }) => daXuLy)
  const items = (list: UnansweredItem[]) => repeat(list, ({ id }) => id, unansweredItem)
  return html`<h3 class="hoiai-nhom">Câu chưa trả lời được — 60 ngày (${chuaXuLy} chưa xử lý / ${tong})</h3>
    ${
      tong
        ? html`<div class="hoiai-nutnho">
            ${busyButton('Xuất để gửi cải thiện', () => exportUnanswered(false), { look: second, busy: 'Đang tổng hợp…' })}
            ${busyButton('Xuất cả câu đã xử lý', () => exportUnanswered(true), { look: second, busy: 'Đang tổng hợp…' })}
          </div>`
        : nothing
    }
    <div class="hoiai-nutnho my-2">
      ${Object.entries(theoLyDo).map(([reason, count]) => html`<span class="k-st">${reason}: ${count}</span>`)}
    </div>
    ${open.length ? items(open) : html`<p>Không còn câu nào chưa xử lý</p>`}
    ${
      handled.length
        ? html`<details>
            <summary>Đã xử lý (${handled.length})</summary>
            ${items(handled)}
          </details>`
        : nothing
    }`
}

export function htmlNhatKy(): unknown {
  const { log } = chat
  if (!log) return html`<p>Đang tải nhật ký…</p>`
  // Must come before the fields are taken apart: a failed log holds nothing but loi, and reading
  // thang.nganSach from it would throw.
  if (log.loi) return troubled(log.loi, taiNhatKy)
  const { thang, gioiHanNgay, homNay, chuaTraLoi, ds } = log
  // Width of the budget bar in percent: 30,000 of 120,000 gives 25, and spending above the budget
  // stays at 100 so that the bar keeps within its frame. A budget of 0 gives 0 instead of a
  // division by zero.
  const share = thang.nganSach ? Math.min(100, (thang.vnd / thang.nganSach) * 100) : 0
  // The month is turned round for display, 2026-11 to 11/2026. The average per question is 0 while
  // there are none, which avoids 0 / 0.
  return html`<div class="hoiai-o3">
      <div><b>${whole(thang.cau)}</b><small>câu tháng ${thang.thang.split('-').reverse().join('/')}</small></div>
      <div>
        <b>${inDong(thang.vnd)}</b><small>/ ${inDong(thang.nganSach)} ngân sách</small>
        <span class="hoiai-thanh"><span style="width:${share.toFixed(1)}%"></span></span>
      </div>
      <div><b>${inDong(thang.cau ? thang.vnd / thang.cau : 0)}</b><small>bình quân / câu</small></div>
    </div>
    <h3 class="hoiai-nhom">Hôm nay (tối đa ${gioiHanNgay} câu / người)</h3>
    ${
      homNay.length
        ? homNay.map(({ ten, cau, vnd }) => html`<div>${ten} — ${cau} câu · ${inDong(vnd)}</div>`)
        : html`<div>Chưa ai hỏi hôm nay</div>`
    }
    ${chuaTraLoi ? unanswered(chuaTraLoi) : nothing}
    <h3 class="hoiai-nhom">Câu hỏi gần đây</h3>
    ${
      ds.length
        ? ds.map(
            (one) =>
              html`<details class="hoiai-cau">
                <summary>
                  <b>${one.hoi}</b>
                  <small
                    >${timeText(one.at)} · ${who(one)} · ${one.congCu.join(', ') || 'không tra'} · ${inDong(one.vnd)} ·
                    ${inSeconds(one.ms)}${one.loi ? html`<span class="text-danger"> · lỗi</span>` : nothing}</small
                  >
                </summary>
                ${one.loi ? html`<div class="hoiai-loi">${one.loi}</div>` : answerView(one.traLoi)}
              </details>`,
          )
        : html`<p>Chưa có câu hỏi nào.</p>`
    }`
}

// ---- the unanswered questions as a document

const flat = (text: string) => text.replace(/\s*[\r\n]+\s*/g, ' ')

/**
 * Gives the lines of one question without joining them, so that unansweredText can put all items
 * into one list. The question is flattened because a line break would end its heading early.
 */
function itemText(item: ExportedItem, at: number): string[] {
  const { hoi, app, vnd, ms, lyText, tuDo, daXuLy, ghiChuXuLy, can, congCuChiTiet, cauKeTiep, traLoi } = item
  // Suggestions and the text for reading aloud are no part of the visible answer and are cut out.
  // An empty answer, or one that consisted of such blocks alone, ends as '(đã xoá)' below.
  const answer = traLoi && traLoi.replace(blocksOf('suggestions'), '').replace(blocksOf('reading'), '').trim()
  // The empty strings matter: Markdown needs a blank line after the summary tag to format the
  // answer inside details again, and one before the next heading.
  return [
    `## ${at}. ${flat(hoi)}`,
    '',
    `- Thời gian: ${timeText(item.at)} · Người hỏi: ${who(item)} · App: ${app || '?'} · ${inDong(vnd)} · ${inSeconds(ms)}`,
    `- Lý do: **${lyText}**${tuDo ? ' (máy dò)' : ''}${daXuLy ? ` · ĐÃ XỬ LÝ: ${ghiChuXuLy}` : ''}`,
    `- Cần bổ sung: ${can || '(không ghi)'}`,
    `- Công cụ đã gọi: ${congCuChiTiet.length ? '' : 'không gọi công cụ'}`,
    ...congCuChiTiet.map((call) => `  - \`${call}\``),
    ...(cauKeTiep ? [`- Câu người dùng nói tiếp theo: "${cauKeTiep}"`] : []),
    '',
    '<details><summary>Câu trả lời của trợ lý</summary>',
    '',
    answer || '(đã xoá)',
    '',
    '</details>',
    '',
  ]
}

export function unansweredText({ xuat, luc, tuNgay }: UnansweredExport, withHandled: boolean): string {
  // A Map keeps the order in which reasons first occur, so the table follows xuat. Each item is
  // counted once, and the counts add up to xuat.length: A, B, A gives A 2 and B 1.
  const reasons = new Map<string, number>()
  for (const { lyText } of xuat) reasons.set(lyText, (reasons.get(lyText) ?? 0) + 1)
  // Numbering starts from the last entry of xuat. The list is copied before reverse(), which would
  // otherwise turn round the caller's array; with three entries, the third becomes number 1.
  return [
    '# Trợ lý AI Tovu — câu chưa trả lời đúng',
    '',
    `Xuất lúc ${timeText(luc)} · từ ngày ${showDay(tuNgay)} · ${xuat.length} câu${withHandled ? ' (gồm cả đã xử lý)' : ' chưa xử lý'}`,
    '',
    '| Lý do | Số câu |',
    '|---|---|',
    ...[...reasons].map(([reason, count]) => `| ${reason} | ${count} |`),
    '',
    ...[...xuat].reverse().flatMap((item, at) => itemText(item, at + 1)),
  ].join('\n')
}

async function exportUnanswered(caDaXuLy: boolean) {
  notify('Đang tổng hợp…')
  // Works as in the loaders: if access changes during the wait, the answer is dropped without a
  // word and no dialog opens with it.
  const { access } = chat
  try {
    const found = await callFn<UnansweredExport>('hoiAINhatKy', { xuat: true, caDaXuLy })
    if (chat.access !== access) return
    // Ends before the dialog, so openExport is not called with a document that has headings but no
    // questions.
    if (!found.xuat.length) return notify('Không có câu nào cần xuất.')
    openExport(unansweredText(found, caDaXuLy))
  } catch (error) {
    say(error, 'Chưa xuất được.')
  }
}

/**
 * The dialog opened last, kept so that the next export and the listener below can close it. It is
 * not cleared on closing, so close() may be called on a box that is already shut.
 */
let exportBox: { close: () => void } | undefined

function openExport(text: string) {
  exportBox?.close()
  const copy = async () => {
    if (await copyText(text)) notify(`Đã sao chép ${whole(text.length)} ký tự.`, 'success')
    else notify('Máy không cho sao chép — chọn chữ trong ô rồi chép bằng tay.', 'warning')
  }
  // The first ten characters of the ISO time are the day, as in 2026-11-03, which also makes the
  // file names sort by date.
  const download = () =>
    saveFile(
      `tro-ly-ai-cau-chua-tra-loi-${thisMoment().toISOString().slice(0, 10)}.md`,
      text,
      'text/markdown;charset=utf-8',
    )
  exportBox = openDialog({
    title: 'Tổng hợp câu chưa trả lời đúng',
    size: 'lg',
    cancel: '✕ Đóng',
    // The text is set as the property .value, so tags such as details in the document show as
    // characters and are not built into the page.
    body: () =>
      html`<textarea class="form-control" rows="16" readonly aria-label="Nội dung" .value=${text}></textarea>
        <p class="mt-2 mb-0">
          Sao chép rồi dán vào khung chat với Claude Code (hoặc gửi tệp .md) để cải thiện trợ lý.
        </p>`,
    buttons: () =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${download}>Tải .md</button>
        <button type="button" class="btn btn-primary" @click=${copy}>Sao chép</button>`,
  })
}

// The dialog lies outside the panel and would outlast a redraw, with other people's questions in
// it. The listener is added once, when the module loads, and does nothing if no export was opened.
document.addEventListener('hoiai:doinguoi', () => exportBox?.close())

// ---- who may use it

/** Loads when the panel shows it, and after each saving. */
export async function taiQuyen() {
  // Same course as taiNhatKy: one load at a time, the old table kept on failure, and an answer for
  // an earlier access not shown.
  if (chat.isRightsLoading) return
  const { access } = chat
  chat.isRightsLoading = true
  panel.draw()
  let found = chat.rights
  try {
    found = await callFn<RightsTable>('hoiAINhatKy', { cauHinh: 'xem' })
    // Taken straight after reading, as an object of its own: the selects later write into the
    // positions of this same table, and a mere reference to it would change along with them.
    levelsRead = levelsOf(found)
  } catch (error) {
    // With a usable table on screen, choices that are not saved yet survive a failed reload, and
    // levelsRead still belongs to that table.
    const loi = (error as Error).message || 'Chưa tải được danh sách chức vụ.'
    if (found && !found.loi) notify(loi, 'error')
    else found = { loi } as RightsTable
  }
  if (chat.access !== access) return
  chat.isRightsLoading = false
  chat.rights = found
  panel.draw()
}

/**
 * Reduces the table to pairs of id and level, the form in which both the new state and the earlier
 * one are sent.
 */
const levelsOf = ({ ds }: RightsTable) => Object.fromEntries(ds.map(({ id, hang }) => [id, hang]))
/** As the table was read: what another administrator has changed since stays. */
let levelsRead: Record<string, Level> = {}

async function saveRights() {
  const { rights } = chat
  if (!rights) return
  // Sends all levels, changed or not, together with those read before. The two differ exactly
  // where this person chose something else, which lets changes be told from values that were
  // merely shown.
  const request = { cauHinh: 'luu', chucVu: levelsOf(rights), truoc: levelsRead }
  try {
    const { soDuocDung } = await callFn<{ soDuocDung: number }>('hoiAINhatKy', request)
    notify(`Đã lưu: ${soDuocDung} chức vụ được dùng Trợ lý AI.`, 'success')
  } catch (error) {
    // Leaves without reloading: the choices remain in chat.rights, and the button can be pressed
    // again.
    return say(error, 'Chưa lưu được.')
  }
  // Reads the table anew so that levelsRead matches what is stored. Otherwise the next saving
  // would compare with levels from before this one.
  await taiQuyen()
}

export function htmlQuyen(): unknown {
  const { rights } = chat
  if (!rights) return html`<p>Đang tải danh sách chức vụ…</p>`
  if (rights.loi) return troubled(rights.loi, taiQuyen)
  const { ds, daChon, capNhatLuc, capNhatBoi, ghiChu } = rights
  // An empty level means that the position may not use the assistant, so it is missing from both
  // the count and the sum of people.
  const allowed = ds.filter(({ hang }) => hang)
  // A choice is written straight into the position held by chat.rights, and the redraw updates the
  // totals at once. Nothing reaches the server until saveRights runs.
  const row = (position: RightsTable['ds'][number]) =>
    html`<label class="hoiai-chucvu">
      <span>${position.ten} <small>${position.soNguoi} người</small></span>
      <select
        class="form-select form-select-sm"
        @change=${({ target }: Event) => {
          position.hang = (target as HTMLSelectElement).value as Level
          panel.draw()
        }}
      >
        ${LEVELS.map(({ value, label }) => html`<option value=${value} .selected=${value === position.hang}>${label}</option>`)}
      </select>
    </label>`
  // Without a saved choice, the selects show levels that the server filled in by its own rule. The
  // text says so, because they become a stored choice when the button is pressed.
  return html`<p>
      Chọn chức vụ nào được dùng Trợ lý AI và được xem dữ liệu ở mức nào.
      ${
        daChon
          ? `Đang áp dụng bảng chọn — cập nhật ${timeText(capNhatLuc)} bởi ${capNhatBoi}.`
          : html`<b>Chưa chọn lần nào</b> — các ô đang điền sẵn theo quy tắc tự dò tên chức vụ hiện chạy; bấm Lưu để áp
              dụng.`
      }
    </p>
    <p><small>${ghiChu}</small></p>
    <p>
      ${ds.length} chức vụ · ${allowed.length} được dùng · ${whole(sum(allowed.map(({ soNguoi }) => soNguoi)))} người
    </p>
    ${repeat(ds, ({ id }) => id, row)}
    <div class="my-2">${busyButton('Lưu quyền dùng', saveRights, { busy: 'Đang lưu…' })}</div>
    <p>
      <small>Có hiệu lực trong khoảng 1 phút. Người đang mở trang cần tải lại trang (F5).</small>
    </p>`
}
