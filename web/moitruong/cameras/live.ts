// The live picture of a camera, kept close to real time.
import { VIDEO_PLAYER } from '#moitruong/constants'

/** What the camera server's player offers; `video` may also stand inside it. */
export interface Player extends HTMLElement {
  mode: string
  src: string
  video?: HTMLVideoElement | null
}

let player: Promise<unknown> | undefined

/** Always from the page's own setting, never from an address that a server names. */
export function loadPlayer() {
  player ??= (VIDEO_PLAYER ? import(/* @vite-ignore */ VIDEO_PLAYER) : import('./video-stream')).catch((error) => {
    player = undefined
    throw error
  })
  return player
}

/** The rate that a buffered lead in seconds asks for; null: too far behind, jump. */
export const rateFor = (lead: number) => (lead > 4 ? null : lead > 2 ? 1.08 : lead < 0.6 ? 0.96 : 1)

/** Seconds before the end of the buffer to which a late picture jumps. */
const SECONDS_BEHIND = 1.5

/** The player writes its lead as the playback rate; the picture speeds up or slows down a little instead. */
export function smoothLive(element: Player, tries = 50) {
  const video = element.video ?? element.querySelector('video')
  if (!video) {
    if (tries > 0) setTimeout(() => smoothLive(element, tries - 1), 100)
    return
  }
  const real = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'playbackRate')!
  const read = () => real.get!.call(video) as number
  Object.defineProperty(video, 'playbackRate', {
    configurable: true,
    get: read,
    set(lead: number) {
      const wanted = rateFor(lead)
      if (wanted === null)
        try {
          video.currentTime = video.buffered.end(video.buffered.length - 1) - SECONDS_BEHIND
        } catch {
          // nothing is buffered any more
        }
      const rate = wanted ?? 1
      if (Math.abs(read() - rate) > 0.001) real.set!.call(video, rate)
    },
  })
}
