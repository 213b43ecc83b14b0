// Has the AI correct the findings of an analysis, batch by batch.
import type { callAI as askAi } from '#kiemsoatvanban/ai'
import type { Edit } from '#records/document-revisions'
import { docKetQuaTuChinh } from './core/answer'
import type { NotDone } from './core/edits'
import { chiaLoTuChinh, dungDanhSachTuChinh, type NumberedFinding } from './core/findings'
import { dungPhanChungTuChinh, TU_CHINH_PROMPT } from './core/prompt'

/**
 * The most findings in one call: 13 become batches of 7 and 6.
 */
const LARGEST_BATCH = 12
const PARALLEL = 4

/**
 *   const { edits, notDone, chon } = await composeEdits(text, findings, callAI, (done, all) => …)
 *
 * A batch that fails leaves its findings among `notDone`; only when all fail, the run does.
 */
export async function composeEdits(
  text: string,
  findings: NumberedFinding[],
  callAI: typeof askAi,
  progress: (loXong: number, soLo: number) => void = () => {},
) {
  // Holds at least one batch, if only an empty one, so `batches[0]` exists.
  const batches = chiaLoTuChinh(text, findings, LARGEST_BATCH)
  const textShared = dungPhanChungTuChinh(text)
  const several = batches.length > 1
  let done = 0
  progress(done, batches.length)
  // The AI's service then knows the document before the batches arrive side by side.
  if (several)
    await callAI(TU_CHINH_PROMPT, '', [], { textShared, warm: true }).catch((error) =>
      console.warn('[tu-chinh]', error),
    )

  // Filled by batch index, not in order of arrival, so each answer can be matched with its batch's
  // findings below.
  const answers: (ReturnType<typeof docKetQuaTuChinh> | Error)[] = []
  // Turns a failed call or an unreadable answer into a stored error and does not reject; otherwise
  // one bad batch would end `Promise.all` and lose the others.
  async function correct(at: number) {
    const wanted = dungDanhSachTuChinh(batches[at]!)
    try {
      const answer = several
        ? await callAI(TU_CHINH_PROMPT, wanted, [], { textShared })
        : await callAI(TU_CHINH_PROMPT, textShared + wanted, [])
      answers[at] = docKetQuaTuChinh(answer)
    } catch (error) {
      console.warn('[tu-chinh]', error)
      answers[at] = error instanceof Error ? error : new Error(String(error))
    }
    progress(++done, batches.length)
  }
  let next = 0
  async function worker() {
    // Check and increment run without a pause between them, so no two workers take the same batch.
    while (next < batches.length) await correct(next++)
  }
  await Promise.all(Array.from({ length: Math.min(PARALLEL, batches.length) }, worker))

  const [first] = answers
  // A partial failure goes on to the merge below; the error is thrown when no batch has an answer.
  if (first instanceof Error && answers.every((answer) => answer instanceof Error)) throw first
  const edits: Edit[] = []
  const notDone: NotDone[] = []
  answers.forEach((answer, at) => {
    const numbers = batches[at]!.map(({ stt }) => stt)
    const leave = (item: number, why: string) => notDone.push({ item, why: `${why} — bấm 🔄 Soạn lại` })
    if (answer instanceof Error) return numbers.forEach((item) => leave(item, `AI lỗi ở lô này (${answer.message})`))
    edits.push(...answer.edits)
    notDone.push(...answer.notDone)
    // A complete answer is taken as it is. After a cut, findings that neither an edit nor
    // `notDone` names are added: with 13 and 12 named of 13 to 7, these are 11 to 7.
    if (!answer.biCat) return
    const named = new Set([...answer.edits.flatMap(({ items }) => items), ...answer.notDone.map(({ item }) => item)])
    for (const item of numbers) if (!named.has(item)) leave(item, 'AI trả lời bị cắt trước khi tới điểm này')
  })
  // Each edit starts out chosen; `chon` runs parallel to `edits`.
  return { edits, notDone, chon: edits.map(() => true) }
}
