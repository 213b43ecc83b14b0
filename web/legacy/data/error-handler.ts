// `ErrorHandler`: turns whatever an operation throws into words, keeps the last failures and shows them.
import { html, nothing, render } from 'lit-html'
import { modules } from '#utils/modules'
import { backEnd } from './back-end'

/**
 * FIREBASE and STORAGE have no entry of their own in ErrorMessages; their words come from the code
 * or from the error itself.
 */
const ErrorTypes = {
  UNKNOWN: 'UNKNOWN',
  AUTH: 'AUTH',
  PERMISSION: 'PERMISSION',
  FIREBASE: 'FIREBASE',
  STORAGE: 'STORAGE',
  NETWORK: 'NETWORK',
  TIMEOUT: 'TIMEOUT',
  NOT_FOUND: 'NOT_FOUND',
  SERVER: 'SERVER',
} as const
type ErrorType = keyof typeof ErrorTypes

/**
 * Three sign-in codes share this sentence, so the person is not told whether the name or the
 * password was wrong.
 */
const WRONG = 'Sai tên đăng nhập hoặc mật khẩu'
/** By kind and by code. The database's words on what is missing or exists already are better than ours. */
export const ErrorMessages: Record<string, string> = {
  UNKNOWN: 'Đã xảy ra lỗi. Vui lòng thử lại.',
  AUTH: 'Không xác thực được tài khoản.',
  PERMISSION: 'Bạn không có quyền thực hiện thao tác này.',
  NETWORK: 'Không có kết nối mạng. Kiểm tra mạng rồi thử lại.',
  TIMEOUT: 'Máy chủ trả lời quá lâu. Vui lòng thử lại.',
  NOT_FOUND: 'Không tìm thấy dữ liệu.',
  SERVER: 'Máy chủ gặp lỗi. Vui lòng thử lại sau.',
  'auth/wrong-password': WRONG,
  'auth/invalid-credential': WRONG,
  'auth/user-not-found': WRONG,
  'auth/invalid-email': 'Tên đăng nhập không hợp lệ',
  'auth/user-disabled': 'Tài khoản đang bị khóa',
  'auth/too-many-requests': 'Thử sai quá nhiều lần. Vui lòng chờ ít phút.',
  'auth/network-request-failed': 'Không có kết nối mạng. Kiểm tra mạng rồi thử lại.',
  'auth/requires-recent-login': 'Vui lòng đăng nhập lại để tiếp tục.',
  'auth/user-token-expired': 'Phiên đăng nhập đã hết hạn. Vui lòng đăng nhập lại.',
  'permission-denied': 'Bạn không có quyền thực hiện thao tác này.',
  'resource-exhausted': 'Hệ thống đang quá tải. Vui lòng thử lại sau.',
  unavailable: 'Không kết nối được máy chủ. Kiểm tra mạng rồi thử lại.',
  'deadline-exceeded': 'Máy chủ trả lời quá lâu. Vui lòng thử lại.',
  'storage/unauthorized': 'Bạn không có quyền mở tệp này.',
  'storage/object-not-found': 'Không tìm thấy tệp.',
  'storage/quota-exceeded': 'Kho tệp đã đầy.',
  'storage/canceled': 'Đã hủy tải tệp.',
}

export interface ParsedError {
  type: ErrorType
  /**
   * Empty when the error carries no usable code. Codes made here are STRING_ERROR, NETWORK_ERROR,
   * TIMEOUT_ERROR, FUNCTION_ERROR and HTTP_ with the status.
   */
  code: string
  message: string
  /**
   * The thrown value itself, or null for any falsy one.
   */
  originalError: unknown
}

/**
 * These codes carry no prefix, so they are matched whole, unlike those that begin with auth/ or
 * storage/.
 */
const ofDocuments = new Set([
  'permission-denied',
  'not-found',
  'already-exists',
  'resource-exhausted',
  'unavailable',
  'deadline-exceeded',
])

/** Whatever is thrown: a message or code that is no text says nothing. */
const written = (value: unknown) => (typeof value === 'object' ? '' : String(value ?? ''))

/**
 * Tries the most telling sign first: a known code, then words in the message, then an HTTP status,
 * then details. The first match answers, so moving a step changes the kind of errors that carry
 * several signs.
 */
function parseError(error?: unknown): ParsedError {
  const parsed = (type: ErrorType, code: unknown, message: unknown): ParsedError => ({
    type,
    code: written(code),
    message: written(message) || ErrorMessages.UNKNOWN!,
    originalError: error || null,
  })
  if (!error) return parsed('UNKNOWN', '', '')
  if (typeof error === 'string') return parsed('UNKNOWN', 'STRING_ERROR', error)

  // A thrown number or true passes here too: its fields read as undefined and it ends as UNKNOWN
  // with the general message.
  const { code, message, status, statusCode, details } = error as Record<string, unknown>
  if (typeof code === 'string') {
    // Access rules may say why they refuse; the services' own words are English.
    const says = code === 'permission-denied' && /[à-ỹ]/i.test(written(message)) && message
    // Vietnamese words of an access rule win, then our table, then the error's own message.
    // "not-found" has no entry in the table, so its own message is kept. Object.hasOwn keeps a
    // code such as "constructor" from finding an inherited member.
    const known = says || (Object.hasOwn(ErrorMessages, code) && ErrorMessages[code]) || message
    if (code.startsWith('auth/')) return parsed('AUTH', code, known || ErrorMessages.AUTH)
    // Any other string code falls through to the checks below.
    if (ofDocuments.has(code)) return parsed(code === 'permission-denied' ? 'PERMISSION' : 'FIREBASE', code, known)
    if (code.startsWith('storage/')) return parsed('STORAGE', code, known)
  }

  const text = typeof message === 'string' ? message : ''
  if (/network|Network|Failed to fetch|ERR_INTERNET_DISCONNECTED/.test(text))
    return parsed('NETWORK', 'NETWORK_ERROR', ErrorMessages.NETWORK)
  if (/timeout|Timeout/.test(text)) return parsed('TIMEOUT', 'TIMEOUT_ERROR', ErrorMessages.TIMEOUT)

  // A status that is no number becomes NaN, matches no kind and ends as UNKNOWN.
  const http = Number(status || statusCode)
  if (status || statusCode) {
    const kinds: Record<number, ErrorType> = { 401: 'AUTH', 403: 'PERMISSION', 404: 'NOT_FOUND' }
    // 503 gives SERVER with code HTTP_503. 422 has no kind and gives UNKNOWN with the general
    // message, whatever the error itself said.
    const kind = kinds[http] ?? (http >= 500 ? 'SERVER' : undefined)
    return kind ? parsed(kind, `HTTP_${http}`, ErrorMessages[kind]) : parsed('UNKNOWN', '', '')
  }
  if (details) {
    const kind = code === 'unauthenticated' ? 'AUTH' : code === 'permission-denied' ? 'PERMISSION' : 'SERVER'
    // Details that are text replace the message; details of another shape only mark the error as
    // one of this group.
    return parsed(kind, code || 'FUNCTION_ERROR', typeof details === 'string' ? details : message)
  }
  return parsed('UNKNOWN', '', message)
}

