// `Validation`: checks of what is typed, and cleaning of what is written and sent.
import { instantOf, isDay } from '#utils/dates'
import { settings } from '#utils/settings'

export interface Verdict {
  valid: boolean
  /** Empty when valid. */
  message: string
}

/**
 * The domain becomes part of a regular expression, where a bare dot would match any character.
 */
const domain = settings.mailDomain.replaceAll('.', '\\.')

const PATTERNS = {
  email: /^[^\s@]+@[^\s@]+\.[^\s@]+$/,
  emailDorvan: new RegExp(`^[^\\s@]+@${domain}$`, 'i'),
  phoneVN: /^0\d{9,10}$/,
  phoneIntl: /^\+84\d{9,10}$/,
  /** The least that the identity service takes: people sign in with such passwords. */
  passwordBasic: /^[^]{6,}$/,
  passwordStrong: /^(?=[^]*[a-z])(?=[^]*[A-Z])(?=[^]*\d)(?=[^]*[^\w\s])[^]{8,}$/,
  dateISO: /^\d{4}-\d{2}-\d{2}$/,
  dateVN: /^\d{1,2}\/\d{1,2}\/\d{4}$/,
  /** A user name, or the whole address of an account. */
  username: /^[\w.+-]{2,64}(@[\w-]+(\.[\w-]+)+)?$/,
}

const MESSAGES = {
  required: 'Vui lòng nhập đầy đủ thông tin bắt buộc',
  email: 'Địa chỉ email không hợp lệ',
  emailDorvan: `Vui lòng dùng email công ty (@${settings.mailDomain})`,
  phone: 'Số điện thoại không hợp lệ',
  username: 'Tên đăng nhập chỉ gồm chữ không dấu, số, dấu chấm và gạch ngang, ít nhất 2 ký tự',
  passwordBasic: 'Mật khẩu phải có ít nhất 6 ký tự',
  passwordStrong: 'Mật khẩu phải có ít nhất 8 ký tự, gồm chữ hoa, chữ thường, số và ký tự đặc biệt',
  passwordMatch: 'Mật khẩu nhập lại không khớp',
  minLength: 'Phải có ít nhất {min} ký tự',
  maxLength: 'Không được quá {max} ký tự',
  numbersOnly: 'Vui lòng nhập số',
  min: 'Giá trị phải từ {min} trở lên',
  max: 'Giá trị không được quá {max}',
  date: 'Ngày không hợp lệ',
  xss: 'Nội dung chứa mã không được phép',
  fileSize: 'Tệp quá lớn, tối đa {max} MB',
  fileType: 'Loại tệp không được chấp nhận',
}

/**
 * One object is shared by all passing checks, so a caller must not change the verdict it gets.
 */
const fine: Verdict = { valid: true, message: '' }
/**
 * The bounds matter only for a failure: they fill `{min}` and `{max}`, and a message without these
 * marks stays as it is.
 */
const judge = (valid: boolean, message: keyof typeof MESSAGES, bounds: { min?: number; max?: number } = {}): Verdict =>
  valid
    ? fine
    : {
        valid,
        message: MESSAGES[message].replace('{min}', String(bounds.min)).replace('{max}', String(bounds.max)),
      }

/**
 * The ampersand is left out on purpose of repetition: if it were replaced too, a second cleaning
 * would turn `&lt;` into `&amp;lt;`. The signs here must match those in the pattern of
 * `sanitizeHTML`, and `asTyped` undoes the same two.
 */
const entities: Record<string, string> = { '<': '&lt;', '"': '&quot;' }

