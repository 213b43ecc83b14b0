// A law that the register lacks is added with what the AI finds about it.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { showToast } from '#components/toast'
import { callAI } from '#kiemsoatvanban/ai'
import { DEFAULT_EXT_TYPES } from '#kiemsoatvanban/core/document-types'
import { page } from '#kiemsoatvanban/page'
import { addLaw } from '#kiemsoatvanban/references/add'
import { matchLaw } from '#kiemsoatvanban/references/core/citations'
import { STATUS_NAMES } from '#kiemsoatvanban/register/core/law'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import type { LegalStatus } from '#records/legal-documents'
import { readObject, textOf } from './core/answers'
import { QUICK_ADD_PROMPT } from './core/quick-add'

/**
 * True comes back after a law was added and the cache reloaded; a refusal, a known law, a useless
 * answer or an error gives false. The buttons on the screen count as done on true alone.
 */
export async function quickAddDoc(number: string, title = '') {
  if (!me.writes) return false
  const known = (one: string) => {
    showToast(`VB số "${one}" đã có trong CSDL`, 'warning')
    return false
  }
  await loadLegalDocs()
  // Letter case is ignored, so "1/2020/nđ-cp" meets a stored "1/2020/NĐ-CP" and the AI is not
  // asked.
  if (page.legalDocsCache.some((law) => law.number?.toLowerCase() === number.toLowerCase())) return known(number)
  try {
    const added = await withProgress(`Đang tra cứu ${number}...`, async () => {
      const found = readObject(await callAI(QUICK_ADD_PROMPT, `${number} ${title}`, [], { useSearch: true }))
      const fields = Object.fromEntries(
        ['number', 'title', 'issuedBy', 'issuedDate', 'effectiveDate', 'summary', 'keywords'].map((name) => [
          name,
          textOf(found[name]),
        ]),
      )
      if (!fields.number && !fields.title) return undefined
      // The number asked for is put in a list of one to be matched: an answer about 13/2020/NĐ-CP
      // is dropped when 3/2020/NĐ-CP was asked.
      if (fields.number && number && !matchLaw(fields.number, [{ id: '', number }])) return undefined // another law
      // What the caller sent fills an empty number or title. A type or status outside the known
      // tables falls back to 'luat' or 'active'.
      const law = {
        ...fields,
        number: fields.number || number,
        title: fields.title || title,
        type: Object.hasOwn(DEFAULT_EXT_TYPES, textOf(found.type)) ? textOf(found.type) : 'luat',
        status: (Object.hasOwn(STATUS_NAMES, textOf(found.status)) ? found.status : 'active') as LegalStatus,
        needsReview: false,
      }
      return { ...law, id: await addLaw(law) }
    })
    if (!added) {
      showToast('Không tra cứu được thông tin', 'warning')
      return false
    }
    // An empty id from `addLaw` is treated as a law that the register holds already.
    if (!added.id) return known(added.number)
    showToast(`Đã thêm "${added.title || added.number}" vào CSDL`, 'success')
  } catch (error) {
    console.error(error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
  // The forced reload lets the screen find the new law by its number.
  await loadLegalDocs(true)
  return true
}

export const quickCreateDoc = (number: string) => quickAddDoc(number)
