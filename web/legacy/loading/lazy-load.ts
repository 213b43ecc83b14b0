// `LazyLoad`: scripts, styles, pictures and parts of the page that come when they are needed.
import { Helpers } from '#legacy/utilities/helpers'

/**
 * `dependencies` are script addresses, not names of other modules.
 */
interface Module {
  dependencies: readonly string[]
  factory: () => unknown
  loaded: boolean
  instance: unknown
  /** Several who ask before it is there share one. */
  loading?: Promise<unknown>
}

/**
 * Holds successes only, so a failed address can be asked for again.
 */
const loadedScripts = new Set<string>()
const loadingPromises = new Map<string, Promise<void>>()
const observers = new Map<string, IntersectionObserver>()
const modules = new Map<string, Module>()

/**
 * The SVG is percent-encoded because a bare `#`, as in its colours, would start a fragment and cut
 * the picture short.
 */
const PLACEHOLDER = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="100"><rect width="100" height="100" fill="#f3f4f6"/>' +
    '<text x="50" y="50" fill="#9ca3af" text-anchor="middle" dominant-baseline="central">?</text></svg>',
)}`

interface ScriptOptions {
  async?: boolean
  defer?: boolean
  id?: string
  onLoad?: () => void
  onError?: (event: Event) => void
}

/**
 * One element per address while it loads or once it has loaded. The options, callbacks included,
 * count only for the call that adds the element; others get the shared promise or one already
 * resolved.
 */
function loadScript(address: string, options: ScriptOptions = {}): Promise<void> {
  if (loadedScripts.has(address)) return Promise.resolve()
  const pending = loadingPromises.get(address)
  if (pending) return pending
  const { async = true, defer = false, id, onLoad, onError } = options
  const script = document.createElement('script')
  Object.assign(script, { src: address, async, defer, ...(id && { id }) })
  const promise = new Promise<void>((resolve, reject) => {
    script.addEventListener('load', () => {
      // The books are put right before `resolve`, and `onLoad` comes last, so a callback that
      // throws cannot leave the promise open.
      loadedScripts.add(address)
      loadingPromises.delete(address)
      resolve()
      onLoad?.()
    })
    script.addEventListener('error', (event) => {
      // With the pending promise gone, the next call adds a new element and tries again.
      loadingPromises.delete(address)
      reject(new Error(`Failed to load script: ${address}`))
      onError?.(event)
    })
  })
  loadingPromises.set(address, promise)
  document.head.append(script)
  return promise
}

/**
 * Each script has run before the next is added, so later ones may build on earlier ones. The first
 * failure stops the rest.
 */
async function loadScriptsSequence(addresses: readonly string[]) {
  for (const address of addresses) await loadScript(address)
}

/**
 * Rejects at the first failure, while the other scripts go on loading.
 */
async function loadScriptsParallel(addresses: readonly string[]) {
  await Promise.all(addresses.map((address) => loadScript(address)))
}

function addLink(rel: string, href: string, more: Record<string, string> = {}) {
  const link = document.createElement('link')
  // Set as attributes, so `href` stays as written; `loadCSS` compares that text, not the resolved
  // address.
  for (const [name, value] of Object.entries({ rel, href, ...more })) link.setAttribute(name, value)
  document.head.append(link)
  return link
}

async function loadCSS(address: string, { id, media = 'all' }: { id?: string; media?: string } = {}) {
  if ([...document.querySelectorAll('link')].some((link) => link.getAttribute('href') === address)) return
  const link = addLink('stylesheet', address, { media, ...(id && { id }) })
  await new Promise<void>((resolve, reject) => {
    link.addEventListener('load', () => resolve())
    link.addEventListener('error', () => {
      link.remove() // or the next try would find it and call it loaded
      reject(new Error(`Failed to load CSS: ${address}`))
    })
  })
}

/**
 * Loads the picture in a separate Image first, so the visible one keeps what it shows until the
 * outcome is known.
 */
function loadImage(image: HTMLImageElement) {
  const address = image.dataset.lazySrc || image.dataset.src
  if (!address) return
  // Takes off all three state classes first, so that a second try does not leave two of them on
  // the picture.
  const mark = (name: string) => {
    image.classList.remove('lazy-loading', 'lazy-loaded', 'lazy-error')
    image.classList.add(name)
  }
  mark('lazy-loading')
  const done = (source: string, name: string) => {
    image.src = source
    mark(name)
  }
  const loader = new Image()
  loader.addEventListener('load', () => {
    done(address, 'lazy-loaded')
    // Only success removes the address; after an error it stays, and the same picture can be
    // passed in again.
    delete image.dataset.lazySrc
    delete image.dataset.src
  })
  loader.addEventListener('error', () => done(PLACEHOLDER, 'lazy-error'))
  loader.src = address
}

/**
 * Leaves the timing to the browser where it knows `loading="lazy"`; the options then play no part.
 * With neither that nor an IntersectionObserver, the pictures load at once.
 */
function initImageLazyLoad(selector = '[data-lazy-src]', options: IntersectionObserverInit = {}) {
  const images = [...document.querySelectorAll<HTMLImageElement>(selector)]
  const byItself = 'loading' in HTMLImageElement.prototype
  if (byItself || !globalThis.IntersectionObserver) {
    for (const image of images) {
      const address = image.dataset.lazySrc
      // A selector of the caller's own may match images without this attribute.
      if (!address) continue
      if (byItself) {
        image.loading = 'lazy' // before the address, or it loads at once
        delete image.dataset.lazySrc
      }
      image.src = address
    }
    return
  }
  // The margin lets loading begin 50 px before a picture scrolls into view from above or below.
  const { root = null, rootMargin = '50px 0px', threshold = 0.01 } = options
  const enter = (entries: IntersectionObserverEntry[], observer: IntersectionObserver) => {
    for (const { isIntersecting, target } of entries) {
      if (!isIntersecting) continue
      loadImage(target as HTMLImageElement)
      observer.unobserve(target)
    }
  }
  const observer = new IntersectionObserver(enter, { root, rootMargin, threshold })
  for (const image of images) observer.observe(image)
  // A second call replaces the first observer, so only the images found by the latest call are
  // watched.
  observers.get('images')?.disconnect()
  observers.set('images', observer)
}

/**
 * The observer goes to the caller, who has to disconnect it: it is not in `observers`, so
 * `destroy` does not reach it. With `once` false, `load` runs again each time an element comes
 * back into view.
 */
function lazyLoadComponent(
  selector: string,
  load: (element: Element) => unknown,
  { rootMargin = '100px 0px', threshold = 0, once = true } = {},
): IntersectionObserver | undefined {
  const elements = document.querySelectorAll(selector)
  if (!elements.length) return undefined
  const enter = (entries: IntersectionObserverEntry[], observer: IntersectionObserver) => {
    for (const { isIntersecting, target } of entries) {
      if (!isIntersecting) continue
      // Before `load`, so an element is not handed over a second time even if `load` throws.
      if (once) observer.unobserve(target)
      load(target)
    }
  }
  const observer = new IntersectionObserver(enter, { rootMargin, threshold })
  for (const element of elements) observer.observe(element)
  return observer
}

/**
 * Defining a name again replaces the whole record, so the next `requireModule` builds anew.
 */
function defineModule(name: string, dependencies: readonly string[], factory: () => unknown) {
  modules.set(name, { dependencies, factory, loaded: false, instance: undefined })
}

/**
 * Loads the scripts in order, then runs the factory, which may be asynchronous, and keeps its
 * result for later calls.
 */
async function requireModule(name: string): Promise<unknown> {
  const module = modules.get(name)
  if (!module) throw new Error(`Module not found: ${name}`)
  if (module.loaded) return module.instance
  const load = async () => {
    try {
      await loadScriptsSequence(module.dependencies)
      module.instance = await module.factory()
      module.loaded = true
      return module.instance
    } finally {
      // After a failure `loaded` is still false, so the next call starts over; scripts that did
      // load are not fetched twice.
      delete module.loading
    }
  }
  // `load` waits at least once before its `finally`, so the promise is stored here before it is
  // deleted there.
  return (module.loading ??= load())
}

/**
 * Fonts are fetched in anonymous CORS mode; a preload without `crossorigin` would not match and
 * the font would load twice.
 */
function preload(addresses: readonly string[], kind = 'script') {
  for (const address of addresses)
    addLink('preload', address, { as: kind, ...(kind === 'font' && { crossorigin: 'anonymous' }) })
}

/**
 * Waits for an idle moment, but no longer than two seconds; browsers without `requestIdleCallback`
 * get a short delay.
 */
function prefetch(addresses: readonly string[]) {
  const add = () => addresses.forEach((address) => addLink('prefetch', address))
  if ('requestIdleCallback' in globalThis) requestIdleCallback(add, { timeout: 2000 })
  else setTimeout(add, 100)
}

interface ScrollOptions {
  container?: Element
  sentinel?: Element | null
  /** Pixels before the end. */
  threshold?: number
  /** Exactly false: there is no more. */
  onLoadMore: () => unknown
}

/**
 * Nothing is loaded on creation: the first load comes with a scroll or a call to `check`.
 */
function infiniteScroll({ container, sentinel, threshold = 200, onLoadMore }: ScrollOptions) {
  const root = document.documentElement
  const list = container ?? root
  let [busy, hasMore, gone] = [false, true, false]
  const isNear = () => {
    // With a window 800 high and a threshold of 200, the sentinel is near once its top is above
    // 1000.
    if (sentinel) return sentinel.getBoundingClientRect().top < innerHeight + threshold
    // Scrolled to 500 in a box 300 high, the end seen is 800; a list 1000 long with a threshold of
    // 200 then asks for more. A zero from the list falls back to the window's value.
    const seen = (list.scrollTop || scrollY) + (list.clientHeight || innerHeight)
    return seen >= (list.scrollHeight || root.scrollHeight) - threshold
  }
  const check = async () => {
    if (busy || !hasMore || !isNear()) return
    // Set before the first wait, so two checks in the same moment load once.
    busy = true
    try {
      if ((await onLoadMore()) === false) hasMore = false
    } catch {
      // the next check tries again
    } finally {
      busy = false
    }
  }
  const onScroll = Helpers.throttle(() => {
    if (!gone) void check() // the last one may come after the list has left
  }, 100)
  const watching = { passive: true, capture: true } // a list that scrolls by itself tells only those above it who capture
  addEventListener('scroll', onScroll, watching)
  return {
    check,
    // Sets the same flag as `check`, so a load already running clears it when it ends.
    setLoading: (loading: boolean) => void (busy = loading),
    setHasMore: (more: boolean) => void (hasMore = more),
    destroy() {
      gone = true
      // The browser finds the listener by function and `capture`; without the same flag it would
      // stay attached.
      removeEventListener('scroll', onScroll, watching)
    },
  }
}

export const LazyLoad = {
  loadScript,
  loadScriptsSequence,
  loadScriptsParallel,
  loadCSS,
  initImageLazyLoad,
  loadImage,
  lazyLoadComponent,
  defineModule,
  requireModule,
  preload,
  prefetch,
  infiniteScroll,
  // Ends the watching of pictures only; loaded scripts and defined modules stay.
  destroy() {
    for (const observer of observers.values()) observer.disconnect()
    observers.clear()
  },
  // A copy, so callers cannot change the Set that `loadScript` relies on.
  get loadedScripts(): readonly string[] {
    return [...loadedScripts]
  },
}
