// The AI reads how well production keeps the limits of a grade, and writes what stands out and what to look at.
import { AiError, askAi, scriptAnswers } from '#backend/outside/ai'
import { CAPABLE_FROM, showIndex } from '#chatluong/statistics/core/capability'
import { today } from '#utils/dates'
import { callable, FunctionError, staffOnly, sentText } from '#backend/functions/registry'

/** Each person may ask so often a day. */
const MAX_CALLS_A_DAY = 30
/**
 * The key is the day, a space and the uid. The counts live in memory only, so a restart of the
 * server begins them anew.
 */
const asked = new Map<string, number>()

/**
 * What the scripted answer below expects of each result. The callable checks only that a result is
 * an object, so nearly all is optional here and remarks fills in defaults.
 */
interface Told {
  label: string
  n: number
  mean?: number
  sigma?: number
  Cp?: number
  Cpk?: number
  insufficient?: boolean
  spec?: { LSL: number | null; USL: number | null }
  lotMeans?: { lot: string; mean: number }[]
  monthly?: { month: string; mean: number; n: number }[]
}

/**
 * The same name goes to askAi and to scriptAnswers, which ties the scripted answer to this
 * question; both must use this constant.
 */
const APP = 'nanglucquatrinh'
const task = `Bạn là chuyên gia kiểm soát chất lượng cao su SVR và latex. Đọc năng lực quá trình (Cp, Cpk) của từng chỉ tiêu,
nêu chỉ tiêu yếu, nguyên nhân có thể thấy từ số liệu (lệch tâm, phân tán, lô hoặc tháng bất thường) và việc nên làm.
Chỉ dùng số liệu được cho. Viết tiếng Việt, Markdown ngắn: ## và ### cho tiêu đề, "- " cho danh sách, **đậm**.`

callable('analyzeCpkWithGemini', staffOnly, async (call) => {
  const { data, caller, signal } = call
  // The cut to 20 comes before the filter: unusable entries among the first 20 are dropped and not
  // replaced by later ones.
  const results = (Array.isArray(data.results) ? data.results.slice(0, 20) : []).filter(
    (one) => !!one && typeof one === 'object',
  )
  if (!results.length) throw new FunctionError('INVALID_ARGUMENT', 'Không có chỉ tiêu nào để phân tích.')
  const place = `${today()} ${caller.uid}`
  // Keys of earlier days are cleared on every call, so the map holds no more than one entry for
  // each person who asked today.
  for (const key of asked.keys()) if (!key.startsWith(today())) asked.delete(key)
  const count = asked.get(place) ?? 0
  if (count >= MAX_CALLS_A_DAY)
    throw new FunctionError('RESOURCE_EXHAUSTED', `Hôm nay bạn đã hỏi AI ${MAX_CALLS_A_DAY} lần. Mai hỏi tiếp nhé.`)
  // Counted before the AI is asked, so calls made at the same time cannot slip past the limit
  // together; a call that fails uses up one of the 30 too.
  asked.set(place, count + 1)
  const [grade, factory, fromDate, toDate] = [data.grade, data.factory, data.fromDate, data.toDate].map((one) =>
    sentText(one, 100),
  )
  try {
    // The scripted answer parses this same text again, so a field renamed here has to be renamed
    // there.
    const question = JSON.stringify({ grade, factory, fromDate, toDate, results })
    const { text: analysis } = await askAi({ app: APP, system: task, text: question }, signal)
    return { success: true, analysis }
  } catch (error) {
    if (!(error instanceof AiError)) throw error
    if (error.status === 429) throw new FunctionError('RESOURCE_EXHAUSTED', 'AI đang quá tải. Thử lại sau ít phút.')
    if ([401, 403, 501].includes(error.status)) throw new FunctionError('FAILED_PRECONDITION', error.message)
    throw new FunctionError('UNAVAILABLE', error.message)
  }
})

// ---- without a hosted model: what the figures themselves say

function remarks({ label, mean = 0, Cp, Cpk = 0, spec, lotMeans = [] }: Told) {
  const { LSL = null, USL = null } = spec ?? {}
  // Tells which limit the mean is closer to. With limits 50 and 60 and a mean of 53, 3 is less
  // than 7, so the lower one counts. With a single limit it is that one, and a mean right in the
  // middle goes to the upper side.
  const isLow = USL === null || (LSL !== null && mean - LSL < USL - mean)
  // Sorted on a copy, with the lots furthest towards that limit first.
  const worst = [...lotMeans].sort((one, other) => (isLow ? one.mean - other.mean : other.mean - one.mean)).slice(0, 3)
  // Without a Cp the remark speaks of the nearer limit alone. With one, a Cp below the threshold
  // blames the spread, and otherwise the blame falls on the mean being off centre.
  const spread = Cp !== undefined && Cp < CAPABLE_FROM
  const cause =
    Cp === undefined
      ? `Trung bình ${showIndex(mean, 3)} nằm gần giới hạn ${isLow ? `dưới ${showIndex(LSL)}` : `trên ${showIndex(USL)}`} so với độ phân tán.`
      : spread
        ? `Phân tán quá rộng so với khoảng cho phép (Cp ${showIndex(Cp, 2)}).`
        : `Phân tán đạt (Cp ${showIndex(Cp, 2)}) nhưng trung bình lệch về phía giới hạn ${isLow ? 'dưới' : 'trên'}.`
  const lots = worst.map((one) => `${one.lot} (${showIndex(one.mean, 3)})`).join(', ')
  return [`### ${label}: Cpk ${showIndex(Cpk, 2)}`, `- ${cause}`, ...(lots ? [`- Lô nên xem trước: **${lots}**.`] : [])]
}

scriptAnswers(APP, ({ text: question = '{}' }) => {
  const { grade, results = [] } = JSON.parse(question) as { grade?: string; results?: Told[] }
  // Results without a numeric Cpk count neither as met nor as missed: of five results with four
  // rated and one weak, the line reads 3/4. A Cpk exactly at the threshold is met.
  const rated = results.filter(({ Cpk }) => typeof Cpk === 'number')
  const weak = rated.filter(({ Cpk }) => Cpk! < CAPABLE_FROM).sort((one, other) => one.Cpk! - other.Cpk!)
  const few = results.filter(({ insufficient }) => insufficient).map(({ label }) => label)
  return [
    `## Năng lực quá trình ${grade}`,
    `${rated.length - weak.length}/${rated.length} chỉ tiêu đạt Cpk từ ${showIndex(CAPABLE_FROM)} trở lên.`,
    ...weak.flatMap(remarks),
    ...(few.length ? [`- Còn ít số liệu, chưa nên kết luận: ${few.join(', ')}.`] : []),
    'Máy chủ này chưa nối với dịch vụ AI: nhận xét trên được tính thẳng từ số liệu.',
  ].join('\n')
})
