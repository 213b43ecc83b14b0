// Which entries of the documents' history the log shows.
import type { IsoDocument, IsoStep } from '#records/iso-documents'
import { dayOf } from '#utils/dates'
import { unaccented } from '#utils/text'

export interface LogFilter {
  step: string
  /** `YYYY-MM-DD`, both with their day; '' for no limit. */
  from: string
  to: string
  q: string
}

interface Names {
  docOf: (id: string) => Pick<IsoDocument, 'docCode' | 'title'> | undefined
  nameOf: (uid?: string) => string
}

/**
 * Every filter that is set must pass, and empty ones are skipped. Names passed in turn ids into
 * searchable text.
 */
export function chosenSteps(all: readonly IsoStep[], { step, from, to, q }: LogFilter, { docOf, nameOf }: Names) {
  const wanted = unaccented(q)
  return all.filter((entry) => {
    if (step && entry.step !== step) return false
    if (from || to) {
      // Days compare as text, and both limits are included: to 2024-03-31 keeps that day. An entry
      // without a day drops out once a limit is set.
      const day = dayOf(entry.timestamp)
      if (!day || (from && day < from) || (to && day > to)) return false
    }
    if (!wanted) return true
    const { fromName, fromUid, fromDept, fromEmail, comment, documentId } = entry
    const doc = docOf(documentId)
    // An unknown document is searched by its id.
    const texts = [fromName || nameOf(fromUid), fromDept, fromEmail, comment]
    return unaccented([...texts, ...(doc ? [doc.docCode, doc.title] : [documentId])].join(' ')).includes(wanted)
  })
}
