// One address for every page that asks the AI.
import { AiError, askAi } from '#backend/outside/ai'
import { sendJson } from '#backend/http'
import { Pace } from '#backend/pace'
import type { AiRequest } from '#records/ai'
import { FunctionError, plainRequest, staffOnly } from './registry'

/** Questions of one person: a long document is read in dozens of parts at once. */
const questions = new Pace(200, 3000)

plainRequest('aiGateway', staffOnly, async (call) => {
  const { data, signal, response, caller } = call
  if (!questions.take(caller.uid))
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Bạn đã hỏi AI quá nhiều lần. Chờ ít phút rồi thử lại.')
  try {
    const request = data as unknown as AiRequest
    const answer = await askAi(request, signal)
    return { success: true, ...answer }
  } catch (error) {
    if (!(error instanceof AiError)) throw error
    sendJson(response, error.status, { success: false, error: error.message })
  }
})
