import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { ALL_TOKENS, LAST_TOKEN } from '#records/push'
import { db } from '#utils/db'
import { FCMHandler, saveLastToken } from './push'

test('a person has all browsers in one list; signing out takes only this one away', async () => {
  const backend = await withBackend(
    { [`${ALL_TOKENS}/lan`]: { tokens: ['phone'] } },
    { as: { uid: 'lan', role: 'user' } },
  )
  vi.stubGlobal('navigator', { userAgent: 'Android' })
  FCMHandler.db = db
  FCMHandler.currentToken = 'desk'
  try {
    await FCMHandler.saveTokenToFirestore('lan', 'desk')
    await FCMHandler.saveTokenToFirestore('lan', 'desk')
    await saveLastToken('lan', { token: 'desk', app: 'sanluong' })
    expect(backend.documents.get(`${ALL_TOKENS}/lan`)!.tokens).toEqual(['phone', 'desk'])

    await FCMHandler.removeToken('lan')
    expect(backend.documents.get(`${ALL_TOKENS}/lan`)!.tokens).toEqual(['phone'])
    expect(backend.documents.get(`${LAST_TOKEN}/lan`)).not.toHaveProperty('token')
    expect(FCMHandler.currentToken).toBeNull()

    await FCMHandler.saveTokenToFirestore('another', 'desk') // not one's own record: logged, never thrown
    expect(backend.documents.get(`${ALL_TOKENS}/another`)).toBeNull()
  } finally {
    FCMHandler.db = null
  }
})
