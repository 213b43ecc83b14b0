import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS } from '#records/laboratory'
import { setCurrentUser } from '#utils/current-user'
import { loadStaff } from '#chatluong/people/staff'
import { openStaffModal } from './staff-form'

test('the assignment of somebody who has left can be ended', async () => {
  const given = {
    userId: 'an',
    name: 'An',
    position: 'knvSVR',
    validFrom: '2026-01-01',
    permissions: { canInput: true },
  }
  const backend = await withBackend({
    [`${LAB_ASSIGNMENTS}/a`]: given,
    'categoryPersonnel/an': { hoTen: 'An', status: 'inactive' },
  })
  setCurrentUser('tester', { role: 'admin' })
  await loadStaff()
  await openStaffModal('a')
  const end = document.querySelector<HTMLInputElement>('#staffTo')!
  end.value = '2026-12-31'
  end.dispatchEvent(new Event('change', { bubbles: true }))
  document.querySelector<HTMLElement>('#staffModal .btn-primary')!.click()
  await vi.waitFor(() =>
    expect(backend.documents.get(`${LAB_ASSIGNMENTS}/a`)).toMatchObject({ ...given, validTo: '2026-12-31' }),
  )
})
