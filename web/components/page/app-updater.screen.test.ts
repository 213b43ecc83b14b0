import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { keepOnDevice } from '#utils/device-store'
import { modules } from '#utils/modules'
import type { NativeUpdater } from '#utils/page/native'
import { settings } from '#utils/settings'
import { ApkUpdater, startAppUpdater } from './app-updater'

const said: string[] = []
const steps: string[] = []
let allowed = true

function begin(installed: number, feed: object) {
  said.length = steps.length = 0
  localStorage.clear()
  modules.showToast = ((text: string) => said.push(text)) as typeof modules.showToast
  modules.NativeUpdater = {
    getAppInfo: async () => ({ versionName: `1.${installed}`, versionCode: installed }),
    canInstall: async () => ({ allowed }),
    openSettings: async () => steps.push('settings'),
    addListener: async () => ({ remove: () => steps.push('stop listening') }),
    download: async ({ url }) => {
      steps.push(url)
      return { path: '/tmp/app.apk' }
    },
    install: async ({ path }) => steps.push(path),
  } satisfies NativeUpdater
  vi.stubGlobal('fetch', async () => new Response(JSON.stringify(feed)))
}
const buttons = () => [...document.querySelectorAll<HTMLButtonElement>('[role=dialog] .modal-footer button')]
const press = (label: string) =>
  buttons()
    .find((button) => button.textContent!.trim() === label)!
    .click()
const labels = () => buttons().map((button) => button.textContent!.trim())

const release = { version: '1.42', versionCode: 42, url: '/app-42.apk', size: 15 * 1_048_576 }
const toast = modules.showToast

afterEach(() => {
  modules.NativeUpdater = undefined
  modules.showToast = toast
  modules.ApkUpdater = undefined
  allowed = true
})

test('offers a newer build, lets people put it off, and installs it', async () => {
  begin(41, release)
  await ApkUpdater.check()
  await expect.poll(labels).toEqual(['Để sau', 'Cập nhật ngay'])
  expect(document.querySelector('[role=dialog]')!.textContent).toContain('(15.0 MB)')
  press('Để sau')
  await expect.poll(labels).toEqual([])
  startAppUpdater() // an automatic check stays quiet now
  await new Promise((done) => setTimeout(done, 20))
  expect(labels()).toEqual([])
  await ApkUpdater.check()
  await expect.poll(labels).toEqual(['Để sau', 'Cập nhật ngay'])
  press('Cập nhật ngay')
  await expect.poll(() => steps).toEqual([`${settings.releaseSite}/app-42.apk`, '/tmp/app.apk', 'stop listening'])
})

test('a build below the minimum cannot stay: whoever refuses the permission is asked again', async () => {
  begin(41, { ...release, minVersionCode: 42 })
  allowed = false
  await ApkUpdater.check()
  await expect.poll(labels).toEqual(['Cập nhật ngay'])
  press('Cập nhật ngay')
  await expect.poll(labels).toEqual(['Để sau', 'Mở cài đặt'])
  press('Để sau')
  await expect.poll(labels).toEqual(['Cập nhật ngay'])
  press('Cập nhật ngay')
  await expect.poll(labels).toEqual(['Để sau', 'Mở cài đặt'])
  press('Mở cài đặt')
  await expect.poll(() => steps).toEqual(['settings'])
})

test.each([
  [{ ...release, versionCode: 41 }, 'Đang dùng bản mới nhất (1.41)'],
  [{ versionCode: 42 }, 'Kiểm tra cập nhật lỗi: Thiếu thông tin bản mới'],
  [{ ...release, url: 'https://elsewhere.example/app.apk' }, 'Kiểm tra cập nhật lỗi: Địa chỉ tải bản mới không hợp lệ'],
])('says what a manual check found: %o', async (feed, message) => {
  begin(41, feed)
  await ApkUpdater.check()
  expect(said).toEqual([message])
  expect(labels()).toEqual([])
})

test('two guards who share a telephone both count as having the application', async () => {
  vi.unstubAllGlobals()
  localStorage.clear()
  keepOnDevice('apkUpdateCheckedAt', Date.now())
  modules.NativeUpdater = { getAppInfo: async () => ({ versionName: '2.4.10', versionCode: 20410 }) } as NativeUpdater
  for (const uid of ['evening', 'night']) {
    const { live } = await withBackend({}, { as: { uid, role: 'user' } })
    startAppUpdater()
    await vi.waitFor(() => expect(live.get(`apk_devices/${uid}`)).toMatchObject({ v: '2.4.10' }))
  }
})
