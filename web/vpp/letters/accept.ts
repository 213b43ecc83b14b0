// A checked letter is accepted: the waiting order takes its lines, or it becomes an order of its own.
import { whenPageReturns } from '#utils/lists/coming-back'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type OrderLine, SUPPLY_LETTERS, SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { thisMoment } from '#utils/dates'
import { arrayUnion, db, deleteField, doc, runTransaction, serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { getMetadata, ref, storage, uploadBytes } from '#utils/server/files'
import { unaccented } from '#utils/text'
import { AWAITING_LETTER, AWAITS_ISSUE } from '#vpp/constants'
import { calculateItemChanges, countOf, outsideId } from '#vpp/core/lines'
import { freeCode } from '#vpp/orders/free-code'
import { historyEntry } from '#vpp/orders/history'
import { codeOf, takeStep } from '#vpp/orders/steps'
import { allDepartments, allPersonnel, allProducts, myRecord } from '#vpp/page'
import { areCountedAlike } from './core/matching'
import { keptOf } from './core/reading'
import {
  chosenSession,
  findDuplicates,
  isReady,
  type Letter,
  letters,
  matchAgain,
  checkAgain,
  vbTaiDonCho,
} from './batch'

/**
 * One line for each product; what the clerk dropped stays out. The quantity was signed for the unit of the order, or of the
 * letter: the catalogue may count by another one, or does so since. Five pieces and two boxes in one letter stay two lines.
 */
function acceptedLines(letter: Pick<Letter, 'lines'>, ordered: readonly OrderLine[] = []): OrderLine[] {
  const lines = new Map<string, OrderLine>()
  const kept = letter.lines.filter(({ isDropped, productId }) => !isDropped && productId)
  for (const { productId, ten, dvt, sl } of kept) {
    const product = allProducts.find(({ id }) => id === productId)
    const name = product?.name ?? ten
    const same = kept.filter((one) => one.productId === productId)
    const isMixed = same.some((one) => !areCountedAlike(one.dvt, dvt))
    const id = areCountedAlike(same[0]!.dvt, dvt) ? productId! : outsideId(`${name} ${dvt}`)
    const unit = (!isMixed && ordered.find((one) => one.productId === productId)?.unit) || dvt || product?.unit || ''
    const line = lines.get(id) ?? { productId: id, name, unit, quantity: 0 }
    line.quantity += sl
    lines.set(id, line)
  }
  return [...lines.values()]
}

function signedLetter({ reading, fileName, model }: Letter) {
  const { id: nhanBoi, name: nhanBoiTen } = myRecord()
  return { ...keptOf(reading!), tep: fileName, model, nhanLuc: thisMoment().toISOString(), nhanBoi, nhanBoiTen }
}

/** Who drew the letter up, when only one colleague of the department has that name. */
function requesterOf({ reading, department }: Letter) {
  const name = reading!.nguoi_lap
  const found = allPersonnel.filter((one) => one.department === department && unaccented(one.name) === unaccented(name))
  return { requesterId: found.length === 1 ? found[0]!.id : '', requesterName: found[0]?.name ?? name }
}

/** Whoever doubts the order reads it there; an earlier try may have brought it. */
async function keepFile({ hash, file }: Letter) {
  const place = ref(storage, `${SUPPLY_LETTERS}/${hash}`)
  const isThere = await getMetadata(place).catch(() => null)
  if (!isThere) await uploadBytes(place, file, { contentType: file.type || 'application/pdf' })
}

async function store(letter: Letter) {
  const { department, hash, reading, orderId, newId } = letter
  await keepFile(letter)
  const taken = (items: OrderLine[]) => ({
    status: AWAITS_ISSUE,
    items,
    itemCount: countOf(items),
    department,
    vbHash: hash,
    vbSo: reading!.so_van_ban,
    vanBanKy: signedLetter(letter),
  })
  const units = allDepartments.filter(({ name }) => name === department)
  const departmentId = units.length === 1 ? units[0]!.id : undefined // of two departments of one name nobody knows which
  const entry = (items: OrderLine[], stored?: SupplyOrder) =>
    historyEntry('approved', {
      level: 'Văn thư',
      notes: `Nhận văn bản đã ký${reading!.so_van_ban ? ` số ${reading!.so_van_ban}` : ''}`,
      changes: stored ? calculateItemChanges(stored.items, items) : null,
      oldStatus: stored?.status ?? '',
      newStatus: AWAITS_ISSUE,
    })
  if (orderId !== 'moi') {
    let code = ''
    await takeStep(orderId, (stored) => {
      if (!AWAITING_LETTER.includes(stored.status))
        return 'Đơn này không còn chờ văn bản ký: có thể đã nhận ở máy khác.'
      code = codeOf(stored)
      // Of two departments of one name the order itself knows which it is.
      const unit = stored.department === department ? stored.departmentId : departmentId
      const items = acceptedLines(letter, stored.items)
      const history = arrayUnion(entry(items, stored))
      return { ...taken(items), departmentId: unit ?? departmentId ?? deleteField(), history }
    })
    return code
  }
  const { id: sessionId = '', name: sessionName = '' } = chosenSession() ?? {}
  const items = acceptedLines(letter)
  const maDK = await freeCode(reading!.ma_dk)
  const place = doc(db, SUPPLY_ORDERS, newId)
  const now = serverTimestamp()
  await runTransaction(db, async (transaction) => {
    // An answer may have got lost on the way.
    if ((await transaction.get(place)).exists()) return
    const about = { sessionId, sessionName, ...requesterOf(letter), requesterEmail: '', maDK }
    transaction.set(place, {
      ...about,
      ...taken(items),
      ...(departmentId && { departmentId }),
      history: [entry(items)],
      createdAt: now,
      updatedAt: now,
    })
  })
  return maDK
}

export async function vbXacNhan(position: number) {
  const letter = letters[position]
  if (!letter || !isReady(letter)) return
  letter.state = 'saving'
  redraw()
  try {
    await findDuplicates(letter)
    letter.state = 'read'
    checkAgain(letter)
    if (!isReady(letter)) return showToast('Văn bản này vừa được nhận ở máy khác', 'warning')
    letter.state = 'saving'
    letter.acceptedInto = await store(letter)
    letter.state = 'accepted'
    for (const twin of letters) if (twin !== letter && twin.hash === letter.hash) twin.orderOfFile = letter.acceptedInto
    showToast(`Đã nhận văn bản — đơn ${letter.acceptedInto}`, 'success')
  } catch (error) {
    console.error('[VPP]', error)
    letter.state = 'read'
    showToast(`Lỗi nhận văn bản: ${reasonOf(error)}`, 'error')
  }
  await vbTaiDonCho()
  matchAgain()
}

/** An order that had taken a letter by mistake may have been deleted meanwhile: the letter is free for the right one. */
async function lookAgain() {
  const read = letters.filter(({ state }) => state === 'read')
  const failed = (error: unknown) => console.error('[VPP]', error)
  await Promise.all([vbTaiDonCho(), ...read.map((letter) => findDuplicates(letter).catch(failed))])
  matchAgain()
}

publish({ vbXacNhan })
whenPageReturns(lookAgain)
