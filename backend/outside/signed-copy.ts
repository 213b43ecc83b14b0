// The signed copy of a PDF, as the signing service has it.
import type { Call } from '#backend/functions/registry'
import { FunctionError, sentText } from '#backend/functions/registry'
import { signingService } from './signing'

const MAX_BYTES = 50 << 20

/** Of the functions, for the server itself: it may not know the name by which people reach it. */
export const ownBase = ({ backend, base }: Pick<Call, 'backend' | 'base'>) => backend.url + new URL(base).pathname

/** The service is asked for the file itself: an address from the page could lead anywhere. */
export async function signedCopy(call: Pick<Call, 'backend' | 'base'>, jobId: string) {
  const { answer } = await signingService(call.backend, ownBase(call)).ask('openApiSignedFile', { jobId })
  const { signedPdfUrl, error } = answer
  if (typeof signedPdfUrl !== 'string')
    throw new FunctionError('UNAVAILABLE', sentText(error) || 'Dịch vụ ký số chưa đưa ra tệp đã ký.')
  const response = await fetch(signedPdfUrl)
  const bytes = response.ok ? Buffer.from(await response.arrayBuffer()) : undefined
  if (!bytes) throw new FunctionError('UNAVAILABLE', `Không tải được tệp đã ký (HTTP ${response.status}).`)
  if (bytes.length > MAX_BYTES || bytes.subarray(0, 5).toString() !== '%PDF-')
    throw new FunctionError('UNAVAILABLE', 'Tệp đã ký không phải là PDF.')
  return bytes
}
