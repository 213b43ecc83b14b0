// The laws behind an analysis: those out of force or soon to be, the tree of those used, and those without a text.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import type { ExpiringLaw, LawWithoutContent, UsedLaw } from '#kiemsoatvanban/analysis/core/select'
import { formatDateVN } from '#kiemsoatvanban/core/format'
import type { LegalEntry } from '#kiemsoatvanban/page'
import { missingVbSection } from '#kiemsoatvanban/references/missing'
import { isOut } from '#kiemsoatvanban/register/core/law'
import { lawByNumber } from '#kiemsoatvanban/register/documents'
import { editLegalDoc } from '#kiemsoatvanban/register/editor'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { later } from '#utils/modules'
import { cut, timeLeft } from './core/words'
import { printedAt } from './export'

/**
 * The module is handed over as a function that imports it, not through a static import at the top.
 * The names in quotes must match its exports and the names taken out here.
 */
const { markAsExpired, restoreDocStatus } = later(
  () => import('#kiemsoatvanban/updates/actions'),
  'markAsExpired',
  'restoreDocStatus',
)

/** A replacement among its related documents ends it too: that is corrected in the editor. */
const isMarked = (law: LegalEntry) => !!law.expiredDate || isOut(law)

/** Somebody has found out that it is in force after all. */
const isRestored = ({ number }: ExpiringLaw) => {
  // The list of an analysis may be older than the register, so the current entry is looked up by
  // number. A law that is no longer found there doesn't count as restored and stays in the list.
  const law = lawByNumber(number)
  // All three must hold: the law is found, carries no mark of its own, and has no related document
  // with the relation "thaythet". An entry without relatedDocs passes the last test, because the
  // optional call gives undefined.
  return !!law && !isMarked(law) && !law.relatedDocs?.some(({ relation }) => relation === 'thaythet')
}

/** Without those whose text somebody has entered since. */
export const stillWithoutContent = (laws: readonly LawWithoutContent[]) =>
  laws.filter(({ number }) => !lawByNumber(number)?.hasFullText)

/**
 * The common frame of expired and expiring laws. `said` is the line on its validity, `replaced`
 * the words before the replacing law, which show only if there is one. Without a last argument the
 * card has no button.
 */
const lawCard = (law: ExpiringLaw, edge: string, said: unknown, replaced: string, button: unknown = nothing) =>
  html`<div class="border-start border-4 ${edge} ps-3 py-1">
    <strong>${law.title}</strong>
    <div>Số: ${law.number}</div>
    <div>${said}</div>
    ${law.replacedBy ? html`<div>➡ ${replaced}: ${law.replacedBy}</div>` : nothing} ${button}
  </div>`

/**
 * Filters again at every drawing, so a law restored in the register leaves the list, and the count
 * in the heading follows. Once all have been restored the whole section goes.
 */
export function expiredLaws(laws: readonly ExpiringLaw[]) {
  const left = laws.filter((law) => !isRestored(law))
  if (!left.length) return nothing
  return html`<section class="card" id="expiredBanner">
    <h2 class="card-header h6">⛔ Văn bản đã hết hiệu lực (${left.length})</h2>
    <div class="card-body d-grid gap-2">
      ${left.map((law) => {
        const stored = lawByNumber(law.number)
        const [label, act] =
          stored && isMarked(stored) ? ['↩ Khôi phục HL', restoreDocStatus] : ['✏️ Sửa', editLegalDoc]
        return lawCard(
          law,
          'border-danger',
          `Đã hết hiệu lực${law.expiredDate ? ` từ ${formatDateVN(law.expiredDate)}` : ''}`,
          'Thay bởi',
          stored && me.writes
            ? button(label, () => act(stored.id), { look: 'btn btn-sm btn-outline-secondary no-print' })
            : nothing,
        )
      })}
    </div>
  </section>`
}

/**
 * The time left is worked out from today's date at drawing, not at the time of the analysis. With
 * today at 2026-06-01, a law in force until 2026-07-01 gets "(còn 30 ngày)", and one until
 * 2026-08-31 gets no such addition.
 */
export const expiringLaws = (laws: readonly ExpiringLaw[]) =>
  laws.length
    ? html`<section class="card">
        <h2 class="card-header h6">⏳ Văn bản sắp hết hiệu lực (${laws.length})</h2>
        <div class="card-body d-grid gap-2">
          ${laws.map((law) =>
            lawCard(
              law,
              'border-warning',
              `Còn hiệu lực đến ${formatDateVN(law.expiredDate)}${timeLeft(law.expiredDate, today())}`,
              'Sẽ được thay bởi',
            ),
          )}
        </div>
      </section>`
    : nothing

/**
 * Typed over every role of UsedLaw, so that a new role fails the type check until it has a label
 * here.
 */
const ROLES: Record<UsedLaw['role'], string> = {
  match: '📌 Viện dẫn',
  amendment: '✏️ Sửa đổi',
  replacement: '🔁 Thay thế',
  amended: '📝 Được sửa đổi',
  replaced: '🗄️ Đã bị thay',
  cited: '🔗 Dẫn chiếu',
}

const out = (expired: boolean) => (expired ? html` <span class="text-danger">(hết HL)</span>` : nothing)
const sign = (hasContent: boolean) => (hasContent ? '✅' : '⚠️')

