import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { show } from '#components/screens'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { INSTRUCTIONS } from '#records/orders'
import { openModal } from './container-form-view'

test('who looks for a lot that has left by a voucher, or lies in another container, reads why it is not offered', async () => {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  show('page', () => '')
  const lot = { factory: 'A1', product: 'SVR3L', baleWeight: 35, totalBales: 144, status: 'packed' }
  await withBackend({
    [`${INSTRUCTIONS}/di`]: { diCode: 'CT-1', product: 'SVR3L', factory: 'A1', channel: 'eudr' },
    [`${FINISHED_LOTS}/gone`]: { ...lot, code: '191', leftBeside: [{ units: 144 }] },
    [`${FINISHED_LOTS}/here`]: { ...lot, code: '192' },
    [`${FINISHED_LOTS}/packed`]: { ...lot, code: '193' },
    [`${CONTAINERS}/c`]: { containerCode: 'CONT-1', lotIds: ['packed'] },
  })
  await openModal()
  const type = (selector: string, value: string) => {
    const field = document.querySelector<HTMLInputElement>(selector)!
    field.value = value
    for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }))
  }
  const shown = () => document.querySelector('#containerModal')!.textContent!.replace(/\s+/g, ' ')
  type('#containerDi', 'di')
  await vi.waitFor(() => expect(shown()).toContain('192'))
  expect(shown()).not.toContain('191')
  type('#containerLotFilters input', '191')
  await vi.waitFor(() => expect(shown()).toContain('Phiếu kho đã xuất lô 191.'))
  type('#containerLotFilters input', '193')
  await vi.waitFor(() => expect(shown()).toContain('Lô 193 đã ở trong CONT-1'))
})
