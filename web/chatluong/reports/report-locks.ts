// Lots whose results are published: their rows on the test sheets are locked, and nobody deletes or renumbers them.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { PUBLISHED_LOTS, type PublishedLots } from '#records/quality-reports'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import { labLots } from '#chatluong/samples/samples'
import { answered, collection, db, getDocs, onSnapshot, type QuerySnapshot } from '#utils/db'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'

let known: ReadonlySet<LotKey> | undefined
const lotsIn = ({ docs }: QuerySnapshot) =>
  new Set(docs.flatMap((year) => Object.keys((year.data() as PublishedLots).lots).map((lot) => `${year.id}/${lot}`)))

let isOld = false
let follows = false
/** The head publishes and withdraws lots while testers have their sheets open. */
function follow() {
  if (follows) return
  follows = true
  onSnapshot(
    collection(db, PUBLISHED_LOTS),
    (now) => {
      if (now.metadata.fromCache || String([...lotsIn(now)]) === String([...(known ?? [])])) return
      isOld = true
      changed('published')
    },
    () => {
      follows = false
      isOld = true // nobody tells of changes any more
    },
  )
}

/** The lots of published reports by their keys, "2026/57"; fails when they cannot be read. */
export async function loadPublishedLots(force = false): Promise<ReadonlySet<LotKey>> {
  if (known && !force && !isOld) return known
  isOld = false
  known = lotsIn(answered(await getDocs(collection(db, PUBLISHED_LOTS))))
  publish({ _qcPubPkns: known })
  follow()
  return known
}

/** By the key, or by the number alone: then its latest lot is meant. */
export function isLotPublished(lot: unknown) {
  const latest = String(lot).includes('/') ? undefined : labLots().latest(lot)
  return !!known?.has(latest ? lotKey(latest) : String(lot))
}

/** Rows are locked as soon as it is known which. The server refuses changes in any case. */
export async function lockPublishedRows(force = false) {
  try {
    await loadPublishedLots(force)
  } catch (error) {
    console.warn('[khoá công bố] không đọc được phiếu:', (error as Error).message)
  }
  redraw()
}

export const LOT_IS_PUBLISHED = 'Lô đã công bố — muốn sửa thì rút lô khỏi phiếu công bố (tab Báo cáo công bố)'
export const lockNote = (count: number) =>
  html`<p class="alert alert-success mb-0 py-2" id="svrPubLockNote" ?hidden=${!count}>
    ${
      count
        ? html`🔒 <b>${count} dòng</b> thuộc lô đã công bố nên bị khoá. Muốn sửa: tab <b>Báo cáo công bố</b> → mở phiếu
            → <b>Rút lô khỏi phiếu</b>.`
        : nothing
    }
  </p>`

publish({
  _qcLoadPublishedPkns: loadPublishedLots,
  _qcIsLotPublished: isLotPublished,
  _qcLockPublishedRows: lockPublishedRows,
})
declare module '#utils/news' {
  interface News {
    /** Other lots are published now: `loadPublishedLots` says which. */
    published: void
  }
}
