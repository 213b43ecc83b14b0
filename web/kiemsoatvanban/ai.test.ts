/*
 * Checks how a question to the AI is sent, how failures turn into messages, and how the limit on
 * parallel questions is read. The first test gets its reply from a scripted backend, while the
 * next two replace `fetch`, to serve raw replies or to prove that none was asked for. Stubbed
 * globals are removed after each test, since a leftover `fetch` would answer the next one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import type { AiRequest } from '#records/ai'
import { aiInUse, AI_CONCURRENCY, callAI, isOverload, loadAIConfig, readConcurrency } from './ai'

afterEach(() => void vi.unstubAllGlobals())

test('a question goes through the gateway with what was asked for and nothing else', async () => {
  await withBackend()
  const asked: AiRequest[] = []
  const stop = scriptAnswers('kiemsoatvanban', (request) => {
    asked.push(request)
    return { text: 'xong', model: 'm2' }
  })
  try {
    const part = { mode: 'inline', base64: 'YQ==', mimeType: 'image/png' }
    expect(await callAI('s', 't', [part, { mode: 'link', base64: 'YQ==' }, { mode: 'inline' }])).toBe('xong')
    // `mode` only decides whether a part is sent and is not passed on. Of the three parts, the
    // link is dropped for its mode and the last for having no bytes.
    const { mode: _, ...file } = part
    expect(asked).toEqual([{ app: 'kiemsoatvanban', system: 's', text: 't', files: [file], useSearch: false }])
    expect(aiInUse.model).toBe('m2')
  } finally {
    stop()
  }
  expect(await callAI('s', '', [], { textShared: 'long', warm: true })).toBe('') // nothing to warm without a hosted model
  await expect(callAI('s', 't')).rejects.toThrow('chưa nối với dịch vụ AI')
})

// The number in the message decides about a retry: 503 matches as a whole word, whereas "1503"
// does not, because no word boundary stands before its 503.
test.each([
  [503, '<html>', 'Gemini API error 503: máy chủ trả dữ liệu lạ', true],
  [502, '<html>', 'Gemini API error 502: máy chủ trả dữ liệu lạ', false],
  [429, '{}', 'Gemini API error 429', true],
  [200, '{"success":false,"error":"model overloaded"}', 'model overloaded', true],
  [200, '{"success":false,"error":"1503 chữ"}', '1503 chữ', false],
])('%i %s fails in words, and says whether to try again', async (status, body, message, again) => {
  await withBackend()
  vi.stubGlobal('fetch', async () => new Response(body, { status }))
  const error = await callAI('s', 't').catch((reason: unknown) => reason)
  expect([(error as Error).message, isOverload(error)]).toEqual([message, again])
})

test('nobody signed in: nothing is sent', async () => {
  await withBackend({}, { as: null })
  const fetch = vi.fn()
  vi.stubGlobal('fetch', fetch)
  await expect(callAI('s', 't')).rejects.toThrow('Chưa đăng nhập — không gọi được AI')
  expect(fetch).not.toHaveBeenCalled()
})

test('how many questions may be on their way', async () => {
  await withBackend({ 'appConfig/aiSettings': { concurrency: '8 đợt' } })
  await loadAIConfig()
  expect(AI_CONCURRENCY).toBe(8)
  // 0 and -3 fail the `> 0` check; the other two parse to NaN, which fails it as well, so the 8
  // stays.
  for (const nonsense of [0, -3, 'nhiều', undefined]) readConcurrency(nonsense)
  expect(AI_CONCURRENCY).toBe(8)
  readConcurrency(20)
  expect(AI_CONCURRENCY).toBe(12)
})
