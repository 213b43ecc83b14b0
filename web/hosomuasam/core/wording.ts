// The words of a Word document's body: read, replaced, and how a signed copy's other wording is to be taken over.
import type { ProcurementPackage, WordingRule } from '#records/procurement'
import { boDau } from './names'

/** A part of a paragraph's visible text; `a` and `b` are its place in the paragraph's XML. */
export interface Piece {
  kieu: 't' | 'tab' | 'br'
  chu: string
  a: number
  b: number
  doi?: boolean
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const decoded = (text: string) => text.replace(/&(amp|lt|gt|quot|apos);/g, (_, name: string) => ENTITIES[name]!)
const encoded = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')

const PARAGRAPH = /<w:p(?:\s[^>]*[^/>])?>[\s\S]*?<\/w:p>/g
/** Tab stops stand in the paragraph's format and are no text. */
const PIECE =
  /<w:tabs>[\s\S]*?<\/w:tabs>|<w:t(?:\s[^>]*)?\/>|<w:t(?:\s[^>]*)?>([^<]*)<\/w:t>|<w:(tab|br|cr)(?:\s[^>]*)?(?:\/>|><\/w:\2>)/g

export function doanCua(paragraph: string): Piece[] {
  const pieces: Piece[] = []
  for (const found of paragraph.matchAll(PIECE)) {
    const [all, text = '', mark] = found
    if (all.startsWith('<w:tabs>')) continue
    const place = { a: found.index, b: found.index + all.length }
    if (!mark) pieces.push({ kieu: 't', chu: decoded(text).normalize('NFC'), ...place })
    else if (mark === 'tab') pieces.push({ kieu: 'tab', chu: '\t', ...place })
    else pieces.push({ kieu: 'br', chu: '\n', ...place })
  }
  return pieces
}

const clean = (text: string) => text.normalize('NFC').trim()

/** Finds a text whatever the blanks between its words, but not across a tab or a line break. */
export const mauTim = (old: string, flags = 'g') =>
  new RegExp(
    clean(old)
      .split(/\s+/)
      .map((word) => word.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&'))
      .join('[ \\u00A0]+'),
    flags,
  )

const textOf = (pieces: Piece[]) => pieces.map(({ chu }) => chu).join('')

/** Of one rule in one paragraph. */
const MAX_FINDINGS = 20

type Rule = Pick<WordingRule, 'cu' | 'moi'>

export function thayChuXml(xml: string, rules: Rule[]) {
  const dem = rules.map(() => 0)
  const next = xml.replace(PARAGRAPH, (paragraph) => {
    const pieces = doanCua(paragraph)
    if (!pieces.some(({ kieu }) => kieu === 't')) return paragraph
    for (const [at, { cu, moi }] of rules.entries())
      if (clean(cu ?? '')) dem[at]! += replaceIn(pieces, mauTim(cu), (moi ?? '').normalize('NFC'))
    if (!pieces.some(({ doi }) => doi)) return paragraph
    let written = ''
    let from = 0
    for (const { a, b, chu, doi } of pieces) {
      written += paragraph.slice(from, a)
      written += doi ? `<w:t xml:space="preserve">${encoded(chu)}</w:t>` : paragraph.slice(a, b)
      from = b
    }
    return written + paragraph.slice(from)
  })
  return { xml: next, dem }
}

/** The new text stands in the first run that the old one touches, and looks like it. */
function replaceIn(pieces: Piece[], pattern: RegExp, text: string) {
  let done = 0
  for (let tries = 0; tries < MAX_FINDINGS; tries++) {
    const found = pattern.exec(textOf(pieces))
    if (!found) break
    const [start, end] = [found.index, found.index + found[0].length]
    let place = 0
    const touched = pieces.flatMap((piece) => {
      const from = place
      place += piece.chu.length
      return from < end && place > start ? [{ piece, from }] : []
    })
    if (touched.some(({ piece }) => piece.kieu !== 't')) {
      pattern.lastIndex = start + 1
      continue
    }
    for (const [at, { piece, from }] of touched.entries()) {
      const before = at ? '' : piece.chu.slice(0, start - from) + text
      piece.chu = before + (at === touched.length - 1 ? piece.chu.slice(end - from) : '')
      piece.doi = true
    }
    pattern.lastIndex = start + text.length
    done++
  }
  return done
}

export const chuCuaXml = (xml: string) =>
  (xml.match(PARAGRAPH) ?? [])
    .map((paragraph) => textOf(doanCua(paragraph)))
    .filter((text) => text.trim())
    .join('\n')

// ---- what a signed copy says otherwise

export interface TextCell {
  /** "items.3.yc" */
  path: string
  gt: string
}

/** Not printed, or not by their words. */
const KHONG_DO = new Set(
  (
    'da_ky da_tai tep_bg bao_gia chung_tu thanh_toan ncc_can_kiem ngay so thay_chu mo_ta trang_thai tao_boi tao_boi_ten ' +
    'sua_boi sua_boi_ten hinh_thuc kh_loai tap id'
  ).split(' '),
)

/** `more`: texts that documents print for empty fields. */
export function oChuCuaGoi(pack: ProcurementPackage, more: TextCell[] = []): TextCell[] {
  const cells: TextCell[] = []
  const walk = (value: unknown, path: string) => {
    if (typeof value === 'string') {
      if (value.trim()) cells.push({ path, gt: value })
    } else if (value && typeof value === 'object')
      for (const [key, part] of Object.entries(value)) walk(part, path ? `${path}.${key}` : key)
  }
  for (const [key, value] of Object.entries(pack)) if (!KHONG_DO.has(key) && !key.startsWith('_')) walk(value, key)
  const known = new Set(cells.map(({ path }) => path))
  return [...cells, ...more.filter(({ path, gt }) => gt.trim() && !known.has(path))]
}

export interface WordingChange {
  cu: string
  moi: string
  /** "o": in fields of the package; "khuon": in all documents; "xem": somebody has to look; the others do nothing. */
  cach: 'khong_thay' | 'da_khop' | 'xem' | 'o' | 'khuon'
  ly?: string
  o?: { path: string; cu: string; moi: string }[]
}

/** "KT. TỔNG GIÁM ĐỐC" */
const THAY_MAT = /^(KT|TUQ|TL|TM|Q)\.\s/u

/**
 * Without what tells who signed. It holds for this one document: taken over, whoever stood in for the head at New Year would
 * sign all that come later.
 */
export function withoutSigners(changes: Rule[], signers: { ten: string; chuc_danh?: string }[]): Rule[] {
  const names = signers.map(({ ten }) => boDau(ten)).filter(Boolean)
  const titles = new Set(signers.map(({ chuc_danh = '' }) => boDau(chuc_danh)).filter(Boolean))
  return changes.filter((change) =>
    [change.cu ?? '', change.moi ?? ''].every((text) => {
      const folded = boDau(text)
      return !THAY_MAT.test(text.trim()) && !titles.has(folded) && !names.some((name) => folded.includes(name))
    }),
  )
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ')
const withoutDigits = (text: string) => boDau(text).replace(/[\d\s]+/g, '')

export function xepSuaDoi(
  changes: Rule[],
  { chuTruoc, chuSau, oChu }: { chuTruoc: string; chuSau: string; oChu: TextCell[] },
): WordingChange[] {
  return changes.slice(0, 60).flatMap((change): WordingChange[] => {
    const [old, next] = [clean(change.cu ?? ''), clean(change.moi ?? '')]
    if (!old || oneLine(old) === oneLine(next)) return []
    const isIn = (text: string) => mauTim(old, '').test(text.normalize('NFC'))
    const as = (cach: WordingChange['cach'], ly?: string): WordingChange[] => [
      { cu: old, moi: next, cach, ...(ly && { ly }) },
    ]
    if (!isIn(chuTruoc)) return as('khong_thay', 'AI chép đoạn cũ không đúng nguyên văn bản app — so tay')
    if (!isIn(chuSau)) return as('da_khop', 'đã sửa theo số / ngày / giá ở trên')
    if (boDau(old) === boDau(next)) return as('xem', 'chỉ khác dấu / hoa thường — dễ là AI đọc nhầm')
    if (withoutDigits(old) === withoutDigits(next)) return as('xem', 'chỉ khác chữ số — kiểm lại trên bản ký')
    const o = oChu
      .filter(({ gt }) => isIn(gt))
      .map(({ path, gt }) => ({ path, cu: gt, moi: gt.normalize('NFC').replace(mauTim(old), () => next) }))
    if (o.length) return [{ cu: old, moi: next, cach: 'o', o }]
    if (old.length < 6 || !/\p{L}{2}/u.test(old)) return as('xem', 'đoạn quá ngắn để thay chung cho mọi văn bản')
    return as('khuon')
  })
}

/** A newer rule for the same old text takes the place of the older one. */
export function gopThayChu(stored: WordingRule[] | undefined, added: WordingRule[]): WordingRule[] {
  const renewed = new Set(added.map(({ cu }) => cu.normalize('NFC')))
  return [...(stored ?? []).filter(({ cu }) => !renewed.has(cu.normalize('NFC'))), ...added]
}
