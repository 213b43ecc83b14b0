// Customer groups and vehicles, read at the page's start, and the state of the pump controller, which is followed.
import { nothing } from 'lit-html'
import { failure, redraw } from '#components/screens'
import { type CatalogAdditions, type ControllerStatus, FUEL_CATALOGS, FUEL_STATUS } from '#records/fuel'
import { db, doc, getDoc, onSnapshot } from '#utils/db'
import { page } from '#nhienlieu/page'

let hong = false

export async function napBoSung() {
  try {
    page.boSung = ((await getDoc(doc(db, FUEL_CATALOGS, 'boSung'))).data() as CatalogAdditions | undefined) ?? {}
    hong = false
  } catch (error) {
    console.error('danh mục bổ sung', error)
    hong = true
  }
  redraw()
}

/** Said where groups are shown. */
export const catalogueTrouble = () =>
  hong ? failure('Không đọc được nhóm khách hàng và danh mục xe.', 'Kiểm tra mạng rồi thử lại.', napBoSung) : nothing

let watched: Promise<void> | undefined
let clock: unknown
let silent = false

let isKnown = false
/** Before the first answer nobody can say which pumps are connected. */
export const statusKnown = () => isKnown

/** Follows the controller's state: a page that stays open would soon take every pump for silent. */
export function napIPS() {
  clock ??= setInterval(redraw, 60_000) // a pump that falls silent sends nothing
  watched ??= new Promise((done) => {
    const told = (failed: boolean) => {
      silent = failed
      redraw()
      done()
    }
    onSnapshot(
      doc(db, FUEL_STATUS, 'ipsTrangThai'),
      (found) => {
        isKnown = true
        page.ttIPS = (found.data() as ControllerStatus | undefined) ?? {}
        told(false)
      },
      (error) => {
        console.warn('IPS trạng thái', error)
        watched = undefined
        told(true)
      },
    )
  })
  return watched
}

export const statusTrouble = () =>
  silent ? failure('Không đọc được tình trạng cột bơm.', 'Kiểm tra mạng rồi thử lại.', napIPS) : nothing
