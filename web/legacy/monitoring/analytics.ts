// `Analytics`: how the page is used. Its sessions end after some time without activity and have nothing to do with the sign-in.
import { Helpers } from '#legacy/utilities/helpers'
import { newCode } from '#utils/codes'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { connection } from './connection'
import { countBy, csvOf, keepNewest, addToStored, pageAddress, storedList, withoutSecrets } from './log-tools'

const EVENT_TYPES = {
  PAGE_VIEW: 'page_view',
  CLICK: 'click',
  SCROLL: 'scroll',
  FORM_START: 'form_start',
  FORM_SUBMIT: 'form_submit',
  OUTBOUND_LINK: 'outbound_link',
  DOWNLOAD: 'download',
  SEARCH: 'search',
} as const
const PAGE_EXIT = 'page_exit'

/**
 * `init` merges its options into this object. The switches for clicks, scrolling and forms are
 * read only there, when listeners are added; `enabled`, `sampleRate` and `trackPageViews` are read
 * at each call and can be changed later.
 */
const CONFIG = {
  enabled: true,
  sampleRate: 1,
  sessionTimeout: 30 * 60_000,
  trackPageViews: true,
  trackClicks: true,
  trackScrollDepth: true,
  trackForms: true,
}
const SESSION_KEY = 'shell_analytics_session'
const EVENTS_KEY = 'shell_analytics_events'
const MAX_EVENTS = 500

type Data = Record<string, unknown>

interface Session {
  sessionId: string
  sessionStart: number
  userId: string | null
  userProperties: Data
  /**
   * Renewed by each recorded event, through `saveSession`.
   */
  lastActivity: number
}

export interface UsageEvent {
  id: string
  name: string
  timestamp: number
  sessionId: string
  userId: string | null
  properties: Data
  context: Data
}

let session: Session = { sessionId: '', sessionStart: 0, userId: null, userProperties: {}, lastActivity: 0 }
let events: UsageEvent[] = []
let started = false
/**
 * The page view whose exit is still to be recorded; null before the first one and after its exit.
 */
let view: { path: string; since: number } | null = null
let maxScrollDepth = 0

function saveSession() {
  session.lastActivity = Date.now()
  keepOnDevice(SESSION_KEY, session)
}

/**
 * Takes up the stored session if it was active less than `sessionTimeout` ago: after 29 minutes it
 * goes on, after exactly 30 a new one starts without a user. A stored value without a usable
 * `lastActivity` fails the comparison and also leads to a new session.
 */
function initSession() {
  const now = Date.now()
  const stored = deviceValue<Session>(SESSION_KEY)
  session =
    stored?.sessionId && now - stored.lastActivity < CONFIG.sessionTimeout
      ? { ...stored, userProperties: stored.userProperties ?? {} }
      : { sessionId: newCode('sess_'), sessionStart: now, userId: null, userProperties: {}, lastActivity: now }
  saveSession()
}

const getContext = () => ({
  userAgent: navigator.userAgent,
  language: navigator.language,
  screenWidth: screen.width,
  screenHeight: screen.height,
  viewportWidth: innerWidth,
  viewportHeight: innerHeight,
  timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  connection: connection()?.effectiveType ?? 'unknown',
})

function track(name: string, properties: Data = {}): UsageEvent | null {
  // Drawn for each event, not for each session: 0.25 keeps about a quarter of them. At 1 nothing
  // is dropped, since `Math.random()` stays below 1. Callers get null for an event that was not
  // recorded.
  if (!CONFIG.enabled || Math.random() > CONFIG.sampleRate) return null
  // The page's own fields come after the caller's and win, so a caller cannot set `url`, `path`,
  // `referrer` or `title`.
  const event: UsageEvent = {
    id: newCode('evt_'),
    name,
    timestamp: Date.now(),
    sessionId: session.sessionId,
    userId: session.userId,
    properties: {
      ...properties,
      url: pageAddress(),
      path: location.pathname,
      referrer: withoutSecrets(document.referrer),
      title: document.title,
    },
    context: getContext(),
  }
  keepNewest(events, event, MAX_EVENTS)
  addToStored(EVENTS_KEY, event, MAX_EVENTS)
  saveSession()
  return event
}

