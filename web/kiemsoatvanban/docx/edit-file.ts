// Writes edits into an uploaded Word file, with their comments; its formatting stays as it was.
import type { Choices } from '#kiemsoatvanban/corrections/core/edits'
import type { Edit } from '#records/document-revisions'
import { commentXml, commentsPart } from './build'
import { docZip, ghiZip, type PackagePart } from './container'
import { mainPart } from './model'
import { suaDocumentXml, type TrackOptions } from './track'
import { AUTHOR, CT_COMMENTS, escapeXml, KHAI_BAO, markTime, REL_COMMENTS } from './xml'

const LARGEST_SCANNED = 30_000_000
const CONTENTS = '[Content_Types].xml'
const NO_RELATIONSHIPS = `${KHAI_BAO}<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"></Relationships>`

/** The texts of a package's parts. */
class Texts {
  constructor(readonly parts: PackagePart[]) {}
  get(name: string) {
    const part = this.parts.find(({ ten }) => ten === name)
    return part && new TextDecoder().decode(part.du)
  }
  set(name: string, text: string) {
    const du = new TextEncoder().encode(text)
    const part = this.parts.find(({ ten }) => ten === name)
    if (part) part.du = du
    else this.parts.push({ ten: name, du })
  }
}

function largestId(parts: PackagePart[]) {
  let largest = 0
  for (const { ten, du } of parts)
    if (ten.endsWith('.xml') && du.length <= LARGEST_SCANNED)
      for (const [, id] of new TextDecoder().decode(du).matchAll(/\sw:id="(-?\d+)"/g))
        largest = Math.max(largest, Number(id))
  return largest
}

/** Puts text in front of a closing tag. */
function before(text: string, closing: string, added: string, problem: string) {
  const at = text.lastIndexOf(closing)
  if (at < 0) throw new Error(problem)
  return text.slice(0, at) + added + text.slice(at)
}

function addComments(texts: Texts, main: string, comments: string) {
  const folder = main.slice(0, main.lastIndexOf('/') + 1)
  const relationshipsName = `${folder}_rels/${main.slice(folder.length)}.rels`
  // An empty list may be written as a single tag.
  const relationships = (texts.get(relationshipsName) ?? NO_RELATIONSHIPS).replace(
    /<Relationships\b([^>]*)\/>/,
    '<Relationships$1></Relationships>',
  )
  const known = relationships.match(/<Relationship\s[^>]*>/g)?.find((each) => each.includes(`Type="${REL_COMMENTS}"`))
  const target = known && /\sTarget="([^"]*)"/.exec(known)?.[1]
  const part = target && (target.startsWith('/') ? target.slice(1) : folder + target)
  const present = part && texts.get(part)
  if (present)
    return texts.set(part, before(present, '</w:comments>', comments, 'comments.xml lạ — không chèn được chú thích'))

  const name = `${folder}comments.xml`
  let number = 1
  while (relationships.includes(`Id="rIdKsvb${number}"`)) number++
  const relationship = `<Relationship Id="rIdKsvb${number}" Type="${REL_COMMENTS}" Target="comments.xml"/>`
  const broken = 'Tệp Word thiếu mục lục — không chèn được chú thích'
  texts.set(relationshipsName, before(relationships, '</Relationships>', relationship, broken))
  texts.set(name, commentsPart(comments))
  const contents = texts.get(CONTENTS) ?? ''
  const override = `<Override PartName="/${name}" ContentType="${CT_COMMENTS}"/>`
  texts.set(CONTENTS, before(contents, '</Types>', contents.includes(`PartName="/${name}"`) ? '' : override, broken))
}

/**
 * A corrected file may be checked and corrected again. Some programs show what an author deletes of his own tracked text as
 * text that stays: each round has a name of its own, by which it can also be refused alone.
 */
function authorOf(round: string, xml: string) {
  let author = round
  for (let n = 2; xml.includes(`w:author="${escapeXml(author)}"`); n++) author = `${round}, lần ${n}`
  return author
}

/**
 * The new file's bytes, and what became of each edit: `loi` were not written, `canhBao` need a second look.
 *
 *   const { u8, loi } = await suaDocxGoc(bytes, edits, chon, { chuThich, tacGia })
 */
export async function suaDocxGoc(
  bytes: Uint8Array,
  edits: readonly Edit[],
  choices?: Choices,
  options: Omit<TrackOptions, 'idBatDau'> = {},
) {
  const texts = new Texts(await docZip(bytes))
  const { ten: main } = mainPart(texts.parts, new TextDecoder())
  const author = authorOf(options.tacGia || AUTHOR, texts.get(main)!)
  const date = options.ngay || markTime()
  const { xml, comments, daAp, loi, canhBao } = suaDocumentXml(texts.get(main)!, edits, choices, {
    ...options,
    tacGia: author,
    ngay: date,
    idBatDau: largestId(texts.parts) + 1,
  })
  texts.set(main, xml)
  if (comments.length) addComments(texts, main, comments.map((comment) => commentXml(comment, author, date)).join(''))
  return { u8: await ghiZip(texts.parts), daAp, loi, canhBao }
}
