/*
 * Follows an analysis from raw AI answers to the stored and displayed result. The first tests take
 * the pure parts alone: reading damaged JSON, merging batches, and cutting laws into batches. Then
 * `runBatches` is driven with a stubbed `fetch` and a fake pause, and the last test runs
 * everything against a test backend with scripted answers. That last test is one sequence: each
 * run builds on the page state and the stored records left by the run before.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { page } from '#kiemsoatvanban/page'
import { findCitations } from '#kiemsoatvanban/references/core/citations'
import { shown } from '#kiemsoatvanban/results/display'
import type { AiRequest } from '#records/ai'
import type { Analysis } from '#records/assessments'
import { setCurrentUser } from '#utils/current-user'
import { runBatches } from './batches'
import { fixJsonString, mergeAnswers, readAnswer, readScanAnswer } from './core/answers'
import { BATCH_PROMPT, buildBatchLegalContext, cutBatches, SCAN_PROMPT } from './core/request'
import type { SentLaw } from './core/select'
import { runAIAnalysis, runOCRAndAnalysis } from './run'

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
})
/**
 * Does nothing until a test scripts answers, so that `afterEach` can call it after tests that
 * script none.
 */
let stop = () => {}
afterEach(() => {
  stop()
  vi.unstubAllGlobals()
  document.body.replaceChildren()
})
const said = () => document.getElementById('toasts')?.textContent ?? ''

const law = (number: string, more: Partial<SentLaw> = {}): SentLaw => ({
  number,
  title: 'Luật',
  fullText: 'x',
  ...more,
})

test('answers that are not quite JSON, or broke off', () => {
  // Three repairs in one answer: the code fence goes, the commas before closing brackets go, and
  // the raw line break inside the string is escaped.
  expect(readAnswer('```json\n{"items":[{"detail":"một\nhai"},],}\n```')).toEqual({ items: [{ detail: 'một\nhai' }] })
  // Ends inside the third finding, so only the two closed ones can be saved. The brace in "a } b"
  // must not be taken for the end of its object.
  const broken = '{"overallScore": 70, "summary":"ổn", "items":[{"detail":"a } b"},{"detail":"c"},{"detail":"d'
  expect(readAnswer(broken)).toEqual({
    overallScore: 70,
    externalScore: null,
    summary: 'ổn',
    items: [{ detail: 'a } b' }, { detail: 'c' }],
    cut: true,
  })
  // In turn: no finding was completed, there is no JSON, the JSON is a list, and an object has
  // neither items nor a score. Each gives null, so that it cannot pass for a result.
  for (const nothing of ['{"items":[{"detail":"c', 'Xin lỗi', '[1]', '{"error":"quota"}'])
    expect(readAnswer(nothing), nothing).toBeNull()
  expect(fixJsonString('không có gì')).toBe('không có gì')
  // For a scanned file an external score of 0 counts as not given, and `items: null` becomes an
  // empty list.
  expect(readScanAnswer('Kết quả: {"overallScore":55,"externalScore":0,"items":null} Hết.')).toMatchObject({
    overallScore: 55,
    externalScore: null,
    items: [],
  })
  // Unlike `readAnswer`, which returns null, the reader for scanned files throws.
  expect(() => readScanAnswer('không')).toThrow('Không parse được kết quả AI')
})

