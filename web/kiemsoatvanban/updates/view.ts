// The screen of the register's checks: what contradicts itself, what the AI found, and the buttons that put it right.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { tabBar } from '#components/page/frame'
import { empty, redraw } from '#components/screens'
import { buildSearchUrl, formatDateVN } from '#kiemsoatvanban/core/format'
import type { LegalEntry } from '#kiemsoatvanban/page'
import { effectiveReplacement, hasDay } from '#kiemsoatvanban/register/core/law'
import { lawByNumber } from '#kiemsoatvanban/register/documents'
import { lawLink } from '#kiemsoatvanban/register/links'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import {
  clearExpiredDate,
  markUpcomingExpiry,
  noteAmendment,
  restoreDocStatus,
  saveAllReplacements,
  saveAndAddReplacement,
  saveReplacementInfo,
  updateDocStatus,
} from './actions'
import { applyAllUpdates, openChanges } from './apply'
import { checkLegalUpdates, filterUpdateResults, findReplacementDocs } from './checks'
import { type Alert, ALERTS, type AlertType } from './core/alerts'
import type { Finding, NewLaw, ReplacementResult, ReverseFinding } from './core/findings'
import { quickAddDoc } from './quick-add'
import { replacementResults, updates } from './state'

const LINE = 'btn btn-sm btn-outline-secondary'

/** Once it has worked, it says so until the next check. */
const action = (key: string, label: string, run: () => Promise<boolean>, title?: string) => {
  // Readers who may not write get no button and no mark of what was done, so callers needn't check
  // for that themselves.
  if (!me.writes) return nothing
  // The key stands for the deed, not the button: places that build the same key, such as
  // `${id}:ended` or `${id}:restore`, show the mark together once one of them has worked.
  if (updates.done.has(key)) return html`<span class="k-st ok">Đã cập nhật</span>`
  const once = async () => {
    // When `run` gives false, the key is not added and the button stays for another try. The
    // redraw comes after the key, or the mark would not show yet.
    if (await run()) updates.done.add(key)
    redraw()
  }
  return busyButton(label, once, { look: LINE, title })
}

const search = (number: string, label = '🔍 TVPL') =>
  html`<a target="_blank" rel="noopener" href=${buildSearchUrl(number)}>${label}</a>`

/**
 * Just the flag changes; the findings remain in `updates` and are there when the screen is shown
 * again.
 */
function close() {
  updates.shown = false
  redraw()
}

/**
 * Each part decides from `updates` whether it has something to show and otherwise gives `nothing`,
 * so the order here is simply the order on the page. The empty card appears when there was neither
 * a check nor a search and none is running.
 */
export const updatesView = () =>
  html`<div class="d-grid gap-3 mt-2" id="updatesScreen">
    <div class="k-bar align-items-center">
      ${button('← Danh sách văn bản', close)}
      <span class="k-push d-flex flex-wrap gap-2">
        ${button('🔎 Tìm văn bản thay thế', findReplacementDocs, { disabled: updates.running })}
        ${button('🔄 Kiểm tra cập nhật', checkLegalUpdates, { look: 'btn btn-primary', disabled: updates.running })}
      </span>
    </div>
    ${progress()} ${quickPart()} ${findingsPart()} ${reversePart()} ${unansweredPart()} ${replacementPart()}
    ${
      !updates.checked && !updates.searched && !updates.running
        ? html`<div class="card">
            ${empty(
              'Chưa kiểm tra lần nào.',
              html`<span>So CSDL với chính nó, rồi hỏi AI về từng văn bản. Việc này có thể mất vài phút.</span>`,
              '🔄',
            )}
          </div>`
        : nothing
    }
  </div>`

// ---- how far it is

const STEPS = {
  1: 'Kiểm tra VB còn hiệu lực',
  2: 'Xác minh VB hết hiệu lực',
  3: 'Tìm VB thay thế',
}

