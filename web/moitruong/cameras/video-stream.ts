// `<video-stream>`: plays a video that goes on without an end, as its bytes arrive. Its lead over the picture, in
// seconds, is written to the video's playback rate.

/** Seconds of the past that stay in the buffer. */
const KEPT_SECONDS = 20

/**
 * Setting `src` starts a download, which `play` appends chunk by chunk to a media source; a new
 * address or removal from the page aborts it.
 */
export class VideoStream extends HTMLElement {
  mode = 'mse'
  readonly video = document.createElement('video')
  private control: AbortController | undefined

  connectedCallback() {
    // Browsers commonly refuse to start a video by itself unless it is muted.
    Object.assign(this.video, { muted: true, autoplay: true, playsInline: true })
    this.video.style.cssText = 'display:block;width:100%;height:100%'
    this.append(this.video)
  }

  disconnectedCallback() {
    this.control?.abort()
    this.video.removeAttribute('src')
    this.video.load()
  }

  set src(address: string) {
    this.control?.abort()
    this.control = new AbortController()
    const { signal } = this.control
    this.play(address, signal).catch((error: unknown) => {
      // A run that was aborted ends in an error as well; that one is dropped, so listeners hear
      // only of the current address.
      if (!signal.aborted) this.dispatchEvent(new ErrorEvent('error', { message: String((error as Error)?.message) }))
    })
  }

  private async play(address: string, signal: AbortSignal) {
    const response = await fetch(address, { signal })
    if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
    const source = new MediaSource()
    this.video.src = URL.createObjectURL(source)
    // A source buffer can be added only once the source is open.
    await once(source, 'sourceopen')
    URL.revokeObjectURL(this.video.src)
    const buffer = source.addSourceBuffer(response.headers.get('content-type') ?? 'video/mp4')
    // Chunks are laid end to end, whatever times they carry.
    buffer.mode = 'sequence'
    const reader = response.body.getReader()
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      buffer.appendBuffer(value)
      // Appending again while the buffer is still updating would throw.
      await once(buffer, 'updateend')
      const { buffered } = buffer
      if (!buffered.length) continue
      const now = this.video.currentTime
      // With the buffer ending at 12.4 and the picture at 9.4, 3 is written.
      this.video.playbackRate = Math.max(0.5, buffered.end(buffered.length - 1) - now)
      // At 41 seconds, with a buffer from 0, the first 21 go.
      if (now - buffered.start(0) > KEPT_SECONDS * 2) {
        buffer.remove(0, now - KEPT_SECONDS)
        await once(buffer, 'updateend')
      }
    }
  }
}

const once = (target: EventTarget, name: string) =>
  new Promise((done) => target.addEventListener(name, done, { once: true }))

if (!customElements.get('video-stream')) customElements.define('video-stream', VideoStream)
