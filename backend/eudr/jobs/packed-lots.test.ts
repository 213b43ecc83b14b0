/*
 * Changes the weight of a packed lot and reads its containers, then packs a lot where containers
 * do not ship from the warehouse. Lots and containers correct each other through jobs on both
 * records, so the tests look at both sides.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { CHANNELS } from '#records/channels'
import { db, doc, setDoc, updateDoc } from '#utils/db'

test('a lot weighed anew weighs the same in its containers, until these are declared or have left', async () => {
  const lot = { factory: 'A1', code: '7', totalBales: 100, baleWeight: 35, totalWeight: 3500, eudrShippedBales: 50 }
  // 25 bales of 35 kg are 875 kg, and with the 35 kg of the other lot 910.
  const container = (diId: string) => ({
    containerCode: diId,
    diId,
    lotIds: ['l', 'other'],
    lotEntries: [
      { lotId: 'l', bales: 25, weight: 875 },
      { lotId: 'other', bales: 1, weight: 35 },
    ],
    totalWeight: 910,
  })
  const { documents } = await withBackend({
    'eudrFinishedLots/l': lot,
    'eudrContainers/open': container('open'),
  })
  await updateDoc(doc(db, 'eudrFinishedLots/l'), { baleWeight: 33, totalWeight: 3300 })
  // 25 × 33 = 825, and 825 + 35 = 860. The other lot's line keeps its weight, and the corrected
  // container in turn tells the lot what it has shipped.
  expect(documents.get('eudrContainers/open')).toMatchObject({ lotEntries: [{ weight: 825 }, {}], totalWeight: 860 })
  expect(documents.get('eudrFinishedLots/l')).toMatchObject({ eudrShippedWeight: 825 })
  await updateDoc(doc(db, 'eudrFinishedLots/l'), { totalWeight: 3000 }) // less than its bales should weigh
  // 3000 kg over 100 bales are 30 each, below the stated 33: 25 × 30 + 35 = 785.
  expect(documents.get('eudrContainers/open')).toMatchObject({ totalWeight: 785 })

  documents.set('eudrDDS/d', { diId: 'filed', status: 'submitted' })
  documents.set('eudrContainers/filed', container('filed'))
  documents.update('eudrFinishedLots/l', { baleWeight: 30 }) // people may not
  expect(documents.get('eudrContainers/filed')).toMatchObject({ totalWeight: 910 })
})

test('where packing is no shipping, a lot says all the same that it lies in a container: it takes no more bales', async () => {
  const { documents } = await withBackend({
    [CHANNELS]: { globals: { containerShipsWarehouse: false } },
    'eudrFinishedLots/l': { code: '7', totalBales: 100 },
  })
  const packed = { containerCode: 'C', lotIds: ['l'], lotEntries: [{ lotId: 'l', bales: 25, weight: 875 }] }
  await setDoc(doc(db, 'eudrContainers/c'), packed)
  // With the setting off, the lot gets only the number of containers that hold it, here 1, and no
  // shipped bales or kilograms.
  expect(documents.get('eudrFinishedLots/l')).toMatchObject({ packVersion: 1 })
})
