/*
 * Checks that the recent patrols leave out what another user kept on the same device. The queue
 * answers two patrols of today, one by 'p' and one by 'colleague', and the list is loaded as 'p'.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { today } from '#utils/dates'
import { modules, publish } from '#utils/modules'

const kept = ['p', 'colleague'].map((patrolBy) => ({
  documentId: patrolBy,
  patrolBy,
  patrolDate: today(),
  patrolTime: new Date().toISOString(),
  employeeName: `seen by ${patrolBy}`,
}))
// `offlineDB` has to be truthy, or `onDevice` would not ask the queue at all.
vi.mock(import('#diemdanh/offline/store'), async (original) => ({
  ...(await original()),
  offlineDB: {} as never,
  waiting: () => ({ all: () => Promise.resolve(kept) }) as never,
}))

test('a shared telephone shows nobody whom his colleague has checked', async () => {
  await withBackend({}, { as: { uid: 'p', role: 'user' } })
  const before = modules.currentUser
  publish({ currentUser: { uid: 'p', id: 'p', name: 'Kiểm', role: 'user' } })
  document.body.innerHTML = '<div id="patrolRecent"></div>'
  try {
    const { loadRecentPatrols } = await import('./recent')
    await loadRecentPatrols()
    await vi.waitFor(() => expect(document.body.textContent).toContain('seen by p'))
    // Stands after the wait, since a page still empty would pass it too.
    expect(document.body.textContent).not.toContain('seen by colleague')
  } finally {
    publish({ currentUser: before })
  }
})
