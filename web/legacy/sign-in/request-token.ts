// `CSRFProtection`: a token that forms and requests of this page carry, so that no other site can send them in its name.
import { modules } from '#utils/modules'

const CONFIG = {
  /** In bytes. */
  tokenLength: 32,
  /** In ms. */
  tokenTTL: 60 * 60_000,
  storageKey: 'legacyRequestToken',
  cookieName: 'legacy_request_token',
  headerName: 'X-CSRF-Token',
  paramName: '_csrf',
  autoRefresh: true,
}
/** A new token comes this long before the old one ends, in ms. */
const RENEWED_BEFORE_MS = 60_000

export type TokenVerdict = { valid: true } | { valid: false; error: string }
const wrong = (error: string): TokenVerdict => ({ valid: false, error })

/**
 * `createToken` and `loadToken` set the token and its end together, and `clearToken` empties both.
 * The copy in `sessionStorage` carries them over a reload.
 */
let current: string | null = null
let expires = 0
let renewal: ReturnType<typeof setTimeout> | undefined

/**
 * The browser may refuse its stores. Each write is tried by itself, so one refusal does not stop
 * the others, and the token in memory still serves.
 */
const tried = (work: () => void) => {
  try {
    work()
  } catch (error) {
    console.warn('[CSRF]', error)
  }
}

function generateToken() {
  const bytes = crypto.getRandomValues(new Uint8Array(CONFIG.tokenLength))
  // Base64 in its form for addresses: without `=` or `;` the token fits into the cookie as it is.
  // 32 bytes give 43 characters once the padding is gone.
  return btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replace(/=+$/, '')
}

function meta() {
  let element = document.head.querySelector<HTMLMetaElement>('meta[name="csrf-token"]')
  if (!element) {
    element = document.createElement('meta')
    element.name = 'csrf-token'
    document.head.append(element)
  }
  return element
}

/**
 * Writes the copies only; `current` and `expires` are the caller's to set.
 */
function storeToken(token: string, expiry: number) {
  tried(() => sessionStorage.setItem(CONFIG.storageKey, JSON.stringify({ token, expiry })))
  tried(() => (document.cookie = `${CONFIG.cookieName}=${token}; path=/; SameSite=Strict; Secure`))
  meta().content = token
}

function scheduleRefresh() {
  clearTimeout(renewal)
  // A fresh token is renewed after 59 of its 60 minutes. One loaded with 20 seconds left would
  // give a negative delay, so it is renewed at once.
  if (CONFIG.autoRefresh) renewal = setTimeout(createToken, Math.max(0, expires - Date.now() - RENEWED_BEFORE_MS))
}

function createToken() {
  // Kept before it is overwritten, as it tells which fields carry this page's token; fields with
  // another value are left alone.
  const former = current
  const token = generateToken()
  current = token
  expires = Date.now() + CONFIG.tokenTTL
  storeToken(token, expires)
  // Forms that somebody is filling in stay valid.
  if (former)
    for (const field of document.getElementsByName(CONFIG.paramName) as NodeListOf<HTMLInputElement>)
      if (field.value === former) field.value = token
  // Must follow the new `expires`, from which the delay is reckoned.
  scheduleRefresh()
  return token
}

/**
 * Takes over the token stored before a reload. If it is missing, incomplete, ended or unreadable,
 * the answer is null and the state in memory stays as it was.
 */
function loadToken(): string | null {
  try {
    const text = sessionStorage.getItem(CONFIG.storageKey)
    const { token, expiry } = JSON.parse(text ?? '{}') as { token?: string; expiry?: number }
    if (!token || !expiry || expiry <= Date.now()) return null
    current = token
    expires = expiry
    scheduleRefresh()
    return token
  } catch (error) {
    console.warn('[CSRF]', error)
    return null
  }
}

/**
 * Memory first, then the store, then a new token: the caller gets one in any case.
 */
const getToken = () => (current && expires > Date.now() ? current : (loadToken() ?? createToken()))

function validateToken(token: unknown): TokenVerdict {
  // After a reload `current` is still empty; `loadToken` fills it, and the next line compares with
  // it.
  if (!(current ?? loadToken())) return wrong('No token available')
  if (token !== current) return wrong('Token mismatch')
  return Date.now() > expires ? wrong('Token expired') : { valid: true }
}

function clearToken() {
  current = null
  expires = 0
  // Otherwise the timer would bring a new token after the clearing.
  clearTimeout(renewal)
  tried(() => sessionStorage.removeItem(CONFIG.storageKey))
  tried(() => (document.cookie = `${CONFIG.cookieName}=; path=/; expires=Thu, 01 Jan 1970 00:00:00 GMT`))
  meta().content = ''
}

