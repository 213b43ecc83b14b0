// The label of a container: scanned, it shows strangers where the goods come from.
import { html } from 'lit-html'
import { openPrintSheet } from '#components/print/print-sheet'
import type { Container } from '#records/containers'
import { linesOf } from '#eudr/containers/core/shipped'
import { lotById } from '#eudr/lots/lot-store'
import { showNumber } from '#utils/numbers'
import { settings } from '#utils/settings'
import { isLatex } from './container-form'
import { containerBook } from './container-store'

/** The public trace page for a container. */
export const containerAddress = (code: string) =>
  `${new URL('trace-eudr', location.href).href}?code=${encodeURIComponent(code)}`

const summary = (container: Container) => {
  const { totalBales = 0, totalWeight = 0, destination } = container
  return [
    `${linesOf(container, lotById).length} lô`,
    ...(isLatex() ? [] : [`${totalBales} bành`]),
    `${showNumber(totalWeight)} kg`,
    ...(destination ? [destination] : []),
  ].join(' · ')
}

export async function printQR(id: string) {
  await containerBook.latest() // a label is stuck on as it was printed
  const container = containerBook.byId(id)
  if (!container) return
  const { toDataURL } = await import('qrcode')
  const qr = await toDataURL(containerAddress(container.containerCode), { margin: 1, width: 300 }).catch(() => '')
  const sheet = html`<section
    class="k-paper text-center"
    style="width:105mm;min-height:148mm;padding:8mm;font-family:var(--bs-font-sans-serif)"
  >
    <div class="fs-2 fw-bold">📦 ${container.containerCode}</div>
    ${qr ? html`<img src=${qr} alt="Mã QR container" style="width:62mm;height:62mm" />` : html`<p>QR lỗi</p>`}
    <p>${summary(container)}</p>
    <small class="text-secondary">Quét QR để truy xuất nguồn gốc EUDR · ${settings.brandName}</small>
  </section>`
  openPrintSheet({ sheets: [sheet], label: 'In tem', size: '105mm 148mm' })
}
