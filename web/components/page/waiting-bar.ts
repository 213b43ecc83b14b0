// Under the top bar of field pages: that the network is gone, what waits on the device, and that it has arrived.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { showDayTime } from '#utils/dates'
import { keepTyped } from '#utils/offline/field-store'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { dropEntry, sendEntries, type TypedForm, waitingEntries, type WaitingEntry } from '#utils/offline/outbox'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { openForm } from '#components/forms/field-form'
import { offlineBar } from './offline-bar'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'

onChanged('outbox', ({ arrived, refused, awaited }) => {
  // A form that has waited for its own entry says by itself that it is saved.
  if (arrived && !awaited) notify(`Đã gửi ${arrived} mục lên máy chủ.`, 'success')
  // What is refused while its form waits stays in that form: here is nothing to decide on.
  if (refused && !awaited) notify(`Máy chủ từ chối ${refused} mục. Bấm "Xem" để quyết định.`, 'error')
  redraw()
})

/** How long the message stays that names the form: the person has to find it. */
const SHOWN_MS = 20_000
/** Into its table or form again, with what was typed there. */
async function correct(entry: WaitingEntry, place: string) {
  const { form } = entry.data as { form?: TypedForm }
  if (form) {
    await keepTyped(entry.by, form.name, { at: entry.at, state: form.state })
    await dropEntry(entry)
  }
  list?.close()
  const isHere = new URL(place, location.href).pathname === location.pathname
  if (isHere) {
    history.pushState(history.state, '', place)
    dispatchEvent(new PopStateEvent('popstate', { state: history.state })) // the page follows its address
  }
  const opening = form && openForm(form.name)
  if (!isHere) return location.assign(place)
  if (form && !(await opening))
    showToast(`Nội dung đã trở lại phiếu "${entry.title}": mở phiếu đó để sửa.`, 'info', SHOWN_MS)
}

async function drop(entry: WaitingEntry) {
  const sure = { title: 'Bỏ mục này?', text: entry.title, yes: 'Bỏ mục', no: 'Giữ lại', danger: true }
  if (await ask(sure)) await dropEntry(entry)
}

const row = (entry: WaitingEntry) =>
  html`<li class="list-group-item">
    <b>${entry.title}</b>
    <div class="small text-secondary">
      ${showDayTime(entry.at)}${entry.photos.length ? ` · 📷${entry.photos.length}` : ''}
    </div>
    <div class="text-break" style="white-space:pre-line">${entry.text}</div>
    ${
      entry.problem
        ? html`<div class="text-danger">
              ✕
              ${entry.lostPhotos ? `${entry.problem} Bấm "Gửi lại" để gửi không có ảnh.` : `Máy chủ từ chối: ${entry.problem}`}
            </div>
            ${busyButton('↻ Gửi lại', () => sendEntries(({ id }) => id === entry.id), { look: 'btn btn-link' })}
            ${entry.place ? button('✎ Sửa', () => correct(entry, entry.place!), { look: 'btn btn-link' }) : nothing}
            <button type="button" class="btn btn-link text-danger" @click=${() => drop(entry)}>Bỏ</button>`
        : nothing
    }
  </li>`

let list: Dialog | undefined
const see = () =>
  (list = openDialog({
    title: '📤 Đang chờ gửi',
    body: () =>
      waitingEntries.length
        ? html`<ul class="list-group">
            ${repeat(waitingEntries, ({ id }) => id, row)}
          </ul>`
        : 'Đã gửi hết.',
    buttons: () => busyButton('Gửi ngay', () => sendEntries(), { busy: 'Đang gửi…' }),
  }))

const STILL_WORKS = 'Vẫn làm việc được'

const countRefused = () => waitingEntries.filter(({ problem }) => problem).length

export function refusedBar() {
  const refused = countRefused()
  const why = waitingEntries.some(({ lostPhotos }) => lostPhotos) ? 'cần bạn xem lại' : 'bị máy chủ từ chối'
  return refused
    ? html`<div class="alert alert-danger k-bar align-items-center m-0 py-1" role="alert">
        <span class="flex-fill">✕ ${refused} mục ${why}, vẫn còn trên máy.</span>
        <button type="button" class="btn btn-link" @click=${see}>Xem</button>
      </div>`
    : nothing
}

export const waitingBar = () =>
  html`${offlineBar(waitingEntries.length - countRefused(), { thing: 'mục', see, rest: STILL_WORKS })} ${refusedBar()}`
