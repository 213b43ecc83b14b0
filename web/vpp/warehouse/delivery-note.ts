// The note that goes with the goods: who handed out what, and who signs for it.
import { reasonOf } from '#utils/reason'
import { printInFrame } from '#components/print/print-frame'
import { showToast } from '#components/toast'
import { type StageEntry, SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDay, thisMoment } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { escapeHtml as e } from '#utils/html'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { settings } from '#utils/settings'
import type { DepartmentGroup } from '#vpp/core/by-department'
import { countOf, getAggregatedItemsForDept } from '#vpp/core/lines'
import { orderIn, receiverOf, codeOf } from '#vpp/orders/steps'

/**
 * The rules after PRINT_STYLES win over equal ones in it. The 24mm above the span in `.signs`
 * leave room for the signature over the printed name.
 */
const look = `
  @page { size: A4; margin: 18mm 15mm 15mm 20mm } ${PRINT_STYLES}
  body { font: 13pt/1.4 'Times New Roman', Tinos, serif; margin: 0 1px; color: #000 }
  h1 { font-size: 16pt; text-align: center; margin: 6mm 0 1mm }
  .mid { text-align: center }
  table { border-collapse: collapse; width: 100%; margin: 4mm 0 }
  th, td { border: 1px solid #000; padding: 1mm 2mm }
  .signs { display: flex; text-align: center; margin-top: 8mm }
  .signs div { flex: 1 }
  .signs span { display: block; margin-top: 24mm }`

/**
 * What noteMarkup and departmentNote fill in for the common layout. `heading`, `more` and the
 * names of the facts go into the page as markup, so data in them must be escaped by the caller;
 * note() escapes the title, code, values, goods and signers.
 */
interface Note {
  title: string
  heading: string
  /** Behind the day, under the heading. */
  code: string
  /** Names and values over the goods. */
  facts: [name: string, value: string | undefined][]
  goods: { name: string; unit: string; quantity: number }[]
  receiver: string
  issued: Pick<StageEntry, 'issuedAt' | 'issuedByName' | 'notes'>
  /** Markup under the goods. */
  more?: string
}

function note({ title, heading, code, facts, goods, receiver, issued, more = '' }: Note) {
  // With an empty `issued`, as on a slip printed before the handing out, the issuer stays blank to
  // be signed by hand and there is no line of notes.
  const { issuedAt, issuedByName = '', notes } = issued
  // Takes the shown day apart at its slashes: 05/03/2026 becomes "Ngày 05 tháng 03 năm 2026".
  // Without a day of issue the present one is used.
  const [day, month, year] = showDay(issuedAt || thisMoment()).split('/')
  const rows = goods.map(
    ({ name, unit, quantity }, at) =>
      `<tr><td class="mid">${at + 1}</td><td>${e(name)}</td><td class="mid">${e(unit)}</td><td class="mid">${showNumber(quantity)}</td><td></td></tr>`,
  )
  // An undefined value drops its line, while an empty one keeps the name with nothing behind it,
  // to be filled in by hand. The notes are the exception and vanish when empty too. So a
  // department slip without a receiver still prints "Người đại diện nhận: ".
  const lines = [...facts, ['Ghi chú', notes] as const].flatMap(([name, value]) =>
    value === undefined || (!value && name === 'Ghi chú') ? [] : `${name}: ${e(value)}`,
  )
  return `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${e(title)}</title><style>${look}</style></head><body>
<b>${e(settings.companyName.toUpperCase())}</b>
<h1>${heading}</h1>
<p class="mid">Ngày ${day} tháng ${month} năm ${year} – ${e(code)}</p>
<p>${lines.join('<br>')}</p>
<table><thead><tr><th>STT</th><th>Tên hàng</th><th>ĐVT</th><th>Số lượng</th><th>Ghi chú</th></tr></thead><tbody>${rows.join('')}<tr><td></td><td colspan="2"><b>Tổng cộng</b></td><td class="mid"><b>${showNumber(countOf(goods))}</b></td><td></td></tr></tbody></table>${more}
<div class="signs"><div><b>NGƯỜI NHẬN</b><br><i>(Ký, ghi rõ họ tên)</i><span>${e(receiver)}</span></div><div><b>THỦ KHO</b><br><i>(Ký, ghi rõ họ tên)</i><span>${e(issuedByName)}</span></div></div>
</body></html>`
}

/**
 * One order as a note. An empty session name is turned into undefined so that its line disappears,
 * and an order with no warehouse entry yet falls back to the present day and a blank issuer.
 */
function noteMarkup(order: SupplyOrder) {
  const { items, department, sessionName, approvals } = order
  const code = codeOf(order)
  return note({
    title: `Phiếu xuất kho ${code}`,
    heading: 'PHIẾU XUẤT KHO VĂN PHÒNG PHẨM',
    code: `Mã đơn: ${code}`,
    facts: [
      ['Đơn vị', department],
      ['Người nhận', receiverOf(order)],
      ['Đợt đăng ký', sessionName || undefined],
    ],
    goods: items.map(({ name, productName, unit, quantity }) => ({
      name: name || productName || '',
      unit: unit || 'Cái',
      quantity,
    })),
    receiver: receiverOf(order),
    issued: approvals?.warehouse ?? {},
  })
}

/** For a whole department: the goods together, and below who gets what of them. */
export function departmentNote(
  { department, orders }: Pick<DepartmentGroup, 'department' | 'orders'>,
  receiver = '',
  issued: Note['issued'] = {},
) {
  // One row per order, not per person: someone with two orders gets two rows, each with its code
  // and its own cell to sign. The text is escaped here because it reaches note() as finished
  // markup in `more`.
  const people = orders.map(
    ({ id, maDK, requesterName, items }) =>
      `<tr><td>${e(requesterName || '')}</td><td class="mid">${e(codeOf({ id, maDK }))}</td><td>${items.map((line) => `${e(line.productName || line.name)}: ${showNumber(line.quantity)} ${e(line.unit || 'Cái')}`).join('<br>')}</td><td></td></tr>`,
  )
  // The goods table holds the sums over all orders, the table below the shares: two orders of 2
  // and 3 reams give one line of 5 above and two rows beneath. The session is taken from the first
  // order, which suits groups read for a single session; with no orders its line is dropped.
  return note({
    title: `Phiếu phát ${department}`,
    heading: 'PHIẾU PHÁT VĂN PHÒNG PHẨM THEO ĐƠN VỊ',
    code: `${orders.length} đơn`,
    facts: [
      ['Đơn vị', department],
      ['Người đại diện nhận', receiver],
      ['Đợt đăng ký', orders[0]?.sessionName || undefined],
    ],
    goods: getAggregatedItemsForDept(orders).map(({ productName: name, unit, totalQuantity: quantity }) => ({
      name,
      unit,
      quantity,
    })),
    receiver,
    issued,
    more: `<table><thead><tr><th>Người đặt</th><th>Mã đơn</th><th>Phần của từng người</th><th>Ký nhận</th></tr></thead><tbody>${people.join('')}</tbody></table>`,
  })
}

/**
 * Reads the order from the server and not from the local cache, so the note carries the receiver
 * and issuer as stored now. The price is that it fails without a connection, which ends in the
 * toast below; a missing order has a message of its own.
 */
export async function printDelivery(id: string) {
  try {
    const order = orderIn(await getDocFromServer(doc(db, SUPPLY_ORDERS, id)))
    if (order) printInFrame('deliveryNote', noteMarkup(order))
    else showToast('Không tìm thấy đơn hàng', 'error')
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Không in được phiếu: ${reasonOf(error)}`, 'error')
  }
}

publish({ printDelivery })
