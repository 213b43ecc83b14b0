// The bar of a lost network comes and goes while people work: what stands below it stays under their finger.
import { onDrawn } from '#components/page/drawing'

let place: HTMLElement | null = null
let height: number | undefined
/** How far the page is scrolled; without what the browser itself has just moved, for it tells that a frame later. */
let scrolled = 0
/** Somebody has pressed or typed since the page was opened. */
let isInUse = false

const watch =
  typeof ResizeObserver === 'function'
    ? new ResizeObserver(() => {
        const now = place!.offsetHeight
        const more = now - (height ?? now)
        // At its top a page cannot scroll further up: the room stays, until somebody opens another tab or looks away.
        if (more < 0 && scrolled < -more && isInUse) return void (place!.style.minHeight = `${height}px`)
        height = now
        if (more) follow(scrolled ? 0 : Math.max(0, more))
      })
    : undefined

/** At the top of a page the browser does not do it by itself: the page scrolls along, and the top bar gives way. */
function follow(top: number) {
  // Maps and short pages have nothing to scroll else.
  document.documentElement.style.setProperty('--k-told', `${top}px`)
  document.body.style.minHeight = top ? `${innerHeight + top}px` : ''
  if (top) scrollTo({ top, behavior: 'instant' })
}

function settle() {
  if (!place?.style.minHeight) return
  place.style.minHeight = ''
  height = undefined
}

/** What stands in the element with this id when the page opens is no news: it counts from its second size on. */
export function steadyBelow(id: string) {
  if (!watch) return
  onDrawn(() => {
    const found = document.getElementById(id)
    if (found === place) return
    watch.disconnect()
    place = found
    height = undefined
    if (place) watch.observe(place)
  })
  for (const press of ['pointerdown', 'keydown']) addEventListener(press, () => (isInUse = true), { once: true })
  addEventListener('scroll', () => (scrolled = scrollY), { passive: true })
  addEventListener('click', ({ target }) => (target as Element).closest?.('nav') && settle())
  document.addEventListener('visibilitychange', () => document.hidden && settle())
}
