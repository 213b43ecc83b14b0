// The signing relay: pages reach the signing service only through here, where its credentials are added.
import { createHash } from 'node:crypto'
import { sendJson } from '#backend/http'
import { signingService } from '#backend/outside/signing'
import {
  type SentToSign,
  sentToSign,
  type SigningOperation,
  signingOperations,
} from '#backend/outside/signing-contract'
import { linkKey, signedFile, uploadedFile } from '#backend/outside/signing-local'
import type { Data } from '#backend/services'
import { everybody, FunctionError, type OpenCall, plain, staffOnly, text, writersOnly } from './registry'

/** What the service calls a job that is signed. */
const DONE: unknown[] = ['signed', 'completed', 'delivery_failed']

for (const [name, method] of Object.entries(signingOperations)) {
  plain(name, method === 'GET' ? staffOnly : writersOnly, async (call) => {
    const { data, url, backend, base, response } = call
    const input: Data = method === 'GET' ? Object.fromEntries(url.searchParams) : data
    const { uid } = call.caller
    const job = name === 'openApiSign' ? '' : text(input.jobId, 200)
    const sender = /^[\w-]+$/.test(job) ? backend.documents.get<SentToSign>(sentToSign(job))?.uid : undefined
    if (sender && sender !== uid) throw new FunctionError('PERMISSION_DENIED', 'Hồ sơ ký này do người khác gửi.')
    const { status, answer } = await signingService(backend, base).ask(name as SigningOperation, input)
    if (sender && (answer.signedPdfUrl || DONE.includes(answer.status)))
      backend.documents.update(sentToSign(job), { signedAt: new Date() })
    const { pdfBase64 } = data
    if (name === 'openApiSign' && typeof answer.jobId === 'string' && /^[\w-]+$/.test(answer.jobId))
      backend.documents.set(sentToSign(answer.jobId), {
        uid,
        ...(typeof pdfBase64 === 'string' && {
          sha256: createHash('sha256').update(Buffer.from(pdfBase64, 'base64')).digest('hex'),
        }),
        at: new Date(),
      } satisfies SentToSign)
    sendJson(response, status, answer) // the service's own status: screens tell its refusals apart by it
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

plain('signedPdf', everybody, async (call) => {
  const file = await call.backend.files.get(signedFile(linked(call, 'signingJobs')))
  if (!file) throw new FunctionError('NOT_FOUND', 'Không tìm thấy tệp đã ký.')
  call.response.writeHead(200, { 'content-type': 'application/pdf', 'content-length': file.bytes.length })
  call.response.end(file.bytes)
})

plain('uploadPdf', { check: (call) => void linked(call, 'signingUploads') }, async (call) => {
  const id = linked(call, 'signingUploads')
  if (call.body.length > 20 << 20) throw new FunctionError('INVALID_ARGUMENT', 'Tệp PDF lớn hơn 20 MB.')
  await call.backend.files.put(uploadedFile(id), call.body, 'application/pdf')
})
