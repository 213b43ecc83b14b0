// The company's own templates of procurement documents, by their keys. The build makes a Word file of each
// (`/khuon/hsms/KEY.docx`); an administrator may put another file in its place.
import { strToU8, zipSync } from 'fflate'
import * as approvals from './approvals.ts'
import * as contracts from './contracts.ts'
import * as requests from './requests.ts'
import { wordFile } from './word.ts'

const bodies: Record<string, string> = {
  '01-giay-de-nghi': requests.request,
  '02-thu-moi-bao-gia': requests.invitation,
  '04-to-trinh-du-toan': approvals.estimateSubmission,
  '05-quyet-dinh-du-toan': approvals.estimateDecision,
  '06-yeu-cau-mua-sam': requests.purchaseRequest,
  '07-don-chao-gia': requests.priceOffer,
  '08-du-thao-hop-dong': contracts.draftContract,
  '09-bb-thuong-thao': contracts.negotiationMinutes,
  '10-to-trinh-ket-qua': approvals.resultSubmission,
  '11-quyet-dinh-ket-qua': approvals.resultDecision,
  '12-hop-dong': contracts.contract,
  '13-phu-luc-gia-han': contracts.extension,
  '14-bien-ban-nghiem-thu': contracts.acceptance,
  '15-de-nghi-tam-ung': contracts.advance,
  'cd03-to-trinh-dt-khlcnt': approvals.planSubmission,
  'cd04-qd-dt-khlcnt': approvals.planDecision,
  'cd05-yc-bao-gia-du-thau': requests.bidRequest,
  'cd06-bao-gia-du-thau': requests.bidOffer,
  'cd08-thu-moi-thuong-thao': requests.negotiationLetter,
  'cd09-bb-thuong-thao': contracts.directNegotiationMinutes,
  'cd10-to-trinh-kqlcnt': approvals.directResultSubmission,
  'cd11-qd-kqlcnt': approvals.directResultDecision,
}

export const templateKeys = Object.keys(bodies)

/** The same bytes in every build. */
export function templateFile(key: string): Uint8Array<ArrayBuffer> {
  const parts = Object.entries(wordFile(bodies[key]!)).map(([name, text]) => [name, strToU8(text)] as const)
  return zipSync(Object.fromEntries(parts), { mtime: new Date(2026, 0, 1) })
}