function progress() {
  const now = updates.progress
  if (!updates.running) return nothing
  // A run without progress has not reached its first group yet.
  if (!now) return html`<div class="card card-body" role="status">Đang tải văn bản...</div>`
  // Counted over the groups of both steps, not within the current one: the second of three groups
  // gives 67%.
  const percent = Math.round((100 * now.done) / now.total)
  // A step that is over is green, the current one is marked as running and a later one stays
  // plain. The search for replacements is step 3 and has no boxes.
  const box = (step: 1 | 2) =>
    html`<span class=${now.step > step ? 'k-st ok' : now.step === step ? 'k-st info' : 'k-st'}>${STEPS[step]}</span>`
  return html`<section class="card" id="updateProgress">
    <div class="card-body d-grid gap-2">
      ${now.step === 3 ? nothing : html`<div class="k-bar">${box(1)} ${box(2)}</div>`}
      <div class="d-flex gap-2">
        <span class="flex-fill" role="status">${STEPS[now.step]} • Nhóm ${now.group}/${now.groups}</span>
        <span>${now.done}/${now.total} nhóm</span><strong>${percent}%</strong>
      </div>
      <div class="progress" role="progressbar" aria-valuenow=${percent} aria-label="Tiến độ">
        <div class="progress-bar" style="width:${percent}%"></div>
      </div>
      <div class="k-bar">
        ${now.numbers.map((number) => html`<span class=${now.step === 1 ? 'k-st' : 'k-st bad'}>${number}</span>`)}
      </div>
    </div>
  </section>`
}

// ---- the quick check

const edges: Record<AlertType, string> = {
  expired_but_active: 'border-danger',
  expiring_soon: 'border-warning',
  missing_expired_date: 'border-info',
  active_but_expired: 'border-success',
}
const tones: Record<AlertType, string> = {
  expired_but_active: 'text-danger',
  expiring_soon: 'text-warning-emphasis',
  missing_expired_date: 'text-info-emphasis',
  active_but_expired: 'text-success',
}

function quickPart() {
  const { alerts } = updates
  if (!updates.checked) return nothing
  if (!alerts.length) return nothing
  // Gives a handler for one type. The id must stay the same as that of the `details` below; a type
  // without alerts has no such element, which is why its tile is disabled.
  const show = (type: string) => () =>
    document.getElementById(`localAlert_${type}`)?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  // Follows the order of `ALERTS` and keeps types without alerts, so that their tiles show 0.
  // Inside this function the name hides the table of relations further down.
  const kinds = ALERTS.map((kind) => ({ ...kind, all: alerts.filter(({ type }) => type === kind.type) }))
  return html`<section class="card" id="quickCheck">
    <div class="card-body d-grid gap-3">
      <div>
        <h2 class="h6 m-0">⚠ Kiểm tra nhanh từ CSDL</h2>
        <small class="text-secondary">Phát hiện ${alerts.length} vấn đề cần xử lý • Không cần AI</small>
      </div>
      <div class="k-kpis">
        ${kinds.map(
          ({ type, icon, label, all }) =>
            html`<button
              type="button"
              class="k-kpi text-start ${all.length ? edges[type] : 'border-secondary-subtle text-secondary'}"
              ?disabled=${!all.length}
              @click=${show(type)}
            >
              <span aria-hidden="true">${icon}</span> ${label}<b class=${all.length ? tones[type] : ''}
                >${all.length}</b
              >
            </button>`,
        )}
      </div>
      ${kinds.map(({ type, icon, title, all }) =>
        all.length
          ? html`<details id="localAlert_${type}" open>
              <summary class="fw-bold ${tones[type]}">${icon} ${title} <span class="k-st">${all.length}</span></summary>
              <div class="d-grid gap-2 mt-2">${all.map(alertItem)}</div>
            </details>`
          : nothing,
      )}
    </div>
  </section>`
}

/**
 * The common row for alerts, findings and replacements: a coloured edge, the text, and the
 * buttons, which wrap below the text when there is little room.
 */
const item = (edge: string, content: unknown, buttons: unknown = nothing) =>
  html`<div class="border-start border-4 ${edge} ps-3 py-1 d-flex flex-wrap gap-2 align-items-center">
    <div class="flex-fill" style="flex-basis:16rem;min-width:0">${content}</div>
    <span class="d-flex flex-wrap gap-2 align-items-center">${buttons}</span>
  </div>`

