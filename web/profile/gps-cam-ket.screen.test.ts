/*
 * Checks how `GpsCamKet` gets a person's choice, through real dialogs in the page and a stubbed
 * `fetch`. One test makes two calls overlap; the other lets `trangThai` succeed first and then
 * cuts the network, so that `yeuCau` has only what is on the device.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { auth } from '#utils/server/backend'
import { GpsCamKet } from './gps-cam-ket'

const notice = { phienBan: '2', tieuDe: 'Thông báo', vanBan: 'Nội dung' }
const choice = { luaChon: 'agree', hopLe: true, phienBan: '2', luc: '2026-10-28T01:00:00Z', maBanGhi: 'VT', hash: 'ab' }
/**
 * Takes the last button with that label in the document, and throws when there is none.
 */
const press = (label: string) =>
  [...document.querySelectorAll('button')]
    .filter((button) => button.textContent.trim() === label)
    .at(-1)!
    .click()

function server(answer: () => Response) {
  vi.spyOn(auth, 'currentUser', 'get').mockReturnValue({ uid: 'lan', getIdToken: async () => 'token' } as never)
  const fetch = vi.fn(async () => answer())
  vi.stubGlobal('fetch', fetch)
  return fetch
}
// A choice kept by one test would otherwise answer for the next.
afterEach(() => localStorage.clear())

test('two callers at once share one request and one notice', async () => {
  const fetch = server(() => Response.json({ result: { hienTai: null, noiDung: notice } }))
  const answers = Promise.all([GpsCamKet.yeuCau(), GpsCamKet.yeuCau()])
  await vi.waitFor(() => expect(document.querySelectorAll('[role=dialog]')).toHaveLength(1))
  press('Để sau')
  expect(await answers).toEqual([null, null])
  expect(fetch).toHaveBeenCalledTimes(1)
})

test.each([
  ['a valid choice counts', true, 'agree'],
  ['one under an old notice does not', false, null],
])('without a network, on the device: %s', async (_, hopLe, expected) => {
  server(() => Response.json({ result: { hienTai: { ...choice, hopLe }, noiDung: notice } }))
  await GpsCamKet.trangThai()
  server(() => {
    throw new TypeError('Failed to fetch')
  })
  // Not awaited yet: where no choice counts, the answer comes only after the dialog is closed
  // below.
  const answer = GpsCamKet.yeuCau()
  if (!expected) {
    await vi.waitFor(() => expect(document.body.textContent).toContain('Không có mạng — kiểm tra kết nối rồi thử lại.'))
    press('Đóng')
  }
  expect(await answer).toBe(expected)
})
