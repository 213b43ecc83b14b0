// Packages of a finished lot and their labels. They are made when labels are printed, not when a lot is saved.
import { html } from 'lit-html'
import { openPrintSheet } from '#components/print/print-sheet'
import { placeName, productName } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import { type Package, PACKAGES, type TrolleyShare } from '#records/packages'
import { EudrCompliance } from '#eudr/compliance'
import { lotYear } from '#sanxuat/lots/core/finished-lots'
import { collection, db, deleteField, getDocsFromServer, query, serverTimestamp, where } from '#utils/db'
import { showDay } from '#utils/dates'
import { type BatchOperation, FirestoreService } from '#utils/documents/firestore-service'
import { whenNetworkReturns } from '#utils/network'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { isOffline } from '#utils/documents/when-saved'
import { splitLot, weightOfBale } from './core/packages'

const BATCH_SIZE = 450

/** Bales of a trolley by the letter of the package. */
export type CrateCell = { trolleyNo: string | number; recordId?: string | null; muongNos?: number[] } & Record<
  string,
  unknown
>
export interface PackageOptions {
  /** All trolleys of the lot: a list, even an empty one, has the packages written anew. */
  crateAllocations?: readonly object[] | null
  /** Trolleys whose bales came in on top. What is known of the others stays, as far as their bales do. */
  added?: readonly object[]
  /** Numbers of trolleys whose bales were taken out again. */
  gone?: readonly string[]
  /** The lot is being made: it has no packages yet. */
  isNew?: boolean
}

async function write(operations: readonly BatchOperation[]) {
  for (let from = 0; from < operations.length; from += BATCH_SIZE)
    await FirestoreService.batchWrite(operations.slice(from, from + BATCH_SIZE))
}

async function read(lotId: string, hidden = false): Promise<Package[]> {
  const found = await FirestoreService.getDocs(PACKAGES, { where: [['lotId', '==', lotId]] })
  return (found as unknown as Package[]).filter(({ deletedAt }) => hidden || !deletedAt)
}

const trolleysIn = (letter: string, cells: readonly CrateCell[]) =>
  cells.flatMap((cell): TrolleyShare[] => {
    const soBanh = parseInt(String(cell[letter] ?? ''), 10)
    const { trolleyNo, muongNos = [], recordId = null } = cell
    return soBanh > 0 ? [{ trolleyNo, soBanh, muongNos, recordId }] : []
  })

/** "73~0213" is trolley 73 of 13 February. */
const trolleyOf = ({ trolleyNo }: TrolleyShare) => String(trolleyNo).split('~')[0]!

/** The first bales of a package; none of it when its packages were of another size. */
function stillIn(
  live: readonly Package[],
  split: readonly { letter: string; bales: number }[],
  gone: readonly string[] = [],
) {
  const last = Math.min(live.length, split.length) - 1
  const sizes = new Map(live.map(({ package: letter, bales }) => [letter, bales]))
  const same = split.every(({ letter, bales }, at) => at >= last || sizes.get(letter) === bales)
  return (letter: string, room: number) =>
    (same ? (live.find((one) => one.package === letter)?.trolleyAllocations ?? []) : []).flatMap((share) => {
      if (gone.includes(trolleyOf(share))) return []
      const bales = Math.min(share.soBanh, room)
      room -= bales
      return bales > 0 ? { ...share, soBanh: bales } : []
    })
}

/** A trolley that gave bales twice stands once: a lot may have been made smaller, and filled up again out of the same one. */
function joined(shares: readonly TrolleyShare[]): TrolleyShare[] {
  const trolleys = new Map<unknown, TrolleyShare>()
  for (const share of shares) {
    const { recordId, trolleyNo, soBanh, muongNos } = share
    const key = recordId ? `${recordId}|${trolleyNo}` : share // numbers begin again every day
    const same = trolleys.get(key)
    const all = same && { soBanh: same.soBanh + soBanh, muongNos: [...new Set([...same.muongNos, ...muongNos])] }
    trolleys.set(key, { ...share, ...all })
  }
  return [...trolleys.values()]
}

