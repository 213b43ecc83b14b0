// Everybody who opens the page keeps the registers, and documents are held against them: what a record said before a change
// stays below it, with the name of who changed it.
import { newId } from '#backend/documents/admin'
import { changed } from '#backend/rules/people'
import { INTERNAL_DOCUMENTS } from '#records/internal-documents'
import { LEGAL_DOCUMENTS } from '#records/legal-documents'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { EARLIER_VALUES, type EarlierValues } from '#records/register-changes'
import { isDocumentId } from '#utils/text'
import { onWrite } from '#backend/jobs/index'

/** Of no weight: who changed it, and when, stands in the entry. */
const STAMPS = ['updatedAt', 'updatedBy']

for (const register of [LEGAL_DOCUMENTS, INTERNAL_DOCUMENTS])
  onWrite(register, ({ backend: { documents }, id, before, after, judged, by: writer }) => {
    if (!judged || !before || !after) return
    const names = changed({ doc: before, next: after }).filter((name) => !STAMPS.includes(name))
    if (!names.length) return
    const by = writer || String(after.updatedBy ?? '')
    const person = isDocumentId(by) ? documents.get<Personnel>(`${PERSONNEL}/${by}`) : null
    const fullText = names.includes('fullText') ? String(before.fullText ?? '') : undefined
    documents.set(`${register}/${id}/${EARLIER_VALUES}/${newId()}`, {
      at: new Date(),
      by,
      byName: (person && nameOfPerson(person)) || by,
      was: Object.fromEntries(names.flatMap((name) => (name === 'fullText' ? [] : [[name, before[name] ?? null]]))),
      ...(fullText !== undefined && { fullText, letters: fullText.length }),
    } satisfies EarlierValues)
  })
