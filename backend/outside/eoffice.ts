// The group's e-office, where letters are signed: the company's own access to it, or a small folder of sample letters.
import type { Backend } from '#backend/services'
import type { EOfficeDocument } from '#records/procurement'
import { unaccentedWords } from '#utils/text'
import { onlyInSample } from './stand-ins'

/** Letters of the stand-in; their files lie in the folder `eoffice` of the file store. Only the server reads them. */
export const EOFFICE_LETTERS = 'eofficeLetters'
export interface SampleLetter extends Omit<EOfficeDocument, 'id' | 'link'> {
  file?: string
}

/** `appConfig/eofficeThu`, for demonstrations and tests of the stand-in: the reason why it cannot be reached. */
interface Script {
  fail?: string
}

/** Not reachable at the moment; the message is for the person. */
export class EOfficeAway extends Error {}

function standIn({ documents }: Backend) {
  onlyInSample('eOffice')
  const { fail } = documents.get<Script>('appConfig/eofficeThu') ?? {}
  if (fail) throw new EOfficeAway(fail)
  return documents.list(EOFFICE_LETTERS).map(({ id, data }) => ({ id, ...(data as unknown as SampleLetter) }))
}

async function ask(address: string, body: object) {
  const { EOFFICE_KEY = '' } = process.env
  const response = await fetch(address, {
    method: 'POST',
    headers: { authorization: `Bearer ${EOFFICE_KEY}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(60_000),
  }).catch((cause: unknown) => {
    throw new EOfficeAway('Không kết nối được eOffice — thử lại sau.', { cause })
  })
  if (response.status === 503) throw new EOfficeAway('eOffice đang tạm ngưng — thử lại sau.')
  if (!response.ok) throw new Error(`eOffice: HTTP ${response.status}`)
  return response
}

/** Words of the search that must stand in a letter's subject. */
const LEAST_SCORE = 0.6
const MAX_LETTERS = 50

/**
 * Letters by their subject, the best match first. `EOFFICE_ADDRESS` answers `{ tim }` at `/tim` with such a list, for the
 * bearer of `EOFFICE_KEY`, and `{ id }` at `/tep` with the letter's signed file.
 */
export async function searchLetters(backend: Backend, tim: string): Promise<EOfficeDocument[]> {
  const { EOFFICE_ADDRESS } = process.env
  if (EOFFICE_ADDRESS) {
    const answer: unknown = await (await ask(`${EOFFICE_ADDRESS}/tim`, { tim })).json()
    if (!Array.isArray(answer)) throw new Error('eOffice: a list is expected')
    return answer as EOfficeDocument[]
  }
  const sought = [...new Set(unaccentedWords(tim).split(' ').filter(Boolean))]
  const scored = standIn(backend).map(({ file, ...letter }) => {
    const words = new Set(unaccentedWords(letter.trich_yeu).split(' '))
    const score = sought.length ? sought.filter((word) => words.has(word)).length / sought.length : 1
    return { letter: { ...letter, ...(file && { link: backend.files.url(file) ?? '' }) }, score }
  })
  return scored
    .filter(({ score }) => score >= LEAST_SCORE)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_LETTERS)
    .map(({ letter }) => letter)
}

/** Null for a letter that is not there or has no signed file yet. */
export async function letterFile(backend: Backend, id: string): Promise<{ bytes: Uint8Array; type: string } | null> {
  const { EOFFICE_ADDRESS } = process.env
  if (EOFFICE_ADDRESS) {
    const response = await ask(`${EOFFICE_ADDRESS}/tep`, { id })
    const type = response.headers.get('content-type')?.split(';')[0] ?? 'application/pdf'
    return { bytes: new Uint8Array(await response.arrayBuffer()), type }
  }
  const file = standIn(backend).find((letter) => letter.id === id)?.file
  return file ? backend.files.get(file) : null
}