/**
 * The limits belong to the more urgent side: 30 days is red, 31 to 60 yellow, and from 61 on
 * green.
 */
const urgency = (days: number) =>
  days <= 30
    ? { text: 'text-danger', bar: 'bg-danger', edge: 'border-danger' }
    : days <= 60
      ? { text: 'text-warning-emphasis', bar: 'bg-warning', edge: 'border-warning' }
      : { text: 'text-success', bar: 'bg-success', edge: 'border-success' }

/** It ends when its replacement begins, which the register may know. */
function takeEnd(law: LegalEntry) {
  // With no replacement, or one that the register lacks, the empty object leaves `number`
  // undefined and no button is offered.
  const { number, effectiveDate } = lawByNumber(effectiveReplacement(law)) ?? {}
  if (!number || !hasDay(effectiveDate)) return nothing
  const label = `Hết HL từ ${formatDateVN(effectiveDate!)}`
  // Passes the number as the register writes it. For a replacement that has begun,
  // `saveReplacementInfo` sets the end date and the expired status along with it.
  return action(`${law.id}:replaced`, label, () => saveReplacementInfo(law.id, number))
}

function alertItem({ type, doc, message, end, days }: Alert) {
  const { id, number = '', title = '', replacedBy, expiredDate } = doc
  const name = (most: number) => html`<strong>${lawLink(number)}</strong> ${title.slice(0, most)}`
  if (type === 'expiring_soon') {
    // The bar fills as the end comes nearer, over 90 days: 45 days left gives 50%. With 90 left it
    // would be 0%, so at least 5% is drawn to keep it visible.
    const { text, bar, edge } = urgency(days)
    const by = replacedBy ? ` | Thay bởi: ${replacedBy}` : ''
    return item(
      edge,
      html`${name(50)}
        <div class=${text}>⏳ Còn ${days} ngày → ${formatDateVN(end)}${by}</div>
        <div class="progress" style="height:.4rem;max-width:16rem">
          <div class="progress-bar ${bar}" style="width:${Math.max(5, ((90 - days) / 90) * 100)}%"></div>
        </div>`,
    )
  }
  if (type === 'expired_but_active') {
    // `days` is negative once the end has passed: -10 reads as 10 days ago. On the day itself
    // nothing is added.
    const ago = days < 0 ? ` (${-days} ngày trước)` : ''
    // The status and the end date contradict each other, and the user says which is right: either
    // the law is marked as expired, or the date is removed and the law stays in force. The keys
    // differ because these are different deeds.
    return item(
      edges[type],
      html`${name(60)}
        <div>Hết HL: ${formatDateVN(end)}${ago}${replacedBy ? ` → ${replacedBy}` : ''}</div>`,
      html`${action(`${id}:ended`, 'Đánh dấu hết HL', () => updateDocStatus(id, 'expired', expiredDate, replacedBy))}
      ${action(`${id}:end`, '✕ Xóa ngày hết HL', () => clearExpiredDate(id), 'Xóa ngày hết HL (AI điền sai)')}`,
    )
  }
  // Here the type is either `active_but_expired`, which can be restored, or
  // `missing_expired_date`, where an end is offered if the replacement's first day is known.
  const repair =
    type === 'active_but_expired' ? action(`${id}:restore`, '↩ Khôi phục', () => restoreDocStatus(id)) : takeEnd(doc)
  return item(
    edges[type],
    html`${name(60)}
      <div>${message}</div>`,
    html`${search(number)} ${repair}`,
  )
}

// ---- what the AI found about laws in force

const filters = [
  { key: 'all', label: 'Tất cả' },
  { key: 'needs-update', label: 'Cần cập nhật' },
  { key: 'current', label: 'Không thay đổi' },
]
/**
 * A filter other than these two lets every finding through, which is how 'all' works.
 */
const passes = ({ needsUpdate }: Finding) =>
  updates.filter === 'needs-update' ? needsUpdate : updates.filter === 'current' ? !needsUpdate : true

