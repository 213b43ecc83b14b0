// The signing relay: pages reach the signing service only through here, where its credentials are added.
import { createHash } from 'node:crypto'
import { sendJson } from '#backend/http'
import { type SigningService, signingService } from '#backend/outside/signing'
import { ownBase, signedCopy } from '#backend/outside/signed-copy'
import {
  type SentToSign,
  sentToSign,
  SHARED_ADDRESSES,
  type SharedAddresses,
  type SigningOperation,
  signingOperations,
} from '#backend/outside/signing-contract'
import { linkKey, signedFile, uploadedFile } from '#backend/outside/signing-local'
import { Pace } from '#backend/pace'
import type { Backend, Data } from '#backend/services'
import { canAct, type Personnel, PERSONNEL } from '#records/personnel'
import { phoneKey, phonesIn } from '#records/personnel-fields'
import { holdersOf } from '#backend/nhansu/functions/people'
import {
  type Call,
  everybody,
  FunctionError,
  type OpenCall,
  plainRequest,
  staffOnly,
  sentText,
  writersOnly,
} from './registry'

const isJob = (id: unknown): id is string => typeof id === 'string' && /^[\w-]+$/.test(id)

/** Requests that one person sends: each rings at a telephone. A head signs a month's papers in one go. */
const signings = new Pace(100, 20_000)

const mailbox = (email: unknown) => sentText(email, 254).toLowerCase()
/** Telephones and mailboxes at which somebody is asked to sign. */
export const addressesOf = ({ phone, email, personalEmail }: Partial<Personnel>) =>
  [...phonesIn(phone), mailbox(email), mailbox(personalEmail)].filter(Boolean)

