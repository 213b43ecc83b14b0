// The group's signing service: the hosted one, or a stand-in on this machine.
import type { Backend, Data } from '#backend/services'
import { currentEndpoint, SIGNING_SETTINGS, type SigningSettings } from '#records/signing'
import { settings } from '#utils/settings'
import { type SigningAnswer, type SigningOperation, signingOperations } from './signing-contract'
import { localSigning } from './signing-local'
import { onlyInSample } from './stand-ins'

type Credentials = Pick<SigningSettings, 'apiKey' | 'clientPassword'>
/** No access rule names it: no page reaches it. */
const CREDENTIALS = 'signingCredentials/service'

/** Every page reads the settings. Credentials that an older document or a backup brings go where only the server reads. */
export function takeOverCredentials({ documents }: Pick<Backend, 'documents'>) {
  const { apiKey, clientPassword } = documents.get<SigningSettings>(SIGNING_SETTINGS) ?? {}
  if (!apiKey && !clientPassword) return
  const found = { ...(apiKey && { apiKey }), ...(clientPassword && { clientPassword }) }
  documents.commit([
    { set: CREDENTIALS, data: { ...documents.get<Credentials>(CREDENTIALS), ...found } },
    { update: SIGNING_SETTINGS, data: { apiKey: '', clientPassword: '' } },
  ])
}

export interface SigningService {
  ask: (operation: SigningOperation, input: Data) => Promise<SigningAnswer>
}

/** Pages may write the address into the settings; where credentials and documents go, the server's owner says. */
const isOurs = ({ protocol, host }: URL) =>
  protocol === 'https:' &&
  [new URL(settings.signingAddress).host, ...(process.env.SIGNING_HOSTS ?? '').split(/[\s,]+/)].includes(host)

const elsewhere: SigningAnswer = {
  status: 403,
  answer: {
    code: 'ADDRESS_NOT_ALLOWED',
    error: 'Máy chủ chưa cho phép địa chỉ dịch vụ ký số này. Liên hệ Bộ phận CNTT.',
  },
}

/**
 * `SIGNING_KEY` and `SIGNING_PASSWORD` are the suite's credentials at the hosted service; without them the stand-in signs.
 * `base` is the address of the functions, for the stand-in's files.
 */
export function signingService(backend: Backend, base: string): SigningService {
  const stored = backend.documents.get<SigningSettings>(SIGNING_SETTINGS) ?? {}
  const kept = backend.documents.get<Credentials>(CREDENTIALS)
  const key = process.env.SIGNING_KEY || kept?.apiKey
  const clientPassword = process.env.SIGNING_PASSWORD || kept?.clientPassword
  if (key && clientPassword) return hostedSigning(stored, key, clientPassword)
  onlyInSample('Dịch vụ ký số')
  return { ask: (operation, input) => localSigning(backend, base)[operation](input) }
}

function hostedSigning({ endpoint = '', clientUsername }: SigningSettings, key: string, password: string) {
  return {
    async ask(operation: SigningOperation, input: Data): Promise<SigningAnswer> {
      const address = new URL(currentEndpoint(endpoint).replace(/openApiSign$/, operation))
      if (!isOurs(address)) return elsewhere
      const method = signingOperations[operation]
      const sent = { ...input, clientUsername }
      const headers: Record<string, string> = { 'x-api-key': key, 'content-type': 'application/json' }
      if (method === 'GET') {
        for (const [name, value] of Object.entries(sent)) address.searchParams.set(name, String(value))
        // Addresses end up in the logs of every machine on the way.
        headers.authorization = `Basic ${Buffer.from(`${clientUsername}:${password}`).toString('base64')}`
      }
      const response = await fetch(address, {
        method,
        headers,
        redirect: 'error', // it would take the key along
        body: method === 'POST' ? JSON.stringify({ ...sent, clientPassword: password }) : undefined,
      })
      return { status: response.status, answer: (await response.json().catch(() => ({}))) as Data }
    },
  }
}
