// How a document is checked while no AI service is set: it is only looked up whether it cites the laws by their numbers.
import { scriptAnswers } from '#backend/outside/ai'
import { BATCH_PROMPT, UPLOAD_END, UPLOAD_HEAD } from '#kiemsoatvanban/analysis/core/request'
import { LOOKUP_PROMPT } from '#kiemsoatvanban/references/core/lookup'
import type { Analysis, Finding } from '#records/assessments'

const NOT_JUDGED = 'Máy chủ này chưa nối với dịch vụ AI: nội dung chưa được đánh giá.'

/** "--- Luật Đấu thầu (22/2023/QH15) [ĐƯỢC VIỆN DẪN TRỰC TIẾP] ---" */
const HEADINGS = /^--- (.+?) \((\d+\/[^)\s]+)\)(?: \[(.*)\])? ---$/gm

/** No heading is so long, and in a line without an end the search for them would take minutes. */
const LONG = /^(.{1000}).+$/gm

scriptAnswers('kiemsoatvanban', ({ system, text = '', textShared = '' }) => {
  if (system !== BATCH_PROMPT) return undefined
  const shared = textShared || text
  const upload = shared.slice(shared.indexOf(UPLOAD_HEAD) + UPLOAD_HEAD.length, shared.indexOf(UPLOAD_END))
  const lineWith = (number: string) => upload.split('\n').find((line) => line.includes(number))
  const items = [...text.replace(LONG, '$1').matchAll(HEADINGS)].flatMap(([, title, number, mark = '']): Finding[] => {
    const law = { source: 'csdl' as const, regulation: `${title} (${number})` }
    const found: Finding[] = []
    const quote = lineWith(number!)
    if (quote) found.push({ ...law, status: 'pass', detail: `Số hiệu đúng với CSDL: ${quote}`, quote })
    const old = /^THAY THẾ (\S+)/.exec(mark)?.[1]
    const outdated = old && lineWith(old)
    if (outdated) {
      const detail = `${old} đã được ${number} thay thế: ${outdated}`
      const suggestion = `Viện dẫn ${number} thay cho ${old}.`
      found.push({ ...law, status: 'fail', detail, suggestion, quote: outdated })
    }
    return found
  })
  return JSON.stringify({
    overallScore: null,
    externalScore: null,
    internalScore: null,
    summary: NOT_JUDGED,
    items,
    inconsistencies: [],
  } satisfies Analysis)
})

/** Nothing is known of the laws but their numbers. */
scriptAnswers('kiemsoatvanban', ({ system, text = '' }) => {
  if (system !== LOOKUP_PROMPT) return undefined
  const laws = [...text.matchAll(/^- (\S+): (.*)$/gm)].map(([, number, title]) => ({
    number,
    title,
    summary: NOT_JUDGED,
  }))
  return JSON.stringify({ laws })
})
