// What an answer of the AI holds.
import type { AiAnswer } from '#records/ai'

/** The JSON document of an answer, which often stands in a fence of three backticks. */
export function jsonOf({ text, finishReason }: AiAnswer): unknown {
  const bare = text
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/\s*```$/, '')
  try {
    return JSON.parse(bare)
  } catch (cause) {
    const cut = finishReason === 'MAX_TOKENS'
    throw new Error(cut ? 'AI trả lời bị cắt giữa chừng' : 'AI trả lời không đúng dạng — thử lại', { cause })
  }
}
