/*
 * Runs the buyer catalog and the check before a deletion against a backend seeded with a few
 * documents. The first test signs in as a partner and reads back both the list in memory and what
 * is stored; the second needs only records that point to a contract.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { BALE_TYPES } from '#records/packaging'
import { FirestoreService } from '#utils/documents/firestore-service'
import { servedBy } from './contract-table'
import { buyers, loadBuyers, upsertBuyer } from './contract-store'

// The partner globals would otherwise still be set when the next test runs.
afterEach(() => vi.unstubAllGlobals())

test('a partner has a catalog of buyers of its own, and knows the types of bales', async () => {
  const documents = {
    'eudrBuyers/a': { name: 'Của công ty', tollPartnerId: '' },
    'eudrBuyers/b': { name: 'Của đối tác', tollPartnerId: 'buyers1' },
    'baleTypes/b33': { code: 'B33', baleWeight: 33.33 },
  }
  const backend = await withBackend(documents, {
    as: { uid: 'an', claims: { userType: 'partner', partnerId: 'buyers1' } },
  })
  vi.stubGlobal('eudrIsPartner', true)
  vi.stubGlobal('eudrPartnerId', 'buyers1')
  await loadBuyers(true)
  await upsertBuyer('Mới', 'Đức', '')
  expect(buyers.map(({ name }) => name)).toEqual(['Của đối tác', 'Mới'])
  // Two seeded and one added: the company's own buyer is still stored, though the partner's list
  // leaves it out.
  expect(backend.documents.list('eudrBuyers')).toHaveLength(3)
  expect(await FirestoreService.getDocs(BALE_TYPES)).toMatchObject([{ code: 'B33' }])
})

test('who deletes a contract reads which deliveries and containers would lose their buyer', async () => {
  await withBackend({
    'eudrDeliveryInstructions/d': { orderId: 'a', diCode: 'CT-1' },
    'eudrContainers/c': { orderId: 'a', containerCode: 'CONT-1' },
  })
  expect(await servedBy('a')).toContain('chỉ thị CT-1, container CONT-1')
  // Nothing names contract "b", so there is nothing to warn of.
  expect(await servedBy('b')).toBe('')
})
