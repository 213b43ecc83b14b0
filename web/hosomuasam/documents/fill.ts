// Fills a Word template with the data of a package, and rewords it as earlier signed copies were.
import Docxtemplater from 'docxtemplater'
import PizZip from 'pizzip'
import type { DocumentData } from '#hosomuasam/core/document-data'
import { chuCuaXml, thayChuXml } from '#hosomuasam/core/wording'

const BODY = 'word/document.xml'

interface TagError {
  message: string
  properties?: { xtag?: string; errors?: TagError[] }
}
/** Which tags are broken, for whoever edits the template. */
function told(error: unknown) {
  const { properties } = error as TagError
  const tags = (properties?.errors ?? [error as TagError]).map((one) => one.properties?.xtag ?? one.message)
  return new Error(`mẫu Word có ô [[…]] hỏng: ${[...new Set(tags)].slice(0, 5).join(', ')}`, { cause: error })
}

function filled(template: ArrayBuffer | Uint8Array, data: DocumentData) {
  const zip = new PizZip(template)
  try {
    const file = new Docxtemplater(zip, {
      paragraphLoop: true,
      linebreaks: true,
      delimiters: { start: '[[', end: ']]' },
      errorLogging: false,
      // Only a value leaves room to write; a missing list is an empty one.
      nullGetter: (part: { module?: string }) => (part.module ? '' : '……'),
    })
    file.render(data)
    return file.getZip() as PizZip
  } catch (error) {
    throw told(error)
  }
}

/** Broken tags are an error. */
export function dienKhuon(template: ArrayBuffer | Uint8Array, data: DocumentData): Uint8Array<ArrayBuffer> {
  const zip = filled(template, data)
  const rules = data._thay_chu
  if (rules?.length) zip.file(BODY, thayChuXml(zip.file(BODY)!.asText(), rules).xml)
  return zip.generate({ type: 'uint8array', compression: 'DEFLATE' }) as Uint8Array<ArrayBuffer>
}

/** The words of the document as it would be downloaded. */
export function chuVanBan(template: ArrayBuffer | Uint8Array, data: DocumentData): string {
  return chuCuaXml(new PizZip(dienKhuon(template, data)).file(BODY)!.asText())
}
