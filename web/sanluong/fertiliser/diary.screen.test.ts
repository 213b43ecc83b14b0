import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { FERTILISER_CONFIG, FERTILISER_DIARY, FERTILISER_PLANS } from '#records/fertiliser'
import { publish } from '#utils/modules'
import { emptyConfig } from './config'
import { moNK } from './diary'
import { loadYear } from './programme'

const press = (name: string) =>
  vi.waitFor(() => {
    drawNow()
    const found = [...document.querySelectorAll('button')].find((one) => one.textContent!.includes(name))
    expect(found, name).toBeDefined()
    found!.click()
  })

test('who corrects the diary hears that it is stored', async () => {
  const lot = { nam: 2026, loCode: 'VA1.2010', loKey: 'VA1.2010', doi: 'VA' }
  const { documents } = await withBackend({
    [`${FERTILISER_PLANS}/p`]: { ...lot, vc: 'KD', cocau: 'VC', dt: 10 },
    [`${FERTILISER_CONFIG}/2026`]: emptyConfig(2026),
    [`${FERTILISER_DIARY}/d`]: { ...lot, ngay: '2026-03-02', lan: 1, bao: [5, 0, 0, 0], dtBon: 4, createdBy: 'tester' },
  })
  const tell = vi.fn()
  publish({ showToast: tell, currentUser: { id: 'tester', role: 'admin' } })
  await loadYear(2026)
  moNK('d')
  await press('Lưu nhật ký')
  await press('Vẫn lưu')
  await vi.waitFor(() => expect(document.querySelector('textarea')).not.toBeNull())
  const reason = document.querySelector('textarea')!
  reason.value = 'Ghi nhầm'
  reason.dispatchEvent(new Event('input', { bubbles: true }))
  await press('Xác nhận')
  await vi.waitFor(() => expect(tell).toHaveBeenCalledWith('Đã lưu nhật ký bón lô VA1.2010.', 'success'))
  expect(documents.get(`${FERTILISER_DIARY}/d`)).toMatchObject({ bao: [5, 0, 0, 0] })
})