test('batches become one analysis', () => {
  const rule = { regulation: 'QĐ-01', article: 'Điều 1' }
  const merged = mergeAnswers([
    {
      overallScore: 80,
      items: [{ ...rule, status: 'pass' }, { ...rule, status: 'fail', detail: 3 }, 'x'],
      summary: 'A',
    },
    {
      overallScore: 61,
      internalScore: 'nhiều',
      items: [{ ...rule, status: 'fail' }, { status: 'fail' }],
      summary: 'A',
    },
  ])
  // The mean of 80 and 61 is 70.5, rounded to 71. A score that is not a number is left out of its
  // mean, and equal summaries are kept once.
  expect(merged).toMatchObject({ overallScore: 71, externalScore: null, internalScore: null, summary: 'A' })
  expect(mergeAnswers([{ items: [] }]).overallScore, 'nothing was judged').toBeNull()
  // Findings are compared with earlier batches only, so the pass and the fail of one answer both
  // stay. The second batch repeats the same article with an equal weight of 3 and is left out; the
  // finding without a regulation has nothing to be compared by and stays. The bare 'x' is no
  // object and is dropped.
  expect(merged.items).toEqual([
    { ...rule, status: 'pass' },
    { ...rule, status: 'fail', detail: '3' },
    { status: 'fail' },
  ])
})

test('laws go in batches, each with what the AI must know of it', () => {
  const long = law('3', { fullText: 'x'.repeat(400_000) })
  // The long text gets a batch to itself, and the order of the laws is kept.
  expect(cutBatches([law('1'), law('2'), long, law('4')]).map(({ label }) => label)).toEqual(['1, 2', '3', '4'])
  // Without any law there is still one batch, so the question is still asked.
  expect(cutBatches([])).toHaveLength(1)
  const text = buildBatchLegalContext([
    law('1/2020/A', { isReplacementOf: '0/2010/A', _expired: true }),
    law('2/2020/A', { _expired: true, priority: true }),
    law('3/2020/A', { priority: true, _deepRef: true, _referencedBy: '1/2020/A', amendedBy: '9' }),
  ])
  // One heading for each law. The second is both expired and a priority, and its heading must
  // still say that a newer text took its place.
  expect(text.match(/^--- .*$/gm)).toEqual([
    expect.stringContaining('THAY THẾ 0/2010/A'),
    expect.stringContaining('thay bởi văn bản mới'),
    expect.stringMatching(/TRỰC TIẾP.*1\/2020\/A dẫn chiếu/),
  ])
})

test('an overloaded AI is asked again after growing waits, another failure stays one', async () => {
  await withBackend()
  // Takes the random part out of the waits, so that they can be compared exactly.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  const waits: number[] = []
  const asked: string[] = []
  vi.stubGlobal('fetch', async (_: unknown, { body }: { body: string }) => {
    const { text, textShared } = JSON.parse(body) as AiRequest
    // The batch text carries the law's number in parentheses, which tells here which batch is
    // asking.
    const number = /\((\d)\)/.exec(text!)![1]!
    asked.push(number)
    expect(textShared).toBe('chung')
    if (number === '2') return Response.json({ success: false, error: 'khóa sai' })
    // Batch 1 is refused twice and batch 3 once before they get an answer.
    if (asked.filter((one) => one === number).length <= (number === '1' ? 2 : 1))
      return Response.json({ success: false, error: 'RESOURCE_EXHAUSTED' })
    return Response.json({ success: true, text: number })
  })
  const batches = ['1', '2', '3'].map((number) => ({ laws: [law(number)], label: number }))
  const entries = batches.map(({ label }) => ({ docs: [label] }))
  const pause = async (ms: number) => waits.push(ms)
  const { answers, failed, firstError } = await runBatches(batches, 'chung', entries, () => {}, pause)
  // Answers keep the position of their batch, whatever order they arrive in, and one failure does
  // not cost the others theirs.
  expect([answers, failed, firstError?.message]).toEqual([['1', null, '3'], ['2'], 'khóa sai'])
  // Batch 1 waits 4000 and 8000, batch 3 waits 4000, and batch 2 never waits, as its error is no
  // overload. Sorted, because the batches run side by side.
  expect(waits.sort((one, other) => one - other)).toEqual([4000, 4000, 8000])
})

const upload = 'Căn cứ Nghị định 24/2024/NĐ-CP về lựa chọn nhà thầu; phòng Hành chính trình mua 20 máy in.'

