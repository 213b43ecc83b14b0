import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { gardenStopped } from './plot-screening'
import { screenPlots, tellResult } from './screening-run'

const last = 'Mở DevTools → Console để xem nguyên văn phản hồi.'
const stopped =
  'Hàm không trả về nội dung — nhiều khả năng chạy quá 540 giây (vườn quá nhiều lô) và bị dừng giữa chừng.'

test.each([
  [502, { error: 'Whisp lỗi', detail: 'Hết hạn mức' }, ['Nguyên nhân: Hết hạn mức']],
  [200, { error: 'Whisp lỗi' }, ['Nguyên nhân: Whisp lỗi']],
  [502, undefined, [stopped]],
  [403, undefined, []],
])('an answer %s %o is told as a failure with its cause', async (status, body, cause) => {
  await withBackend()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const showAlert = vi.fn()
  vi.stubGlobal('showAlert', showAlert)
  vi.stubGlobal('fetch', async () => new Response(body ? JSON.stringify(body) : '<html>', { status }))
  expect(await screenPlots('scope=company', gardenStopped)).toBeUndefined()
  expect(showAlert).toHaveBeenCalledWith([`❌ Whisp thất bại — HTTP ${status}`, ...cause, last].join('\n\n'))
})

test('a page without dialogs gets the result in short', () => {
  const showToast = vi.fn()
  vi.stubGlobal('showToast', showToast)
  vi.stubGlobal('showAlert', undefined)
  const words = { head: '', red: '', clear: '', short: (red: number, total: number) => `${red} / ${total}` }
  tellResult({ total: 9, red: 1, green: 8, skipped: 0, checkedAt: '' }, words)
  tellResult(undefined, words)
  expect(showToast.mock.calls).toEqual([
    ['1 / 9', 'warning'],
    ['0 / 0', 'success'],
  ])
})