/**
 * Leaves the thrown value out, so the log holds only text and keeps no foreign object alive.
 */
interface LogEntry extends Omit<ParsedError, 'originalError'> {
  timestamp: string
  context: string
  stack: string | null
}
const MAX_LOG_SIZE = 100
const errorLog: LogEntry[] = []

/**
 * Parses the error by itself, so it can be called without `handle`. The console also gets the raw
 * error, which the stored entry lacks.
 */
function logError(error: unknown, context = '') {
  const { type, code, message } = parseError(error)
  const timestamp = new Date().toISOString()
  const stack = String((error as Error | null | undefined)?.stack ?? '') || null
  console.error(`[${timestamp}] [${context}] ${type}:`, message, error)
  errorLog.push({ timestamp, context, type, code, message, stack })
  // Each call adds one entry, so dropping one is enough: the 101st pushes out the first.
  if (errorLog.length > MAX_LOG_SIZE) errorLog.shift()
}

const SIGN_OUT_AFTER = 2000

/** The identity service wants a fresh sign-in: the person reads why, then is signed out. */
function handleAuthError({ code, message }: Pick<ParsedError, 'code' | 'message'>) {
  // The wording decides as well as the code: "auth/user-token-expired" gets here only because its
  // text in ErrorMessages contains "đăng nhập lại". Rewording such a message changes who is signed
  // out.
  if (code !== 'auth/requires-recent-login' && !message.includes('đăng nhập lại')) return
  setTimeout(() => {
    // The page's own logout comes first. Without it the account is signed out directly, and the
    // page reloads only once that has succeeded.
    if (modules.logout) return void modules.logout()
    void backEnd()
      ?.auth.signOut()
      .then(() => location.reload(), console.warn)
  }, SIGN_OUT_AFTER)
}

interface HandleOptions {
  showToast?: boolean
  logToConsole?: boolean
  rethrow?: boolean
  customMessage?: string | null
}

/**
 * Parses, logs, shows, then looks at the sign-in, and rethrows last, so the steps before have
 * happened even when the caller gets an exception.
 */
function handle(error: unknown, context = '', options: HandleOptions = {}): ParsedError {
  const { showToast = true, logToConsole = true, rethrow = false, customMessage = null } = options
  const parsed = parseError(error)
  if (logToConsole) logError(error, context)
  if (showToast) {
    // The custom text changes only what is shown; the result and the log keep the parsed message.
    const text = customMessage || parsed.message
    if (modules.showNotification) modules.showNotification(text, 'error')
    else {
      console.warn('showNotification not available, using alert')
      alert(text)
    }
  }
  if (parsed.type === 'AUTH') handleAuthError(parsed)
  // Throws the original value, not the parsed one, so an outer handler can parse it again.
  if (rethrow) throw error
  return parsed
}

/** In place of what a part of the screen could not show. */
function showErrorState(containerId: string, message: string, retry: (() => unknown) | null = null) {
  const container = document.getElementById(containerId)
  if (!container) return
  // lit-html remembers what it drew in an element. A new box for each call keeps that memory apart
  // from the container, whose content may have been replaced by other code.
  const box = document.createElement('div')
  box.className = 'k-state'
  render(
    html`<span class="fs-1" aria-hidden="true">⚠️</span>
      <p>${message}</p>
      ${
        retry
          ? html`<button type="button" class="btn btn-outline-secondary" @click=${() => void retry()}>Thử lại</button>`
          : nothing
      }`,
    box,
  )
  container.replaceChildren(box)
}

/**
 * Call once per page: each call adds new listeners, and a second set would log each failure twice.
 * Both only log and show the person nothing.
 */
function setupGlobalHandlers() {
  addEventListener('unhandledrejection', (event) => {
    logError(event.reason, 'UnhandledRejection')
    // Keeps the browser from reporting the rejection a second time.
    event.preventDefault()
  })
  // Some failures, such as those in scripts of another origin, come without an error object; then
  // the message is logged.
  addEventListener('error', ({ error, message }) => logError(error ?? message, 'GlobalError'))
}

export const ErrorHandler = {
  ErrorTypes,
  ErrorMessages,
  parseError,
  logError,
  handle,
  handleAuthError,
  showErrorState,
  setupGlobalHandlers,
  /** Oldest first. */
  getLog: (): readonly LogEntry[] => [...errorLog],
}
