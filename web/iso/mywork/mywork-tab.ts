// The person's own work: documents, nonconformities, audits and records that wait for somebody.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { goToTab } from '#components/page/frame'
import { empty, redraw, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { ackReadAll } from '#iso/documents/reading'
import { loadOnce } from '#iso/laboratory/status'
import { cleanPersonName } from '#iso/names'
import { GATHERED, lostLists } from '#iso/lost-lists'
import { openCreateDocModal, openLabStatus, openRecordModal } from '#iso/operations'
import { allDocs, failed, isKnown, isOwner, loaded, isIsoAdmin } from '#iso/page'
import { me } from '#utils/me'
import { countOf, myWork, type Work, type WorkItem } from './gather'

/**
 * `of` names the list that must have come before the section may be drawn; a section without it
 * never holds up others. `for` decides who is offered the section, and without it everybody is.
 */
interface Section {
  key: keyof Work
  /** Its list. */
  of?: (typeof GATHERED)[number]
  tile: string
  title: string
  colour: string
  for?: () => boolean
}
/**
 * The order is that of the tiles and of the screen, and `standing` cuts the sections off in this
 * order too.
 */
const sections: Section[] = [
  { key: 'act', of: 'docs', tile: 'Cần xử lý', title: '⚡ Cần bạn xử lý', colour: 'var(--k-bad)' },
  {
    key: 'read',
    of: 'acks',
    tile: 'Tài liệu cần đọc',
    title: '📖 Tài liệu cần đọc và xác nhận',
    colour: 'var(--k-info)',
  },
  {
    key: 'ncr',
    of: 'ncrs',
    tile: 'Sự không phù hợp',
    title: '⚠️ Sự không phù hợp bạn phụ trách',
    colour: 'var(--k-warn)',
  },
  {
    key: 'audit',
    of: 'plans',
    tile: 'Đánh giá được giao',
    title: '🔍 Đánh giá nội bộ được giao',
    colour: 'var(--k-info)',
  },
  { key: 'rec', of: 'records', tile: 'Hồ sơ tới hạn lưu', title: '🗂️ Hồ sơ tới hạn lưu trữ', colour: 'var(--k-warn)' },
  {
    key: 'admin',
    tile: 'Việc quản trị ISO',
    title: '🛡️ Việc của quản trị ISO',
    colour: 'var(--k-bad)',
    for: () => isIsoAdmin(),
  },
  {
    key: 'lab',
    tile: 'Phòng thí nghiệm 17025',
    title: '🔬 Phòng thí nghiệm 17025 cần chú ý (mở ở app Chất lượng)',
    colour: 'var(--k-warn)',
    for: isOwner,
  },
]

const item = ({ icon, color, label, code, title, meta = [], due, btn, run }: WorkItem) => {
  // Drops empty entries, so a document that is no revision leaves no separator hanging. Reading
  // `meta` runs its getter where it has one, thus only for rows being drawn.
  const about = meta.filter(Boolean).join(' · ')
  return html`<li class="d-flex gap-3 align-items-center border-top px-3 py-2">
    <span class="fs-5" aria-hidden="true">${icon}</span>
    <div class="flex-fill" style="min-width:0;overflow-wrap:anywhere">
      <small class="fw-bold" style="color:${color}">${label}</small>
      <div>${code ? html`<b>${code}</b> — ` : nothing}${title}</div>
      ${
        about || due
          ? html`<small class="text-secondary"
              >${about} ${due ? html`<span class=${due.look}>${due.text}</span>` : nothing}</small
            >`
          : nothing
      }
    </div>
    <button type="button" class="btn btn-outline-secondary" @click=${run}>${btn}</button>
  </li>`
}

/** Somebody new has hundreds of documents to read: the sections below must stay near. */
const FIRST_ROWS = 20
const ROWS_PER_STEP = 100
/**
 * Kept outside the drawing, so opened rows stay open through redraws; a section not in it shows
 * `FIRST_ROWS`.
 */
const shown: Partial<Record<keyof Work, number>> = {}

/**
 * With 250 rows, 20 are shown and 230 offered; a click shows 120 and leaves 130, the next 220 and
 * 30, and the third raises the limit to 320, where the button goes.
 */
function further(key: keyof Work, count: number) {
  const most = shown[key] ?? FIRST_ROWS
  const grow = () => {
    // Adds to the limit this drawing was made with, so a second click before the redraw does not
    // add another step.
    shown[key] = most + ROWS_PER_STEP
    redraw()
  }
  return count > most
    ? html`<li class="border-top px-3 py-2">
        <button type="button" class="btn btn-link" @click=${grow}>… và ${count - most} việc nữa</button>
      </li>`
    : nothing
}

/**
 * The id is what the tiles scroll to. An empty section has no element at all, so a click on its
 * tile does nothing. Rows are cut off before they are turned into markup, which keeps hidden ones
 * cheap.
 */
function section({ key, title }: Section, items: readonly WorkItem[]) {
  if (!items.length) return nothing
  return html`<section class="card" id="mw-${key}">
    <div class="card-header d-flex flex-wrap gap-2 align-items-center">
      <h2 class="h6 m-0">${title} <span class="badge text-bg-light border">${items.length}</span></h2>
      ${
        key === 'read' && items.length > 1 && me.writes
          ? html`<span class="ms-auto"
              >${busyButton(`✅ Đã đọc tất cả (${items.length})`, ackReadAll, { look: 'btn btn-outline-secondary' })}</span
            >`
          : nothing
      }
    </div>
    <ul class="list-unstyled m-0">
      ${items.slice(0, shown[key] ?? FIRST_ROWS).map(item)} ${further(key, items.length)}
    </ul>
  </section>`
}

/** From above, as far as the lists have come: a later one would push those below away from under the finger. */
function standing(offered: readonly Section[]) {
  // A failed list counts as arrived, or it would hold back everything below for good. If documents
  // and confirmations are there and the nonconformities are awaited, the index is 2 and only the
  // first two sections are drawn.
  const awaited = offered.findIndex(({ of }) => of && !loaded.has(of) && !failed.has(of))
  return awaited < 0 ? offered : offered.slice(0, awaited)
}

/**
 * Tells four states apart: work found, certainly none, none so far with lists still out, and not
 * yet reckoned.
 */
export function view() {
  if (isOwner()) loadOnce()
  // Documents already at hand are drawn even if their list is not marked as loaded; only with none
  // of them does the placeholder or the notice of failure take the whole screen.
  if (!loaded.has('docs') && !allDocs.length) return failed.has('docs') ? lostLists() : skeleton()
  // Undefined while `gather` is still being run in turns; the drawing then goes on with dashes in
  // the tiles.
  const work = myWork()
  const total = countOf(work)
  // Zero may be claimed only when the work is reckoned and all its lists are known. Before that,
  // "nothing waits for you" could be untrue a moment later.
  const known = !!work && isKnown(...GATHERED)
  const person = cleanPersonName(me.name)
  // Filtered anew at each drawing, since it depends on the rights held at that time.
  const offered = sections.filter((one) => !one.for || one.for())
  return html`<div id="myWorkContainer" class="d-grid gap-3">
    <div class="k-bar align-items-center">
      <div>
        <h2 class="h5 m-0">Xin chào${person ? `, ${person}` : nothing}</h2>
        <span
          >${
            total
              ? html`Bạn có <b>${total}</b> việc đang chờ xử lý`
              : known
                ? 'Hiện không có việc nào chờ bạn'
                : work
                  ? '\u00a0' // the line stays
                  : 'Đang xem có việc nào chờ bạn…'
          }</span
        >
      </div>
      <div class="k-push d-flex flex-wrap gap-2">
        ${
          me.writes
            ? html`<button type="button" class="btn btn-primary" @click=${() => openCreateDocModal()}>
                  + Soạn tài liệu</button
                >${button('+ Tạo hồ sơ', () => openRecordModal())}`
            : nothing
        }
        ${button('📚 Tra cứu tài liệu', () => goToTab('active'))}
        ${isOwner() ? button('🔬 Phòng thí nghiệm 17025', () => openLabStatus()) : nothing}
      </div>
    </div>
    ${lostLists()}
    ${tiles(
      offered.map(({ key, tile, colour }) => ({
        label: tile,
        value: work?.[key].length || (known ? 0 : '–'),
        colour: work?.[key].length ? colour : 'var(--k-idle)',
        onClick: () => document.getElementById(`mw-${key}`)?.scrollIntoView({ behavior: 'smooth', block: 'start' }),
      })),
      'Việc đang chờ',
    )}
    ${
      total
        ? standing(offered).map((one) => section(one, work![one.key]))
        : known
          ? html`<div class="card">
              ${empty(
                'Bạn đã xử lý xong mọi việc',
                'Tài liệu chờ duyệt, tài liệu cần đọc, sự không phù hợp hay hồ sơ tới hạn sẽ hiện ở đây.',
                '✅',
              )}
            </div>`
          : nothing
    }
  </div>`
}
