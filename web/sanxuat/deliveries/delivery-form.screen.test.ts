/*
 * Fills in a new delivery note through the events of its fields and checks which plot ids get
 * stored. The backend holds a session A with p1 and p2, and save is clicked straight after that
 * session is chosen, with no wait between. The lookup of its plots is still running then, so the
 * stored note has both ids only if saving waits for it.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { DELIVERY_NOTES, type DeliveryNote, TAPPING_SESSIONS } from '#records/delivery-notes'
import { modules, publish } from '#utils/modules'
import { mapPlots } from '#sanxuat/gardens/company-plots'
import { openDelivery } from './delivery-form'

test('a note that is saved as soon as its session is chosen has the plots of that session', async () => {
  const before = { currentUser: modules.currentUser }
  publish({ currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' } })
  const { documents } = await withBackend({
    [`${TAPPING_SESSIONS}/a`]: { gardenId: 'Veloa', name: 'A', isActive: true, plotIds: ['p1', 'p2'] },
  })
  mapPlots.push({ id: 'p1', name: '1.1', squad: 'Veloa' } as (typeof mapPlots)[number])
  openDelivery()
  const modal = document.querySelector('#deliveryModal')!
  const enter = (name: string, value: string) => {
    const field = modal.querySelector<HTMLInputElement>(`[name=${name}]`)!
    field.value = value
    for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }))
  }
  enter('latexGross', '3900')
  enter('place', 'Veloa')
  // The session comes after the place, since a change of place empties the session again.
  enter('session', 'A')
  modal.querySelector<HTMLButtonElement>('.btn-primary')!.click()
  await expect
    .poll(() => documents.list<DeliveryNote>(DELIVERY_NOTES).map(({ data }) => data.plotIds))
    .toEqual([['p1', 'p2']])
  mapPlots.length = 0
  publish(before)
})
