/*
 * Opens the rights dialog for a stand-alone user object and reads the text it draws.
 */
import { expect, onTestFinished, test } from 'vitest'
import { NhansuState } from '#nhansu/state'
import type { CurrentUser } from '#utils/current-user'
import { openMyPerms } from './my-permissions'

test('an auditor, whom the pages take for an administrator, does not read that he may do everything', () => {
  const before = NhansuState.currentUser
  onTestFinished(() => void (NhansuState.currentUser = before))
  // Both roles are set, so the dialog must name the real one and leave out the crown.
  NhansuState.currentUser = { id: 'g', uid: 'g', role: 'admin', _realRole: 'auditor' } as unknown as CurrentUser
  openMyPerms()
  const text = document.querySelector('.modal')!.textContent
  expect(text).toContain('auditor')
  expect(text).not.toContain('👑')
})
