// An order beside the one that the same person sent in the session before.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { showToast } from '#components/toast'
import { SUPPLY_ORDERS, SUPPLY_SESSIONS, type SupplyOrder, type SupplySession } from '#records/supplies'
import { instantOf, thisMoment } from '#utils/dates'
import { answered, collection, db, doc, getDoc, getDocs, limit, orderBy, type Query, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { countOf, getAggregatedItemsForDept } from '#vpp/core/lines'

async function firstOf<Found>(from: Query) {
  const found = answered(await getDocs(from)).docs[0]
  return found && { ...(found.data() as Found), id: found.id }
}

export async function compareWithPrevious(id: string) {
  try {
    const order = (await getDoc(doc(db, SUPPLY_ORDERS, id))).data() as SupplyOrder | undefined
    if (!order) return showToast('Không tìm thấy đơn hàng', 'error')
    const sessions = collection(db, SUPPLY_SESSIONS)
    const current = order.sessionId
      ? ((await getDoc(doc(sessions, order.sessionId))).data() as SupplySession | undefined)
      : undefined
    const before = where('createdAt', '<', instantOf(current?.createdAt ?? null) ?? thisMoment())
    const previous = await firstOf<SupplySession>(query(sessions, before, orderBy('createdAt', 'desc'), limit(1)))
    if (!previous) return showToast('Không có đợt trước để so sánh', 'warning')
    const theirs = [where('sessionId', '==', previous.id), where('requesterId', '==', order.requesterId)]
    const earlier = await firstOf<SupplyOrder>(query(collection(db, SUPPLY_ORDERS), ...theirs, limit(1)))
    showCompareModal({ ...order, id }, earlier, current ?? {}, previous)
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi khi so sánh đơn: ${reasonOf(error)}`, 'error')
  }
}

function showCompareModal(
  order: SupplyOrder,
  earlier: SupplyOrder | undefined,
  session: Partial<SupplySession>,
  previous: SupplySession,
) {
  const [now, then] = [order, earlier ?? {}].map(
    (one) => new Map(getAggregatedItemsForDept([one]).map((sum) => [sum.key, sum])),
  )
  const keys = [...new Set([...now!.keys(), ...then!.keys()])]
  openDialog({
    id: 'compareModal',
    size: 'lg',
    title: `🔄 So sánh đơn của ${order.requesterName}`,
    body: () =>
      html`${earlier ? '' : html`<p class="alert alert-info">Người này không có đơn trong đợt trước.</p>`}
        <div class="k-scroll">
          <table class="table k-table">
            <thead>
              <tr>
                <th>Sản phẩm</th>
                <th class="k-num text-wrap">${previous.name || 'Đợt trước'}</th>
                <th class="k-num text-wrap">${session.name || order.sessionName || 'Đợt này'}</th>
                <th class="k-num text-wrap">Chênh lệch</th>
              </tr>
            </thead>
            <tbody>
              ${keys.map((key) => {
                const [was, is] = [then!.get(key)?.totalQuantity ?? 0, now!.get(key)?.totalQuantity ?? 0]
                return html`<tr>
                  <td class="text-wrap">${(now!.get(key) ?? then!.get(key))!.productName}</td>
                  <td class="k-num">${was || ''}</td>
                  <td class="k-num">${is || ''}</td>
                  <td class="k-num">${is > was ? `+${is - was}` : is - was || ''}</td>
                </tr>`
              })}
            </tbody>
            <tfoot>
              <tr>
                <td class="text-wrap">TỔNG SỐ LƯỢNG:</td>
                <td class="k-num">${countOf(earlier?.items)}</td>
                <td class="k-num">${countOf(order.items)}</td>
                <td></td>
              </tr>
            </tfoot>
          </table>
        </div>`,
  })
}

publish({ compareWithPrevious })
