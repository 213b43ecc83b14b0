// The contractor of a package: taken from a quotation and from the book of contractors.
import type { Contractor, GoodsLine, ProcurementPackage, Quotation } from '#records/procurement'
import { boDau, tidyCompanyName } from './names'
import { asNumber } from './numbers'
import { isSameFirmName } from './paid-twice'
import { copiedCells } from '#utils/page/clipboard'
import { isTotal } from '#utils/papers/excel'
import { readAmount, readNumber } from '#utils/numbers'
import { codeKey } from '#utils/text'

/** `sua_boi`: who saved it last. */
export type BookEntry = Contractor & { id: string; sua_boi?: string }

/** The document of a tax code in the book; '' for what cannot be one, so that typed text never becomes a path. */
export const contractorId = (mst: string | undefined) => {
  const code = codeKey(mst)
  return /^\d[\d-]*$/.test(code) ? code : ''
}

/** As it is now: where the name of another firm was typed over it, the account and the papers are still the former one's. */
export const currentQuotation = (quotation: Quotation): Quotation =>
  isSameFirmName(quotation.ncc?.ten ?? '', quotation.ten ?? '') ? quotation : { ten: quotation.ten }

/** By its tax code; by its name alone where one of both has none, for firms of one name have an account each. */
function known(quotation: Quotation, book: BookEntry[]) {
  const [code, name] = [codeKey(quotation.ncc?.mst), boDau(quotation.ten)]
  const ofName = book.filter((one) => name && boDau(one.ten) === name && !(code && codeKey(one.mst)))
  const isOneFirm = new Set(ofName.map(({ mst }) => codeKey(mst)).filter(Boolean)).size < 2
  return book.find(({ mst }) => code && codeKey(mst) === code) ?? (isOneFirm ? ofName[0] : undefined)
}

const account = (tk: string | undefined) => (tk ?? '').replace(/[^\da-z]/gi, '').toLowerCase()

/**
 * Money goes to this account, and anybody may have saved the entry: what neither the person himself has saved nor a
 * quotation of the package confirms is to be checked.
 */
export function accountsToCheck(entry: BookEntry, quotations: readonly Quotation[], uid: string): string[] {
  const own = account(entry.tk)
  const isConfirmed = quotations
    .map(currentQuotation)
    .some(({ ncc }) => account(ncc?.tk) === own && codeKey(ncc?.mst) === codeKey(entry.mst))
  return !own || isConfirmed || entry.sua_boi === uid ? [] : entry.nh ? ['tk', 'nh'] : ['tk']
}

/** Of a quotation, besides the names. */
const DETAILS = ['dc', 'mst', 'dt', 'dd', 'cv', 'tk', 'nh'] as const

/** What stands beside the name of a firm that may be another one by now. */
export const detailsToCheck = (ncc: Contractor): string[] =>
  (['dc', 'mst', 'dt', 'dd', 'tk', 'nh'] as const).filter((key) => ncc[key])

/**
 * Names as the book has them, details as the quotation does. `canKiem`: what only the quotation says, an account on which
 * the two differ, and one that somebody else has put into the book.
 */
export function contractorFromQuotation(
  head: Quotation,
  book: BookEntry[],
  uid = '',
): { ncc: Contractor; canKiem: string[] } {
  const quotation = currentQuotation(head)
  const entry = known(quotation, book)
  const ofAccount = entry ? accountsToCheck(entry, [quotation], uid) : []
  const read = (key: (typeof DETAILS)[number]) => quotation.ncc?.[key]?.trim() || entry?.[key] || ''
  return {
    ncc: {
      ten: (entry?.ten || quotation.ten.trim()).toLocaleUpperCase('vi'),
      ten_thuong: entry?.ten_thuong || tidyCompanyName(quotation.ten),
      dc: read('dc'),
      mst: read('mst'),
      dt: read('dt'),
      dd: read('dd'),
      dd_xh: entry?.dd_xh || 'Ông',
      cv: read('cv') || 'Giám đốc',
      tk: read('tk'),
      nh: read('nh'),
    },
    canKiem: DETAILS.filter((key) => (quotation.ncc?.[key]?.trim() && !entry?.[key]) || ofAccount.includes(key)),
  }
}

/** Lines whose negotiated price is another one than the quotation's. */
export const countNegotiatedPrices = ({ items }: Pick<ProcurementPackage, 'items'>, j: number) =>
  items.filter(({ dg, g }) => asNumber(dg) > 0 && asNumber(dg) !== asNumber(g?.[j])).length

/**
 * The firm whose quoted prices stand as the contractor's, where that is another one. One that has taken a new name since is
 * known by its tax code.
 */
