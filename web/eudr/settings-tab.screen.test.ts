import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { open, view } from './settings-tab'

test('a rule that is ticked while others are being saved stays ticked', async () => {
  await withBackend()
  Permissions.initFromUserData(setCurrentUser('admin', { role: 'admin' }))
  await Permissions.loadRights(20_000)
  document.body.innerHTML = '<div id="page"></div>'
  await open()
  show('page', view)
  drawNow()
  const boxes = () => [...document.querySelectorAll<HTMLInputElement>('#channelCfgBox [id^=cfg-]')]
  const [first, second] = boxes().map(({ checked }) => !checked)
  boxes()[0]!.click()
  const save = [...document.querySelectorAll('button')].find((one) => one.textContent!.includes('Lưu quy tắc kênh'))!
  save.click()
  boxes()[1]!.click()
  await vi.waitFor(() => expect(save.disabled).toBe(false))
  drawNow()
  expect(boxes()[0]!.checked).toBe(first)
  expect(boxes()[1]!.checked).toBe(second)
  forget('page')
  modules.currentUser = null
  Permissions.clearCache()
})
