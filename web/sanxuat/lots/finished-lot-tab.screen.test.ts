import { render } from 'lit-html'
import { afterEach, expect, test } from 'vitest'
import type { FinishedLot } from '#records/finished-lots'
import '#sanxuat/page'
import { modules, publish } from '#utils/modules'
import { lotBookState } from './factory-lots'
import { view } from './finished-lot-tab'
import { catalogs, lots } from './lot-book'

const { currentFactory } = modules
afterEach(() => {
  publish({ currentFactory })
  lotBookState.kept = false
  catalogs.baleTypes = []
  lots.length = 0
})

test('a lot is not called unclear while the page still reads how many bales make one', async () => {
  publish({ currentFactory: 'A1' })
  lotBookState.kept = true
  catalogs.baleTypes = [] // another file's page may have read them
  lots.push({ id: 'a', factory: 'A1', batchNM: '7', baleTypeId: 'b', totalBales: 5 } as FinishedLot)
  const page = document.createElement('div')
  const rows = () => {
    render(view(), page)
    return page.querySelector('#finishedLotsBody')?.textContent
  }
  await expect.poll(rows).toContain('7')
  expect(rows()).not.toContain('Không rõ')
  catalogs.baleTypes = [{ id: 'b', baleWeight: 35, balesPerPackage: 6, packagesPerLot: 2 }]
  expect(rows()).toContain('Chưa đủ')
})
