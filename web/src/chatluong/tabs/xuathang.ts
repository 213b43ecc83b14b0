// Deliveries and their quality certificates.
import { html } from 'lit-html'
import { tabBar } from '#components/frame'
import { redraw } from '#components/screens'
import { ordersView } from '#src/chatluong/shipping/shipping-orders'
import { latexRegister, svrRegister } from '#src/chatluong/shipping/shipping-registers'
import { orders } from '#src/chatluong/shipping/shipping-store'

/**
 * Each part needs its own `view` and `load`; the two registers bring theirs by the spread.
 */
const parts = [
  { key: 'ctgh', label: '🚚 Chỉ thị giao hàng', view: ordersView, load: () => orders.load() },
  { key: 'svr', label: '📄 Sổ chứng chỉ SVR', ...svrRegister },
  { key: 'latex', label: '📄 Sổ chứng chỉ Latex', ...latexRegister },
]
/**
 * Lives as long as the module, so coming back to the tab shows the part chosen last.
 */
let shown = parts[0]!

export const open = () => void shown.load()

/**
 * An unknown key keeps the present part. The redraw comes first, so the new part stands before its
 * load has finished.
 */
function choose(key: string) {
  shown = parts.find((part) => part.key === key) ?? shown
  redraw()
  open()
}

export const view = () =>
  html`${tabBar(parts, shown.key, choose, 'Xuất hàng và chứng chỉ')}
    <div>${shown.view()}</div>`
