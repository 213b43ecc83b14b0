// Push messages to people's devices: through the hosted messaging service, or to their open pages and into the outbox.
import { createSign } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { arrayRemove } from '#backend/documents/plain'
import type { Backend } from '#backend/services'
import { newId } from '#backend/documents/admin'
import { ALL_TOKENS, type AllTokens, LAST_TOKEN, type LastToken, PUSH_INBOX, type PushInbox } from '#records/push'
import { putInOutbox } from './outbox'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'

export interface Push {
  /** Account ids. */
  to: string[]
  title: string
  body: string
  /** Pages decide by `type` what to do with a message. */
  data?: Record<string, string>
}

interface ServiceAccount {
  project_id: string
  client_email: string
  private_key: string
  token_uri: string
}

let token = { text: '', until: 0 }

async function accessToken({ client_email, private_key, token_uri }: ServiceAccount) {
  const now = Math.floor(Date.now() / 1000)
  if (token.until > now) return token.text
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
  const scope = 'https://www.googleapis.com/auth/firebase.messaging'
  const claims = { iss: client_email, scope, aud: token_uri, iat: now, exp: now + 3600 }
  const unsigned = `${part({ alg: 'RS256', typ: 'JWT' })}.${part(claims)}`
  const assertion = `${unsigned}.${createSign('RSA-SHA256').update(unsigned).sign(private_key, 'base64url')}`
  const response = await fetch(token_uri, {
    method: 'POST',
    body: new URLSearchParams({ grant_type: 'urn:ietf:params:oauth:grant-type:jwt-bearer', assertion }),
  })
  if (!response.ok) throw new Error(`The messaging service refused the service account: HTTP ${response.status}`)
  const answer = (await response.json()) as { access_token: string; expires_in: number }
  token = { text: answer.access_token, until: now + answer.expires_in - 60 }
  return token.text
}

const MAX_KEPT = 20

/** Pages listen here where no push service reaches them. */
function putInInboxes({ documents }: Backend, { to, title, body, data }: Push) {
  for (const uid of new Set(to)) {
    const { messages = [] } = documents.get<PushInbox>(`${PUSH_INBOX}/${uid}`) ?? {}
    const at = Math.max(Date.now(), (messages.at(-1)?.at ?? 0) + 1) // pages remember how far they have read
    const message = { id: newId(), at, notification: { title, body }, data: data ?? {} }
    documents.set(`${PUSH_INBOX}/${uid}`, { messages: [...messages, message].slice(-MAX_KEPT) })
  }
}

/** Pages that were closed since do not ask for what has been done meanwhile. `data`: that of the message. */
export function takeBackPush({ documents }: Backend, from: string[], data: Record<string, string>) {
  for (const uid of from) {
    const { messages = [] } = documents.get<PushInbox>(`${PUSH_INBOX}/${uid}`) ?? {}
    const left = messages.filter((one) => Object.entries(data).some(([name, value]) => one.data?.[name] !== value))
    if (left.length < messages.length) documents.set(`${PUSH_INBOX}/${uid}`, { messages: left })
  }
}

/** A device of somebody who has left may still have its token. */
const worksHere =
  ({ documents }: Backend) =>
  (uid: string) =>
    isEmployed(documents.get<Personnel>(`${PERSONNEL}/${uid}`) ?? {})

/** Browsers of one person: the newest stand last. His own page writes them, and each costs a request. */
const MOST_DEVICES = 20

/** `PUSH_ACCOUNT` names the file with the project's service account. Devices that have gone are forgotten. */
export async function sendPush(backend: Backend, push: Push): Promise<void> {
  const { title, body, data } = push
  const to = push.to.filter(worksHere(backend))
  if (!to.length) return
  const file = process.env.PUSH_ACCOUNT
  if (!file) {
    putInInboxes(backend, { ...push, to })
    return putInOutbox(backend, { kind: 'push', to, title, text: body, data })
  }
  const { documents } = backend
  const account = JSON.parse(await readFile(file, 'utf8')) as ServiceAccount
  const bearer = await accessToken(account)
  const sent = to.flatMap((uid) => {
    const last = documents.get<LastToken>(`${LAST_TOKEN}/${uid}`)?.token
    const stored: unknown = documents.get<AllTokens>(`${ALL_TOKENS}/${uid}`)?.tokens
    const all: unknown[] = Array.isArray(stored) ? stored : [] // pages write them: one person's must not keep the others' back
    const tokens = new Set([...all.slice(-MOST_DEVICES), last].filter((one) => typeof one === 'string' && one))
    return [...tokens].map(async (device) => {
      const response = await fetch(`https://fcm.googleapis.com/v1/projects/${account.project_id}/messages:send`, {
        method: 'POST',
        headers: { authorization: `Bearer ${bearer}`, 'content-type': 'application/json' },
        body: JSON.stringify({ message: { token: device, notification: { title, body }, data } }),
      })
      if (response.status === 404) {
        if (all.includes(device)) documents.update(`${ALL_TOKENS}/${uid}`, { tokens: arrayRemove(device) })
      } else if (!response.ok) throw new Error(`A push message was refused: HTTP ${response.status}`)
    })
  })
  const failed = (await Promise.allSettled(sent)).find((result) => result.status === 'rejected')
  if (failed) throw failed.reason
}
