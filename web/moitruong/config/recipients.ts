// Who gets the alert letters: of every station, and of one.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { showToast } from '#components/toast'
import type { Recipients } from '#records/environment'
import { page, stName } from '#moitruong/page'
import { card, mayEdit, settingForm, type Typed, write } from './setting-form'
import { knownTags } from './stations'
import { writeAudit } from './log'
import { takeRecipients } from './store'

/** A station that is silent for days keeps the people in charge of it. */
const mailTags = () => [...new Set([...knownTags(), ...Object.keys(page.MAIL.byStation)])]

/**
 * The fields hold strings, as settingForm tells a change by comparing their JSON: one address a
 * line for the lists, '1' or '' for the switch. The names `all`, `enabled` and `to <tag>` are used
 * again by saveRecipients and the boxes below, so a renamed key must change in those places too.
 */
const form = settingForm<Recipients>('alertRecipients', () => {
  const { emails, enabled, byStation } = page.MAIL
  const typed: Typed = { all: emails.join('\n'), enabled: enabled ? '1' : '' }
  for (const tag of mailTags()) typed[`to ${tag}`] = (byStation[tag] ?? []).join('\n')
  return { shown: page.MAIL, typed }
})

/** Addresses stand one a line; people also part them by commas, semicolons and blanks. */
export const addresses = (text = '') => [...new Set(text.split(/[\s,;]+/).filter(Boolean))]
/**
 * Blanks, brackets and quotes are refused, so a pasted "Name <address>" is reported as two wrong
 * pieces, for addresses() has split it at the blank.
 */
const isAddress = (text: string) => /^[^\s@<>"']+@[^\s@<>"']+\.[^\s@<>"'.]+$/.test(text)

export async function saveRecipients() {
  if (!mayEdit()) return
  const { typed } = form
  const emails = addresses(typed.all)
  // Goes by mailTags(), not knownTags(): a station that is silent for days sends its list along.
  // An emptied box gives an empty list, not a missing station.
  const byStation = Object.fromEntries(mailTags().map((tag) => [tag, addresses(typed[`to ${tag}`])]))
  const wrong = [...emails, ...Object.values(byStation).flat()].filter((one) => !isAddress(one))
  if (wrong.length) return showToast(`Email sai định dạng: ${wrong.join(', ')}`, 'error')
  // form.save has told the error by itself and gives false, so nothing that was not stored gets
  // into the log.
  if (!(await form.save({ emails, enabled: !!typed.enabled, byStation }, takeRecipients))) return
  // Read after the save: takeRecipients has put a new object on the page by then, with what others
  // stored merged in. The counts in the log are those of the stored lists, not of the typed ones.
  const { MAIL } = page
  const each = mailTags().map((tag) => ` · ${stName(tag)}: ${MAIL.byStation[tag]?.length ?? 0}`)
  const detail = `Tất cả trạm: ${MAIL.emails.length}${each.join('')} · ${MAIL.enabled ? 'bật' : 'tắt'}`
  await writeAudit('Sửa email nhận cảnh báo', detail)
  showToast('Đã lưu danh sách email', 'success')
}

/**
 * `name` is both the key in form.typed and the end of the id that ties the label to its box.
 */
const mailBox = (name: string, label: unknown, hint: string, rows: number) =>
  html`<div>
    <label class="form-label" for="mail ${name}">${label}</label>
    <textarea
      class="form-control"
      id="mail ${name}"
      rows=${rows}
      placeholder=${hint}
      .value=${live(form.typed[name] ?? '')}
      @input=${write(form, name)}
    ></textarea>
  </div>`

/**
 * Keyed by tag, so that a box stays with its station when the list of tags grows or changes its
 * order.
 */
export const renderMailBox = () =>
  repeat(
    mailTags(),
    (tag) => tag,
    (tag) => {
      const label = html`🏭 ${stName(tag)} <small class="text-secondary">${tag}</small>`
      return mailBox(`to ${tag}`, label, 'Người phụ trách trạm này', 2)
    },
  )

export function recipientsCard() {
  const body = html`<div class="card-body d-grid gap-3">
    <label class="form-check">
      <input
        type="checkbox"
        class="form-check-input"
        .checked=${live(!!form.typed.enabled)}
        @change=${({ target }: Event) => (form.typed.enabled = (target as HTMLInputElement).checked ? '1' : '')}
      />
      Gửi email khi có cảnh báo mới
    </label>
    ${mailBox('all', 'Nhận cảnh báo của tất cả trạm (mỗi dòng một địa chỉ)', '', 3)} ${renderMailBox()}
  </div>`
  return card('Email nhận cảnh báo', body, busyButton('💾 Lưu danh sách email', saveRecipients))
}
