// Keeps page and screen awake through a guard's shift in a browser: a screen lock, a film and a sound that nobody
// notices, and a timer. Each may be refused; the others go on.
import { showToast } from '#components/toast'
import { sharing } from '#diemdanh/network'
import { isSecurityGuard } from '#diemdanh/page'
import { keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { SILENT_FILM } from './silent-film'

let lock: WakeLockSentinel | null = null
let film: HTMLVideoElement | undefined
let sound: HTMLAudioElement | undefined
let ping: ReturnType<typeof setInterval> | undefined

const tryTo = async (what: string, work: () => unknown) => {
  try {
    await work()
  } catch (error) {
    console.warn(`[awake] ${what}`, error)
  }
}

const lockScreen = () =>
  tryTo('lock', async () => {
    const { wakeLock } = navigator as Partial<Navigator>
    if (!wakeLock || (lock && !lock.released)) return
    const held = (lock = await wakeLock.request('screen'))
    held.addEventListener('release', () => {
      if (lock === held) lock = null
      if (sharing.noSleepEnabled && document.visibilityState === 'visible') void lockScreen()
    })
  })

/** One second of silence: 8 bits, mono, 8,000 samples. */
function createSilentAudioBlob() {
  const samples = 8000
  const bytes = new Uint8Array(44 + samples).fill(128, 44)
  const view = new DataView(bytes.buffer)
  const text = (at: number, word: string) => bytes.set(new TextEncoder().encode(word), at)
  text(0, 'RIFF')
  view.setUint32(4, 36 + samples, true)
  text(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, samples, true)
  view.setUint32(28, samples, true)
  view.setUint16(32, 1, true)
  view.setUint16(34, 8, true)
  text(36, 'data')
  view.setUint32(40, samples, true)
  return new Blob([bytes], { type: 'audio/wav' })
}

function makeFilm() {
  const video = document.createElement('video')
  Object.assign(video, { muted: true, loop: true, playsInline: true, src: SILENT_FILM })
  video.setAttribute('aria-hidden', 'true')
  video.style.cssText = 'position:fixed;left:-9999px;width:1px;height:1px'
  document.body.append(video)
  return video
}
function makeSound() {
  const audio = new Audio(URL.createObjectURL(createSilentAudioBlob()))
  audio.loop = true
  return audio
}

export async function enableNoSleep() {
  if (sharing.noSleepEnabled) return
  await lockScreen()
  await tryTo('film', () => (film ??= makeFilm()).play())
  await tryTo('sound', () => (sound ??= makeSound()).play())
  sharing.noSleepEnabled = true
  ping ??= setInterval(() => keepOnDevice('noSleepPing', String(Date.now())), 10_000)
  showToast(
    isSecurityGuard()
      ? '🔒 GPS liên tục BẮT BUỘC đã kích hoạt - không thể tắt'
      : '🔋 Chế độ GPS liên tục đã BẬT - GPS sẽ hoạt động khi tắt màn hình',
    'success',
  )
}

function disableNoSleep() {
  if (isSecurityGuard()) return showToast('⚠️ Bảo vệ không thể tắt GPS liên tục!', 'warning')
  if (!sharing.noSleepEnabled) return
  sharing.noSleepEnabled = false
  void lock?.release()
  lock = null
  film?.pause()
  film?.remove()
  sound?.pause()
  if (sound) URL.revokeObjectURL(sound.src)
  film = sound = undefined
  clearInterval(ping)
  ping = undefined
  showToast('🔋 Chế độ GPS liên tục đã TẮT', 'info')
}

if (typeof document !== 'undefined') {
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible' && sharing.noSleepEnabled) void lockScreen()
  })
  // No browser plays a sound before the page was touched, and a telephone that had let the page go opens it by itself.
  document.addEventListener('click', () => {
    if (sharing.noSleepEnabled && sound?.paused) void tryTo('sound', () => sound?.play())
  })
}

publish({ enableNoSleep, disableNoSleep, createSilentAudioBlob })
