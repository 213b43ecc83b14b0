// From quotation files to the package: which files are sent together, what the answer says, and how it is written into the
// goods, the quotations and the contractor.
import type { GoodsLine, ProcurementPackage } from '#records/procurement'
import { unaccented } from '#utils/text'
import { detailsToCheck, isCopiedPrice } from './contractors'
import { boDau, tidyCompanyName } from './names'
import { lamTron, asNumber } from './numbers'
import { isSameFirmName } from './paid-twice'
import { chuanHoaBaoGia, ghepDong, kiemBaoGia, isDiscount, type ReadQuotation } from './quotations'

export const MB = 1024 * 1024
/** Of one request to the AI. */
export const MOST_PER_REQUEST = 18 * MB
const FILES_TOGETHER = 4

/** Indexes of the files that go to the AI together. */
export function batchFiles(files: Pick<File, 'size'>[]): number[][] {
  const batches: { files: number[]; size: number }[] = []
  for (const [at, { size }] of files.entries()) {
    const last = batches.at(-1)
    if (last && last.files.length < FILES_TOGETHER && last.size + size <= MOST_PER_REQUEST) {
      last.files.push(at)
      last.size += size
    } else batches.push({ files: [at], size })
  }
  return batches.map((batch) => batch.files)
}

/** Named like an invoice or a receipt: those belong to payment statements. */
export const isNamedLikeInvoice = (name: string) =>
  /invoice|receipt|hoa[\s_-]*don|bien[\s_-]*lai/.test(unaccented(name))

/** `tep`: indexes of the files that hold it. */
export interface QuotationOfFiles extends ReadQuotation {
  files: number[]
}

export const tepNguon = ({ tep }: { tep?: unknown }) =>
  (Array.isArray(tep) ? tep : tep == null ? [] : [tep])
    .map(Number)
    .filter((number) => Number.isInteger(number) && number >= 1)
    .map((number) => number - 1)

/** Whatever form the answer came in. */
export function tachBaoGia(answer: unknown): QuotationOfFiles[] {
  const inside = (answer as { bao_gia?: unknown } | null)?.bao_gia
  const all: unknown[] = Array.isArray(inside) ? inside : Array.isArray(answer) ? answer : [answer]
  return all
    .filter((one): one is Record<string, unknown> => !!one && typeof one === 'object')
    .map((one) => ({ ...chuanHoaBaoGia(one), files: tepNguon(one) }))
    .filter(({ items }) => items.length)
}

/** Its own files among all that were chosen; a single file of a batch holds everything that was read in it. */
export const filesOfQuotation = ({ files }: QuotationOfFiles, batch: number[]) =>
  batch.length === 1 ? batch : files.flatMap((at) => batch[at] ?? [])

// ---- what is offered

export const NO_COLUMN = ''
export const SKIP_ROW = -2
export const AS_NEW_ITEM = -1

/** How many of what. */
export type Counted = Pick<GoodsLine, 'dvt' | 'sl'>
/** An item of the package, or one that a read row proposes. `countedAs`: unit and quantity that it takes from a quotation. */
export type RowTarget = ({ item: GoodsLine } | { quotation: number; row: number }) & { countedAs?: Counted }
/** A read quotation with what the person chooses for it. `rowTargets` and `rates` are of its rows. */
export interface QuotationChoice {
  quotation: QuotationOfFiles
  /** "0" to "2", "nt", or `NO_COLUMN`. */
  column: string
  rowTargets: number[]
  rates: string[]
}

/** The goods that a target stands for, as they are before anything is taken over. */
export const goodsOfTarget = (target: RowTarget, quotations: ReadQuotation[]) =>
  'item' in target ? target.item : quotations[target.quotation]!.items[target.row]!

const unitOf = ({ dvt }: Counted) => boDau(dvt.normalize('NFKC')) // m² is m2, and no m
/** The price of a metre is none of the whole lot. */
export const isCountedOtherwise = (line: Counted, quoted: Counted) =>
  (!!unitOf(quoted) && unitOf(quoted) !== unitOf(line)) ||
  (asNumber(quoted.sl) > 0 && asNumber(quoted.sl) !== asNumber(line.sl))

const priced = ({ items }: ProcurementPackage, column: number) => items.some(({ g }) => asNumber(g?.[column]) > 0)

