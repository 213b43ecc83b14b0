// How questions about the law are answered while no AI service is set: from the short list of well-known laws.
import { scriptAnswers } from '#backend/outside/ai'
import { findNumber, numberKey } from '#kiemsoatvanban/core/document-number'
import { isOut, numbersIn } from '#kiemsoatvanban/register/core/law'
import { SAMPLE_LAWS } from '#kiemsoatvanban/register/sample-laws'
import { EXPIRED_PROMPT, IN_FORCE_PROMPT, REPLACEMENT_PROMPT } from '#kiemsoatvanban/updates/core/findings'
import { QUICK_ADD_PROMPT } from '#kiemsoatvanban/updates/core/quick-add'

const note = 'Theo danh mục mẫu: máy chủ này chưa nối với dịch vụ AI.'
const known = (number = '') => SAMPLE_LAWS.find((law) => numberKey(law.number) === numberKey(number))
const newLaw = (relation: string, number: string) => {
  const { title = '', effectiveDate = '' } = known(number) ?? {}
  return { relation, number, title, effectiveDate }
}

/** Laws that are not in the list are left out: nothing is known of them. */
const listed = (text: string) =>
  [...text.matchAll(/^(\d+)\. SỐ HIỆU: (.*?) \| /gm)].flatMap(([, refIndex, number]) => {
    const law = known(number)
    return law ? [{ refIndex: Number(refIndex), number, law }] : []
  })

scriptAnswers('kiemsoatvanban', ({ system = '', text = '' }) => {
  if (system === QUICK_ADD_PROMPT) return JSON.stringify(known(findNumber(text)) ?? {})
  if (system === IN_FORCE_PROMPT)
    return JSON.stringify(
      listed(text).map(({ law, ...place }) => ({
        ...place,
        actualStatus: isOut(law) ? 'expired' : 'active',
        expiredDate: law.expiredDate ?? '',
        newDocs: [
          ...(law.replacedBy ? [newLaw('thaythe', law.replacedBy)] : []),
          ...numbersIn(law.amendedBy).map((number) => newLaw('suadoi', number)),
        ],
        note,
      })),
    )
  if (system === REPLACEMENT_PROMPT)
    return JSON.stringify(
      listed(text).flatMap(({ refIndex, law }) =>
        law.replacedBy ? [{ refIndex, replacement: newLaw('thaythe', law.replacedBy), note }] : [],
      ),
    )
  if (!system.startsWith(EXPIRED_PROMPT)) return undefined
  return JSON.stringify(
    listed(text).map(({ law, ...place }) => ({ ...place, actualStatus: isOut(law) ? 'expired' : 'active', note })),
  )
})
