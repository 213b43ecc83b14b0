// Fills a Word template with the data of a package, and rewords it as earlier signed copies were.
import Docxtemplater from 'docxtemplater'
import PizZip from 'pizzip'
import type { DocumentData } from '#hosomuasam/core/document-data'
import { chuCuaXml, thayChuXml } from '#hosomuasam/core/wording'

const BODY = 'word/document.xml'

function filled(template: ArrayBuffer | Uint8Array, data: DocumentData) {
  const file = new Docxtemplater(new PizZip(template), {
    paragraphLoop: true,
    linebreaks: true,
    delimiters: { start: '[[', end: ']]' },
    // Only a value leaves room to write; a missing list is an empty one.
    nullGetter: (part: { module?: string }) => (part.module ? '' : '……'),
  })
  file.render(data)
  return file.getZip() as PizZip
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
