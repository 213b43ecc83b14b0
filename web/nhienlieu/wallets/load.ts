// Wallets and fills that wait for a holder, read at the page's start and after each change.
import { nothing } from 'lit-html'
import { failure, redraw } from '#components/screens'
import { FUEL_PENDING, FUEL_WALLETS, type FuelWallet, type PendingFill, WALLET_HOLDS } from '#records/fuel'
import { completeRecord } from '#utils/documents/complete'
import { collection, db, doc, type DocumentSnapshot, getDoc, getDocsFromServer, limit, query } from '#utils/db'
import { whenNetworkReturns } from '#utils/network'
import { me } from '#utils/me'
import { byText } from '#utils/text'
import { page } from '#nhienlieu/page'

export const MOST_PENDING = 1000

/** What could not be read: lists without an answer are not empty ones. */
export const failedReads = { dsVi: false, viToi: false, choGan: false }

async function attempt(name: keyof typeof failedReads, label: string, read: () => Promise<void>) {
  try {
    await read()
    failedReads[name] = false
  } catch (error) {
    console.error(label, error)
    failedReads[name] = true
  }
}

const walletIn = (found: DocumentSnapshot) => ({
  ...completeRecord<FuelWallet>(WALLET_HOLDS, found.data()!),
  id: found.id,
})

/** All wallets by their holders' names. Balances and what waits come from the server: the device's may be long spent. */
export async function readWallets() {
  const found = await getDocsFromServer(collection(db, FUEL_WALLETS))
  page.dsVi = found.docs.map(walletIn).sort(byText(({ hoTen }) => hoTen))
}

const napDsVi = async () => {
  if (me.sees('fuel.see')) await attempt('dsVi', 'ds ví', readWallets)
}

const napViToi = () =>
  attempt('viToi', 'ví của tôi', async () => {
    const own = await getDoc(doc(db, FUEL_WALLETS, me.id))
    page.viToi = own.exists() ? walletIn(own) : null
  })

const napChoGan = async () => {
  if (!me.sees('fuel.see')) return
  await attempt('choGan', 'chờ gán', async () => {
    const found = await getDocsFromServer(query(collection(db, FUEL_PENDING), limit(MOST_PENDING)))
    page.choGan = found.docs.map((one) => ({ ...(one.data() as PendingFill), id: one.id }))
  })
}

/** One wallet as it stands now: fills and colleagues move it while a page is open. */
export async function readWallet(uid: string) {
  const stored = await getDoc(doc(db, FUEL_WALLETS, uid))
  const wallet = stored.exists() ? walletIn(stored) : null
  if (uid === me.id) page.viToi = wallet
  if (wallet && me.sees('fuel.see'))
    page.dsVi = [...page.dsVi.filter(({ id }) => id !== uid), wallet].sort(byText(({ hoTen }) => hoTen))
}

/** After each call that changes wallets. */
export async function lamMoiVi() {
  await Promise.all([napDsVi(), napViToi(), napChoGan()])
  redraw()
}

/** The tabs count what waits, also those that show no wallets and offer no other try. */
whenNetworkReturns(() => Object.values(failedReads).some(Boolean) && lamMoiVi())

/** Before they have been read, nobody has none. */
export const areWalletsUnread = () => failedReads.dsVi && !page.dsVi.length

/** Said wherever wallets are shown or chosen. */
export const walletTrouble = (...names: (keyof typeof failedReads)[]) =>
  names.some((name) => failedReads[name])
    ? failure('Không tải được ví nhiên liệu.', 'Số đang hiển thị có thể thiếu hoặc cũ.', lamMoiVi)
    : nothing