/** The supplier's own column, else one without prices, else the next one. */
function columnsFor(pack: ProcurementPackage, quotations: ReadQuotation[], wanted: string) {
  if (wanted !== 'gop') return quotations.map((_, at) => (at ? NO_COLUMN : wanted))
  const free = new Set([0, 1, 2])
  const take = (column: number | undefined) =>
    column !== undefined && free.delete(column) ? String(column) : undefined
  const own = quotations.map(({ donVi }) => {
    const name = boDau(donVi)
    return take(name ? [...free].find((column) => boDau(pack.bao_gia?.[column]?.ten) === name) : undefined)
  })
  const empty = own.map((column) => column ?? take([...free].find((one) => !priced(pack, one))))
  return empty.map((column) => column ?? take([...free][0]) ?? NO_COLUMN)
}

/** How the quotations would be taken over as they are: rows of several ones that mean the same goods share an item. */
export function deXuat(pack: ProcurementPackage, quotations: QuotationOfFiles[], wanted = 'gop') {
  const targets: RowTarget[] = (pack.items ?? []).map((item) => ({ item }))
  const columns = columnsFor(pack, quotations, wanted)
  const choices = quotations.map((quotation, at): QuotationChoice => {
    const matched = ghepDong(
      targets.map((target) => goodsOfTarget(target, quotations)),
      quotation.items,
    )
    const placeOf = (target: number, row: number) => {
      if (isDiscount(quotation.items[row]!)) return SKIP_ROW
      return target < 0 ? targets.push({ quotation: at, row }) - 1 : target
    }
    return {
      quotation,
      column: columns[at]!,
      rowTargets: matched.map(placeOf),
      rates: kiemBaoGia(quotation).vat.map((rate) => (rate === null ? '' : String(rate).replace('.', ','))),
    }
  })
  return { targets, choices }
}

// ---- what is accepted

export interface Accepted {
  /** Prices that were written, items that came new. */
  pricesWritten: number
  itemsAdded: number
  /** Items that kept another VAT rate; prices with VAT inside and no rate to take it out. */
  otherVat: number
  missingVat: number
  /** Numbers of quotations whose column was taken already, and of those without prices in dong. */
  columnTaken: number[]
  inForeignCurrency: number[]
  /** Whose prices now stand as those of the package's contractor, who is another one. */
  otherSeller: string
  /** Files of the firms whose columns another one has taken. */
  formerFiles: string[]
  /** Columns of each file, by its index. */
  columnsOfFile: Map<number, string[]>
  columns: string[]
}

const blankItem = ({ ten, dvt, sl }: Pick<GoodsLine, 'ten' | 'dvt' | 'sl'>, vat: number | ''): GoodsLine => ({
  ten,
  dvt,
  sl: asNumber(sl) < 0 ? '' : sl,
  g: ['', '', ''],
  kt: ['', '', ''],
  dg: '',
  yc: '',
  vat,
})
const isBlank = (value: unknown) => value === '' || value == null

