// What the document-control page asks the AI, and how many of its questions may be on their way at once.
import type { AiRequest } from '#records/ai'
import { postToAi } from '#utils/server/ai-gateway'
import { auth } from '#utils/server/backend'
import { db, doc, getDoc } from '#utils/db'

/** Only parts that carry their bytes (`mode` "inline") are sent. */
export interface FilePart {
  mode: string
  base64?: string
  mimeType?: string
}

export type AiOptions = Pick<AiRequest, 'useSearch' | 'textShared' | 'warm' | 'maxOutputTokens'>

/** The model that answered last. */
export const aiInUse = { model: '' }

const MAX_PARALLEL = 12
/** Batches of an analysis that are on their way at the same time; administrators set it in `appConfig/aiSettings`. */
export let AI_CONCURRENCY = 5

/** A whole number, or a text that begins with one; what is neither leaves the present value. */
export function readConcurrency(value: unknown) {
  const number = Number.parseInt(String(value), 10)
  if (number > 0) AI_CONCURRENCY = Math.min(number, MAX_PARALLEL)
}

export async function loadAIConfig() {
  try {
    const settings = await getDoc(doc(db, 'appConfig/aiSettings'))
    if (settings.exists()) readConcurrency(settings.get('concurrency'))
  } catch (error) {
    console.warn('[ai]', error)
  }
}

/** The AI's answer. A failure is an error in words; nothing is tried again here. */
export async function callAI(system: string, text = '', fileParts: readonly FilePart[] = [], options: AiOptions = {}) {
  if (!auth.currentUser) throw new Error('Chưa đăng nhập — không gọi được AI')
  const { useSearch = false, textShared, warm, maxOutputTokens } = options
  const files = fileParts.flatMap(({ mode, base64, mimeType = '' }) =>
    mode === 'inline' && base64 ? [{ mimeType, base64 }] : [],
  )
  const { ok, status, answer } = await postToAi({
    app: 'kiemsoatvanban',
    system,
    text,
    files,
    useSearch,
    ...(textShared && { textShared }),
    ...(warm && { warm }),
    ...(maxOutputTokens && { maxOutputTokens }),
  })
  if (!answer) throw new Error(`Gemini API error ${status}: máy chủ trả dữ liệu lạ`)
  if (!ok) throw new Error(answer.error || `Gemini API error ${status}`)
  if (answer.model && answer.model !== aiInUse.model) {
    console.info(`[ai] ${aiInUse.model || '–'} → ${answer.model}`)
    aiInUse.model = answer.model
  }
  return answer.text ?? ''
}

/** The AI or its gateway has too much to do: the same question may be answered later. */
export const isOverload = (error: unknown) =>
  /\b(429|503)\b|RESOURCE_EXHAUSTED|overloaded|UNAVAILABLE|rate limit/i.test((error as Error)?.message ?? '')
