// Server functions, callable and plain. Their addresses follow from the back end.
import type { Functions } from 'firebase/functions'
import { backendApp, auth, whenEmbedded } from './backend'
import { newCode } from '#utils/codes'
import { doubtNetwork, networkIsSilent, noAnswerError, whileNetworkHolds } from '#utils/network'
import { settings } from '#utils/settings'
import { checkWhose } from './whose-page'

const { plainRegion, callableRegion } = settings

let base = (region: string) => `https://${region}-${backendApp.options.projectId}.cloudfunctions.net`
whenEmbedded(({ origin }) => (base = (region) => `${origin}/${backendApp.options.projectId}/${region}`))

/** The address under which the plain functions of a region stand. */
export const functionsAddress = (region: string = plainRegion) => base(region)

const services = new Map<string, Functions>()

/** The SDK's part for callables comes with the first call: no page needs it at its start. */
async function callables(region: string) {
  const { getFunctions, httpsCallable } = await import('firebase/functions')
  let service = services.get(region)
  if (!service) {
    service = getFunctions(backendApp, base(region))
    services.set(region, service)
  }
  return { service, httpsCallable }
}

/** Long imports go on at the server: a page that gave up earlier would call them failed. */
const TIMEOUT_MS = 540_000

/**
 * Calls that got no answer, by what they said, with the id that they went under. Whoever presses again means the same
 * thing: the server has a call of one id done once. After another answered call it is a new one: that may have undone it.
 */
const unanswered = new Map<string, string>()
let knowsCalls = false
whenEmbedded(() => (knowsCalls = true))

/** Whole files do not go twice, characters. */
const MAX_LENGTH_TWICE = 100_000
/** Most are answered by then, ms. */
const ASKED_AGAIN_MS = 30_000
/** The way that a question took may be gone without a word: the same one goes another way, and is still done once. */
function askedAgain<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const again = new Promise<Answer>((done, fail) => (timer = setTimeout(() => ask().then(done, fail), ASKED_AGAIN_MS)))
  return Promise.race([ask(), again]).finally(() => clearTimeout(timer))
}

/** Calls a callable function and gives its answer; a refusal is an error with its `code` and `details`. */
export async function callFunction<Answer>(
  name: string,
  data?: unknown,
  region: string = callableRegion,
  timeout = TIMEOUT_MS,
) {
  checkWhose()
  const { service, httpsCallable } = await callables(region)
  const said = JSON.stringify([auth.currentUser?.uid, name, data])
  const id = unanswered.get(said) ?? newCode()
  const address = knowsCalls ? `${name}?call=${id}` : name
  try {
    if (networkIsSilent()) throw noAnswerError()
    const ask = () => httpsCallable<unknown, Answer>(service, address, { timeout })(data)
    const asked = knowsCalls && said.length < MAX_LENGTH_TWICE ? askedAgain(ask) : ask()
    // A dead network alone ends the wait: who presses again then has it done once.
    const answer = await whileNetworkHolds(asked, networkIsSilent)
    unanswered.clear()
    return answer.data
  } catch (error) {
    if (isUnanswered(error as Error)) unanswered.set(said, id)
    throw inWords(error as Error)
  }
}

/** The SDK puts the HTTP status behind the server's own words; 0 means that no answer came, a mere code that a proxy gave it. */
const parts = ({ message }: Error) => /^(.*) \[(\d+)\]$/s.exec(message) ?? []
const isUnanswered = (error: Error & { code?: string }) => {
  const [, said, status] = parts(error)
  return (
    error.code === 'unavailable' ||
    status === '0' ||
    /^(unavailable|internal|deadline-exceeded|unknown)$/.test(said ?? error.message)
  )
}

function inWords(error: Error) {
  const [, said] = parts(error)
  if (isUnanswered(error)) error.message = 'Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.'
  else if (said !== undefined) error.message = said
  return error
}

/**
 * A request to a plain function, with the token of whoever is signed in: for answers whose HTTP status counts, that are
 * no JSON, or that need no sign-in. Most callers want `postFunction`.
 */
export async function fetchFunction(name: string, init: RequestInit = {}, region: string = plainRegion) {
  async function ask() {
    const headers = new Headers(init.headers)
    const token = await auth.currentUser?.getIdToken()
    if (token) headers.set('Authorization', `Bearer ${token}`)
    if (typeof init.body === 'string' && !headers.has('Content-Type')) headers.set('Content-Type', 'application/json')
    return fetch(`${base(region)}/${name}`, { ...init, headers })
  }
  if (networkIsSilent()) throw unheard()
  try {
    // The answer may take minutes to make; a dead network alone ends the wait.
    return await whileNetworkHolds(ask(), networkIsSilent)
  } catch (error) {
    if (init.signal?.aborted) throw error
    if (networkIsSilent()) throw unheard()
    void doubtNetwork()
    throw error
  }
}
const unheard = () => new TypeError('Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.')

/** Posts JSON to a plain function in the name of the signed-in user and gives the answer's JSON. */
export async function postFunction<Answer>(name: string, body: unknown = {}, region: string = plainRegion) {
  checkWhose()
  if (!auth.currentUser) throw new Error('User not authenticated')
  const response = await fetchFunction(name, { method: 'POST', body: JSON.stringify(body) }, region)
  const answer = (await whileNetworkHolds(response.json(), networkIsSilent).catch(() => ({}))) as Answer & {
    error?: unknown
  }
  if (!response.ok) throw new Error(typeof answer.error === 'string' ? answer.error : `HTTP ${response.status}`)
  return answer as Answer
}