export const firmOfPrices = (
  { items, bao_gia }: Pick<ProcurementPackage, 'items' | 'bao_gia'>,
  contractor: Pick<Contractor, 'ten' | 'mst'>,
) => {
  const priced = bao_gia.filter(
    (_, j) => items.length > 0 && !countNegotiatedPrices({ items }, j) && items.some(({ dg }) => asNumber(dg)),
  )
  const code = codeKey(contractor.mst)
  const isOwn = (quotation: Quotation) =>
    isSameFirmName(quotation.ten, contractor.ten) || (!!code && codeKey(currentQuotation(quotation).ncc?.mst) === code)
  return priced.some(isOwn) ? '' : (priced[0]?.ten?.trim() ?? '')
}

/**
 * What the contractor's own quotation calls him, where that is another name: the book keeps the one that a firm had when somebody
 * saved it.
 */
export const otherNameInQuotation = ({ ncc, bao_gia }: Pick<ProcurementPackage, 'ncc' | 'bao_gia'>) => {
  const code = codeKey(ncc.mst)
  const own = bao_gia.filter((quotation) => code && codeKey(currentQuotation(quotation).ncc?.mst) === code)
  return own.some(({ ten }) => isSameFirmName(ten, ncc.ten)) ? '' : (own[0]?.ten?.trim() ?? '')
}

const NEGOTIATED = ['bbtt', 'ttkq', 'qdkq', 'hd']
/**
 * Whether the contractor's price of a line is the one that was copied from his quotation, and nothing was agreed since: then
 * it follows where that quotation is corrected. Else the payment request keeps the slip.
 */
export const isCopiedPrice = ({ ncc, bao_gia, ngay }: ProcurementPackage, { dg, g }: GoodsLine, j: number) =>
  asNumber(dg) > 0 &&
  asNumber(dg) === asNumber(g?.[j]) &&
  !!ncc.ten.trim() &&
  isSameFirmName(ncc.ten, bao_gia[j]?.ten ?? '') &&
  !NEGOTIATED.some((code) => ngay?.[code])

// ---- rows pasted from a spreadsheet

/** Without the running number, which some rows may lack, and without headings, names of groups and sums. */
function goodsCells(text: string) {
  const rows = copiedCells(text).filter((cells) => cells.some(Boolean))
  const isNumber = (cell = '') => /^\d+[.)]?$/.test(cell)
  const isNumbered = rows.some((cells) => cells.length > 3 && isNumber(cells[0]))
  return rows
    .map((cells) => (isNumbered && cells.length > 3 && (!cells[0] || isNumber(cells[0])) ? cells.slice(1) : cells))
    .filter((cells) => {
      const isHeading =
        cells.some((cell) => /^(đvt|đơn vị tính)$/i.test(cell)) && cells.some((cell) => /^số lượng/i.test(cell))
      const isGroup = isNumbered && /^([IVX]+|[A-Z])[.)]?$/.test(cells[0]!) && !cells.slice(2).some(Boolean)
      return !isHeading && !isGroup && !isTotal(cells.find(Boolean))
    })
}

/** As spreadsheets format them: "38.500.000 ₫". */
const CURRENCY = /(?<=\d)\s*(?:đ|₫|vnđ|vnd|đồng)$/iu
const priceIn = (cell: string) => readAmount(cell.replace(CURRENCY, ''))

/**
 * Beside "39,200,000" or "63,000" a quantity of "1,250" is no 1,25, and one of "2.125" no 2125: prices in dong have no three
 * decimals.
 */
const hasCommaGroups = (prices: string[]) =>
  prices.some((cell) => /^\d{1,3}(,\d{3})+(?!\d)/.test(cell)) && !prices.some((cell) => /\.\d{3}(?!\d)/.test(cell))

/** Cells that should hold a number and do not: a price that is left out would make the package cheaper. */
export const unreadableNumbers = (text: string): string[] =>
  goodsCells(text).flatMap(([name, , sl = '', g1 = '', g2 = '', g3 = '', place = '', , rate = '']) =>
    name ? [sl, g1, g2, g3, place, rate].filter((cell) => cell && !((priceIn(cell) ?? -1) >= 0)) : [],
  )

export function readPastedGoods(text: string): GoodsLine[] {
  const price = (cell = '') => priceIn(cell) || ''
  const rows = goodsCells(text)
  const groupsByComma = hasCommaGroups(rows.flatMap((cells) => cells.slice(3, 7)))
  const count = (cell: string) => {
    if (!groupsByComma) return asNumber(cell)
    return (/^\d+\.\d{3}$/.test(cell) ? readNumber(cell) : readAmount(cell)) ?? 0
  }
  return rows.flatMap((cells) => {
    const [ten, dvt = '', sl = '', g1, g2, g3, place, yc = '', rate = ''] = cells
    const vat = rate.replace('%', '').trim()
    const line = { dvt, sl: count(sl), g: [price(g1), price(g2), price(g3)], kt: ['', '', ''], dg: price(place), yc }
    return ten ? [{ ten, ...line, vat: vat && asNumber(vat) }] : []
  })
}
