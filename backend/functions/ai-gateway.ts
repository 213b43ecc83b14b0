// One address for every page that asks the AI.
import { AiError, askAi } from '#backend/outside/ai'
import { sendJson } from '#backend/http'
import type { AiRequest } from '#records/ai'
import { plain, staffOnly } from './registry'

plain('aiGateway', staffOnly, async (call) => {
  const { data, signal, response } = call
  try {
    return { success: true, ...(await askAi(data as unknown as AiRequest, signal)) }
  } catch (error) {
    if (!(error instanceof AiError)) throw error
    sendJson(response, error.status, { success: false, error: error.message })
  }
})