/** Text that is safe as content and inside double quotes. Cleaning twice changes nothing more. */
const sanitizeHTML = (text: unknown) => String(text ?? '').replace(/[<"]/g, (sign) => entities[sign]!)

/** Text as it was typed: older records of this page hold it with its signs replaced. */
export const asTyped = (text: unknown) =>
  String(text ?? '').replace(/&(?:lt|quot);/g, (entity) => (entity === '&lt;' ? '<' : '"'))

/** Blanks are single ones, lines stay. */
const normalizeWhitespace = (text: string) =>
  text
    .replace(/\r\n?/g, '\n')
    .replace(/[^\S\n]+/g, ' ')
    .trim()

/**
 * Only plain objects may be rebuilt from their entries; a `Date` or another class instance would
 * lose its prototype and its methods.
 */
const isPlain = (value: object) => [Object.prototype, null].includes(Object.getPrototypeOf(value) as object | null)

/**
 * A copy with its texts tidied; dates, the database's own marks and everything else stay as they are. Signs are stored as
 * they were typed: all pages and papers show them so, and whoever builds markup makes them safe there.
 */
function sanitizeObject<Value>(value: Value): Value {
  // Texts are tidied as entries of an array or object. A bare string handed to `sanitizeObject`
  // itself comes back unchanged.
  const clean = (entry: unknown): unknown =>
    typeof entry === 'string' ? asTyped(normalizeWhitespace(entry)) : sanitizeObject(entry)
  if (Array.isArray(value)) return value.map(clean) as Value
  if (!value || typeof value !== 'object' || !isPlain(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, clean(entry)])) as Value
}

/**
 * 0 and `false` are not blank, because they are turned into text before the test.
 */
const isBlank = (value: unknown) => !String(value ?? '').trim()

/**
 * A list counts as filled by its length, even if its entries are blank.
 */
const required = (value: unknown) => judge(Array.isArray(value) ? value.length > 0 : !isBlank(value), 'required')

/**
 * A blank value passes, so a field that must be filled needs `required` as well. Otherwise the
 * text is tested as it stands, and blanks around an address make it fail.
 */
function email(value?: string | null, dorvanOnly = false) {
  const rule = dorvanOnly ? 'emailDorvan' : 'email'
  return judge(isBlank(value) || PATTERNS[rule].test(value!), rule)
}

function phone(value?: string | null) {
  // Blanks and dashes are dropped for the test only: '090 123-45 67' is judged as '0901234567', a
  // zero with nine digits after it.
  const digits = (value ?? '').replace(/[\s-]/g, '')
  return judge(isBlank(value) || PATTERNS.phoneVN.test(digits) || PATTERNS.phoneIntl.test(digits), 'phone')
}

/**
 * Unlike an e-mail or a phone number, an empty user name fails, since the pattern asks for at
 * least two characters.
 */
const username = (value: unknown) => judge(PATTERNS.username.test(String(value ?? '')), 'username')

function password(value: unknown, strong = false) {
  const rule = strong ? 'passwordStrong' : 'passwordBasic'
  // A missing password gets the message for required fields instead of the one about its length.
  // 'simple' has six letters, enough for the basic rule but not for the strong one.
  return value ? judge(PATTERNS[rule].test(String(value)), rule) : judge(false, 'required')
}

function length(value: unknown, min = 0, max = Infinity) {
  // Falsy values count as empty, so the number 0 has length 0, not 1.
  const letters = String(value || '').length
  return letters < min ? judge(false, 'minLength', { min }) : judge(letters <= max, 'maxLength', { max })
}

function range(value: unknown, min = -Infinity, max = Infinity) {
  // `Number` throws on a symbol, hence the detour to NaN. An empty text becomes 0 and is judged
  // against the bounds, so with a minimum of 18 it is too small; `undefined` becomes NaN and is
  // told to be no number.
  const number = typeof value === 'symbol' ? NaN : Number(value)
  if (Number.isNaN(number)) return judge(false, 'numbersOnly')
  return number < min ? judge(false, 'min', { min }) : judge(number <= max, 'max', { max })
}

function date(value?: unknown) {
  const text = String(value ?? '')
  // The pattern only settles which way of writing it is; the day itself is then looked up, so
  // '2026-02-30' has the right form and still fails. Any other form fails, and an empty text
  // passes.
  const real = PATTERNS.dateISO.test(text) ? isDay(text) : PATTERNS.dateVN.test(text) && !!instantOf(text)
  return judge(!text || real, 'date')
}

const noXSS = (value: unknown) =>
  judge(!/<script|javascript:|on\w+\s*=|<iframe|<object|<embed/i.test(String(value ?? '')), 'xss')

/**
 * The few fields of a `File` that the checks read, each of them optional.
 */
type Picked = { name?: string; type?: string; size?: number } | null | undefined

/** `limit` in bytes; no file is fine. */
const fileSize = (file: Picked | number, limit: number) =>
  judge(((typeof file === 'number' ? file : file?.size) ?? 0) <= limit, 'fileSize', {
    max: Math.round((limit / 1024 / 1024) * 10) / 10,
  })

/** `accepted` as a file field takes them: "image/*", "application/pdf", ".xlsx". */
function fileType(file: Picked, accepted: string | readonly string[]) {
  const kinds = (typeof accepted === 'string' ? accepted.split(',') : accepted).map((kind) => kind.trim().toLowerCase())
  const [name = '', type = ''] = [file?.name?.toLowerCase(), file?.type?.toLowerCase()]
  const fits = (kind: string) =>
    kind.startsWith('.')
      ? name.endsWith(kind)
      : kind.endsWith('/*')
        ? type.startsWith(kind.slice(0, -1))
        : type === kind
  return judge(!file || kinds.some(fits), 'fileType')
}

const passwordMatch = (first: unknown, second: unknown) => judge(first === second, 'passwordMatch')

/**
 * An end left out arrives as `undefined` and takes the default of `length` or `range`, which sets
 * no limit.
 */
interface Bounds {
  min?: number
  max?: number
}
export type FormRule =
  | string
  | {
      email?: boolean
      dorvanOnly?: boolean
      password?: boolean
      strong?: boolean
      length?: Bounds
      range?: Bounds
      date?: boolean
      fileSize?: number
      fileType?: string | readonly string[]
      /** The other field, whose value must be the same. */
      match?: string
    }

/**
 * Judges one field by one rule. Of a rule object only the first check in the order below is
 * followed, so two checks on a field need two entries in its list.
 */
function follow(rule: FormRule, value: any, data: Record<string, unknown>): Verdict {
  if (typeof rule === 'string') {
    const named: Record<string, (value: any) => Verdict> = {
      required,
      email: (one) => email(one),
      phone,
      username,
      noXSS,
    }
    // Looks at own names only; otherwise a rule called 'toString' would find the inherited method.
    // An unknown name passes.
    return Object.hasOwn(named, rule) ? named[rule]!(value) : fine
  }
  if (rule.email) return email(value, rule.dorvanOnly === true)
  if (rule.password) return password(value, rule.strong === true)
  if (rule.length) return length(value, rule.length.min, rule.length.max)
  if (rule.range) return range(value, rule.range.min, rule.range.max)
  if (rule.date) return date(value)
  if (rule.fileSize) return fileSize(value, rule.fileSize)
  if (rule.fileType) return fileType(value, rule.fileType)
  if (rule.match) return passwordMatch(data[rule.match], value)
  return fine
}

/** The first failing rule of each field gives its message. */
function validateForm(data: Record<string, unknown>, rules: Record<string, readonly FormRule[]>) {
  const errors: Record<string, string> = {}
  for (const [field, list] of Object.entries(rules)) {
    // `find` keeps the order of the list, so the order of the rules decides which message is
    // shown. A field missing from the data is judged as `undefined`.
    const failed = list.map((rule) => follow(rule, data[field], data)).find(({ valid }) => !valid)
    if (failed) errors[field] = failed.message
  }
  return { valid: !Object.keys(errors).length, errors }
}

/** Without an id the marks of the whole page. */
function clearFormErrors(formId?: string) {
  // An unknown id gives `null`, and then neither loop has anything to do.
  const place = formId ? document.getElementById(formId) : document
  for (const message of place?.querySelectorAll<HTMLElement>('.validation-error') ?? []) {
    message.textContent = ''
    message.style.display = 'none'
  }
  for (const field of place?.querySelectorAll('.input-error') ?? []) field.classList.remove('input-error')
}

function showFormErrors(errors: Record<string, string>, prefix = '') {
  // Old marks go first, because `errors` names only the fields that fail now; those put right
  // since would stay marked.
  clearFormErrors()
  for (const [field, message] of Object.entries(errors)) {
    // With the prefix 'reg' the field 'mail' is looked up as 'reg-mail' and its message as
    // 'reg-mail-error'. The message element also needs the class `validation-error`, or
    // `clearFormErrors` will not find it again.
    const id = prefix ? `${prefix}-${field}` : field
    document.getElementById(id)?.classList.add('input-error')
    const place = document.getElementById(`${id}-error`)
    // Without a place for the message the field is still marked.
    if (!place) continue
    place.textContent = message
    place.style.display = 'block'
  }
}

export const Validation = {
  PATTERNS,
  MESSAGES,
  sanitizeHTML,
  sanitizeObject,
  required,
  email,
  phone,
  username,
  password,
  length,
  range,
  date,
  noXSS,
  fileSize,
  fileType,
  passwordMatch,
  validateForm,
  showFormErrors,
  clearFormErrors,
}