/** Writes the accepted quotations into the package; whoever calls it saves. */
export function applyQuotations(pack: ProcurementPackage, targets: RowTarget[], choices: QuotationChoice[]): Accepted {
  const done: Accepted = {
    pricesWritten: 0,
    itemsAdded: 0,
    otherVat: 0,
    missingVat: 0,
    columnTaken: [],
    inForeignCurrency: [],
    otherSeller: '',
    formerFiles: [],
    columnsOfFile: new Map(),
    columns: [],
  }
  const made = new Map<number, GoodsLine>()
  const add = (item: GoodsLine) => {
    pack.items.push(item)
    done.itemsAdded++
    return item
  }
  pack.items ??= []

  for (const [at, { quotation, column: cot, rowTargets, rates }] of choices.entries()) {
    if (cot === NO_COLUMN) continue
    if (done.columns.includes(cot)) {
      done.columnTaken.push(at + 1)
      continue
    }
    done.columns.push(cot)
    if (quotation.ngoaiTe) done.inForeignCurrency.push(at + 1)
    // Its prices were converted by hand when it was read before.
    const known = cot === 'nt' ? pack.ncc.ten : pack.bao_gia?.[Number(cot)]?.ten
    const isConverted = !!quotation.ngoaiTe && boDau(known) === boDau(quotation.donVi)
    const isOther = !isSameFirmName(known ?? '', quotation.donVi)
    if (isOther && cot !== 'nt') {
      clearColumn(pack, Number(cot))
      if (known?.trim())
        done.formerFiles.push(...(pack.tep_bg ?? []).filter((one) => one.cot.includes(cot)).map(({ ten }) => ten))
    } else if (isOther) {
      done.otherSeller = quotation.donVi
      pack.ncc_can_kiem = detailsToCheck(pack.ncc)
    }
    for (const file of quotation.files) done.columnsOfFile.set(file, [...(done.columnsOfFile.get(file) ?? []), cot])

    const itemFor = (line: number, vat: number | '') => {
      const target = targets[rowTargets[line]!]
      if (!target) return add(blankItem(quotation.items[line]!, vat))
      if ('item' in target) return target.item
      const known = made.get(rowTargets[line]!)
      if (known) return known
      const isOwn = target.quotation === at && target.row === line
      const item = add(blankItem(choices[target.quotation]!.quotation.items[target.row]!, isOwn ? vat : ''))
      made.set(rowTargets[line]!, item)
      return item
    }

    let offered = 0
    for (const [line, row] of quotation.items.entries()) {
      if (isDiscount(row)) offered += lamTron(row.dg * row.sl)
      if (rowTargets[line] === SKIP_ROW) continue
      const typed = rates[line]!.replace('%', '').trim()
      const vat = typed && asNumber(typed)
      if (row.dgGom !== null && vat === '') {
        done.missingVat++
        continue
      }
      const printed = row.dgGom === null ? row.dg : lamTron(row.dgGom / (1 + Number(vat) / 100))
      const price = quotation.ngoaiTe ? 0 : Math.max(0, printed)
      offered += row.sl ? lamTron(price * row.sl) : row.tt
      const item = Object.assign(itemFor(line, vat), targets[rowTargets[line]!]?.countedAs)
      if (vat !== '') {
        if (isBlank(item.vat)) item.vat = vat
        else if (asNumber(item.vat) !== vat) done.otherVat++
      }
      // A price that could not be read leaves the cell empty: the one before it was another quotation's.
      const written = (before: GoodsLine['dg'] = '') => price || (isConverted ? before : '')
      if (cot === 'nt') item.dg = written(item.dg)
      else {
        const column = Number(cot)
        if (price && isCopiedPrice(pack, item, column) && isSameFirmName(pack.ncc.ten, quotation.donVi)) item.dg = price
        item.g = [0, 1, 2].map((one) => (one === column ? written(item.g?.[one]) : (item.g?.[one] ?? '')))
        if (row.kt) item.kt = [0, 1, 2].map((one) => (one === column ? row.kt : (item.kt?.[one] ?? '')))
      }
      if (price) done.pricesWritten++
    }
    const isWhole = quotation.items.every((row, line) => rowTargets[line] !== SKIP_ROW && !isDiscount(row))
    const printed = isWhole && !quotation.gomVat && quotation.tienHang
    takeSupplier(pack, cot, quotation, quotation.ngoaiTe ? 0 : printed || offered)
  }
  return done
}

/** Another firm takes the place: what it doesn't offer would else keep the price of the one before it. */
function clearColumn({ items }: ProcurementPackage, column: number) {
  for (const item of items) {
    item.g = [0, 1, 2].map((one) => (one === column ? '' : (item.g?.[one] ?? '')))
    item.kt = [0, 1, 2].map((one) => (one === column ? '' : (item.kt?.[one] ?? '')))
  }
}

function takeSupplier(
  pack: ProcurementPackage,
  columnKey: string,
  { donVi, so: number, ngay, ncc }: ReadQuotation,
  tong: number,
) {
  if (columnKey === 'nt') {
    if (donVi && !pack.ncc.ten.trim())
      Object.assign(pack.ncc, { ten: donVi.toLocaleUpperCase('vi'), ten_thuong: tidyCompanyName(donVi) })
    return
  }
  const heads = pack.bao_gia?.length ? pack.bao_gia : []
  pack.bao_gia = [0, 1, 2].map((column) =>
    column === Number(columnKey)
      ? { ...heads[column], ten: donVi, so: number, ngay, ncc: { ...ncc, ten: donVi }, tong }
      : (heads[column] ?? { ten: '' }),
  )
}