function findingsPart() {
  const { findings } = updates
  if (!findings.length) return nothing
  // Zero hides the button for applying everything, both for readers and during a run, when the
  // findings may still grow.
  const open = updates.running || !me.writes ? 0 : openChanges().length
  // The filter touches the list alone; the heading goes on counting all findings.
  const shown = findings.filter(passes)
  return html`<section class="card" id="updateFindings">
    <div class="card-body d-grid gap-2">
      <div class="k-bar align-items-center">
        <h2 class="h6 m-0">📋 Văn bản đang có hiệu lực (${findings.length})</h2>
        ${
          open
            ? button(`Áp dụng tất cả (${open})`, applyAllUpdates, { look: 'btn btn-outline-secondary k-push' })
            : nothing
        }
      </div>
      ${tabBar(filters, updates.filter, filterUpdateResults, 'Lọc kết quả')}
      ${shown.length ? shown.map(finding) : html`<p class="text-secondary m-0">Không có văn bản nào.</p>`}
    </div>
  </section>`
}

function finding({ doc, newDocs, ended, expiredDate, note, needsUpdate }: Finding) {
  const { id, number = '', title } = doc
  // The button on the right covers a law that has ended, and it names no replacement. Where a new
  // law is the cause, the button in `newLaw` passes its number as well.
  return item(
    needsUpdate ? 'border-warning' : 'border-success',
    html`<strong>${lawLink(number)}</strong> ${title}
      <span class=${needsUpdate ? 'k-st warn' : 'k-st ok'}>${needsUpdate ? 'Cần cập nhật' : 'Không thay đổi'}</span>
      ${note ? html`<div>📌 ${note}</div>` : nothing}
      <div class="d-grid gap-2 mt-1">${newDocs.map((one) => newLaw(id, one))}</div>`,
    ended && needsUpdate
      ? action(`${id}:ended`, 'Đánh dấu hết HL', () => updateDocStatus(id, 'expired', expiredDate))
      : nothing,
  )
}

const kinds: Record<string, { label: string; ground: string }> = {
  thaythe: { label: '🔄 Thay thế bởi', ground: 'bg-danger-subtle' },
  suadoi: { label: '✏️ Sửa đổi bởi', ground: 'bg-warning-subtle' },
}

function newLaw(id: string, { relation, number, title, effectiveDate }: NewLaw) {
  // A relation that the table doesn't know is still shown, as merely related, and gets no button
  // for recording it.
  const { label, ground } = kinds[relation] ?? { label: '✏️ Liên quan', ground: 'bg-warning-subtle' }
  // Dates written as YYYY-MM-DD sort rightly as text: '2026-02-01' is after '2026-01-10'. An empty
  // date is never greater, so a new law without one is treated as begun.
  const ahead = effectiveDate > today()
  // Made of both laws, so that two amendments of the same law are marked as done one by one.
  const key = `${id}:${number}`
  const starts = `📅 Hiệu lực: ${formatDateVN(effectiveDate)}`
  // The entries are functions, so just the one for this relation runs. A replacement that is still
  // ahead has its date recorded while the law stays in force; one that has begun changes the
  // status.
  const step = {
    thaythe: () =>
      ahead
        ? action(key, '⏳ Ghi nhận sắp hết HL', () => markUpcomingExpiry(id, effectiveDate, number))
        : action(key, 'Đánh dấu bị thay thế', () => updateDocStatus(id, 'replaced', effectiveDate, number)),
    suadoi: () => action(key, 'Ghi nhận sửa đổi', () => noteAmendment(id, number)),
  }[relation]
  // Without a number the row is text alone, since searching, recording and adding all need it. The
  // key for adding leaves out the old law's id, so a new law listed under several laws is marked
  // as added under each of them.
  return html`<div class="rounded p-2 d-flex flex-wrap gap-2 align-items-center ${ground}">
    <div class="flex-fill" style="flex-basis:14rem">
      <strong>${label}</strong> ${number}
      <div>${title}</div>
      ${
        effectiveDate
          ? ahead
            ? html`<strong class="text-warning-emphasis">${starts} (chưa đến)</strong>`
            : html`<small>${starts}</small>`
          : nothing
      }
    </div>
    ${number ? search(number, 'TVPL ↗') : nothing} ${(number && step?.()) || nothing}
    ${
      number && !lawByNumber(number)
        ? action(`+${number}`, '➕ Thêm vào CSDL', () => quickAddDoc(number, title))
        : nothing
    }
  </div>`
}

