// Keeps the Android application current: offers newer builds, installs them, and reports which build a device runs.
// In a browser there is nothing to update, and `ApkUpdater` is missing.
import type { User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { auth } from '#utils/server/backend'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { modules, publish } from '#utils/modules'
import type { InstalledBuild, NativeUpdater } from '#utils/page/native'
import { notify } from '#utils/notify'
import { rightNow } from '#utils/server/server-clock'
import { settings } from '#utils/settings'
import type { Dialog, DialogOptions } from '#components/dialog'

interface Release {
  version: string
  versionCode: number
  minVersionCode?: number
  url: string
  /** Bytes. */
  size?: number
  notes?: string
}

const CHECKED = 'apkUpdateCheckedAt'
const REPORTED = 'apkReportedAt'
const BETWEEN_CHECKS = 4 * 3_600_000
const BETWEEN_REPORTS = 30 * 60_000
const MANDATORY_AGAIN_MS = 3600
const APP_NAME = 'Dorvan Hiện trường'

const mebibytes = (bytes: number) => (bytes / 1_048_576).toFixed(1)
const recently = (key: string, gap: number) => rightNow() - (deviceValue<number>(key) ?? 0) < gap
const shell = () => modules.NativeUpdater as NativeUpdater

let checking = false
/** The build that the person put off; asked again at the next opening. */
let putOff = 0
let dialog: Dialog | undefined

async function readFeed(): Promise<Release> {
  const response = await fetch(`${settings.releaseSite}/latest.json?t=${Date.now()}`, { cache: 'no-store' })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const release = (await response.json()) as Partial<Release>
  if (!release.versionCode || !release.url) throw new Error('Thiếu thông tin bản mới')
  const site = new URL(settings.releaseSite)
  const { protocol, host } = new URL(release.url, site)
  // The feed must not be able to send people elsewhere for what they install.
  if (protocol !== 'https:' || host !== site.host) throw new Error('Địa chỉ tải bản mới không hợp lệ')
  return release as Release
}

async function open(options: Omit<DialogOptions, 'cancel' | 'firm' | 'guard'>) {
  const { openDialog } = await import('#components/dialog')
  dialog?.close()
  return (dialog = openDialog({ ...options, cancel: '', firm: true, guard: false }))
}

const later = (act: () => void) => (own: Dialog) =>
  button('Để sau', () => {
    own.close()
    act()
  })

async function offer(release: Release, installed: InstalledBuild) {
  const mandatory = (installed.versionCode ?? 0) < (release.minVersionCode ?? 0)
  await open({
    title: mandatory ? 'Cần cập nhật app' : `Có bản mới ${release.version}`,
    body: () =>
      html`<p>
          Đang dùng: <b>${installed.versionName}</b> → bản mới: <b>${release.version}</b>${
            release.size ? ` (${mebibytes(release.size)} MB)` : nothing
          }
        </p>
        ${release.notes ? html`<div class="border rounded p-2 mb-3 k-lines">${release.notes}</div>` : nothing}
        ${mandatory ? html`<p><b>Bản này bắt buộc</b> — cần cập nhật để tiếp tục dùng app.</p>` : nothing}
        <p class="text-secondary m-0">Cập nhật KHÔNG mất dữ liệu trên máy. Ca trực đang mở vẫn tiếp tục ghi nhận.</p>`,
    buttons: mandatory ? undefined : later(() => (putOff = release.versionCode)),
    save: { label: 'Cập nhật ngay', run: () => void install(release, installed, mandatory) },
  })
}

async function install(release: Release, installed: InstalledBuild, mandatory: boolean) {
  const again = () => void offer(release, installed)
  let listener: { remove: () => unknown } | undefined
  try {
    if (!(await shell().canInstall()).allowed) return await askPermission(mandatory ? again : () => {})
    const { redraw } = await import('#components/screens')
    let percent = 0
    let text = '0%'
    const progress = await open({
      title: `Đang tải bản ${release.version}`,
      body: () =>
        html`<div class="progress" role="progressbar" aria-valuenow=${percent} aria-label="Tiến độ">
            <div class="progress-bar" style="width:${percent}%"></div>
          </div>
          <p class="mt-2 mb-0">${text}</p>`,
    })
    listener = await shell().addListener('progress', ({ bytes, total }) => {
      if (!total) return
      percent = Math.round((bytes / total) * 100)
      text = `${percent}% · ${mebibytes(bytes)}/${mebibytes(total)} MB`
      redraw()
    })
    const { path } = await shell().download({ url: new URL(release.url, settings.releaseSite).href })
    progress.close()
    if (mandatory) keepOnDevice(CHECKED, undefined) // who declines in Android's own question is asked again on his return
    await shell().install({ path })
  } catch (error) {
    dialog?.close()
    notify((error as Error).message || 'Tải bản mới lỗi', 'error')
    if (mandatory) setTimeout(again, MANDATORY_AGAIN_MS)
  } finally {
    await listener?.remove()
  }
}

async function askPermission(refused: () => void) {
  await open({
    title: 'Cần cho phép cài đặt',
    body: () =>
      html`<p>Android cần bạn cho phép app <b>${APP_NAME}</b> cài bản cập nhật (chỉ làm 1 lần).</p>
        <p class="m-0">
          Bấm <b>Mở cài đặt</b> → bật <b>"Cho phép từ nguồn này"</b> → quay lại app, bản cập nhật sẽ hỏi lại.
        </p>`,
    buttons: later(refused),
    save: {
      label: 'Mở cài đặt',
      run: (own) => {
        own.close()
        putOff = 0
        keepOnDevice(CHECKED, undefined) // who comes back from the setting is asked at once
        void shell().openSettings()
      },
    },
  })
}

async function lookForUpdate(manual: boolean) {
  if (checking) return
  if (!navigator.onLine) {
    if (manual) notify('Không có mạng', 'warning')
    return
  }
  if (!manual && recently(CHECKED, BETWEEN_CHECKS)) return
  checking = true
  try {
    const installed = await shell().getAppInfo()
    const release = await readFeed()
    keepOnDevice(CHECKED, rightNow())
    const own = installed.versionCode ?? 0
    if (release.versionCode <= own) {
      if (manual) notify(`Đang dùng bản mới nhất (${installed.versionName})`, 'success')
    } else if (manual || release.versionCode !== putOff || own < (release.minVersionCode ?? 0))
      await offer(release, installed)
  } catch (error) {
    if (manual) notify(`Kiểm tra cập nhật lỗi: ${(error as Error).message}`, 'error')
  } finally {
    checking = false
  }
}

/** Supervisors see which guards run an old build. */
async function report({ uid, email }: Pick<User, 'uid' | 'email'>) {
  const reported = `${REPORTED}:${uid}` // two guards may share a telephone
  if (recently(reported, BETWEEN_REPORTS) || !navigator.onLine) return
  try {
    const build = await shell().getAppInfo()
    const { putLive } = await import('#utils/server/live')
    await putLive(`apk_devices/${uid}`, {
      v: build.versionName ?? '',
      code: build.versionCode ?? 0,
      device: build.device ?? '',
      android: build.androidVersion ?? '',
      sdk: build.androidSdk ?? 0,
      email: email ?? '',
      at: { '.sv': 'timestamp' },
    })
    keepOnDevice(reported, rightNow())
  } catch {
    // the next opening tries again
  }
}

export const ApkUpdater = {
  version: () => shell().getAppInfo(),
  check: () => lookForUpdate(true),
}
declare module '#utils/modules' {
  interface Modules {
    ApkUpdater: typeof ApkUpdater
  }
}

/** Begins inside the application; pages call it last. */
export function startAppUpdater() {
  if (!modules.NativeUpdater) return
  publish({ ApkUpdater })
  void lookForUpdate(false)
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) void lookForUpdate(false)
  })
  const stop = auth.onAuthStateChanged((account) => {
    if (!account) return
    stop()
    void report(account)
  })
}
