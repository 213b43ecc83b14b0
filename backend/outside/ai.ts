// The AI behind the gateway: the hosted model, or answers that each application's server file has scripted.
import type { AiAnswer, AiRequest } from '#records/ai'
import { isSample } from './stand-ins'

/** A text, a whole answer, or nothing: then the next script is asked. */
export type Script = (request: AiRequest) => string | AiAnswer | undefined | Promise<string | AiAnswer | undefined>

const scripts: { app: string; script: Script }[] = []

/**
 * How the AI answers an application's requests while no hosted model is set; the script that came last is asked first.
 * Returns the way to take it back, for tests.
 */
export function scriptAnswers(app: string, script: Script): () => void {
  const entry = { app, script }
  scripts.unshift(entry)
  return () => void scripts.splice(scripts.indexOf(entry), 1)
}

/** The message is fit for the person who asked; an overload names itself in it, and the same request may then succeed later. */
export class AiError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

/** `AI_KEY` is the key of the hosted model, `AI_MODEL` its name. */
export async function askAi(request: AiRequest, signal?: AbortSignal): Promise<AiAnswer> {
  const key = process.env.AI_KEY
  if (key) return askModel(request, key, signal)
  if (!isSample()) throw new AiError(501, 'Máy chủ này chưa nối với dịch vụ AI. Quản trị viên cài đặt AI_KEY để dùng.')
  if (request.warm) return { text: '' } // nothing is kept here
  for (const { app, script } of scripts) {
    const answer = app === request.app && (await script(request))
    if (answer) return typeof answer === 'string' ? { text: answer, finishReason: 'STOP', model: 'kich-ban' } : answer
  }
  throw new AiError(501, 'Máy chủ này chưa nối với dịch vụ AI và không có câu trả lời mẫu cho yêu cầu này.')
}

interface ModelAnswer {
  candidates?: { content?: { parts?: { text?: string; thought?: boolean }[] }; finishReason?: string }[]
  modelVersion?: string
  error?: { message?: string; status?: string }
}

async function askModel(request: AiRequest, key: string, signal?: AbortSignal): Promise<AiAnswer> {
  const model = process.env.AI_MODEL || 'gemini-2.5-flash'
  const { system, text = '', textShared, files = [], json, useSearch, warm, maxOutputTokens, thinkingBudget } = request
  // What parallel requests share stands first: the service keeps a common beginning by itself.
  const parts = [textShared, text].filter(Boolean).map((each): object => ({ text: each }))
  for (const { mimeType, base64 } of files) parts.push({ inlineData: { mimeType, data: base64 } })
  const response = await fetch(`https://generativelanguage.googleapis.com/v1beta/models/${model}:generateContent`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-goog-api-key': key },
    signal,
    body: JSON.stringify({
      ...(system && { systemInstruction: { parts: [{ text: system }] } }),
      contents: [{ role: 'user', parts }],
      ...(useSearch && { tools: [{ google_search: {} }] }),
      generationConfig: {
        maxOutputTokens: warm ? 1 : maxOutputTokens,
        ...(json && !useSearch && { responseMimeType: 'application/json' }), // the service refuses both together
        ...(thinkingBudget !== undefined && { thinkingConfig: { thinkingBudget } }),
      },
    }),
  })
  const answer = (await response.json().catch(() => ({}))) as ModelAnswer
  if (!response.ok) {
    const { status = '', message = '' } = answer.error ?? {}
    throw new AiError(response.status, `${response.status} ${status} ${message}`.trim())
  }
  const [candidate] = answer.candidates ?? []
  if (!candidate) throw new AiError(502, 'AI từ chối trả lời yêu cầu này.')
  const said = (candidate.content?.parts ?? []).filter((part) => !part.thought).map((part) => part.text ?? '')
  return { text: said.join(''), finishReason: candidate.finishReason, model: answer.modelVersion ?? model }
}