/** Letters of a field that says who signs. */
const MAX_LENGTH = 300
/** Such a field may be sent as a list, or hold several: nobody knows which of them the service takes. */
function valuesIn(...fields: unknown[]) {
  const told = fields.map((field) => JSON.stringify(field ?? ''))
  if (told.some(({ length }) => length > MAX_LENGTH))
    throw new FunctionError('INVALID_ARGUMENT', 'Số điện thoại, email hoặc CCCD quá dài.')
  return told.flatMap((one) => one.split(/[",;/[\]{}:]+/)).filter(Boolean)
}

/**
 * Whoever confirms on the telephone signs: by a colleague's number that would be his signature, under a paper that he has not
 * opened, and would count here as the sender's.
 */
function checkSigner({ caller: { uid }, backend }: Call, input: Data) {
  const { documents } = backend
  const phones = valuesIn(input.phoneNumber, input.creatorPhone).map(phoneKey).filter(Boolean)
  const emails = valuesIn(input.email, input.creatorEmail).flatMap((part) =>
    part.split(/[\s<>]+/).flatMap((one) => mailbox(one) || []),
  )
  const cards = valuesIn(input.soCccd, input.creatorCccd).map((part) => part.replace(/\D/g, ''))
  const people = documents.list<Personnel>(PERSONNEL).filter(({ data }) => canAct(data))
  const whose = (isOf: (one: Personnel) => boolean) => people.filter(({ data }) => isOf(data)).map(({ id }) => id)
  const shared = documents.get<SharedAddresses>(`${SHARED_ADDRESSES}/${uid}`)?.all ?? []
  // Each for itself: beside one's own address a colleague's telephone would still ring.
  const holders = [
    ...[...phones, ...emails].map((at) =>
      whose((one) => addressesOf(one).includes(at)).filter((id) => id !== uid || !shared.includes(at)),
    ),
    ...cards.map((card) => holdersOf(backend, card)),
  ]
  const namesOthers = Object.values(Object(input.steps) as Data).some((step) =>
    Object.keys(Object(step) as Data).some((key) => !/^(order|source)$/.test(key)),
  )
  if (namesOthers || holders.some((ids) => ids.length > 0 && !ids.includes(uid)))
    throw new FunctionError(
      'PERMISSION_DENIED',
      'Số điện thoại, email hoặc CCCD này là của đồng nghiệp: ký bằng của chính mình, hoặc nhờ nhân sự sửa hồ sơ.',
    )
}

const MAX_BYTES = 20 << 20
const TOO_LARGE = 'Tệp PDF lớn hơn 20 MB.'

/**
 * A file of our own store goes to the service from here: what is signed is what is stored, and a weak network carries it only
 * once. `file` names it.
 */
async function withFile({ files }: Backend, service: SigningService, input: Data) {
  const stored = !input.uploadId && typeof input.pdfUrl === 'string' ? files.findByUrl(input.pdfUrl) : null
  // Ten of 100 MB, as texts, would fill the server's memory.
  if (stored && stored.size > MAX_BYTES) throw new FunctionError('INVALID_ARGUMENT', TOO_LARGE)
  const bytes = stored && (await files.get(stored.name))?.bytes
  if (!bytes) return { sent: input }
  const { pdfUrl: _, pdfBase64: __, ...rest } = input
  const uploadId = await sendAhead(service, bytes)
  const sent: Data = { ...rest, ...(uploadId ? { uploadId } : { pdfBase64: bytes.toString('base64') }) }
  return { sent, file: stored.name }
}

/** Null when that fails: the file then goes within the request. */
async function sendAhead(service: SigningService, bytes: Buffer) {
  try {
    const { answer } = await service.ask('openApiUploadInit', {})
    const { uploadUrl, uploadId, requiredHeaders = { 'content-type': 'application/pdf' } } = answer
    if (typeof uploadUrl !== 'string') return null
    const headers = requiredHeaders as Record<string, string>
    const { ok } = await fetch(uploadUrl, { method: 'PUT', headers, body: new Uint8Array(bytes) })
    return ok ? uploadId : null
  } catch (error) {
    console.warn('[signing] the file was not sent ahead:', (error as Error).message)
    return null
  }
}

for (const [name, method] of Object.entries(signingOperations)) {
  plainRequest(name, method === 'GET' ? staffOnly : writersOnly, async (call) => {
    const { data, url, backend, base, response } = call
    const { documents } = backend
    const { purpose, ...input } = (method === 'GET' ? Object.fromEntries(url.searchParams) : data) as Data
    const { uid } = call.caller
    const service = signingService(backend, base)
    if (name === 'openApiSign') {
      checkSigner(call, input)
      if (!signings.take(uid))
        throw new FunctionError('RESOURCE_EXHAUSTED', 'Bạn vừa gửi ký rất nhiều văn bản. Chờ ít phút rồi ký tiếp.')
      const at = new Date()
      const { sent, file } = await withFile(backend, signingService(backend, ownBase(call)), input)
      const { status, answer } = await service.ask(name, sent)
      if (isJob(answer.jobId))
        documents.set(sentToSign(answer.jobId), {
          uid,
          purpose: sentText(purpose, 500),
          ...(file && { file }),
          at,
        } satisfies SentToSign)
      return sendJson(response, status, answer) // the service's own status: screens tell its refusals apart by it
    }
    const job = sentText(input.jobId, 200)
    const request = isJob(job) ? documents.get<SentToSign>(sentToSign(job)) : null
    if (request && request.uid !== uid) throw new FunctionError('PERMISSION_DENIED', 'Hồ sơ ký này do người khác gửi.')
    const { status, answer } = await service.ask(name as SigningOperation, input)
    const { signedPdfUrl: address } = answer
    if (request && typeof address === 'string') {
      // Before a page may store the copy, we know it.
      const copy =
        request.copy ??
        createHash('sha256')
          .update(await signedCopy(call, job))
          .digest('hex')
      documents.update(sentToSign(job), { copy, address })
    }
    sendJson(response, status, answer)
  })
}

/** The files of the stand-in on this machine: whoever has a fresh address may reach them. */
function linked({ url, backend: { documents } }: Pick<OpenCall, 'url' | 'backend'>, collection: string) {
  const { id = '', until = '', key } = Object.fromEntries(url.searchParams)
  const secret = /^[A-Za-z0-9]+$/.test(id) && documents.get<{ secret: string }>(`${collection}/${id}`)?.secret
  if (!secret || key !== linkKey(secret, until) || Number(until) < Date.now())
    throw new FunctionError('PERMISSION_DENIED', 'Địa chỉ tệp đã hết hạn.')
  return id
}

plainRequest('signedPdf', everybody, async (call) => {
  const file = await call.backend.files.get(signedFile(linked(call, 'signingJobs')))
  if (!file) throw new FunctionError('NOT_FOUND', 'Không tìm thấy tệp đã ký.')
  call.response.writeHead(200, { 'content-type': 'application/pdf', 'content-length': file.bytes.length })
  call.response.end(file.bytes)
})

plainRequest('uploadPdf', { check: (call) => void linked(call, 'signingUploads') }, async (call) => {
  const id = linked(call, 'signingUploads')
  if (call.body.length > MAX_BYTES) throw new FunctionError('INVALID_ARGUMENT', TOO_LARGE)
  await call.backend.files.put(uploadedFile(id), call.body, 'application/pdf')
})
