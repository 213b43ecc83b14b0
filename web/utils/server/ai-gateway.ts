// The AI behind one address for all applications.
import type { AiAnswer, AiRequest } from '#records/ai'
import { fileToBase64 } from './base64'
import { fetchFunction } from './functions'

export type { AiAnswer, AiRequest }
export { jsonOf } from './ai-answer'

/** What came back, whatever it was; `answer` is null when it is not JSON. Only a failed connection is an error. */
export async function postToAi(request: AiRequest, signal?: AbortSignal) {
  const response = await fetchFunction('aiGateway', { method: 'POST', body: JSON.stringify(request), signal })
  const answer = (await response.json().catch(() => null)) as
    | (Partial<AiAnswer> & { success?: boolean; error?: string })
    | null
  return { ok: response.ok && answer?.success === true, status: response.status, answer }
}

/** The AI's answer; a refusal is an error with the gateway's words. */
export async function askAi(request: AiRequest, signal?: AbortSignal): Promise<AiAnswer> {
  const { ok, status, answer } = await postToAi(request, signal)
  if (!ok) throw new Error(answer?.error || `HTTP ${status}`)
  return { ...answer, text: answer?.text ?? '' }
}

/** A file for `files` of a request. */
export const fileForAi = async (file: Blob) => ({
  mimeType: file.type || 'application/pdf',
  base64: await fileToBase64(file),
})
