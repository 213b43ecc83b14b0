// Runs the checks of the register: its own data first, then the AI with its web search, one group after another.
import { goToTab } from '#components/page/frame'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { callAI } from '#kiemsoatvanban/ai'
import { type LegalEntry, page } from '#kiemsoatvanban/page'
import { effectiveReplacement, isOut } from '#kiemsoatvanban/register/core/law'
import { loading, loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { today } from '#utils/dates'
import { quickCheck } from './core/alerts'
import { type Given, readList } from './core/answers'
import {
  EXPIRED_PROMPT,
  groupsOf,
  IN_FORCE_PROMPT,
  listText,
  readFindings,
  readReplacements,
  readReverse,
  REPLACEMENT_PROMPT,
} from './core/findings'
import { replacementResults, type Progress, updates } from './state'

/** Undefined when the AI or its answer failed: the other groups go on. */
async function ask(prompt: string, list: string, failed: string): Promise<Given[] | undefined> {
  // Covers the call and the reading alike. An answer that is valid JSON but no list gives
  // undefined as well, without an error.
  try {
    return readList(await callAI(prompt, list, [], { useSearch: true }))
  } catch (error) {
    console.error(failed, error)
    return undefined
  }
}

/**
 * `done` runs through both steps and includes the group being asked. With 4 groups in force and 3
 * expired, the second expired group shows 6 of 7.
 */
function say(step: Progress['step'], group: number, groups: number, before: number, total: number, laws: LegalEntry[]) {
  updates.progress = { step, group, groups, done: before + group, total, numbers: laws.map(({ number }) => number!) }
  redraw()
}

/** With the register as it is stored now. */
async function begin(run: (laws: readonly LegalEntry[]) => Promise<void>) {
  // The tab opens even if a check is running, so a second press leads to its progress instead of
  // starting another.
  await goToTab('database', 'external')
  updates.shown = true
  if (updates.running) return redraw()
  // Set before the first wait of the check itself, so that a later call finds it.
  updates.running = true
  redraw()
  try {
    await loadLegalDocs(true)
    // Stops before `run`, so the results of the last check stay as they were.
    if (loading.failed) return showToast('Lỗi tải dữ liệu', 'error')
    // Laws are asked about by number, and `say` relies on each having one.
    await run(page.legalDocsCache.filter(({ number }) => number))
  } finally {
    // In `finally`, because a failure that left this set would block later checks until the page
    // is loaded again.
    updates.running = false
    updates.progress = null
    redraw()
  }
}

export const checkLegalUpdates = () =>
  begin(async (laws) => {
    // Needs no AI, so these alerts are there while the groups are still being asked.
    const alerts = quickCheck(laws, today())
    Object.assign(updates, { alerts, findings: [], reverseUpdates: [], unanswered: [], filter: 'all', checked: true })
    // The keys belong to the findings of the last check. Kept, they would hide the same change if
    // it is found again.
    updates.done.clear()
    // The two kinds get different questions: is there something newer for a law in force, and is a
    // law marked as out really out?
    const inForce = groupsOf(laws.filter((law) => !isOut(law)))
    const expired = groupsOf(laws.filter(isOut))
    const total = inForce.length + expired.length

    for (const [at, group] of inForce.entries()) {
      say(1, at + 1, inForce.length, 0, total, group)
      const list = await ask(IN_FORCE_PROMPT, listText(group, laws), `Update check batch ${at + 1} failed:`)
      // A failed group gives no findings, so all its laws end up among the unanswered ones below.
      const found = readFindings(list ?? [], group)
      updates.findings.push(...found)
      updates.unanswered.push(...group.filter((law) => !found.some(({ doc }) => doc === law)))
    }
    for (const [at, group] of expired.entries()) {
      say(2, at + 1, expired.length, inForce.length, total, group)
      const text = listText(group, laws)
      // The prompt ends with the heading of a list, so the list is appended to it and also sent as
      // the text of the user.
      const list = await ask(EXPIRED_PROMPT + text, text, `Reverse check batch ${at + 1} failed:`)
      const found = readReverse(list ?? [], group)
      updates.reverseUpdates.push(...found)
      // Compared by id, as a `ReverseFinding` carries no law, unlike the findings above.
      updates.unanswered.push(...group.filter((law) => !found.some(({ _docId }) => _docId === law.id)))
    }
  })

/** For laws that are out of force and name no successor. */
export const findReplacementDocs = () =>
  begin(async (laws) => {
    // Emptied in place: other modules import this very array, and a new one would not reach them.
    replacementResults.length = 0
    updates.searched = true
    const groups = groupsOf(laws.filter((law) => isOut(law) && !effectiveReplacement(law)))
    let failed = 0
    for (const [at, group] of groups.entries()) {
      say(3, at + 1, groups.length, 0, groups.length, group)
      const list = await ask(REPLACEMENT_PROMPT, listText(group, laws), `Replacement search batch ${at + 1} failed:`)
      // An empty list is a proper answer, that no replacement was found; only undefined counts as
      // a failure.
      if (!list) failed++
      replacementResults.push(...readReplacements(list ?? [], group))
    }
    if (failed) showToast(`${failed}/${groups.length} nhóm không tra cứu được. Hãy thử lại sau.`, 'warning')
  })

/** Any other value leaves everything as it is, and no filter chosen. */
export function filterUpdateResults(filter: string) {
  updates.filter = filter
  redraw()
}
