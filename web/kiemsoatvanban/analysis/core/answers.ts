// Reads what the AI answered, also where it was cut off or is not quite JSON, and makes one analysis of all batches.
import { wholeObjectsOf } from '#kiemsoatvanban/corrections/core/answer'
import type { Analysis, Finding, Inconsistency } from '#records/assessments'

export interface Answer {
  overallScore?: unknown
  externalScore?: unknown
  internalScore?: unknown
  summary?: unknown
  items?: unknown
  inconsistencies?: unknown
  /** It broke off, and holds what came before. */
  cut?: boolean
}

export function fixJsonString(answer: string) {
  const bare = answer.replace(/```(?:json)?\s*/gi, '')
  const [first, last] = [bare.indexOf('{'), bare.lastIndexOf('}')]
  if (first < 0 || last < 0) return bare
  const escapes: Record<string, string> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' }
  return (
    bare
      .slice(first, last + 1)
      .replace(/,(?=\s*[\]}])/g, '')
      .replace(/"[^"]*"/g, (quoted) => quoted.replace(/[\n\r\t]/g, (sign) => escapes[sign]!))
      // eslint-disable-next-line no-control-regex
      .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '')
  )
}

/** What was complete before the answer broke off. */
function salvageJsonItems(answer: string) {
  if (!/"items"\s*:\s*\[/.test(answer)) return null
  const score = (name: string) => {
    const found = new RegExp(`"${name}"\\s*:\\s*(\\d+)`).exec(answer)?.[1]
    return found === undefined ? null : Number(found)
  }
  return {
    items: wholeObjectsOf(answer, 'items') as Finding[],
    overallScore: score('overallScore'),
    externalScore: score('externalScore'),
    summary: /"summary"\s*:\s*"([^"]{0,500})"/.exec(answer)?.[1] ?? '',
  }
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value)

function parse(text: string): Answer | null {
  try {
    const value: unknown = JSON.parse(text)
    return isObject(value) ? value : null
  } catch {
    return null
  }
}

/** Nothing of what was asked for, as in {"error": "…"}, is no document without faults. */
const isAnalysis = (answer: Answer | null): answer is Answer =>
  !!answer && (Array.isArray(answer.items) || scoreOf(answer) !== null)

/** Null where nothing of it can be read. */
export function readAnswer(answer: string, label = ''): Answer | null {
  const whole = parse(answer) ?? parse(fixJsonString(answer))
  if (isAnalysis(whole)) return whole
  const saved = salvageJsonItems(answer)
  if (saved?.items.length) {
    console.warn(`[phan-tich] ${label}: câu trả lời bị cắt, giữ được ${saved.items.length} mục`)
    return { ...saved, cut: true }
  }
  console.warn(`[phan-tich] ${label}: không đọc được câu trả lời`)
  return null
}

const FINDING = ['status', 'source', 'regulation', 'article', 'detail', 'suggestion', 'quote'] as const
const INCONSISTENCY = ['internalDoc', 'externalDoc', 'issue', 'severity', 'suggestion'] as const

/** The AI may send numbers and nothing where texts belong. */
const texts = (value: unknown, names: readonly string[]) =>
  (Array.isArray(value) ? value : [])
    .filter(isObject)
    .map((one) =>
      Object.fromEntries(
        names.flatMap((name) =>
          typeof one[name] === 'string' || typeof one[name] === 'number' ? [[name, `${one[name]}`]] : [],
        ),
      ),
    )
export const findingsOf = ({ items }: Answer) => texts(items, FINDING) as Finding[]
const inconsistenciesOf = ({ inconsistencies }: Answer) => texts(inconsistencies, INCONSISTENCY) as Inconsistency[]

const asScore = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : null

/** What one answer gives the whole document. */
export const scoreOf = (answer: Answer | null) => asScore(answer?.overallScore)

const mean = (scores: (number | null)[]) => {
  const known = scores.filter((score) => score !== null)
  return known.length ? Math.round(known.reduce((sum, score) => sum + score, 0) / known.length) : null
}

/** By which a finding is known again in other batches and later rounds. */
export const identityOf = ({ regulation = '', article = '' }: Finding) => `${regulation}|${article}`

const WEIGHTS: Record<string, number> = { fail: 3, missing: 2, warning: 1 }
const weightOf = ({ status }: Finding) => WEIGHTS[status ?? ''] ?? 0

/** All batches read the internal documents: what a later one says of the same article again is left out, unless it is worse. */
export function mergeAnswers(answers: readonly Answer[]): Analysis {
  const items: Finding[] = []
  const worst = new Map<string, number>()
  for (const answer of answers) {
    const own = findingsOf(answer)
    items.push(...own.filter((one) => !one.regulation || weightOf(one) > (worst.get(identityOf(one)) ?? -1)))
    for (const one of own) worst.set(identityOf(one), Math.max(weightOf(one), worst.get(identityOf(one)) ?? 0))
  }
  const summaries = answers.flatMap(({ summary }) =>
    typeof summary === 'string' && summary.trim() ? [summary.trim()] : [],
  )
  const contradictions = new Map(answers.flatMap(inconsistenciesOf).map((one) => [JSON.stringify(one), one]))
  return {
    overallScore: mean(answers.map(scoreOf)),
    externalScore: mean(answers.map(({ externalScore }) => asScore(externalScore))),
    internalScore: mean(answers.map(({ internalScore }) => asScore(internalScore))),
    summary: [...new Set(summaries)].join('\n'),
    items,
    inconsistencies: [...contradictions.values()],
  }
}

/** The answer about a scanned file, which may stand between other words. */
export function readScanAnswer(answer: string): Analysis {
  const found = parse(answer) ?? parse(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
  if (!isAnalysis(found)) throw new Error('Không parse được kết quả AI')
  const { overallScore, externalScore, internalScore, summary } = found
  return {
    overallScore: asScore(overallScore),
    externalScore: asScore(externalScore) || null,
    internalScore: asScore(internalScore) || null,
    summary: typeof summary === 'string' ? summary : '',
    items: findingsOf(found),
    inconsistencies: inconsistenciesOf(found),
  }
}
