// Answers: the model chooses what to look up, the tools look it up, and the figures are put into words here.
import { AiError, askAi } from '#backend/outside/ai'
import { FunctionError } from '#backend/functions/registry'
import { newId } from '#backend/documents/admin'
import { ASSISTANT_LOG, ASSISTANT_TERMS, type LoggedQuestion, type StoredTerm } from './records'
import type { AiAnswer } from '#records/ai'
import { factories, isFactory } from '#records/factories'
import { jsonOf } from '#utils/server/ai-answer'
import { type Answer, answerBlock, type ListExport, type SentFile, type StreamRecord } from '#utils/assistant/protocol'
import { addDays, isDay, thisMonth, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { unaccented, unaccentedWords } from '#utils/text'
import type { AssistantUser } from './access'
import { periodIn } from './period'
import type { Plan } from './plain-questions'
import './plain-questions'
import { BUDGET_A_MONTH, QUESTIONS_A_DAY, PRICE } from './settings'
import { allTeams, type Found, type Params, tools, toolsFor } from './tools'

export interface UserQuestion {
  question: string
  app: string
  files: SentFile[]
  place: string
}

const MAX_ROWS = 12
/** How JPEG files begin in base64. */
const JPEG = '/9j/'
const OFFICE = 'application/vnd.openxmlformats-officedocument'
const mimeTypes: Record<string, string> = {
  docx: `${OFFICE}.wordprocessingml.document`,
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  pdf: 'application/pdf',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  txt: 'text/plain',
  csv: 'text/plain',
}

// ---- the person's questions so far

const ofDay = (uid: string): [string, '==', unknown][] => [
  ['uid', '==', uid],
  ['ngay', '==', today()],
]
const questionsLeft = ({ backend, uid }: Pick<AssistantUser, 'backend' | 'uid'>) =>
  Math.max(0, QUESTIONS_A_DAY - backend.documents.count(ASSISTANT_LOG, { where: ofDay(uid) }))

export function spentIn({ backend }: Pick<AssistantUser, 'backend'>, month = thisMonth()) {
  const log = backend.documents.list<LoggedQuestion>(ASSISTANT_LOG, {
    where: [
      ['ngay', '>=', `${month}-01`],
      ['ngay', '<=', `${month}-31`],
    ],
  })
  return { cau: log.length, vnd: log.reduce((total, { data }) => total + (Number(data.vnd) || 0), 0) }
}

// ---- what the model is told

function instructions(who: AssistantUser) {
  const terms = who.backend.documents.list<StoredTerm>(ASSISTANT_TERMS).map(({ data }) => data)
  return `Bạn là trợ lý số liệu của một công ty cao su. Hôm nay là ${today()}. Người hỏi: ${who.ten}, ${who.chucVu}.
Trả về MỘT đối tượng JSON: {"congCu": tên công cụ, "thamSo": {"tu": "YYYY-MM-DD", "den": "YYYY-MM-DD", "doi": tên đội, "nhaMay": mã nhà máy}}.
Chỉ điền tham số mà câu hỏi nêu. Khi câu hỏi không cần số liệu của công ty: {"traLoi": câu trả lời ngắn}.
Khi không công cụ nào trả lời được: {"can": dữ liệu còn thiếu}. Không bao giờ tự nghĩ ra số liệu.
Công cụ:
${toolsFor(who)
  .map(([name, { about }]) => `- ${name}: ${about}`)
  .join('\n')}
Đội: ${allTeams(who)
    .map(({ name }) => name)
    .join(', ')}. Nhà máy: ${Object.entries(factories)
    .map(([code, { name }]) => `${code} (${name})`)
    .join(', ')}.
Từ điển của công ty:
${terms.map(({ tu, giaiThich }) => `- ${tu}: ${giaiThich}`).join('\n')}`
}

async function planFor(who: AssistantUser, { question, files }: UserQuestion, signal?: AbortSignal) {
  const system = instructions(who)
  const readable = files.map(({ ten, b64 }) => ({
    // Pictures were made small, whatever their name says.
    mimeType: b64.startsWith(JPEG) ? 'image/jpeg' : (mimeTypes[ten.split('.').pop()!.toLowerCase()] ?? 'image/jpeg'),
    base64: b64,
  }))
  const { text, model, finishReason } = await askAi(
    { app: 'hoiai', system, text: question, files: readable, json: true },
    signal,
  )
  const signs = [system.length + question.length, text.length] as const
  const vnd = model === 'kich-ban' ? 0 : (signs[0] * PRICE.sent + signs[1] * PRICE.received) / 1000
  return { plan: planIn({ text, finishReason }), vnd }
}

const ESCAPES: Record<string, string> = { '\n': '\\n', '\r': '', '\t': ' ' }

/** Models also answer in plain words; of an answer that broke off, its words stay, and nobody sees its brackets. */
function planIn(answer: AiAnswer): Plan {
  try {
    const plan = jsonOf(answer)
    if (plan && typeof plan === 'object') return plan as Plan
  } catch {
    // read below
  }
  const { text } = answer
  if (!/^\s*(```|\{)/.test(text)) return { traLoi: text }
  const words = /"traLoi"\s*:\s*"((?:[^"\\]|\\["\\/bfnrt]|\\u[\da-f]{4})+)/i.exec(text)?.[1]
  if (!words) throw new AiError(502, 'AI trả lời bị cắt giữa chừng')
  const said = JSON.parse(`"${words.replace(/[\n\r\t]/g, (sign) => ESCAPES[sign]!)}"`) as string
  return { traLoi: `${said}…\n\nCâu trả lời bị cắt giữa chừng.` }
}

/** What a page or a model has sent is taken only where it fits. */
function cleanParams(who: AssistantUser, sent: Record<string, unknown> = {}): Params {
  const { tu, den, doi, nhaMay } = sent
  const [first, last] = [isDay(tu) ? tu : undefined, isDay(den) ? den : undefined]
  const turned = first && last && first > last
  const team = allTeams(who).find(({ name }) => typeof doi === 'string' && unaccented(name) === unaccented(doi))
  return {
    ...(first && { tu: turned ? last : first }),
    ...(last && { den: turned ? first : last }),
    ...(team && { doi: team.name }),
    ...(typeof nhaMay === 'string' && isFactory(nhaMay) && { nhaMay }),
  }
}

// ---- the answer's text

/** A sign that would end a cell, a line or a block belongs to the layout, not to the data. */
const cell = (value: unknown) =>
  typeof value === 'number' ? showNumber(value) : String(value ?? '').replace(/[|\n\r`]+/g, ' ')

const line = (cells: readonly unknown[]) => `| ${cells.map(cell).join(' | ')} |`

function written(found: Found, tool: string, params: Params) {
  const { says, heads, rows, title, chart, report, next = [] } = found
  const list: ListExport = { ten: title, congCu: tool, thamSo: { ...params }, bang: '' }
  return [
    says,
    rows.length
      ? `\n\n${line(heads)}\n|${heads.map(() => '---').join('|')}|\n${rows.slice(0, MAX_ROWS).map(line).join('\n')}\n`
      : '',
    rows.length > MAX_ROWS ? `\n… và ${rows.length - MAX_ROWS} dòng nữa.\n` : '',
    chart ? answerBlock('chart', chart) : '',
    rows.length > MAX_ROWS ? answerBlock('list', list) : '',
    report && rows.length ? answerBlock('report', [report]) : '',
    answerBlock('reading', says.replaceAll('**', '')),
    next.length ? answerBlock('suggestions', next) : '',
  ].join('')
}

/** Terms of the company's dictionary that the question uses. */
function explained({ backend }: AssistantUser, question: string) {
  const hay = ` ${unaccentedWords(question)} `
  return backend.documents
    .list<StoredTerm>(ASSISTANT_TERMS)
    .filter(({ data }) => unaccentedWords(data.tu) && hay.includes(` ${unaccentedWords(data.tu)} `))
    .map(({ data }) => `**${cell(data.tu)}**: ${cell(data.giaiThich)}`)
}

/** What a button does better than a table: filling a workbook's layout, and a code that opens the yield report. */
function offered({ groups }: AssistantUser, { question, files }: UserQuestion) {
  if (!groups.includes('vuon')) return ''
  const asks = unaccented(question)
  const period = periodIn(question)
  const layout = files.find(({ ten }) => /\.xlsx$/i.test(ten))
  if (layout && /\bmau\b|dien so/.test(asks))
    return `Bấm nút dưới đây để đọc mẫu **${cell(layout.ten)}** và điền số liệu vườn cây.${answerBlock('template', { tep: layout.ten, ...period })}`
  if (!/\b(ma )?qr\b/.test(asks)) return ''
  const day = addDays(today(), -1)
  return `Mã QR mở báo cáo sản lượng trong app Sản lượng.${answerBlock('qr', period ?? { tu: day, den: day })}`
}

interface Outcome {
  text: string
  links: Answer['lk']
  used: LoggedQuestion['congCu']
  vnd: number
  lacks?: string
}

async function answerText(
  who: AssistantUser,
  asked: UserQuestion,
  step: (text: string) => void,
  signal?: AbortSignal,
): Promise<Outcome> {
  const terms = explained(who, asked.question)
  const notes = terms.length ? `\n\n📖 ${terms.join('\n\n📖 ')}` : ''
  const asksMeaning = /la gi|nghia la|viet tat/.test(unaccented(asked.question))
  const plain = (text: string, vnd = 0): Outcome => ({ text, links: [], used: [], vnd })
  if (asked.place) {
    const isKnown = /^(đang ở|ngoài)/.test(asked.place)
    return plain(`${isKnown ? 'Theo vị trí của máy, anh/chị' : 'Chưa biết anh/chị đang ở đâu:'} ${cell(asked.place)}.`)
  }
  if (terms.length && asksMeaning) return plain(terms.join('\n\n'))
  const offer = offered(who, asked)
  if (offer) return plain(offer)
  const { plan, vnd } = await planFor(who, asked, signal)
  const [, tool] = toolsFor(who).find(([name]) => name === plan.congCu) ?? []
  if (tool) {
    step(tool.step)
    const params = cleanParams(who, plan.thamSo as Record<string, unknown>)
    const found = await tool.run(who, params)
    const used = [{ ten: plan.congCu!, thamSo: { ...params } }]
    return { text: written(found, plan.congCu!, params) + notes, links: found.links, used, vnd }
  }
  if (typeof plan.traLoi === 'string' && plan.traLoi) return plain(plan.traLoi + notes, vnd)
  const can = typeof plan.can === 'string' ? plan.can : ''
  const about = toolsFor(who)
    .map(([, { about: says }]) => `- ${says}`)
    .join('\n')
  const unread = asked.files.length ? 'Tôi chưa đọc được tệp đính kèm. ' : ''
  const text = `${unread}Tôi chưa trả lời được câu này. Câu hỏi đã được ghi lại để bổ sung dữ liệu.\n\nHiện tôi tra được:\n${about}${notes}`
  return { ...plain(text + answerBlock('unanswered', { can }), vnd), lacks: can || 'Chưa rõ' }
}

/** Answers a question and writes the log. `tell` hears the steps and the text as it comes. */
export async function answerQuestion(
  who: AssistantUser,
  asked: UserQuestion,
  tell: (record: StreamRecord) => unknown = () => {},
  signal?: AbortSignal,
): Promise<Answer> {
  const { documents } = who.backend
  if (!questionsLeft(who))
    throw new FunctionError(
      'RESOURCE_EXHAUSTED',
      `Hôm nay anh/chị đã hỏi đủ ${QUESTIONS_A_DAY} câu — mời anh/chị hỏi tiếp ngày mai.`,
    )
  if (spentIn(who).vnd >= BUDGET_A_MONTH)
    throw new FunctionError(
      'RESOURCE_EXHAUSTED',
      'Ngân sách tháng này của Trợ lý AI đã hết — trợ lý mở lại đầu tháng sau.',
    )

  // Written at once: questions that run side by side count, too.
  const id = newId()
  const path = `${ASSISTANT_LOG}/${id}`
  const begun = Date.now()
  const { uid, ten, chucVu } = who
  const entry: LoggedQuestion = {
    uid,
    ten,
    chucVu,
    app: asked.app,
    at: new Date(begun),
    ngay: today(),
    hoi: asked.question,
    traLoi: '',
    congCu: [],
    vnd: 0,
    ms: 0,
  }
  documents.set(path, entry)
  const finish = (data: Partial<LoggedQuestion>) => {
    const stored = documents.get<LoggedQuestion>(path)
    if (!stored) return
    const erased = !stored.hoi && { traLoi: '', congCu: [] } // the person has cleared his history meanwhile
    documents.update(path, { ...data, ...erased, ms: Date.now() - begun })
  }
  try {
    await tell({ loai: 'buoc', chu: 'Đang tìm số liệu' })
    const { text, links, used, vnd, lacks } = await answerText(
      who,
      asked,
      (chu) => void tell({ loai: 'buoc', chu }),
      signal,
    )
    for (const chu of text.match(/[\s\S]{1,40}(?=\s|$)|[\s\S]{1,40}/g) ?? []) await tell({ loai: 'chu', chu })
    finish({
      traLoi: text,
      congCu: used,
      vnd,
      ...(lacks !== undefined && { lyDo: 'Không có công cụ phù hợp', tuDo: true, can: lacks }),
    })
    return { traLoi: text, id, lk: links, conLai: questionsLeft(who) }
  } catch (error) {
    finish({ loi: (error as Error).message })
    if (error instanceof AiError)
      throw new FunctionError('UNAVAILABLE', 'Trợ lý AI tạm thời không trả lời được — thử lại sau.')
    throw error
  }
}

/** The whole list that an answer has shortened. */
export async function runAgain(who: AssistantUser, tool: string, params: Record<string, unknown>): Promise<Found> {
  const [, found] = toolsFor(who).find(([name]) => name === tool) ?? []
  if (!found || !Object.hasOwn(tools, tool))
    throw new FunctionError('PERMISSION_DENIED', 'Anh/chị không có quyền xem danh sách này.')
  return found.run(who, cleanParams(who, params))
}
