// Applies all that the last check found, after one question.
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { numberKey } from '#kiemsoatvanban/core/document-number'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { restoredFields, statusFields, upcomingFields, writeAmendment, writeLaw } from './actions'
import { type Finding, isNews, type ReverseFinding } from './core/findings'
import { updates } from './state'

interface Change {
  /** Of the button that does the same. */
  key: string
  /**
   * Shown in the question before, and in the console when the write fails.
   */
  line: string
  write: () => Promise<unknown>
}

/** A law has one replacement, and any number of amendments. */
function changesOf({ doc, newDocs, ended, expiredDate }: Finding): Change[] {
  // The keys are built from this id, not from the number of the law, and the id is also what the
  // writes need.
  const { id, number } = doc
  const news = newDocs.filter((one) => isNews(doc, one))
  // The first one counts if the answer names several.
  const replacing = news.find(({ relation }) => relation === 'thaythe')
  const changes: Change[] = news
    .filter(({ relation }) => relation === 'suadoi')
    .map((one) => ({
      key: `${id}:${one.number}`,
      line: `${number}: sửa đổi bởi ${one.number}`,
      // Only a function here: nothing is written until the user has agreed.
      write: () => writeAmendment(id, one.number),
    }))
  if (replacing) {
    const { number: by, effectiveDate } = replacing
    // Both days have the year first, so comparing text compares dates. On 2026-01-10 a start on
    // 2026-07-01 lies ahead and the law stays active until then; one on 2026-01-10 itself does
    // not. Without a date, '' counts as not ahead, and `statusFields` looks for the start in the
    // register.
    const ahead = effectiveDate > today()
    changes.push({
      key: `${id}:${by}`,
      line: ahead ? `${number}: sẽ được thay thế bởi ${by}` : `${number}: đã bị thay thế bởi ${by}`,
      write: () =>
        writeLaw(id, ahead ? upcomingFields(effectiveDate, by) : statusFields('replaced', effectiveDate, by)),
    })
  } else if (ended)
    changes.push({
      key: `${id}:ended`,
      line: `${number}: hết hiệu lực`,
      // An empty `expiredDate` is left out by `statusFields`, so the status alone changes.
      write: () => writeLaw(id, statusFields('expired', expiredDate)),
    })
  return changes
}

/** Only where place and number of the answer name the same law. */
const restored = ({ _docId, _docNumber, number, actualStatus }: ReverseFinding): Change[] =>
  _docId && actualStatus === 'active' && numberKey(number) === numberKey(_docNumber)
    ? [
        {
          key: `${_docId}:restore`,
          line: `${_docNumber}: còn hiệu lực`,
          write: () => writeLaw(_docId, restoredFields()),
        },
      ]
    : []

/**
 * Worked out anew at each call from the findings, less what `updates.done` holds. A change made
 * earlier is therefore neither offered nor written twice.
 */
export const openChanges = () =>
  [
    ...updates.findings.filter(({ needsUpdate }) => needsUpdate).flatMap(changesOf),
    ...updates.reverseUpdates.flatMap(restored),
  ].filter(({ key }) => !updates.done.has(key))

export async function applyAllUpdates() {
  // Fixed before the question, so what is written is exactly what the user was shown.
  const changes = openChanges()
  if (!changes.length || !me.writes) return
  const message = `Áp dụng ${changes.length} thay đổi vào CSDL?\n\n${changes.map(({ line }) => `- ${line}`).join('\n')}`
  if (!(await showCustomConfirm({ message, icon: '🔄', confirmText: 'Áp dụng tất cả' }))) return
  const made = await withProgress('Đang lưu...', async (progress) => {
    let count = 0
    // One after another: two amendments may concern the same law or parent, and the later one then
    // builds on the list that the earlier one stored.
    for (const [at, { key, line, write }] of changes.entries()) {
      progress.say('Đang lưu...', at, changes.length)
      try {
        await write()
        // Only after success, so a failed change stays open and can be applied again.
        updates.done.add(key)
        count++
      } catch (error) {
        console.error(`[register] ${line}`, error)
      }
    }
    return count
  })
  // Any failure turns the toast into a warning; the reasons are in the console.
  showToast(`Đã áp dụng ${made}/${changes.length} thay đổi`, made === changes.length ? 'success' : 'warning')
  // Draws at once without the changes made, while the register is still loading.
  redraw()
  await loadLegalDocs(true)
}