/** After a step back the address is already the new one, so the exit names the page that was left. */
function trackPageExit() {
  if (!view) return
  const { path, since } = view
  // Cleared before anything else can ask again: hiding a page and then unloading it calls this
  // twice, but gives one exit.
  view = null
  // Named `viewedPath` because `track` writes the current address into `path`.
  track(PAGE_EXIT, { viewedPath: path, timeOnPage: Date.now() - since })
}

function trackPageView(pageName: string | null = null) {
  if (!CONFIG.trackPageViews) return
  // Has to run before `view` is replaced, or the time spent on the former page would be lost.
  trackPageExit()
  const { pathname: path, hash, search } = location
  view = { path, since: Date.now() }
  maxScrollDepth = 0
  track(EVENT_TYPES.PAGE_VIEW, {
    pageName: pageName ?? document.title,
    path,
    hash: withoutSecrets(hash),
    search: withoutSecrets(search),
  })
}

function leadsTo(href: string): URL | undefined {
  if (!href || /^[#/]/.test(href)) return undefined
  try {
    // A relative address such as `page.html` resolves to the page's own origin and so does not
    // count as outside. An address that cannot be parsed throws and is treated the same way.
    const address = new URL(href, location.origin)
    return address.origin === location.origin ? undefined : address
  } catch {
    return undefined
  }
}

function onClick({ target }: Event) {
  // The nearest match going up from what was hit: a click on an icon inside a button counts as the
  // button, and one outside all such elements is ignored.
  const element = target instanceof Element ? target.closest('a, button, [data-track]') : null
  if (!element) return
  const properties: Data = {
    element: element.tagName.toLowerCase(),
    text: (element.textContent ?? '').trim().slice(0, 100),
    classes: element.getAttribute('class') ?? '',
    id: element.id || null,
  }
  if (element.matches('a')) {
    const href = element.getAttribute('href') ?? ''
    properties.href = withoutSecrets(href)
    // Checked before downloads, so a PDF on another site is recorded as an outbound link. Each
    // click gives one event at most.
    const outside = leadsTo(href)
    if (outside) {
      track(EVENT_TYPES.OUTBOUND_LINK, { ...properties, destination: withoutSecrets(outside.href) })
      return
    }
    if (element.hasAttribute('download') || /\.(pdf|docx?|xlsx?|zip|rar)$/i.test(href)) {
      // `/tep/BaoCao.PDF` gives `BaoCao.PDF`; without a slash `lastIndexOf` is -1 and the whole
      // address is kept.
      track(EVENT_TYPES.DOWNLOAD, { ...properties, fileName: withoutSecrets(href.slice(href.lastIndexOf('/') + 1)) })
      return
    }
  }
  if (element.hasAttribute('data-track')) {
    properties.trackId = element.getAttribute('data-track')
    properties.trackData = element.getAttribute('data-track-data')
  }
  track(EVENT_TYPES.CLICK, properties)
}

function setupScrollTracking() {
  // Marks not reached yet. Each is reported once, until a step through the history opens all of
  // them again.
  let open = [25, 50, 75, 90, 100]
  const measure = () => {
    const height = document.documentElement.scrollHeight - innerHeight
    // On a page of 3000 pixels in a window of 1000, 2000 can be scrolled; at 1000 the depth is 50,
    // which reports 25 and 50 together. If nothing can be scrolled, it is 100.
    const depth = height > 0 ? Math.round((scrollY / height) * 100) : 100
    maxScrollDepth = Math.max(maxScrollDepth, depth)
    for (const threshold of open.filter((one) => one <= depth))
      track(EVENT_TYPES.SCROLL, { depth: threshold, path: location.pathname })
    open = open.filter((one) => one > depth)
  }
  addEventListener('scroll', Helpers.throttle(measure, 500), { passive: true })
  addEventListener('popstate', () => {
    open = [25, 50, 75, 90, 100]
    maxScrollDepth = 0
  })
}

/** By attribute: a field called "id" or "name" stands before the form's own. */
const aboutForm = (form: HTMLFormElement) => ({
  formId: form.getAttribute('id') ?? '',
  formName: form.getAttribute('name') ?? '',
  formAction: withoutSecrets(form.getAttribute('action') ?? ''),
})

function setupFormTracking() {
  document.addEventListener('focusin', ({ target }) => {
    const form = target instanceof Element ? target.closest('form') : null
    // The mark sits on the form element itself, so moving between its fields starts it only once.
    if (!form || form.dataset.trackStarted) return
    form.dataset.trackStarted = 'true'
    form.dataset.trackStartTime = String(Date.now())
    track(EVENT_TYPES.FORM_START, aboutForm(form))
  })
  const onSubmit = ({ target }: Event) => {
    const form = target as HTMLFormElement
    const timeToComplete = Date.now() - Number(form.dataset.trackStartTime ?? Date.now())
    track(EVENT_TYPES.FORM_SUBMIT, { ...aboutForm(form), timeToComplete, fieldCount: form.elements.length })
    // With the marks gone, the next focus after a submit counts as a new start with its own time.
    delete form.dataset.trackStarted
    delete form.dataset.trackStartTime
  }
  // Capturing on the document sees the submit before the form's own handlers, even if one of them
  // stops it from spreading.
  document.addEventListener('submit', onSubmit, true)
}

function getEvents({ name, since, limit }: { name?: string; since?: number; limit?: number } = {}) {
  const found = events.filter((one) => (!name || one.name === name) && one.timestamp >= (since ?? -Infinity))
  // The list runs from old to new, so the end holds the newest. A limit of 0 counts as none.
  return limit ? found.slice(-limit) : found
}

const getTopPages = (list: readonly UsageEvent[] = events) =>
  Object.entries(
    countBy(
      list.filter(({ name }) => name === EVENT_TYPES.PAGE_VIEW),
      ({ properties }) => String(properties.path || '/'),
    ),
  )
    .map(([path, count]) => ({ path, count }))
    .sort((one, other) => other.count - one.count)
    .slice(0, 10)

/** `period` in seconds. */
function getSummary(period: 'session' | number = 'session') {
  const now = Date.now()
  // A number reaches back from now: 3600 covers the last hour. 'session' starts at `sessionStart`,
  // which may lie before this page was loaded.
  const found = getEvents({ since: period === 'session' ? session.sessionStart : now - period * 1000 })
  const eventsByType = countBy(found, ({ name }) => name)
  // `maxScrollDepth` belongs to the current page view, whatever the period; the counts come from
  // the events found.
  return {
    sessionId: session.sessionId,
    sessionDuration: now - session.sessionStart,
    userId: session.userId,
    eventCount: found.length,
    pageViews: eventsByType[EVENT_TYPES.PAGE_VIEW] ?? 0,
    clicks: eventsByType[EVENT_TYPES.CLICK] ?? 0,
    formSubmits: eventsByType[EVENT_TYPES.FORM_SUBMIT] ?? 0,
    searches: eventsByType[EVENT_TYPES.SEARCH] ?? 0,
    maxScrollDepth,
    topPages: getTopPages(found),
    eventsByType,
  }
}

const exportEvents = (format = 'json') =>
  format === 'csv'
    ? csvOf([
        ['id', 'name', 'timestamp', 'sessionId', 'userId', 'url'],
        ...events.map((one) => [
          one.id,
          one.name,
          new Date(one.timestamp).toISOString(),
          one.sessionId,
          one.userId,
          one.properties.url,
        ]),
      ])
    : JSON.stringify(events, null, 2)

/**
 * The order matters: options before the switches are read, stored events and session before the
 * first `track`, which writes to both.
 */
function init(options: Partial<typeof CONFIG> = {}) {
  if (started) return
  started = true
  Object.assign(CONFIG, options)
  events = storedList(EVENTS_KEY)
  initSession()
  if (CONFIG.trackClicks) document.addEventListener('click', onClick, true)
  if (CONFIG.trackScrollDepth) setupScrollTracking()
  if (CONFIG.trackForms) setupFormTracking()
  trackPageView()
  addEventListener('beforeunload', trackPageExit)
  // A hidden page may be closed without `beforeunload`, on phones above all, so hiding already
  // counts as leaving.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) trackPageExit()
  })
  addEventListener('popstate', () => trackPageView())
  console.log('[Analytics] Analytics initialized')
}

export const Analytics = {
  CONFIG,
  EVENT_TYPES,
  init,
  track,
  trackPageView,
  trackSearch: (term: string) => track(EVENT_TYPES.SEARCH, { term }),
  getEvents,
  getSummary,
  getTopPages,
  exportEvents,
  /** Who uses the page from now on, and what is known about them. */
  setUser(userId: string | null, userProperties: Data = {}) {
    // Replaces the former properties as a whole; events already recorded keep their user. Call it
    // after `init`: before that the session has no id, so `initSession` would discard it and start
    // one without a user.
    session = { ...session, userId, userProperties }
    saveSession()
  },
}
