// The AI's findings are not taken as they come: quotations are put back on real sentences of the document, citations of
// laws that it was never given are struck, and what has nothing to do with the document goes.
import { findNumber, findNumbers, isInSet, numberPattern } from '#kiemsoatvanban/core/document-number'
import type { Finding } from '#records/assessments'

const words = (text: string) => new Set(text.split(' '))
const QUOTE_STOP_WORDS = words(
  'upload csdl phù hợp với nội dung theo trong không được phải những các của này đã cho và hoặc nhưng còn ghi nêu việc từ đến là có một về trên dưới như cần cũng khi thì tại do bởi để quy định điều khoản nghị thông luật',
)
/** Words that any text has. */
const filterStopWords = words(
  'của và các những một trong theo được phải không cho với này đó đã đang sẽ từ đến là có về trên dưới như cần cũng khi thì tại bởi hoặc nhưng còn ghi nêu việc nếu mà vào ra lại bằng sau trước giữa cùng mỗi mọi rất chỉ vẫn đều bị nên rằng đây kia nào bao gồm thuộc',
)

const SENTENCE_LENGTH = 180
const SUPPLIED_NOTHING = 'Không tìm thấy điều khoản cụ thể trong CSDL được cung cấp.'
const LEAST_SHARE = 0.2
const LEAST_QUOTE = 8

const normalise = (text: string) => text.replace(/[\r\n]+/g, ' ').replace(/\s{2,}/g, ' ')
const anyNumber = () => new RegExp(numberPattern(), 'g')

/** The document as passages are looked up in it. */
export function openText(extracted: string) {
  const text = normalise(extracted)
  const lower = text.toLowerCase()
  const all = lower.split(/\s/)
  const starts: number[] = []
  let next = 0
  for (const word of all) {
    starts.push(next)
    next += word.length + 1
  }
  return { text, lower, words: all, starts }
}
export type OpenText = ReturnType<typeof openText>

/** Where most of these words stand close together; -1 where fewer than `least` do. */
export function findBestQuoteInUpload(upload: OpenText, wanted: readonly string[], least: number) {
  const size = Math.min(30, Math.max(10, 2 * wanted.length))
  const windows = upload.words.length - size + 1
  if (wanted.length < 2 || windows < 1) return -1
  const scores = new Uint16Array(windows)
  for (const word of wanted) {
    const isHit = word.length > 4 ? (one: string) => one.includes(word) : (one: string) => one === word
    let latest = -1 // of the places where it stands
    upload.words.forEach((one, at) => {
      if (isHit(one)) latest = at
      const start = at - size + 1
      if (start >= 0 && latest >= start) scores[start]!++
    })
  }
  let best = 0
  for (let at = 1; at < windows; at++) if (scores[at]! > scores[best]!) best = at
  return scores[best]! >= least ? upload.starts[best]! : -1
}

/** The sentence around a place. */
export function extractSentence({ text }: OpenText, pos: number, maxLen = 150) {
  const mark = Math.max(text.lastIndexOf('.', pos), text.lastIndexOf(';', pos))
  const start = mark < 0 || pos - mark > 80 ? Math.max(0, pos - 10) : mark + 2
  const ends = [text.indexOf('.', pos + 20), text.indexOf(';', pos + 20)].filter((at) => at >= 0)
  const end = ends.length ? Math.min(...ends) : Math.min(text.length, pos + maxLen)
  return text.slice(start, Math.min(end + 1, start + maxLen)).trim()
}

/** The quote as it stands, a sentence of the document in its place, or ''. */
export function placeQuote(upload: OpenText, { quote = '', regulation }: Finding): string {
  const wanted = normalise(quote.trim()).toLowerCase()
  const { lower } = upload
  if (wanted && lower.includes(wanted)) return quote
  const sentence = (pos: number) => extractSentence(upload, pos, SENTENCE_LENGTH)
  const all = wanted.split(/\s+/).filter(Boolean)

  if (wanted.length > 30) {
    const begins = lower.indexOf(wanted.slice(0, 30))
    if (begins >= 0) return sentence(begins)
    const five = all.length >= 5 ? lower.indexOf(all.slice(0, 5).join(' ')) : -1
    if (five >= 0) return sentence(five)
  }
  const content = new Set(
    wanted
      .replace(anyNumber(), ' ')
      .replace(/điều|khoản|nghị định|thông tư|luật/g, ' ')
      .split(/\s+/)
      .filter((word) => word.length > 3 && !/^\d+$/.test(word) && !QUOTE_STOP_WORDS.has(word)),
  )
  if (content.size >= 4) {
    const best = findBestQuoteInUpload(upload, [...content], Math.max(4, Math.floor(content.size * 0.5)))
    if (best >= 0) return sentence(best)
  }
  for (let at = 0; at + 3 <= all.length; at++) {
    const three = lower.indexOf(all.slice(at, at + 3).join(' '))
    if (three >= 0) return sentence(three)
  }
  const number = findNumber(regulation).toLowerCase()
  const cited = number ? lower.indexOf(number) : -1
  return cited >= 0 ? sentence(cited) : ''
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)

/** `sent`: keys of the laws that the AI was given. */
export function strikeUnsent(item: Finding, sent: ReadonlySet<string>) {
  if (!item.detail || item.source === 'internal') return
  const foreign = [...new Set(findNumbers(item.detail))].filter((number) => !isInSet(number, sent))
  if (!foreign.length) return
  console.info('[phan-tich] bỏ dẫn chiếu ngoài CSDL:', foreign.join(', '))
  // The number with what is said about it, but not the end of a longer number.
  for (const number of foreign)
    item.detail = item.detail.replace(new RegExp(String.raw`(?<!\d)${escaped(number)}[^.;]*[.;]?\s*`, 'g'), '')
  if (item.detail.trim().length >= 20) return
  item.detail = SUPPLIED_NOTHING
  item.status = 'warning'
}

const topics = (text: string) =>
  new Set(text.split(/\s+/).filter((word) => word.length > 2 && !/^\d+$/.test(word) && !filterStopWords.has(word)))

const uploadTopicWords = (extracted: string) =>
  topics(
    extracted
      .toLowerCase()
      .replace(/["'«»“”]/g, '')
      .replace(anyNumber(), ''),
  )

function isAboutUpload({ status, detail }: Finding, uploadTopics: ReadonlySet<string>) {
  // The words in the place of struck citations are our own.
  if (status === 'missing' || !detail || detail === SUPPLIED_NOTHING) return true
  const own = topics(
    detail
      .toLowerCase()
      .replace(anyNumber(), '')
      .replace(/(điều|khoản)\s+\d+/g, ''),
  )
  if (own.size < 3) return true
  const share = [...own].filter((word) => uploadTopics.has(word)).length / own.size
  if (share >= LEAST_SHARE) return true
  console.info(`[phan-tich] không liên quan: ${detail.slice(0, 60)} (${Math.round(share * 100)}%)`)
  return false
}

export function cleanFindings(items: readonly Finding[], extracted: string, sent: ReadonlySet<string>): Finding[] {
  const upload = openText(extracted)
  const quoted = new Set<Finding>() // word by word: whatever else it says, it is about this document
  for (const item of items) {
    const quote = placeQuote(upload, item)
    if (quote.length >= LEAST_QUOTE && quote === item.quote) quoted.add(item)
    item.quote = quote
  }
  for (const item of items) strikeUnsent(item, sent)
  const uploadTopics = uploadTopicWords(extracted)
  return items.filter((item) => quoted.has(item) || isAboutUpload(item, uploadTopics))
}
