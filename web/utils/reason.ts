// What an error says to a person: no codes, no English of browsers, SDK or server.

/** What stands there when a part of the page does not come: no network, or a newer build has taken its place. */
export const PART_MISSING = 'Không mở được phần này. Kiểm tra mạng rồi thử lại; nếu vẫn lỗi, hãy tải lại trang.'
const NO_ANSWER = 'Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.'
const TOO_MUCH = 'Tài khoản này vừa mở quá nhiều dữ liệu liền nhau. Chờ một phút rồi thử lại.'
export const NO_RIGHT = 'Bạn không có quyền làm việc này.'

const part = /(?:\w+ to fetch|error loading) dynamically imported module(?:: \S+)?|Importing a module script failed\.?/i
export const isPartMissing = (error: unknown) => part.test(textOf(error))

/** By the codes of the SDK and of server functions. */
const codes: [RegExp, string][] = [
  [/permission-denied$|^storage\/unauthorized$/, NO_RIGHT],
  [/^storage\/object-not-found$/, 'Tệp không còn trong kho lưu trữ.'],
  [
    /^storage\/quota-exceeded$/,
    'Máy chủ tạm thời không nhận thêm tệp: ổ đĩa sắp đầy, hoặc bạn vừa gửi quá nhiều. Thử lại sau; nếu vẫn vậy, hãy báo quản trị viên.',
  ],
  [
    /^INTERNAL_ERROR$|^auth\/internal-error$/,
    'Máy chủ đang không lưu được dữ liệu. Hãy báo quản trị viên, rồi thử lại sau.',
  ],
  [/^auth\/too-many-requests$/, 'Thử sai quá nhiều lần. Chờ ít phút rồi thử lại.'],
  [/^storage\/canceled$/, 'Mạng quá yếu, tệp chưa gửi được'],
  [/unavailable|network|timeout|deadline|retry-limit/, NO_ANSWER],
]
/** By their texts, which may also stand within a sentence of ours: "Lỗi lưu: Failed to fetch". */
const texts: [RegExp, string][] = [
  [part, PART_MISSING],
  [/Missing or insufficient permissions(?:: [^;)]*)?\.?|\bpermission-denied\b|\bHTTP 403\b/, NO_RIGHT],
  [/Failed to get documents? [^;)]*client is offline\.?/, NO_ANSWER],
  [/Failed to get documents from server\. \(.*?\)|Request time out/, NO_ANSWER],
  [
    /Failed to fetch|NetworkError[^;)]*|Load failed|The client is offline\.?|\bunavailable\b|\bHTTP 50[234]\b/,
    NO_ANSWER,
  ],
  [/.*signal is aborted.*/, NO_ANSWER],
  [/This account has asked for too much at once|\bHTTP 429\b/, TOO_MUCH],
  [
    /.*(?:No document to update|update a document that doesn't exist).*/,
    'Bản ghi này vừa bị xóa ở nơi khác. Nội dung bạn nhập vẫn còn đây.',
  ],
  [/FIRESTORE \S+ INTERNAL ASSERTION FAILED.*/s, 'Trang này mất kết nối với dữ liệu. Hãy tải lại trang.'],
  [/.*cannot be written because its size.*/, 'Nội dung quá dài để lưu (tối đa 1 MB).'],
]

const textOf = (error: unknown) =>
  typeof error === 'string' ? error : (error as Error | undefined)?.message || String(error ?? '')

/** So long the server may let an account wait, ms. The documents' client then says the same as of a dead network. */
const MAX_WAIT_MS = 60_000
let waitsSince = -Infinity
export const noteWait = (waits: boolean) => void (waitsSince = waits ? performance.now() : -Infinity)

/** What an error, or a text that holds one, says to a person. */
export function reasonOf(error: unknown): string {
  const said = wordsOf(error)
  if (performance.now() - waitsSince > MAX_WAIT_MS) return said
  return said.replace(/(?:Máy chủ không trả lời\. )?Kiểm tra mạng rồi thử lại\./, TOO_MUCH)
}

function wordsOf(error: unknown): string {
  const { name, cause } = Object(error) as Error
  const text = textOf(error)
  // What a page of ours says goes before the code behind it. Browsers number their own errors.
  const sources = /[à-ỹ]/i.test(text) ? [error] : [error, cause]
  const told = sources.find((one) => typeof (one as { code?: unknown } | null)?.code === 'string')
  const { code = '', message = '' } = Object(told) as { code?: string; message?: string }
  const known = !part.test(text) && codes.find(([pattern]) => pattern.test(code))
  // Access rules may say why; the services' own words are English.
  if (known) return known[1] === NO_RIGHT && /[à-ỹ]/i.test(message) ? message : known[1]
  if (name === 'NotReadableError' && /file/.test(text))
    return 'Tệp vừa bị sửa hoặc di chuyển trên máy. Hãy chọn lại tệp.'
  return texts.reduce((said, [pattern, words]) => said.replace(pattern, words), text)
}

/** What could not be read, each reason once: `missing.add('kế hoạch', error)`, then "kế hoạch, nhật ký: Máy chủ không trả lời. …" */
export function missingParts() {
  const byReason = new Map<string, Set<string>>()
  return {
    add(part: string, error: unknown) {
      const reason = reasonOf(error)
      byReason.set(reason, (byReason.get(reason) ?? new Set()).add(part))
    },
    /** '' when nothing is missing. */
    text: () => [...byReason].map(([reason, parts]) => `${[...parts].join(', ')}: ${reason}`).join(' · '),
  }
}