/**
 * One entry below a root: either a law that was used or one whose text is lacking. childrenOf sets
 * exactly one of the two members, and `line` tests `lacking` first.
 */
interface Node {
  used?: UsedLaw
  lacking?: LawWithoutContent
}

/**
 * Draws three levels: the laws with the role "match", what hangs on them, and what hangs on those.
 * Without a "match" there is no root to hang anything on, so the section is left out even if other
 * laws were used. The heading counts the used laws of every role, not the roots alone.
 */
export function lawTree(used: readonly UsedLaw[], noContent: readonly LawWithoutContent[]) {
  const roots = used.filter(({ role }) => role === 'match')
  if (!roots.length) return nothing
  // Used laws are tied to their parent by an equal number in relatedTo, and matches are skipped
  // because they are roots already. Lacking laws are tied by containment: an entry of referencedBy
  // may carry other words around the number. One that several laws refer to appears under each of
  // them.
  const childrenOf = (number: string): Node[] => [
    ...used.filter((one) => one.role !== 'match' && one.relatedTo === number).map((one) => ({ used: one })),
    ...noContent
      .filter(({ referencedBy }) => referencedBy.some((by) => by.includes(number)))
      .map((one) => ({ lacking: one })),
  ]
  // Depth sets the indent, 1.5rem or 3rem, and the length of the title, 55 or 50 characters. The
  // children of a law are asked for at depth 1 only. That ends the recursion, even where two laws
  // relate to each other. The referring laws and the mark for expiry are likewise left to depth 1.
  const line = ({ used: law, lacking }: Node, depth: 1 | 2): unknown => {
    const most = depth === 1 ? 55 : 50
    const at = `margin-left:${depth * 1.5}rem`
    if (lacking)
      return html`<li style=${at}>
        └─ <span class="small border rounded px-1 text-nowrap">📝 Thiếu ND</span> ⚠️ ${lacking.number}
        ${lacking.title.slice(0, most)}
        ${depth === 1 ? html`<small class="text-secondary">(${lacking.referencedBy.join(', ')})</small>` : nothing}
      </li>`
    // Both members of Node are optional, so the compiler needs this test before it accepts the
    // reads of `law` below.
    if (!law) return nothing
    return html`<li style=${at}>
        └─ <span class="small border rounded px-1 text-nowrap">${ROLES[law.role]}</span> ${sign(law.hasContent)}
        ${law.number} ${law.title.slice(0, most)}${depth === 1 ? out(law.expired) : nothing}
      </li>
      ${depth === 1 ? childrenOf(law.number).map((child) => line(child, 2)) : nothing}`
  }
  return html`<section class="card">
    <h2 class="card-header h6">🌳 Văn bản pháp luật đã đối chiếu (${used.length})</h2>
    <ul class="card-body list-unstyled m-0 d-grid gap-1">
      ${roots.map(
        (root) =>
          html`<li>
              <span class="small border rounded px-1 text-nowrap">${ROLES.match}</span> ${sign(root.hasContent)}
              <strong>${root.number}</strong>
              ${cut(root.title, 55)}${out(root.expired)}${root.replacedBy ? ` → thay bởi ${root.replacedBy}` : nothing}
            </li>
            ${childrenOf(root.number).map((child) => line(child, 1))}`,
      )}
    </ul>
  </section>`
}

/**
 * Shows the section if there are laws to list or if missingVbSection has something to say; either
 * alone is enough. Its part is not asked for on paper. `nothing` is a single fixed value of
 * lit-html, which is why comparing by identity works.
 */
export function lawsWithoutContent(laws: readonly LawWithoutContent[]) {
  const section = printedAt ? nothing : missingVbSection()
  if (!laws.length && section === nothing) return nothing
  // Entering a text or marking a law as expired needs the id of a stored entry and the right to
  // write. With an empty id the cell stays empty, but the row keeps its four cells.
  const actions = (id: string) =>
    id && me.writes
      ? [
          button('✏️ Bổ sung', () => editLegalDoc(id), { look: 'btn btn-link' }),
          button('❌ Hết HL', ({ currentTarget }) => markAsExpired(id, currentTarget as HTMLButtonElement), {
            look: 'btn btn-link',
          }),
        ]
      : nothing
  return html`<section class="card">
    <h2 class="card-header h6">📝 Văn bản chưa có nội dung trong CSDL (${laws.length})</h2>
    ${section === nothing ? nothing : html`<div class="card-body pb-2">${section}</div>`}
    ${
      laws.length
        ? html`<div class="k-scroll">
            <table class="table k-table k-stack">
              <thead>
                <tr>
                  <th>Số hiệu</th>
                  <th>Tên văn bản</th>
                  <th>Được viện dẫn bởi</th>
                  <th class="no-print"><span class="visually-hidden">Thao tác</span></th>
                </tr>
              </thead>
              <tbody>
                ${laws.map(
                  ({ number, title, referencedBy, id }) =>
                    html`<tr>
                      <td>${number}</td>
                      <td class="k-wrap">${cut(title, 60)}</td>
                      <td class="k-wrap" data-label="Được viện dẫn bởi">${referencedBy.join(', ')}</td>
                      <td class="no-print">${actions(id)}</td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : nothing
    }
  </section>`
}