type FormOrQuery = Element | string | null
const formOf = (form: FormOrQuery) => (typeof form === 'string' ? document.querySelector(form) : form)
const fieldOf = (form: HTMLFormElement) =>
  [...form.elements].find((field) => (field as HTMLInputElement).name === CONFIG.paramName) as
    | HTMLInputElement
    | undefined

/**
 * May be called again for the same form: a field that exists gets the current token, and no second
 * one is added.
 */
function protectForm(form: FormOrQuery) {
  const found = formOf(form)
  if (!(found instanceof HTMLFormElement)) {
    console.warn('[CSRF] Invalid form element')
    return false
  }
  let field = fieldOf(found)
  if (!field) {
    field = document.createElement('input')
    Object.assign(field, { type: 'hidden', name: CONFIG.paramName })
    found.append(field)
  }
  field.value = getToken()
  return true
}

function addFormValidation(form: FormOrQuery, onInvalid?: (error: string) => void) {
  const found = formOf(form)
  found?.addEventListener('submit', (event) => {
    // The field is looked up at the moment of sending, so a token renewed since then counts.
    const verdict = validateToken(fieldOf(found as HTMLFormElement)?.value)
    if (verdict.valid) return
    event.preventDefault()
    // Holds back the listeners added to the form after this one; those added earlier have already
    // run.
    event.stopImmediatePropagation()
    if (onInvalid) return onInvalid(verdict.error)
    console.error('[CSRF]', verdict.error)
    modules.Toast?.error('Phiên làm việc không hợp lệ. Vui lòng tải lại trang.')
  })
}

/** Only what changes something here carries the token: it is no other site's business. */
const needsToken = (method: string | undefined, address: string) =>
  !/^(get|head)$/i.test(method || 'GET') && new URL(address, location.href).origin === location.origin

function createSecureFetch(): typeof fetch {
  // Taken once, here: even if the result replaces the global `fetch`, it does not call itself.
  const send = globalThis.fetch.bind(globalThis)
  return (input, init) => {
    const request = typeof input === 'object' && 'url' in input ? input : undefined
    // The method in `init` goes before that of the request, as in `fetch`. A POST to '/save' gets
    // the token; a call without a method counts as GET and passes unchanged.
    if (!needsToken(init?.method ?? request?.method, request?.url ?? String(input))) return send(input, init)
    // Headers in `init` replace those of a request altogether, so the request's own are copied
    // over first.
    const headers = new Headers(init?.headers ?? request?.headers)
    headers.set(CONFIG.headerName, getToken())
    return send(input, { ...init, headers })
  }
}

interface ClientRequest {
  method?: string
  url?: string
  baseURL?: string
  headers?: Record<string, unknown>
}
interface RequestClient {
  interceptors: { request: { use: (hook: (request: ClientRequest) => ClientRequest) => unknown } }
}

function createClientInterceptor(client: RequestClient) {
  client.interceptors.request.use((request) => {
    const { method, url = '', baseURL = '' } = request
    // An address with its own host stands alone; otherwise '/api' and '/save' make '/api/save',
    // whose origin is then compared with the page's.
    if (needsToken(method, /^([a-z][a-z\d+.-]*:)?\/\//i.test(url) ? url : baseURL + url))
      (request.headers ??= {})[CONFIG.headerName] = getToken()
    return request
  })
}

/**
 * Compares with the cookie alone, not with the token in memory; an emptied cookie counts as none.
 */
function validateDoubleSubmit(token: unknown): TokenVerdict {
  const cookies = document.cookie.split(';').map((piece) => piece.trim().split('='))
  const found = cookies.find(([name]) => name === CONFIG.cookieName)
  if (!found?.[1]) return wrong('No cookie token')
  return found[1] === token ? { valid: true } : wrong('Cookie and header token mismatch')
}

/** Forms that come later get the token, too. */
function enableAutoProtect() {
  const wanted = 'form:not([data-csrf-ignore])'
  // A form may be the added element itself or lie within it, and `querySelectorAll` finds only the
  // latter. The hidden field that `protectForm` appends is reported here too, but contains no
  // form, so nothing goes round in circles.
  const watcher = new MutationObserver((changes) => {
    for (const { addedNodes } of changes)
      for (const added of addedNodes)
        if (added instanceof Element)
          for (const form of [...(added.matches(wanted) ? [added] : []), ...added.querySelectorAll(wanted)])
            protectForm(form)
  })
  // Reports additions from now on; forms already in the body need `protectForm`. The caller can
  // end the watch with the returned observer.
  watcher.observe(document.body, { childList: true, subtree: true })
  return watcher
}

export const CSRFProtection = {
  generateToken,
  createToken,
  storeToken,
  loadToken,
  getToken,
  validateToken,
  clearToken,
  protectForm,
  addFormValidation,
  createSecureFetch,
  createClientInterceptor,
  validateDoubleSubmit,
  enableAutoProtect,
}
