// Laws that the last analysis found cited and missing from the register: looked up and added in one step.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { callAI } from '#kiemsoatvanban/ai'
import { numberKey } from '#kiemsoatvanban/core/document-number'
import { formatDateVN } from '#kiemsoatvanban/core/format'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import type { LegalDocument } from '#records/legal-documents'
import { me } from '#utils/me'
import { addLaw } from './add'
import { LOOKUP_PROMPT, readLaws } from './core/lookup'

/**
 * `number` decides what matches, by way of `numberKey`; `title` only helps the AI to look the law
 * up.
 */
interface Missing {
  number: string
  title: string
}

const BATCH_SIZE = 10

/**
 * Importers see the current list through the live binding, but only this module can assign it. It
 * is replaced as a whole, not changed in place.
 */
export let missingLaws: readonly Missing[] = []
/**
 * How many laws the last run saved. Anything above 0 makes the section show the success note in
 * place of the list.
 */
let added = 0

/**
 * `added` goes back to 0 as well, or the note about the previous run would hide the new list.
 */
export function setMissingLaws(laws: readonly Missing[]) {
  missingLaws = laws
  added = 0
  redraw()
}

const LABEL = '↻ Bổ sung tất cả vào CSDL'

export function missingVbSection() {
  if (added)
    return html`<div class="alert alert-success m-0">
      ✅ Đã bổ sung ${added} VB vào CSDL. Hãy bổ sung nội dung cho từng VB ở tab CSDL.
    </div>`
  const count = missingLaws.length
  if (!count) return nothing
  return html`<div class="k-bar align-items-center" id="missingVbSection">
    <span>${count} văn bản được viện dẫn chưa có trong CSDL.</span>
    ${me.writes ? busyButton(LABEL, addAllMissingReferencedVbs, { busy: 'Đang tra cứu…' }) : nothing}
  </div>`
}

/**
 * The batches run one after another: 23 laws make three calls with 10, 10 and 3. If one call
 * fails, the whole lookup rejects, and nothing has been saved yet.
 */
async function lookUp(wanted: readonly Missing[]) {
  const found: LegalDocument[] = []
  for (let at = 0; at < wanted.length; at += BATCH_SIZE) {
    const some = wanted.slice(at, at + BATCH_SIZE)
    const list = some.map(({ number, title }) => `- ${number}: ${title}`).join('\n')
    // The answer is read against its own batch, so a law that belongs to another batch is dropped
    // here.
    found.push(...readLaws(await callAI(LOOKUP_PROMPT, list, [], { useSearch: true }), some))
  }
  return found
}

export async function addAllMissingReferencedVbs() {
  if (!me.writes || !missingLaws.length) return
  // The lookup comes before the question, so that the user confirms what was found, not just what
  // was missing. Nothing is written until then.
  const found = await lookUp(missingLaws)
  if (!found.length) return showToast('Không tra cứu được thông tin', 'warning')
  const sure = await showCustomConfirm({
    title: `Thêm ${found.length} văn bản vào CSDL?`,
    subtitle: 'Thông tin do AI tra cứu, cần người kiểm tra lại',
    icon: '📚',
    body: html`<ul class="mb-0 ps-3 overflow-auto text-wrap" style="max-height:50vh">
      ${found.map(
        ({ number, title, issuedBy, effectiveDate }) =>
          html`<li>
            <strong>${number}</strong> ${title}
            <small class="text-secondary d-block"
              >${issuedBy && `${issuedBy} · `}Hiệu lực: ${formatDateVN(effectiveDate)}</small
            >
          </li>`,
      )}
    </ul>`,
    confirmText: 'Thêm vào CSDL',
  })
  // A refusal leaves `missingLaws` untouched, and the button can be used again.
  if (!sure) return
  const failed = new Set<string>()
  const saved = await withProgress(`Đang lưu ${found.length} VB...`, async () => {
    let count = 0
    // Each law has its own `try`, so one failed save does not stop the rest. Where `addLaw`
    // answers undefined, the law is neither counted nor kept as failed.
    for (const law of found)
      try {
        if (await addLaw(law)) count++
      } catch (error) {
        console.error('Save error:', error)
        failed.add(numberKey(law.number))
      }
    return count
  })
  if (saved) showToast(`Đã thêm ${saved} VB! Cần bổ sung nội dung (fullText) cho từng VB.`, 'success')
  else showToast('Không thêm được VB nào (có thể đã tồn tại)', 'warning')
  // Those that a colleague has added meanwhile are missing no longer.
  missingLaws = missingLaws.filter(({ number }) => failed.has(numberKey(number)))
  // Set before the redraw, which then shows the note; with 0 saved, the section goes on showing
  // whatever is left in the list.
  added = saved
  redraw()
  // `true` forces a new read although the register is already loaded; otherwise the page would not
  // know the new records.
  await loadLegalDocs(true)
}
