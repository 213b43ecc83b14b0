// The method guides in force for an indicator: documents of the ISO page that name it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { compareText } from '#utils/text'

export interface MethodGuide {
  id: string
  /** Document code, title and the version in force. */
  ma: string
  ten: string
  pb: string
}

/** Indicators that share their guides. */
export const SHARED_GUIDES: Record<string, string> = {
  Po: 'PRI',
  P0: 'PRI',
  P30: 'PRI',
  pH: 'NH3_PH',
  PH: 'NH3_PH',
  NH3: 'NH3_PH',
}
const MAX_AGE_MS = 600_000

let guides = new Map<string, MethodGuide[]>()
let documents = new Map<string, string>()
let readAt = -Infinity
let reading: Promise<typeof guides> | undefined

async function read() {
  try {
    const found = new Map<string, MethodGuide[]>()
    const ids = new Map<string, string>()
    const { docs } = await getDocsFromServer(query(collection(db, 'isoDocuments'), where('status', '==', 'active')))
    for (const one of docs) {
      const { docCode = '', title = '', currentVersion = '', labIndicators = [] } = one.data()
      if (docCode) ids.set(docCode, one.id)
      for (const key of new Set(
        (labIndicators as string[]).map((indicator) => SHARED_GUIDES[indicator] ?? indicator),
      )) {
        const list = found.get(key) ?? []
        found.set(key, [...list, { id: one.id, ma: docCode, ten: title, pb: String(currentVersion) }])
      }
    }
    for (const list of found.values()) list.sort((a, b) => compareText(a.ma, b.ma))
    guides = found
    documents = ids
    readAt = Date.now()
    redraw()
  } catch (error) {
    console.error('[hướng dẫn phương pháp]', error)
  }
  return guides
}

/** The guides by indicator, read again after ten minutes; a failed reading leaves those from before. */
export function napHuongDanPhuongPhap(force = false) {
  if (!force && Date.now() - readAt < MAX_AGE_MS) return Promise.resolve(guides)
  return (reading ??= read().finally(() => (reading = undefined)))
}

/** Opens the document's version in force on the ISO page. */
export const moHoSoISO = (id = '') => void open(`/app-isohoso${id && `?docId=${encodeURIComponent(id)}`}`, '_blank')

/** The same by the document's code. */
export async function moHoSoISOTheoMa(code: string) {
  if (!documents.has(code)) await napHuongDanPhuongPhap()
  moHoSoISO(documents.get(code))
}

let asked = false

/** Links to the indicator's guides, for a view; they come with the next drawing once they are read. */
export function huongDanPhuongPhapHtml(indicator: string) {
  if (!asked) void napHuongDanPhuongPhap()
  asked = true
  return (guides.get(SHARED_GUIDES[indicator] ?? indicator) ?? []).map(
    ({ id, ma, ten, pb }, at) =>
      html`${at ? ' ' : nothing}<a
          href="/app-isohoso?docId=${encodeURIComponent(id)}"
          target="_blank"
          rel="noopener"
          title="${ten} — mở bản đang hiệu lực ở app Hồ sơ ISO"
          >📘 ${ma}${pb && ` v${pb}`} ↗</a
        >`,
  )
}
