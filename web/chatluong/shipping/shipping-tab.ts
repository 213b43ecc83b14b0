// Deliveries and their quality certificates.
import { html } from 'lit-html'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { redraw } from '#components/screens'
import { ordersView } from './shipping-orders'
import { latexRegister, svrRegister } from './shipping-registers'
import { orders } from './shipping-store'

const parts = [
  { key: 'ctgh', label: '🚚 Chỉ thị giao hàng', view: ordersView, load: () => orders.load() },
  { key: 'svr', label: '📄 Sổ chứng chỉ SVR', ...svrRegister },
  { key: 'latex', label: '📄 Sổ chứng chỉ Latex', ...latexRegister },
]
/**
 * `read` is a function because `shown` is declared below and needs `linked` for its first value;
 * calling it before that line has run would throw.
 */
const linked = partInAddress({
  of: 'xuathang',
  keys: parts.map(({ key }) => key),
  read: () => shown.key,
  open: choose,
})
/**
 * An address that names no known part opens the first one.
 */
let shown: (typeof parts)[number] = parts.find(({ key }) => key === linked) ?? parts[0]!

export const open = () => void shown.load()

/**
 * An unknown key keeps the part that is shown. The redraw comes before the reading, so the tab
 * changes without waiting for the server.
 */
function choose(key: string) {
  shown = parts.find((part) => part.key === key) ?? shown
  redraw()
  open()
}

export const view = () =>
  html`${tabBar(parts, shown.key, choose, 'Xuất hàng và chứng chỉ')}
    <div>${shown.view()}</div>`