// ---- laws marked as out of force

function reversePart() {
  const { reverseUpdates } = updates
  if (!reverseUpdates.length) return nothing
  // Whatever isn't plainly 'expired' is listed for a person to judge; the confirmed ones are
  // merely counted.
  const wrong = reverseUpdates.filter(({ actualStatus }) => actualStatus !== 'expired')
  const right = reverseUpdates.length - wrong.length
  return html`<section class="card" id="reverseFindings">
    <div class="card-body d-grid gap-2">
      <h2 class="h6 m-0">↩ Đánh dấu hết hiệu lực nhưng có thể vẫn còn (${wrong.length})</h2>
      ${right ? html`<small class="text-secondary">${right} văn bản đúng là đã hết hiệu lực.</small>` : nothing}
      ${wrong.map(reverse)}
    </div>
  </section>`
}

/**
 * The register's own title and number come first, and the AI's number fills in when they are
 * empty. Without `_docId` it is unknown which record to restore, so there is no button.
 */
const reverse = ({ number, note, _docId, _docTitle, _docNumber }: ReverseFinding) =>
  item(
    'border-success',
    html`<strong>${_docTitle || number}</strong>
      <div>${_docNumber || number}</div>
      ${note ? html`<div>📌 ${note}</div>` : nothing}`,
    html`${search(_docNumber || number)}
    ${_docId ? action(`${_docId}:restore`, '↩ Khôi phục', () => restoreDocStatus(_docId)) : nothing}`,
  )

const unansweredPart = () =>
  updates.unanswered.length
    ? html`<div class="alert alert-warning m-0" id="unanswered">
        ⚠️ AI chưa cho biết gì về ${updates.unanswered.length} văn bản:
        ${updates.unanswered.map(({ number }) => number).join(', ')}.
      </div>`
    : nothing

// ---- replacements

function replacementPart() {
  if (!updates.searched) return nothing
  const count = replacementResults.length
  // During a run an empty list may still fill, so the message that nothing was found waits until
  // the end.
  if (!count)
    return updates.running
      ? nothing
      : html`<div class="alert alert-info m-0">Không tìm thấy văn bản thay thế nào.</div>`
  return html`<section class="card" id="replacementResults">
    <div class="card-body d-grid gap-2">
      <div class="k-bar align-items-center">
        <h2 class="h6 m-0">➡ Văn bản thay thế tìm được (${count})</h2>
        ${
          !me.writes || updates.running
            ? nothing
            : button('💾 Lưu tất cả', saveAllReplacements, { look: 'btn btn-outline-secondary k-push' })
        }
      </div>
      ${replacementResults.map(replacementCard)}
    </div>
  </section>`
}

const replacementCard = ({ _doc, replacement, note }: ReplacementResult) => {
  const { number, title, effectiveDate } = replacement
  // Both buttons share this key, as each of them saves the replacement. Once it is done, two calls
  // of `action` would show the mark twice, so a single call is made instead; its empty label and
  // dummy function are not used then.
  const key = `${_doc.id}:replacement`
  return item(
    'border-info',
    html`<strong>${_doc.title || _doc.number}</strong>
      <div>Số: ${_doc.number}</div>
      <div>➡ Thay thế bởi:</div>
      <strong>${title || number}</strong>
      <div>Số: ${number}${effectiveDate ? ` | HL: ${formatDateVN(effectiveDate)}` : ''}</div>
      ${note ? html`<em>${note}</em>` : nothing}`,
    updates.done.has(key)
      ? action(key, '', async () => true)
      : html`${action(key, 'Lưu thông tin', () => saveReplacementInfo(_doc.id, number))}
        ${action(key, 'Lưu + Thêm VB mới vào CSDL', () => saveAndAddReplacement(_doc.id, replacement))}`,
  )
}
