// What the AI answered, as far as records are trusted for it. Pages ask the AI and store what came of it: a signature that
// counts is compared with what was really answered.
import type { Data } from '#backend/contract'
import { chuanHoaDaKy } from '#hosomuasam/core/signed-reading'
import { LOI_DAN_BAN_KY } from '#hosomuasam/core/ai-instructions'
import type { AiAnswer, AiRequest } from '#records/ai'
import type { SignedReading } from '#records/procurement'
import { jsonOf } from '#utils/server/ai-answer'
import { chuanHoaKetQuaAI, jsonInText, keptOf, LOI_DAN_AI_VPP, READ_LETTER } from '#vpp/letters/core/reading'
import { digest, digestOf } from './digests'
import type { Ask, Rules } from './index'

export const AI_READINGS = 'aiReadings'

interface AiReading {
  at: Date
  /** Digests of the files in which the AI read this. */
  files?: string[]
  /** Digests of what it read in a letter with the leadership's signature. */
  signed?: string[]
}

/** Empty papers are all read alike. */
const MOST = 100

/** Without the wording, which people work off. */
export const signedReadingAt = (reading: Partial<SignedReading>) =>
  `${AI_READINGS}/${digestOf({ ...reading, sua_doi: null, sua_doi_xem: null })}`

const letterAt = (sha256: string) => `${AI_READINGS}/${digest(`letter ${sha256}`)}`

interface Documents {
  get: (path: string) => Data | null
  set: (path: string, data: Data) => void
}
/** What the page cannot read either. */
function jsonOrNothing<Read>(read: () => Read) {
  try {
    return read()
  } catch {
    return undefined
  }
}

export function keepReading(documents: Documents, request: AiRequest, answer: AiAnswer) {
  const { system, text = '', textShared, files = [] } = request
  const at = new Date()
  // Beside a file that speaks for itself nobody tells the AI what to find in it.
  if (system === LOI_DAN_AI_VPP && (textShared || (text && text !== READ_LETTER))) return
  if (system === LOI_DAN_BAN_KY) {
    const read = jsonOrNothing(() => chuanHoaDaKy(jsonOf(answer)))
    if (!read) return
    const path = signedReadingAt(read)
    const known = (documents.get(path) as AiReading | null)?.files ?? []
    const now = files.map(({ base64 }) => digest(Buffer.from(base64, 'base64')))
    documents.set(path, { at, files: [...new Set([...known, ...now])].slice(-MOST) } satisfies AiReading)
  } else if (system === LOI_DAN_AI_VPP) {
    const read = jsonOrNothing(() => chuanHoaKetQuaAI(jsonInText(answer)))
    if (!read?.co_duyet_lanh_dao || files.length !== 1) return
    const path = letterAt(digest(Buffer.from(files[0]!.base64, 'base64')))
    const known = (documents.get(path) as AiReading | null)?.signed ?? []
    const now = digestOf(keptOf(read))
    documents.set(path, { at, signed: [...new Set([...known, now])].slice(-MOST) } satisfies AiReading)
  }
}

/** Did the AI read this, and in these files? */
export function wasRead({ get, fileAt }: Ask, reading: Partial<SignedReading>, paths: readonly string[]): boolean {
  const known = get(signedReadingAt(reading)) as AiReading | null
  const isOf = (path: string) => {
    const file = fileAt(path)
    return !!file && (!file.sha256 || known!.files!.includes(file.sha256)) // older files have none
  }
  return !!known?.files && paths.every(isOf)
}

/** Did the AI read this in the letter of that digest, signed by the leadership? `kept`: what the order holds of it. */
export function wasSigned({ get }: Ask, sha256: string, kept: Data): boolean {
  const names = Object.keys(keptOf(chuanHoaKetQuaAI(null)))
  const told = Object.fromEntries(names.map((name) => [name, kept[name]]))
  return !!(get(letterAt(sha256)) as AiReading | null)?.signed?.includes(digestOf(told))
}

export const rules: Rules = { [AI_READINGS]: { read: () => false, write: () => false } }
