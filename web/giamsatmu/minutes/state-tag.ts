// How far minutes are: a draft, waiting for signatures, closed.
import { html } from 'lit-html'

const stateNames: Record<string, [label: string, look: string]> = {
  nhap: ['📝 Bản nháp', 'k-st'],
  choKy: ['✍ Chờ ký', 'k-st warn'],
  hoanThanh: ['🔒 Hoàn thành', 'k-st ok'],
}
export const stateTag = (state: string) => {
  const [label, look] = stateNames[state] ?? [state, 'k-st']
  return html`<span class=${look}>${label}</span>`
}
