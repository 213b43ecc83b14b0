// Waiting for a write, but not for the network.
import { doubtNetwork, networkIsAway } from '#utils/network'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'

declare module '#utils/news' {
  interface News {
    /** So many writes of this page wait on the device. */
    heldSaves: number
  }
}

let held = 0
const hold = (more: number) => changed('heldSaves', (held += more))
export const heldSaves = () => held

/** Saves under way that no device holds: they arrive or fail, and nobody is told that they wait. */
export const savesNotHeld = { count: 0 }

const noNetwork = new Set(['unavailable', 'deadline-exceeded', 'cancelled', 'aborted', 'internal', 'unknown'])
/** Could the server not be reached? Any other failure is a refusal. */
export const isOffline = (error: unknown) => noNetwork.has((error as { code?: string } | null)?.code ?? '')

/**
 * Waits for a write, but not for the network: true once the server has it, false while the database client still
 * holds it and will send it later ("saved offline"). A refusal is thrown; one that comes after the wait is reported.
 */
export async function whenSaved(write: Promise<unknown>, ms = 6000): Promise<boolean> {
  let late = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const offline = new Promise<false>((done) => {
    timer = setTimeout(
      () => {
        if (savesNotHeld.count) return void doubtNetwork()
        late = true
        hold(1)
        void doubtNetwork()
        done(false)
        return undefined
      },
      networkIsAway() ? Math.min(ms, 500) : ms,
    )
  })
  const saved = write.then(
    () => {
      if (late) hold(-1)
      return true
    },
    (error: unknown) => {
      if (!late) throw error
      hold(-1)
      console.error('[save]', error)
      notify('Máy chủ từ chối một thay đổi đã lưu tạm trên máy. Hãy kiểm tra lại số liệu.', 'error')
      return false
    },
  )
  try {
    return await Promise.race([saved, offline])
  } finally {
    clearTimeout(timer)
  }
}