/** What makes the packages fit their lot: nothing where they do. */
async function changesFor(
  lot: FinishedLot,
  { crateAllocations, added, gone, isNew }: PackageOptions = {},
): Promise<BatchOperation[]> {
  const split = lot?.id ? splitLot(lot) : []
  if (!split.length) return []
  // A read that failed must not leave old packages beside the new ones.
  const live = isNew ? [] : await read(lot.id)
  const cells = Array.isArray(crateAllocations) ? (crateAllocations as CrateCell[]) : undefined
  const same =
    live.length === split.length &&
    split.every(({ letter, bales }) => live.some((one) => one.package === letter && one.bales === bales))
  if (!cells && !added && same) return []
  const before = stillIn(live, split, gone)
  function trolleysOf(letter: string, bales: number) {
    const fresh = trolleysIn(letter, cells ?? (added as CrateCell[] | undefined) ?? [])
    const count = fresh.reduce((sum, { soBanh }) => sum + soBanh, 0)
    return cells ? fresh : joined([...before(letter, bales - count), ...fresh])
  }
  const shared = {
    lotId: lot.id,
    lotCode: lot.code ?? '',
    baleWeight: weightOfBale(lot),
    product: lot.product ?? '',
    coc: lot.coc || null,
    materialType: lot.materialType ?? '',
    productionDate: lot.productionDate ?? '',
    plotCodes: lot.declaredSource?.plotCodes ?? [],
  }
  return [
    ...live.map(({ id }): BatchOperation => ({ type: 'delete', collection: PACKAGES, docId: id })),
    ...split.map(({ letter, seq, bales, weight }): BatchOperation => {
      const docId = `${lot.id}-${letter}`
      const trolleyAllocations = trolleysOf(letter, bales)
      const data = { ...shared, kienId: docId, package: letter, seq, bales, weight }
      const withTrolleys = trolleyAllocations.length ? { ...data, trolleyAllocations } : data
      return { type: 'create', collection: PACKAGES, docId, data: withTrolleys }
    }),
  ]
}

const generateForLot = async (lot: FinishedLot, options?: PackageOptions) => write(await changesFor(lot, options))

/** The public page that shows where this package comes from. */
export const traceAddress = (lotId: string, letter: string) =>
  `${new URL('trace-eudr', location.href).href}?lot=${encodeURIComponent(lotId)}&pkg=${encodeURIComponent(letter)}`

const row = (name: string, value: unknown) =>
  value
    ? html`<dt>${name}</dt>
        <dd>${value}</dd>`
    : ''

async function printForLot(lotId: string, { lot, crateAllocations }: PackageOptions & { lot: FinishedLot }) {
  // Who may only look still prints what there is; of a lot that has left, so does everybody.
  if (me.writes)
    await generateForLot({ ...lot, id: lotId }, { crateAllocations }).catch((error: { code?: string }) => {
      if (error.code !== 'permission-denied') throw error
    })
  const { toDataURL } = await import('qrcode')
  const labels = await Promise.all(
    splitLot(lot).map(async (one) => ({
      ...one,
      qr: await toDataURL(traceAddress(lotId, one.letter), { margin: 1, width: 360 }),
    })),
  )
  const sheets = labels.map(
    ({ letter, bales, weight, qr }) =>
      html`<section class="k-paper text-center" style="width:105mm;min-height:148mm;padding:6mm">
        <div class="fs-5 fw-semibold">${productName(lot.product)}</div>
        <div class="fs-1 fw-bold lh-1">${lot.code} · ${letter}</div>
        <img src=${qr} alt="Mã QR kiện ${letter}" style="width:62mm;height:62mm" />
        <dl class="k-facts text-start mx-auto" style="max-width:80mm">
          ${
            // Numbers begin again each year, at each factory.
            row('Nhà máy', placeName(lot.factory ?? ''))
          }
          ${row('Số lô của năm', lotYear(lot))} ${row('Số bành', bales)}
          ${row('Khối lượng', weight && `${showNumber(weight, 2)} kg`)}
          ${row('Ngày sản xuất', showDay(lot.productionDate))} ${row('Chứng chỉ', EudrCompliance.cocLabel(lot.coc))}
        </dl>
      </section>`,
  )
  openPrintSheet({ sheets, label: `In ${sheets.length} tem`, size: '105mm 148mm' })
}

/** Lots whose packages are still to be hidden, or shown: the device may know only some of them. */
const behind = new Map<string, boolean>()
whenNetworkReturns(() => behind.forEach((deleted, lotId) => void EudrBales.setDeletedByLot(lotId, deleted)))

export const EudrBales = {
  /** The packages of a lot; hidden ones on request. */
  async getByLot(lotId: string, hidden = false): Promise<Package[]> {
    try {
      return await read(lotId, hidden)
    } catch (error) {
      console.warn('[EUDR] kiện getByLot:', (error as Error).message)
      return []
    }
  },
  changesFor,
  generateForLot,
  /** Hides or shows the packages with their lot; never fails, but may wait for the network. Answers how many there were. */
  async setDeletedByLot(lotId: string, deleted: boolean): Promise<number> {
    if (!lotId) return 0
    behind.set(lotId, deleted)
    try {
      const found = await getDocsFromServer(query(collection(db, PACKAGES), where('lotId', '==', lotId)))
      if (behind.get(lotId) !== deleted) return 0 // changed meanwhile
      const data = { deletedAt: deleted ? serverTimestamp() : deleteField() }
      await write(
        found.docs.map(({ id }): BatchOperation => ({ type: 'update', collection: PACKAGES, docId: id, data })),
      )
      behind.delete(lotId)
      return found.size
    } catch (error) {
      if (!isOffline(error)) behind.delete(lotId)
      console.warn('[EUDR] setDeletedByLot:', (error as Error).message)
      return 0
    }
  },
  printForLot,
}

publish({ EudrBales })
