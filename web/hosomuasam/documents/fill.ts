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

interface Part {
  module?: string
  value: string
}
/** `missing` hears of each name that has no value. */
function filled(
  template: ArrayBuffer | Uint8Array,
  data: DocumentData,
  missing?: (name: string, scopes: object[]) => void,
) {
  const zip = new PizZip(template)
  try {
    const file = new Docxtemplater(zip, {
      paragraphLoop: true,
      linebreaks: true,
      delimiters: { start: '[[', end: ']]' },
      errorLogging: false,
      // Only a value leaves room to write; a missing list is an empty one.
      nullGetter(part: Part, { scopeList }: { scopeList: object[] }) {
        missing?.(part.value, scopeList)
        return part.module ? '' : '……'
      },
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

/** The boxes for signatures: as many as a package has signers. */
const BOX = /^ky\d$/
/** Names that no package knows: typed wrong, they would be printed as "……" in every document. */
export function unknownTags(template: ArrayBuffer | Uint8Array, data: DocumentData): string[] {
  const names = new Set<string>()
  filled(template, data, (name, scopes) => {
    if (!BOX.test(name) && !scopes.some((scope) => name in scope)) names.add(name)
  })
  return [...names]
}

/** The words of the document as it would be downloaded. */
export function chuVanBan(template: ArrayBuffer | Uint8Array, data: DocumentData): string {
  return chuCuaXml(new PizZip(dienKhuon(template, data)).file(BODY)!.asText())
}
