/*
 * Draws the drivers' dialog on a seeded backend and clicks through it as a user would; drawNow
 * brings the page up to date before the boxes are read.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { openDrivers } from './dialog'

test('vehicles that were ticked for one driver are not ticked for the next one', async () => {
  const driver = (hoTen: string, ...vehicles: string[]) => {
    const email = `${hoTen}@test.example`
    return { [`driverProfiles/${email}`]: { email, hoTen, vehicles, authCreated: true } }
  }
  await withBackend({
    ...driver('an', '10A'),
    ...driver('binh', '10A'),
    'categoryVehicles/10A': { vehicleNo: '10A' },
    'categoryVehicles/12A': { vehicleNo: '12A' },
  })
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div>'
  await openDrivers()
  drawNow()
  const choose = (at: number) => {
    document.querySelectorAll<HTMLElement>('[title="Chọn xe được chạy"]')[at]!.click()
    drawNow()
  }
  const boxes = () => [...document.querySelectorAll<HTMLInputElement>('[name=vehicle]')]
  choose(0)
  // Unticks 10A and ticks 12A, without saving. If the next driver's pane reused these boxes, it
  // would show 12A instead of 10A.
  for (const box of boxes()) box.click()
  choose(1)
  expect(boxes().flatMap(({ checked, value }) => (checked ? value : []))).toEqual(['10A'])
})