test('a document is checked, stored and shown; a run that fails leaves the analysis before', async () => {
  const backend = await withBackend({
    'legal_documents/old': {
      number: '24/2024/NĐ-CP',
      title: 'Cũ',
      expiredDate: '2025-08-04',
      replacedBy: '214/2025/NĐ-CP',
    },
    'legal_documents/new': { number: '214/2025/NĐ-CP', title: 'Đấu thầu', fullText: 'Điều 1. Ba báo giá.' },
    'internal_documents/a': { number: 'QĐ-01', title: 'Hành chính', fullText: 'Trưởng phòng duyệt.' },
  })
  setCurrentUser('tester', { role: 'user', name: 'An' })
  const asked: AiRequest[] = []
  let answer = JSON.stringify({
    overallScore: 60,
    items: [
      {
        status: 'fail',
        source: 'csdl',
        detail: 'Nghị định 24/2024/NĐ-CP về lựa chọn nhà thầu đã hết hiệu lực',
        quote: 'căn cứ nghị định',
      },
      { status: 'fail', detail: 'alpha beta gamma delta epsilon zeta' },
    ],
  })
  stop = scriptAnswers('kiemsoatvanban', (request) => {
    asked.push(request)
    return answer
  })
  // Without text the run must end before any question is sent.
  page.extractedText = ''
  await runAIAnalysis()
  expect([asked.length, said()]).toEqual([0, expect.stringContaining('Chưa có văn bản để phân tích')])

  page.extractedText = upload
  page.detectedReferences = findCitations(upload)
  page.currentFile = new File(['x'], 'to-trinh.docx')
  await runAIAnalysis()
  expect(asked).toHaveLength(1)
  expect(asked[0]).toMatchObject({ system: BATCH_PROMPT })
  // A single batch has nothing to share, so the document stands in `text` itself.
  expect(asked[0]!.textShared).toBeUndefined()
  for (const part of [upload, 'Ba báo giá', 'Trưởng phòng duyệt', 'THAY THẾ 24/2024/NĐ-CP'])
    expect(asked[0]!.text).toContain(part)
  // The second finding is gone: its words have nothing to do with the document.
  expect(page.currentAnalysis).toMatchObject({
    overallScore: 60,
    items: [{ quote: 'căn cứ nghị định', status: 'fail' }],
  })
  expect(shown.sources!.expired).toMatchObject([{ number: '24/2024/NĐ-CP' }])
  expect(backend.documents.list('document_analyses')).toMatchObject([
    { data: { fileName: 'to-trinh.docx', fileType: 'docx', analyzedBy: 'tester', aiAnalysis: { overallScore: 60 } } },
  ])

  // Cuts the answer where the second finding begins. The first is complete and is saved, so the
  // run counts as cut off, not as failed.
  answer = answer.slice(0, answer.lastIndexOf('{'))
  await runAIAnalysis()
  const summaries = backend.documents.list('document_analyses').map(({ data }) => (data.aiAnalysis as Analysis).summary)
  expect(summaries, 'whoever opens it later reads that the answer broke off').toContainEqual(
    expect.stringContaining('Chưa đối chiếu hết với: 214/2025/NĐ-CP'),
  )

  // Nothing can be read from this, so the run fails, and the score of 60 from the run before must
  // remain on the page.
  answer = 'Xin lỗi'
  vi.spyOn(console, 'error').mockReturnValue()
  await runAIAnalysis()
  expect(said()).toContain('Không đọc được kết quả AI')
  expect(page.currentAnalysis!.overallScore).toBe(60)

  answer = 'Đây: {"overallScore":90}'
  await runOCRAndAnalysis()
  expect(asked.at(-1)).toMatchObject({ system: SCAN_PROMPT, files: [{ mimeType: 'image/jpeg' }] })
  expect(page.currentAnalysis).toMatchObject({ overallScore: 90, items: [] })
  // The full, the cut-off and the scanned run were stored; the failed one left no record.
  expect(backend.documents.list('document_analyses')).toHaveLength(3)
})
