import { expect, test, vi } from 'vitest'
import { Permissions } from '#utils/account/permissions'
import { ALL } from '#utils/account/rights'
import { readCited } from './cited'

vi.mock('#utils/papers/pdf-reading', () => ({ pageTexts: async () => ['Theo TCVN 3769:2016'] }))

test('outside standards in a PDF are found only for who can enter them: others opened an empty dialog', async () => {
  const found = async (isAdmin: boolean) => {
    Permissions.take(isAdmin ? [ALL] : [])
    return (await readCited(new Blob(), 'd', { relatedDocs: [], clauses: [] })).standards.length
  }
  expect([await found(true), await found(false)]).toEqual([1, 0])
})
